/*
 * Connects the annotation and revision tools with the ribbon, the commands of hosts and the
 * document. The table of tools links them: controls makes a button from each entry,
 * triggeredAnnotPanel gives the manager the pen's style and switches the frame to the matching
 * mouse mode, and setSelectState and cursorState translate the numbers of hosts. Before saving or
 * sealing, the user is asked about hidden annotations on changed pages. maskKeyWord covers hits of
 * a search, widened to the ink seen in the page's picture. Dialogs run an event loop in which the
 * window or the document may go, hence the QPointer checks after them.
 */
#include "ui/annot/KWAnnotFeature.h"

#include <algorithm>
#include <numeric>

#include <QColorDialog>
#include <QFontMetrics>
#include <QMenu>
#include <QPointer>
#include <QToolButton>
#include <QWidgetAction>
#include <QtMath>

#include "base/KWLog.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocTextManager.h"
#include "document/KWShownFont.h"
#include "ui/annot/AnnotGate.h"
#include "ui/annot/AnnotPropSettingDlg.h"
#include "ui/annot/HWWacom.h"
#include "ui/annot/KWAnnotPanel.h"
#include "ui/annot/KWDocViewModAnnot.h"
#include "ui/annot/KWDocViewRevise.h"
#include "ui/annot/KWLinkAnnotDialog.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonControl.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/PageByPage.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

using Feature = KWAnnotFeature;

// hostState: the number by which hosts choose the tool, 0 for none. All else follows from the type.
static const struct {
    const char *id;
    enAnnotType type;
    int hostState;
} tools[] = {
    { "ribb_btn_annot_pen", AnnotPen, 4 },
    { "ribb_btn_annot_range", AnnotRectangle, 3 },
    { "ribb_btn_annot_print_mask", AnnotPrintMask, 16 },
    { "ribb_btn_annot_display_mask", AnnotDisplayMask, 17 },
    { "ribb_btn_annot_circle", AnnotEllipse, 10 },
    { "ribb_btn_annot_line", AnnotLine, 2 },
    { "ribb_btn_annot_arrow", AnnotArrow, 12 },
    { "ribb_btn_annot_free_text", AnnotTextBox, 5 },
    { "ribb_btn_annot_note_box", AnnotNoteBox, 11 },
    { "ribb_btn_annot_polygon", AnnotPolygon, 13 },
    { "ribb_btn_annot_polyline", AnnotPolyline, 14 },
    { "ribb_btn_annot_wacom", AnnotTablet, 15 },
    { "ribb_btn_annot_cloud", AnnotCloud, 18 },
    { "ribb_btn_annot_high_light", AnnotHighlight, 6 },
    { "ribb_btn_annot_under_line", AnnotUnderline, 7 },
    { "ribb_btn_annot_squiggly_line", AnnotSquiggly, 8 },
    { "ribb_btn_annot_strikeout_line", AnnotStrikeout, 9 },
    { "ribb_btn_annot_link", AnnotLink, 19 },
    { "ribb_btn_review_incspacerevise", AnnotIncreaseSpace, 0 },
    { "ribb_btn_review_reducespacerevise", AnnotReduceSpace, 0 },
    { "ribb_btn_review_movebackrevise", AnnotMoveBack, 0 },
    { "ribb_btn_review_moveforwardrevise", AnnotMoveForward, 0 },
    { "ribb_btn_review_annotrevise", AnnotCorrection, 0 },
    { "ribb_btn_review_deleterevise", AnnotDeletion, 0 },
    { "ribb_btn_review_insertrevise", AnnotInsertion, 0 },
    { "ribb_btn_review_replacerevise", AnnotReplacement, 0 },
    { "ribb_btn_review_moverevise", AnnotMovedOut, 0 },
    { "ribb_btn_annot_print_area", AnnotPrintArea, 0 },
};

// Two questions choose among four modes: whether the type marks text, and whether it is a
// revision. Many types share a mode, so a mode alone does not tell the tool.
static int mouseModeOf(int annotType)
{
    if (marksText(annotType))
        return isRevision(annotType) ? ReviseTextTool : MarkTextTool;
    return isRevision(annotType) ? ReviseCharacterTool : AnnotTool;
}

static const char showsRevisions[] = "ribb_btn_review_showrevise";

