/*
 * Joins the ribbon, the object menu and the page to the changes a picture can take. A ribbon
 * button acts on the object being edited, a menu entry on the object the menu was opened for; both
 * end in the same methods, which pass a function on the object manager to m_scene->change().
 * Inserting goes another way: a path is chosen and given to the view's layer, then the insert tool
 * starts. partsMade() must have set m_scene and m_editor before any of this is used.
 */
#include "ui/edit/KWPictureFeature.h"

#include <QFileInfo>
#include <QMenu>
#include <QPointer>

#include "base/IKWGlobalManager.h"
#include "base/PictureFile.h"
#include "document/IKWDocObjectManager.h"
#include "document/IKWDocument.h"
#include "ui/annot/AnnotGate.h"
#include "ui/edit/KWDocViewObject.h"
#include "ui/edit/KWFixedDocEditScene.h"
#include "ui/edit/KWObjectEditFeature.h"
#include "ui/edit/KWPictureEditor.h"
#include "ui/edit/KWSetTransDialog.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWTools.h"

using Feature = KWPictureFeature;

static const int pictureTool = 39;
using namespace ObjectProperty;

KWControlTable KWPictureFeature::controls()
{
    // Makes a button out of a method that takes a page and an index. Both are read from the scene
    // at the click, and nothing happens unless the open editor is the one for pictures.
    const auto change = [this](Change change) {
        return control([this, change] {
            if (m_scene->openEditor() == m_editor)
                (this->*change)(m_scene->editPage(), m_scene->editIndex());
        }).needs(KWRight::Edits);
    };
    return {
        { "ribb_btn_addImage",
            control(this, &Feature::insertPicture).needs(KWRight::Edits).isTool(pictureTool) },
        { "ribb_imageedit_clip",
            control([this] { m_editor->setCropping(!m_editor->isCropping()); }).needs(KWRight::Edits) },
        { "ribb_imageedit_replace", change(&Feature::replace) },
        { "ribb_imageedit_rotate", change(&Feature::turn) },
        { "ribb_imageedit_invert", change(&Feature::mirror) },
        { "ribb_imageedit_trans", change(&Feature::askTransparency) },
        { "ribb_imageedit_exit", control([this] { frame()->onMoveaction(); }) },
    };
}

void KWPictureFeature::partsMade()
{
    connect(view(), &IKWDocViewScene::objectFinished, frame(), &IKWFixedChildFrame::onMoveaction);
    // It seldom lies right at once.
    connect(view()->layer<KWDocViewObject>(), &KWDocViewObject::pictureInserted, this,
        [this] { frame()->setTool(EditObjectTool, 37); });
    // The scene comes from another feature, which must have made it by now.
    m_scene = frame()->feature<KWObjectEditFeature>()->scene();
    m_editor = new KWPictureEditor(m_scene);
    // The button follows the editor's signal, not its own click, so it is right whoever switches
    // cropping.
    connect(m_editor, &KWPictureEditor::croppingChanged, this, [this](bool on) {
        frame()->updateControlProp(QStringLiteral("ribb_imageedit_clip"), QStringLiteral("checked"), on);
    });
    connect(m_scene, &KWFixedDocEditScene::objectMenuWanted, this, &Feature::showObjectMenu);
}

// ---- a new one ----

void KWPictureFeature::insertPicture()
{
    // The file dialog runs an event loop of its own, in which this feature, the view or the
    // document may go. They are looked at again before they are used.
    const QPointer<KWPictureFeature> alive(this);
    const QString path = view()->document() && mayChange(view()) ? askForPicture() : QString();
    if (!alive || !view() || !view()->document())
        return;
    if (!path.isEmpty()) {
        view()->layer<KWDocViewObject>()->setPicturePath(path);
        frame()->setTool(InsertPictureTool, pictureTool);
    } else if (frame()->ribbon()) {
        frame()->ribbon()->showTool(frame()->currentTool()); // the click has checked the button
    }
}

QString KWPictureFeature::askForPicture()
{
    const QPointer<KWPictureFeature> alive(this);
    IKWGlobalManager *global = window()->globalManager();
    const QString path = getOpenFileName(frame(), QStringLiteral("选择图片"), global->lastOpenFilePath(),
        QStringLiteral("图片(*.png *.jpg *.jpeg *.bmp *.tif *.tiff)"));
    if (path.isEmpty() || !alive)
        return QString();
    global->setLastOpenFilePath(QFileInfo(path).path());
    if (!pictureInFile(path).isNull()) // its head alone promises nothing
        return path;
    frame()->tell(QStringLiteral("提示"), pictureFileProblem(path));
    return QString();
}

