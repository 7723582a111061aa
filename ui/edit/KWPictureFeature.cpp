#include "ui/edit/KWPictureFeature.h"

#include <QFileInfo>
#include <QPointer>

#include "base/IKWGlobalManager.h"
#include "ui/annot/AnnotGate.h"
#include "ui/edit/PictureFile.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWTools.h"
#include "ui/window/IKWMainWindow.h"
#include "ui/window/KWFixedChildFrame.h"
#include "ui/window/KWFrameRibbon.h"

static const int pictureTool = 39;

KWControlTable KWPictureFeature::controls()
{
    return {
        { "ribb_btn_addImage",
            control(this, &KWPictureFeature::insertPicture).needs(KWRight::Edits).isTool(pictureTool) },
    };
}

void KWPictureFeature::partsMade()
{
    connect(view(), &IKWDocViewScene::objectFinished, frame(), &KWFixedChildFrame::onMoveaction);
}

void KWPictureFeature::insertPicture()
{
    const QPointer<KWPictureFeature> alive(this);
    const QString path = view()->document() && mayChange(view()) ? askForPicture() : QString();
    if (!alive || !view() || !view()->document())
        return;
    if (!path.isEmpty()) {
        view()->setInsertImagePath(path);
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
    if (!pictureSize(path).isEmpty())
        return path;
    frame()->tell(QStringLiteral("提示"), QStringLiteral("图片无法读取：%1").arg(path));
    return QString();
}