IKWDocAnnotManager *KWAnnotFeature::annots() const
{
    return document() ? document()->annotManager() : nullptr;
}

bool KWAnnotFeature::hostMayAnnotate() const
{
    return annots() && isPermitted(document(), KWRight::Annotates);
}

bool KWAnnotFeature::agreed(const QString &question)
{
    // A Yes is not enough, as the feature, the view or the document may have gone while the box
    // was open. alive has to be tested before view(), which would otherwise be called on a deleted
    // object.
    const QPointer<KWAnnotFeature> alive(this);
    return KWMessageBox::showMessage(frame(), QStringLiteral("提示"), question,
               KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Information)
        == KWMessageBox::Yes
        && alive && view() && view()->document() && mayAnnotate(view());
}

// ---- the ribbon ----

KWControlTable KWAnnotFeature::controls()
{
    KWControlTable table = {
        { "ribb_btn_annot_setting_line", control([this] { showPen(0, "ribb_btn_annot_setting_line"); }) },
        { "ribb_btn_annot_setting_color", control([this] { showPen(1, "ribb_btn_annot_setting_color"); }) },
        { showsRevisions, control([this] { showRevisions(!view()->isReviseColumnVisible()); }) },
        { "ribb_btn_review_prerevise", control([this] { goToRevision(false); }) },
        { "ribb_btn_review_nextrevise", control([this] { goToRevision(true); }) },
        { "ribb_btn_review_clearrevise", control(this, &Feature::clearRevisions).needs(KWRight::Annotates) },
    };
    for (const auto &tool : tools) {
        const int type = tool.type;
        const auto choose = [this, type] {
            const QPointer<KWAnnotFeature> alive(this);
            if (view()->document() && mayDraw(view(), type))
                triggeredAnnotPanel(type);
            else if (alive && frame()->ribbon())
                frame()->ribbon()->showTool(frame()->currentTool()); // the click has checked the button
        };
        // The print area alone asks for the right to print; the other tools change annotations.
        const KWRight right = type == AnnotPrintArea ? KWRight::Prints : KWRight::Annotates;
        table.insert(tool.id, control(choose).needs(right).isTool(toolOf(type)));
    }
    return table;
}

void KWAnnotFeature::partsMade()
{
    m_pen = new KWAnnotPanel(window());
    m_penMenu = new QMenu(frame());
    auto *action = new QWidgetAction(m_penMenu);
    // The action takes ownership of the panel, and the menu owns the action, so m_pen lives no
    // longer than the menu.
    action->setDefaultWidget(m_pen);
    m_penMenu->addAction(action);
    m_ink = new HWWacom(view());
    view()->addLayer(m_ink);
    connect(m_pen, &KWAnnotPanel::colorChosen, this, &Feature::showPenColor);
    connect(view(), &IKWDocViewScene::rightAnnotMenu, this, &Feature::onRightAnnotMenu);
    connect(view(), &IKWDocViewScene::addLinkAnnot, this, &Feature::onAddLinkAnnot);
    connect(view(), &IKWDocViewScene::rightContextMenu, this, [this](int entry) {
        if (entry == MenuClearAnnots)
            triggeredClearAnnot();
    });
}

void KWAnnotFeature::documentShown()
{
    if (!annots())
        return;
    // The manager gets a pointer to the panel's own style, not one made for it, so documentEnds
    // has to take it back.
    annots()->setAnnotStyle(m_pen->currentPen());
    connect(annots(), &IKWDocAnnotManager::addAnnotSuccess, frame(), &IKWChildFrame::OnAddAnnot);
    connect(annots(), &IKWDocAnnotManager::deleteAnnotSuccess, frame(), &IKWChildFrame::OnDeleteAnnot);
    // hiddenAnnots looks through these pages only: a hidden annotation on a page where nothing
    // changed raises no question.
    connect(
        annots(), &IKWDocAnnotManager::annotChanged, this, [this](int page) { m_changedPages.insert(page); });
    connect(
        document(), &IKWDocument::pagesRenumbered, this, [this](const std::function<int(int)> &newNumber) {
            // The set has to follow the pages: when page 5 becomes 4, {5} turns into {4}. Numbers
            // below 1 may stay in it, as hiddenAnnots passes over them.
            QSet<int> pages;
            for (const int page : qAsConst(m_changedPages))
                pages.insert(newNumber(page));
            m_changedPages = pages;
        });
}