// ---- one that is there ----

void KWPictureFeature::showObjectMenu(const QPoint &global, int page, int index)
{
    struct Entry {
        const char *text; // null: a line
        Change change;
    };
    static const QVector<Entry> ofPicture = { { "置顶", &Feature::bringToFront },
        { "置底", &Feature::sendToBack }, {}, { "翻转", &Feature::mirror },
        { "透明度", &Feature::askTransparency }, { "顺时针旋转", &Feature::turn },
        { "清除旋转", &Feature::turnBack }, {}, { "删除", &Feature::remove },
        { "替换图片", &Feature::replace } };
    static const QVector<Entry> ofText = { { "删除", &Feature::remove } };
    const int text = 0, picture = 1, type = m_scene->objects()->objectType(page, index);
    if (type != text && type != picture)
        return;
    QMenu *menu = newMenu(view());
    for (const Entry &entry : type == text ? ofText : ofPicture) {
        if (!entry.text) {
            menu->addSeparator();
            continue;
        }
        // popup() returns at once, so an entry may be chosen when another document is shown, where
        // page and index mean something else. A deleted document leaves asked null, which must not
        // match a document() that is null too.
        const Change change = entry.change;
        menu->addAction(QString::fromUtf8(entry.text), this, [=, asked = QPointer<IKWDocument>(document())] {
            if (asked && asked == document())
                (this->*change)(page, index);
        });
    }
    menu->popup(global);
}

QVariant KWPictureFeature::property(int page, int index, int property) const
{
    IKWDocObjectManager *objects = m_scene->objects();
    return objects ? objects->objectProperty(objects->firstChild(page, index), property) : QVariant();
}

void KWPictureFeature::setProperty(int page, int index, int property, const QVariant &value)
{
    m_scene->change(page, [=](IKWDocObjectManager *objects) {
        return objects->setObjectProperty(objects->firstChild(page, index), property, value);
    });
}

// A rotation is read as an angle but written as a turn to be added, so each call goes 90 further.
void KWPictureFeature::turn(int page, int index) { setProperty(page, index, Rotation, 90); }

void KWPictureFeature::turnBack(int page, int index)
{
    // What is written is the difference: at 90, with an upright angle of 0, it is -90. An angle of
    // 0 is left alone.
    const double now = property(page, index, Rotation).toDouble();
    if (now != 0)
        setProperty(page, index, Rotation, property(page, index, Upright).toDouble() - now);
}

void KWPictureFeature::mirror(int page, int index)
{
    m_scene->change(
        page, [=](IKWDocObjectManager *objects) { return objects->mirrorObject(page, index, 0); });
}

void KWPictureFeature::remove(int page, int index)
{
    // The edit ends first, lest an editor stay open on an object that is gone.
    m_scene->endEdit();
    m_scene->change(page, [=](IKWDocObjectManager *objects) { return objects->clearObject(page, index); });
}

// The new picture fills the frame of the old one as far as its shape allows.
void KWPictureFeature::replace(int page, int index)
{
    const QPointer<KWPictureFeature> alive(this);
    const QPointer<IKWDocument> asked(document());
    const QString path = askForPicture();
    if (path.isEmpty() || !alive || !asked || asked != document())
        return;
    const QSize size = lookAtPictureFile(path).pixels;
    m_scene->change(page, [&](IKWDocObjectManager *objects) {
        // Both sides are scaled by one factor until the first meets the frame: 400 x 200 pixels in
        // a frame of 100 x 100 become 100 x 50. A strip of 1000 x 2 would come to 100 x 0.2 and
        // round to a height of 0, hence the qMax() below.
        const QSize shown = QSizeF(size)
                                .scaled(objects->objectRect(page, index).size(), Qt::KeepAspectRatio)
                                .toSize();
        return objects->replaceImage(
            objects->firstChild(page, index), page, path, qMax(1, shown.width()), qMax(1, shown.height()));
    });
}

void KWPictureFeature::askTransparency(int page, int index)
{
    const QPointer<KWPictureFeature> alive(this);
    const QPointer<IKWDocument> asked(document());
    // The dialog counts transparency in percent, the document opacity from 0 to 1: 0.7 becomes 30
    // here, and opacity() makes 0.7 of it again.
    KWSetTransDialog dialog(frame(), qRound(100 - 100 * property(page, index, Opacity).toDouble()));
    if (dialog.exec() == QDialog::Accepted && alive && asked && asked == document())
        setProperty(page, index, Opacity, dialog.opacity());
}
