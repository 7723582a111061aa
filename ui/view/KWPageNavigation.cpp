/*
 * Turns button presses, typed text and entries of the page menu into calls on the view and its
 * document. setView has to come first: it connects the menu, and until then document() is null,
 * which the slots check before they touch the view. The table from controls() and the menu lead to
 * the same functions: jumpToPage for page numbers, zoomTo and triggeredShowRate for sizes,
 * triggeredShowMode for layouts, turnBy for rotation. layoutChanged tells listeners when a layout
 * has been set.
 */
#include "ui/view/KWPageNavigation.h"

#include "base/KWLog.h"
#include "document/IKWDocument.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/ViewLayout.h"

using Navigation = KWPageNavigation;

// A second call with the same view would connect it twice, and one menu entry would then run two
// times.
void KWPageNavigation::setView(KWDocViewScene *view)
{
    m_view = view;
    connect(view, &IKWDocViewScene::rightContextMenu, this, &Navigation::onRightContextMenu);
    // The view is the context object, so the connection ends with it and the captured pointer
    // can't outlive it.
    connect(view, &IKWDocViewScene::fullScreenRead, view, [view] { view->switchFullScreenRead(); });
}

// m_view is a QPointer and turns null when the view is destroyed. A document from here also proves
// that there is a view, so callers use m_view after this check alone.
IKWDocument *KWPageNavigation::document() const { return m_view ? m_view->document() : nullptr; }

KWControlTable KWPageNavigation::controls()
{
    // The inner lambdas copy mode and pair, because they run long after controls() has returned.
    const auto zoom = [this](
                          ViewZoomMode mode) { return control([this, mode] { triggeredShowRate(mode); }); };
    const auto layout = [this](int pair) { return control([this, pair] { setLayoutPair(pair); }); };
    KWControlTable table = {
        { "ribb_btn_first", control(this, &Navigation::triggeredHeadPage) },
        { "ribb_btn_pre", control(this, &Navigation::triggeredFrontPage) },
        { "ribb_btn_next", control(this, &Navigation::triggeredNextPage) },
        { "ribb_btn_last", control(this, &Navigation::triggeredTailPage) },
        { "ribb_btn_goto", control(this, &Navigation::onGotoAction).on(textEntered) },

        { "ribb_btn_page_single", layout(OnePageContinuous) },
        { "ribb_btn_page_double", layout(TwoPagesContinuous) },
        { "ribb_btn_page_right", layout(TwoPagesRightContinuous) },
        { "ribb_btn_page_continue", control([this] {
             // Flipping the lowest bit swaps the two layouts of a pair: 2 becomes 3, and 3 becomes
             // 2.
             if (document())
                 triggeredShowMode(m_view->pageLayout() ^ 1);
         }) },
        { "ribb_btn_page_fm", control([this] { triggeredShowMode(TwoPagesRightContinuous); }) },
        { "ribb_btn_page_cover", control([this] {
             if (document())
                 m_view->setCoverMode(!m_view->isCoverMode());
             emit layoutChanged();
         }) },

        { "ribb_btn_page_turnleft", control(this, &Navigation::triggeredLeftTurn) },
        { "ribb_btn_page_turnright", control(this, &Navigation::triggeredRightTurn) },
    };
    for (const char *tab : { "ribb_btn_", "ribb_btn_page_" }) { // the zoom stands in two places
        const auto id = [tab](const char *name) { return QLatin1String(tab) + QLatin1String(name); };
        table[id("zoom")] = control(this, &Navigation::onScaleChange).on(choiceMade);
        table[id("zoomout")] = control(this, &Navigation::onScaleDown);
        table[id("zoomin")] = control(this, &Navigation::onScaleUp);
        table[id("actual")] = zoom(ActualSize);
        table[id("width")] = zoom(FitWidth);
        table[id("height")] = zoom(FitHeight);
        table[id("wh")] = zoom(FitPage);
    }
    // Set after the loop, which assigns whole entries and would wipe keys given earlier.
    table["ribb_btn_zoomin"].keys = "Ctrl++|Ctrl+=";
    table["ribb_btn_zoomout"].keys = "Ctrl+-";
    table["ribb_btn_actual"].keys = "Ctrl+0";
    return table;
}

bool KWPageNavigation::jumpToPage(int page)
{
    if (!document())
        return false;
    // Page 0 leads to page 1, and page 25 of 20 to page 20. The inner qMax keeps the upper bound
    // from falling below the lower one when the page count is 0.
    m_view->gotoPage(qBound(1, page, qMax(1, document()->pageCount())), -1, -1);
    return true;
}

void KWPageNavigation::triggeredHeadPage() { jumpToPage(1); }