void KWAnnotFeature::documentEnds()
{
    if (annots())
        annots()->setAnnotStyle(nullptr); // the pen goes with the window
    m_changedPages.clear();
    m_saved.clear();
    m_sealed.clear();
}

// ---- what is hidden, but there ----

bool KWAnnotFeature::maySave() { return mayTakeHidden(QStringLiteral("保存"), &m_saved); }

bool KWAnnotFeature::maySeal()
{
    const bool may = mayTakeHidden(QStringLiteral("盖章"), &m_sealed);
    // What was accepted for sealing is not asked about again on saving. The reverse does not hold:
    // annotations accepted for saving are asked about once more before a seal.
    if (may)
        m_saved |= m_sealed; // what is sealed is stored at once
    return may;
}

QList<stAnnotProp> KWAnnotFeature::hiddenAnnots() const
{
    QList<stAnnotProp> hidden;
    for (const int page : m_changedPages) {
        for (const stAnnotProp &annot : page > 0 ? annots()->listAnnots(page) : QList<stAnnotProp>())
            if (!annot.visible)
                hidden.append(annot);
    }
    return hidden;
}

bool KWAnnotFeature::mayTakeHidden(const QString &verb, QSet<kwpw_annot *> *accepted)
{
    const QList<stAnnotProp> hidden = annots() ? hiddenAnnots() : QList<stAnnotProp>();
    // The question comes when at least one hidden annotation is new to the accepted set, and then
    // it counts all of them: with one accepted and one new, it says 2. An empty list passes at
    // once.
    const auto isAccepted = [&](const stAnnotProp &annot) { return accepted->contains(annot.handle); };
    if (std::all_of(hidden.begin(), hidden.end(), isAccepted))
        return true;
    const QPointer<KWAnnotFeature> alive(this);
    // Deleting is offered only where the document grants annotating; 0 leaves that button out.
    const int deletes = document()->grants(KWRight::Annotates) ? KWMessageBox::No : 0;
    KWMessageBox question(frame(), QStringLiteral("提示"),
        QStringLiteral("有 %1 条批注在列表中隐藏了，但仍在文件中。\n%2后，他人仍能看到。")
            .arg(hidden.size())
            .arg(verb),
        KWMessageBox::Yes | deletes | KWMessageBox::Cancel, KWMessageBox::Warning);
    question.setButtonText(KWMessageBox::Yes, QStringLiteral("保留并%1").arg(verb));
    question.setButtonText(KWMessageBox::No, QStringLiteral("删除这些批注"));
    question.setDefaultButton(KWMessageBox::Cancel);
    const int answer = question.exec();
    if (!alive || !annots())
        return false;
    // Listed afresh, since handles from before the question may be out of date by now.
    if (answer == KWMessageBox::Yes)
        for (const stAnnotProp &annot : hiddenAnnots())
            accepted->insert(annot.handle);
    return answer == KWMessageBox::Yes || (answer == KWMessageBox::No && deleteHidden());
}

bool KWAnnotFeature::deleteHidden()
{
    const QPointer<KWAnnotFeature> alive(this);
    if (!mayAnnotate(view()) || !alive || !annots())
        return false;
    bool deleted = true;
    // Deletes one and lists again, so that no handle from before a deletion is used after it. The
    // loop must end at the first failure, or it would meet the same annotation again and again.
    for (QList<stAnnotProp> left = hiddenAnnots(); deleted && !left.isEmpty(); left = hiddenAnnots())
        deleted = annots()->deleteAnnot(left.first().handle);
    view()->layer<KWDocViewModAnnot>()->clearSelection();
    view()->reloadPages(-1);
    if (!deleted)
        frame()->tell(QStringLiteral("提示"), QStringLiteral("有批注无法删除。"));
    return deleted;
}

void KWAnnotFeature::updateControls(int parts)
{
    if ((parts & Controls::All) == Controls::All)
        showPenColor();
}

void KWAnnotFeature::triggeredAnnotPanel(int annotType)
{
    if (!annots() || !m_pen)
        return;
    annots()->setAnnotStyle(m_pen->currentPen());
    // A type that is not in the table leaves the tool as it is; only the manager's style has been
    // set by then.
    for (const auto &tool : tools) {
        if (tool.type != annotType)
            continue;
        m_pen->setAnnotType(annotType);
        if (isRevision(annotType))
            showRevisions(true);
        frame()->setTool(mouseModeOf(annotType), toolOf(annotType));
        if (annotType == AnnotPrintMask || annotType == AnnotDisplayMask)
            view()->layer<KWDocViewModAnnot>()->selectAnnotsByType(annotType, true);
    }
}

// Width and colour of the pen, below the button that asks for them.
void KWAnnotFeature::showPen(int page, const char *control)
{
    auto *button = frame()->ribbonBar()
        ? frame()->ribbonBar()->findChild<KWRibbonControl *>(QLatin1String(control))
        : nullptr;
    if (!button || !m_pen)
        return;
    QAction *action = m_penMenu->actions().first();
    m_penMenu->removeAction(action); // else the menu keeps the size of the other page
    m_pen->showControlsFor(page);
    m_penMenu->addAction(action);
    forgetPointer(button->widget());
    m_penMenu->popup(button->widget()->mapToGlobal(QPoint(0, button->widget()->height())));
}

void KWAnnotFeature::showPenColor()
{
    auto *control = frame()->ribbonBar()
        ? frame()->ribbonBar()->findChild<KWRibbonControl *>(QStringLiteral("ribb_btn_annot_setting_color"))
        : nullptr;
    // rgb() drops the transparency, so the button shows the full colour even when the pen is pale.
    if (control && m_pen)
        control->tintPicture(QColor(m_pen->currentPen()->color.rgb()));
}

// ---- what is there ----

void KWAnnotFeature::onRightAnnotMenu(QPoint global, int annotType)
{
    const QPoint place = view()->viewport()->mapFromGlobal(global);
    const int page = view()->pageAt(place);
    // The point on the page is worked out now and copied into the entries, so they still mean the
    // same spot if the view scrolls before one is chosen.
    const QPointF point = view()->viewportToPagePoint(page, place);
    if (page < 1 || annotType == AnnotPreSeal) // that one is about signing
        return;
    QMenu *menu = newMenu(view());
    // popup returns at once and an entry runs later. Page and point belong to the document shown
    // now, so the entry does nothing once another one has taken its place.
    const auto offer = [&](const QString &text, const std::function<void()> &run) {
        menu->addAction(text, this, [this, run, asked = QPointer<IKWDocument>(document())] {
            if (asked && asked == document())
                run();
        });
    };
    if (!annotHas(annotType, AnnotTrait::Stamp))
        offer(QStringLiteral("属性设置"), [=] {
            // Looked up when the entry runs, not when the menu opens; if nothing is found at the
            // point, no dialog comes.
            stAnnotProp annot;
            if (annots()->annotInfoAt(point.x(), point.y(), page, &annot))
                AnnotPropSettingDlg(annot, view()).exec();
        });
    offer(QStringLiteral("删除"), [=] {
        const QPointer<KWAnnotFeature> alive(this);
        if (!mayAnnotate(view()) || !alive)
            return;
        annots()->deleteAnnot(point.x(), point.y(), page);
        view()->reloadPages(page);
    });
    menu->popup(global);
}

void KWAnnotFeature::onAddLinkAnnot(const QVector<QPoint> &points, int page)
{
    const QPointer<KWAnnotFeature> alive(this);
    // The points belong to the document that is shown when the dialog opens, so they must not go
    // into another one that replaced it meanwhile.
    const QPointer<IKWDocument> asked(document());
    KWLinkAnnotDialog dialog(window());
    if (dialog.exec() != QDialog::Accepted || !alive || !asked || asked != document())
        return;
    int kind = 0;
    QString target, resource;
    if (!dialog.linkAction(&kind, &target, &resource))
        frame()->tell(QStringLiteral("提示"), QStringLiteral("没有关联可用资源,创建链接失败！"));
    else if (annots()->addLinkAnnot(points, page, kind, target, resource))
        view()->reloadPages(page);
    else
        showStatusTip(QStringLiteral("链接添加失败"), view());
}