void KWPageNavigation::triggeredTailPage()
{
    if (document())
        jumpToPage(document()->pageCount());
}

void KWPageNavigation::triggeredFrontPage()
{
    if (document())
        m_view->turnPage(-1);
}

void KWPageNavigation::triggeredNextPage()
{
    if (document())
        m_view->turnPage(1);
}

void KWPageNavigation::onGotoAction(const QString &text)
{
    bool isNumber = false; // else the box shows the page again
    // The page is limited before it is compared, so 99 typed on the last of 20 pages counts as the
    // page already shown, and the view stays where it is.
    const int page = text.section(QLatin1Char('/'), 0, 0).trimmed().toInt(&isNumber);
    if (document() && isNumber && qBound(1, page, document()->pageCount()) != m_view->currentPage())
        jumpToPage(page);
}

void KWPageNavigation::zoomTo(double zoom)
{
    if (!document() || zoom <= 0)
        return;
    m_view->setZoomMode(FreeZoom); // else the next resize takes it back
    document()->setScale(withinZoomLimits(zoom));
}

void KWPageNavigation::onScaleUp()
{
    if (document())
        zoomTo(double(document()->scale()) + 0.1);
}

void KWPageNavigation::onScaleDown()
{
    // zoomTo ignores zero and less, so the lower bound lets the last step end at smallestZoom
    // instead of doing nothing.
    if (document())
        zoomTo(qMax(smallestZoom, double(document()->scale()) - 0.1));
}

void KWPageNavigation::onScaleChange(const QString &text)
{
    QString number = text.trimmed();
    if (number.endsWith(QLatin1Char('%')))
        number.chop(1);
    // With a scale of 0.7504 the text "75%" differs by only 0.0004 and counts as unchanged.
    // Without this tolerance, entering the rounded value again would go through zoomTo, which ends
    // a mode such as fit to width.
    const double zoom = number.toDouble() / 100;
    if (document() && qAbs(zoom - double(document()->scale())) > 0.001)
        zoomTo(zoom);
}

void KWPageNavigation::triggeredShowRate(int mode)
{
    if (document())
        m_view->setZoomMode(mode);
}

void KWPageNavigation::triggeredShowMode(int layout)
{
    if (!document())
        return;
    m_view->setPageLayout(layout);
    emit layoutChanged();
}

// Layouts come in pairs: even ones run on, the odd one after each shows page by page.
void KWPageNavigation::setLayoutPair(int continuous)
{
    // An odd current layout adds 1: with 2 as the pair the result is 3, still page by page.
    if (document())
        triggeredShowMode(continuous + m_view->pageLayout() % 2);
}

void KWPageNavigation::turnBy(int degrees)
{
    // The sum isn't brought back into one full turn here: 270 and 90 hand 360 to setRotate, 0 and
    // -90 hand it -90.
    if (document())
        document()->setRotate(document()->rotation() + degrees);
}

void KWPageNavigation::triggeredLeftTurn()
{
    KW_INFO(KWLogCommand, QStringLiteral("左旋转"));
    turnBy(-90);
}

void KWPageNavigation::triggeredRightTurn()
{
    KW_INFO(KWLogCommand, QStringLiteral("右旋转"));
    turnBy(90);
}

void KWPageNavigation::onRightContextMenu(int entry)
{
    // Built once and shared by all objects of this class, so the entries take the object as an
    // argument instead of capturing this.
    static const QHash<int, std::function<void(Navigation *)>> entries = {
        { MenuZoomIn, &Navigation::onScaleUp },
        { MenuZoomOut, &Navigation::onScaleDown },
        { MenuOnePage, [](Navigation *pages) { pages->triggeredShowMode(OnePage); } },
        { MenuOnePageContinuous, [](Navigation *pages) { pages->triggeredShowMode(OnePageContinuous); } },
        { MenuActualSize, [](Navigation *pages) { pages->triggeredShowRate(ActualSize); } },
        { MenuFitWidth, [](Navigation *pages) { pages->triggeredShowRate(FitWidth); } },
        { MenuTurnRight, &Navigation::triggeredRightTurn },
        { MenuTurnLeft, &Navigation::triggeredLeftTurn },
        { MenuFullScreen, [](Navigation *pages) { pages->m_view->switchFullScreenRead(); } },
        { MenuLeaveFullScreen, [](Navigation *pages) { pages->m_view->exitFullScreenRead(); } },
    };
    // An entry that isn't in the table gives an empty function, which the test below skips. The
    // document is checked before the call because the full-screen entries use m_view directly.
    const auto run = entries.value(entry);
    if (run && document())
        run(this);
}