void KWAnnotFeature::triggeredClearAnnot()
{
    // agreed may return after this object is gone, so alive is read before view() is used, and
    // once more after mayAnnotate.
    const QPointer<KWAnnotFeature> alive(this);
    if (!annots() || !agreed(QStringLiteral("您确定删除所有批注吗？")) || !alive || !mayAnnotate(view())
        || !alive)
        return;
    annots()->deleteAnnots(0);
    view()->layer<KWDocViewModAnnot>()->clearSelection();
    view()->reloadPages(-1);
    KW_INFO(KWLogCommand, QStringLiteral("清空所有批注"));
}

// ---- marks for changes of the text ----

void KWAnnotFeature::showRevisions(bool shown)
{
    view()->setReviseColumnVisible(shown);
    frame()->updateControlProp(QLatin1String(showsRevisions), QStringLiteral("checked"), shown);
}

void KWAnnotFeature::goToRevision(bool next)
{
    // The column is opened first, so that the revision stepped to can be seen in it.
    showRevisions(true);
    view()->layer<KWDocViewRevise>()->step(next ? 1 : -1);
}

void KWAnnotFeature::clearRevisions()
{
    if (annots() && agreed(QStringLiteral("您确定删除所有修订吗？")) && annots()->deleteRevise(0))
        view()->reloadPages(-1);
}

// ---- for hosts ----

KWCommandTable KWAnnotFeature::commands()
{
    return {
        { "SetSelectState", command(KWRight::None, this, &Feature::setSelectState) },
        { "CursorState", command(KWRight::None, [this] { return cursorState(); }) },
        { "SetPostilPenColor",
            command(KWRight::None,
                [this] {
                    if (m_pen)
                        m_pen->on_selected_textcolor(6);
                }) },
        { "addTextAnnot", command(KWRight::Annotates, this, &Feature::addTextAnnot) },
        { "deleteAnnot", command(KWRight::Annotates, this, &Feature::deleteAnnotAt) },
        { "maskKeyWord", command(KWRight::Annotates, this, &Feature::maskKeyWord) },
    };
}

bool KWAnnotFeature::setSelectState(int state)
{
    KW_INFO(KWLogCommand, QStringLiteral("SetSelectState: %1").arg(state));
    if (!view())
        return true;
    // Choosing text changes nothing in the document and needs no right. That is why the command is
    // registered without one and hostMayAnnotate is asked below, for the annotation tools only.
    if (state == 1) {
        frame()->setTool(TextTool, 1);
        return true;
    }
    // A state of 4 finds the pen. The test for state > 0 keeps 0 from matching the revision tools,
    // whose number is 0. A known state without the right to annotate leaves the present tool; an
    // unknown one goes on to onMoveaction.
    for (const auto &tool : tools) {
        if (state > 0 && tool.hostState == state) {
            if (hostMayAnnotate())
                triggeredAnnotPanel(tool.type);
            return true;
        }
    }
    frame()->onMoveaction();
    return true;
}

void KWAnnotFeature::setPenWidth(int width)
{
    if (m_pen && width >= 0)
        m_pen->setWidth(width);
}

int KWAnnotFeature::cursorState() const
{
    const int mode = view() ? view()->mouseMode() : 0, other = 6;
    if (mode == TextTool)
        return 1;
    // The way back from setSelectState. Tools that share a mouse mode are told apart by the
    // frame's current tool. When no entry fits, the result is 6 in AnnotTool mode and 0 in the
    // others.
    for (const auto &tool : tools)
        if (tool.hostState > 0 && mouseModeOf(tool.type) == mode
            && toolOf(tool.type) == frame()->currentTool())
            return tool.hostState;
    return mode == AnnotTool ? other : 0;
}

void KWAnnotFeature::addTextAnnot(int page, const QString &text, const QString &fontName,
    const QString &fontSize, int x, int y, const QString &colour)
{
    if (!annots())
        return;
    stAnnotParam style;
    style.type = AnnotTextBox;
    // Both kinds of line ends give the same lines: "A\r\nB" and "A\nB" become "A" and "B".
    style.contents = QString(text).remove(QLatin1Char('\r')).split(QLatin1Char('\n'));
    style.textcolor = QColor(colour);
    style.fontname = fontName;
    if (fontSize.toInt() > 0)
        style.fontsize = fontSize.toInt();
    // Measured in the font that shownFont gives, as that may differ from the one asked for. A text
    // of 80 by 16 at (10, 20) gets a box that ends at (90, 41), with the 5 added below.
    const QSize size = QFontMetrics(shownFont(QFont(fontName, style.fontsize))).boundingRect(text).size();
    stAnnotParam *before = annots()->annotStyle();
    annots()->setAnnotStyle(&style);
    annots()->addAnnotation({ QPoint(x, y), QPoint(x + size.width(), y + size.height() + 5) }, page);
    annots()->setAnnotStyle(before); // the manager keeps the pointer
    view()->reloadPages(page);
}

bool KWAnnotFeature::insertHandWriting(int page, int x, int y, int width, int height, int sourceWidth,
    int sourceHeight, int penWidth, const QString &points)
{
    if (!annots())
        return false;
    m_pen->currentPen(); // the annotation tells who wrote
    return m_ink->insertHandWriting(page, x, y, width, height, sourceWidth, sourceHeight, penWidth, points);
}

void KWAnnotFeature::deleteAnnotAt(int page, int x, int y)
{
    if (!annots())
        return;
    annots()->deleteAnnot(x, y, page);
    view()->reloadPages(page);
}

// Which pixels differ from the paper, that is, from the lightest one.
static QImage inkOf(const QImage &picture)
{
    // Grey values with one byte for each pixel let the loops below walk the scan lines directly.
    // Taking the lightest pixel as paper allows for scans on grey or yellowed sheets.
    QImage ink = picture.convertToFormat(QImage::Format_Grayscale8);
    int paper = 0;
    for (int y = 0; y < ink.height(); ++y)
        paper = qMax<int>(paper, *std::max_element(ink.constScanLine(y), ink.constScanLine(y) + ink.width()));
    const int visible = 64;
    // The bytes become flags: with paper at 250, pixels up to 185 turn into 1 and those from 186
    // on into 0.
    for (int y = 0; y < ink.height(); ++y)
        for (uchar *pixel = ink.scanLine(y), *end = pixel + ink.width(); pixel != end; ++pixel)
            *pixel = *pixel + visible < paper;
    return ink;
}

// Turns the page so that such a line stands level, at its upper left corner.
static QTransform levelFor(const QSizeF &page, int turn)
{
    // turn counts quarter turns. The rotation moves the page off the origin, and the shift brings
    // it back: with turn 1, a page of 600 by 800 becomes 800 by 600, and (x, y) goes to (y, 600 -
    // x).
    const QTransform turned = QTransform().rotate(-90 * turn);
    const QRectF around = turned.mapRect(QRectF(QPointF(), page));
    return turned * QTransform::fromTranslate(-around.x(), -around.y());
}

// The text of a scan stands only about where its ink does, and letters reach beyond their line. Has the place
// of these letters grow until none of them is cut through, and to the end of the word that it ends in. All
// places are on the level page.
static QRectF withInk(IKWDocument *document, int page, const QTransform &level, const QVector<QRectF> &letters,
    bool endsWord)
{
    QRectF place;
    for (const QRectF &letter : letters)
        place |= letter;
    // The picture is taken with a margin of one line height at the sides and half of one above and
    // below, cut to the page. Letters from 100 to 160 across and 40 to 60 down give an area from
    // 80 to 180 and 30 to 70.
    const qreal zoom = 2, height = place.height();
    const QRect area = place.adjusted(-height, -height / 2, height, height / 2).toAlignedRect()
        & level.mapRect(QRect(QPoint(), document->pageSize(page))); // whole pixels, as the picture has them
    const QRectF there = level.inverted().mapRect(QRectF(area));
    // First undoes the document's rotation, then turns as level does. The shift of level is left
    // out, because QImage::transformed moves its result to the origin anyway.
    const QTransform turned = QTransform().rotate(-document->rotation()) // which the picture has, too
        * QTransform(level.m11(), level.m12(), level.m21(), level.m22(), 0, 0);
    const QImage ink = inkOf(document->getPageImage(page, there, float(zoom)).transformed(turned));
    // Nothing can be measured without a picture or a height, so the place of the letters is
    // returned as it is.
    if (ink.isNull() || height <= 0)
        return place;
    const QRect room = ink.rect();
    // From here on, coordinates are pixels of the picture: a place that starts at 100 in an area
    // that starts at 80 begins at (100 - 80) * 2 = 40.
    QRect covered = QRectF((place.topLeft() - area.topLeft()) * zoom, place.size() * zoom).toAlignedRect()
        & room;
    // Strips may reach beyond the picture, at its right edge for one; pixels outside count as
    // empty and are not read.
    const auto hasInk = [&](const QRect &strip) {
        for (int y = strip.top(); y <= strip.bottom(); ++y)
            for (int x = strip.left(); x <= strip.right(); ++x)
                if (room.contains(x, y) && ink.constScanLine(y)[x])
                    return true;
        return false;
    };
    const auto cutsLetters = [&](int y) { // what stands between them, as the lines of a table, goes on
        return std::any_of(letters.cbegin(), letters.cend(), [&](const QRectF &one) {
            const int left = qFloor((one.left() - area.left()) * zoom);
            return hasInk({ left, y, qCeil(one.width() * zoom) + 1, 1 });
        });
    };
    const int letter = qRound(height * zoom * 0.6), little = qMax(1, letter / 3), gap = qMax(1, letter / 4);
    // Letters that begin above or below; a line of a table would go on.
    for (int i = 0; i < little && cutsLetters(covered.top()); ++i)
        covered.setTop(qMax(0, covered.top() - 1));
    for (int i = 0; i < little && cutsLetters(covered.bottom()); ++i)
        covered.setBottom(qMin(room.bottom(), covered.bottom() + 1));
    // Left and right come after top and bottom, because their strips use the height that these
    // have reached.
    for (int i = 0; i < little && hasInk({ covered.left(), covered.top(), 1, covered.height() }); ++i)
        covered.setLeft(qMax(0, covered.left() - 1));
    const int most = endsWord ? 2 * letter : little, reach = endsWord ? gap : 1;
    for (int i = 0; i < most && hasInk({ covered.right(), covered.top(), reach, covered.height() }); ++i)
        covered.setRight(qMin(room.right(), covered.right() + 1));
    covered = covered.adjusted(-1, -1, 1, 1) & room; // the edges of letters are paler
    // Back to px of the level page. The union keeps the result from being smaller than the
    // letters, even where the picture was cut at the edge of the page.
    return QRectF(covered.x() / zoom + area.x(), covered.y() / zoom + area.y(), covered.width() / zoom,
        covered.height() / zoom)
        .united(place);
}

// Whether no letter of the same word follows on the page.
static bool endsWord(const stTextChars &hit, const stTextChars &text, const QTransform &level)
{
    // The hit is found again in the page's text by place and code, since a hit does not tell what
    // follows it. It must not be empty; maskKeyWord skips such hits.
    const auto last = std::find_if(text.begin(), text.end(), [&](const stTextChar &letter) {
        return letter.rect == hit.last().rect && letter.code == hit.last().code;
    });
    // Chinese and related scripts set no spaces between words, so growing to the next gap would
    // swallow the neighbours. Such hits are never taken as the end of a word.
    const int chinese = 0x2e80;
    if (hit.last().code >= chinese)
        return false;
    if (last == text.end() || last + 1 == text.end() || !QChar::isLetterOrNumber(uint((last + 1)->code)))
        return true;
    // A next letter further left stands in a new line. In the same line, a gap above a quarter of
    // the height parts two words: more than 5 px for letters 20 px high.
    const QRectF here = level.mapRect(last->rect), next = level.mapRect((last + 1)->rect);
    // A scan's text may have no spaces.
    return next.left() < here.left() || next.left() - here.right() > here.height() / 4;
}

// All letters that stand in a line with this place: other fonts and sizes reach higher or lower. Much larger
// ones are a watermark behind many lines.
static QVector<QRectF> lineOf(const QRectF &place, const stTextChars &text, const QTransform &level)
{
    // The place itself comes first, so the line is not empty even if no letter fits.
    QVector<QRectF> line = { place };
    for (const stTextChar &letter : text) {
        const QRectF rect = level.mapRect(letter.rect);
        // For a place from 100 to 120, a letter from 95 to 125 shares 20 and joins; one from 112
        // to 132 shares 8, not more than half of 20, and belongs to the next line. Letters 80 px
        // high or more are left out.
        const qreal shared = qMin(rect.bottom(), place.bottom()) - qMax(rect.top(), place.top());
        if (shared > qMin(rect.height(), place.height()) / 2 && rect.height() < 4 * place.height())
            line.append(rect);
    }
    return line;
}

// A word may go on in the next line, or column: each part has a place of its own.
static QList<stTextChars> partsOf(const stTextChars &hit, const QTransform &level)
{
    QList<stTextChars> parts;
    QRectF before;
    for (const stTextChar &letter : hit) {
        const QRectF here = level.mapRect(letter.rect);
        // A new part begins only where a letter neither overlaps the one before in height nor
        // stands above or below it. The jump from the end of a line to the start of the next one
        // does both; letters stacked in a column stay together.
        const bool isBeside = here.top() < before.bottom() && here.bottom() > before.top(),
                   isBelow = here.left() < before.right() && here.right() > before.left();
        if (parts.isEmpty() || (!isBeside && !isBelow))
            parts.append(stTextChars());
        parts.last().append(letter);
        before = here;
    }
    return parts;
}

bool KWAnnotFeature::maskKeyWord(const QString &keyword, int extent)
{
    enum { Hit = 0, Line = 2, Page = 3 };
    IKWDocTextManager *text = document() ? document()->textManager() : nullptr;
    if (!text || (extent != Hit && extent != Line && extent != Page) || !annots())
        return false;
    // Pages count from 1, so a document of three pages gives 1, 2, 3.
    QVector<int> pages(document()->pageCount());
    std::iota(pages.begin(), pages.end(), 1);
    QList<stTextChars> hits;
    const auto search = [&](int page) {
        hits += text->searchPage(page, keyword, false, false);
        return true;
    };
    const QPointer<KWAnnotFeature> alive(this);
    // All hits are gathered before the first mask is made. A search that did not run to its end
    // makes none, so a document is not left masked on some pages only.
    if (PageByPage::of(view())->read(pages, QStringLiteral("正在查找"), search) != PageByPage::Done || !alive)
        return false;
    QVector<QPair<int, QRectF>> places;
    for (const stTextChars &hit : hits) {
        if (hit.isEmpty())
            continue;
        const int page = hit.first().page;
        const QRectF whole(QPointF(), QSizeF(document()->pageSize(page)));
        if (extent == Page) {
            if (places.isEmpty() || places.last().first != page) // hits come in their order
                places.append({ page, whole });
            continue;
        }
        // The steps below work on the page turned so that the hit reads from left to right; the
        // masks are turned back at the end. The first letter's turn is used for the whole hit.
        const QTransform level = levelFor(whole.size(), hit.first().turn);
        const stTextChars letters = text->getText(page);
        const QList<stTextChars> parts = partsOf(hit, level);
        for (const stTextChars &part : parts) {
            QRectF word;
            for (const stTextChar &character : part)
                word |= level.mapRect(character.rect);
            QVector<QRectF> covered = extent == Line ? lineOf(word, letters, level) : QVector<QRectF> { word };
            // Lowered by an eighth of the height: a letter 16 px high reaches 2 px further down.
            for (QRectF &letter : covered) // their tails hang lower than their line
                letter.setBottom(letter.bottom() + letter.height() / 8);
            // Only the part with the hit's last letter may grow to the end of the word; a part
            // that breaks off at the end of a line has its rest in the next part. Whole lines need
            // no such growth.
            const bool isLast = part.last().rect == hit.last().rect;
            QRectF place = withInk(
                document(), page, level, covered, extent == Hit && isLast && endsWord(hit, letters, level));
            // Keeps the height that was found and spans the level page from edge to edge.
            if (extent == Line)
                place = QRectF(0, place.top(), level.mapRect(whole).width(), place.height());
            places.append({ page, level.inverted().mapRect(place) });
        }
    }
    // All masks go to the manager in one call. Without a hit there is nothing to add, and the
    // method returns false.
    const bool done = !places.isEmpty() && annots()->addMasks(places, AnnotKeywordMask);
    if (!alive || !document())
        return false;
    view()->reloadPages(-1);
    // The masked pages are searched once more, so the result rests on what can still be found
    // there and not on addMasks alone.
    const auto isLeft = [&](const QPair<int, QRectF> &place) {
        return !text->searchPage(place.first, keyword, false, false).isEmpty();
    };
    return done && std::none_of(places.cbegin(), places.cend(), isLeft); // true: none is left to be read
}
