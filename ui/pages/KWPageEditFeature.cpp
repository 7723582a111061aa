/*
 * Puts a grid of pages in the place of the document view while the page tab of the ribbon is
 * current. showTab() switches between the two, and scene() builds the grid on first need. The
 * controls of the tab pass their work on to the grid, while changeControls() wraps zoom and export
 * controls of others so that they act on the grid while it is visible. followRibbon() has to run
 * again and again, since the bar that reports the tabs can be replaced.
 */
#include "ui/pages/KWPageEditFeature.h"

#include <utility>

#include <QLayout>

#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/pages/PageEditScene.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/view/KWDocViewScene.h"

// Smaller first, then larger: showZoom() picks the entry by whether the step is above 0.
static const char *const zoomControls[] = { "ribb_btn_page_zoomout", "ribb_btn_page_zoomin" };
// The index is the drag mode that the button sets, so the order must match the modes of
// PageEditScene.
static const char *const dragControls[] = { "ribb_btn_movepage", "ribb_btn_copypage", "ribb_btn_exchange" };

KWControlTable KWPageEditFeature::controls()
{
    // Wraps an operation of the grid as a control that needs the right to edit. The operations
    // return different types, hence the generic parameter.
    const auto edits = [this](auto operation) {
        return control([this, operation] {
            using Answer = decltype(operation(scene()));
            // Without a document the grid is not even built, and the answer is an empty value of
            // the operation's own type: false for a bool, nothing for void.
            return document() ? operation(scene()) : Answer();
        }).needs(KWRight::Edits);
    };
    KWControlTable table = {
        { "ribb_btn_page_insertempty", edits([](PageEditScene *pages) { pages->insertEmptyPages(); }) },
        { "ribb_btn_page_insertfile", edits([](PageEditScene *pages) { pages->insertFile(); }) },
        { "ribb_btn_page_replacepage", edits([](PageEditScene *pages) { pages->replacePages(); }) },
        { "ribb_btn_page_appendfile", edits([](PageEditScene *pages) { pages->appendFile(); }) },
        { "ribb_btn_page_extractpage",
            edits([](PageEditScene *pages) { return pages->extractPages(); }).needs(KWRight::Exports) },
        { "ribb_btn_page_clippage", edits([](PageEditScene *pages) { return pages->clipPages(); }) },
        { "ribb_btn_page_deletepage", edits([](PageEditScene *pages) { pages->deletePages(); }) },
        { "ribb_btn_page_turnleft_page", edits([](PageEditScene *pages) { pages->rotatePages(-90); }) },
        { "ribb_btn_page_turnright_page", edits([](PageEditScene *pages) { pages->rotatePages(90); }) },
    };
    // These stand apart from the table above because they need no document and change only the
    // mode.
    for (int mode = 0; mode < 3; ++mode)
        table.insert(QLatin1String(dragControls[mode]),
            control([this, mode] { setDragMode(mode); }).needs(KWRight::Edits));
    return table;
}

PageEditScene *KWPageEditFeature::scene()
{
    if (!m_scene) {
        m_scene = new PageEditScene(window(), frame()->centralWidget());
        // Hidden before it joins the layout, so that building it for a mere control does not show
        // it beside the view. Only showTab() makes it visible.
        m_scene->hide();
        frame()->centralWidget()->layout()->addWidget(m_scene);
        m_scene->setDocument(document());
        // The grid is the context of this connection, which therefore ends with it.
        connect(view(), &IKWDocViewScene::pageAskedFor, m_scene, [this](int page) { // in a panel, say
            if (m_scene->isVisible())
                m_scene->scrollTo(page);
        });
        connect(m_scene, &PageEditScene::zoomed, this, &KWPageEditFeature::showZoom);
        connect(view(), &IKWDocViewScene::pagesReloaded, m_scene, &PageEditScene::contentChanged);
    }
    return m_scene;
}

// While the grid shows, its pictures become larger and smaller, by the keys of the pages, too, and what is
// exported are the pages chosen there.
void KWPageEditFeature::changeControls(KWControlTable *all)
{
    for (const char *id : { "ribb_btn_zoomout", "ribb_btn_zoomin", zoomControls[0], zoomControls[1] }) {
        KWControl &row = (*all)[QLatin1String(id)];
        const int step = QByteArray(id).endsWith("in") ? 1 : -1;
        // The former action is kept in the closure and runs whenever the grid is not visible.
        // Whether it is gets decided at each call, not when the table is made.
        row.run = [this, step, run = row.run](const QString &text) {
            if (!m_scene || !m_scene->isVisible())
                return run(text);
            m_scene->zoomBy(step);
            return true;
        };
    }
    // Changes a row only if the table has it. With the grid hidden or no page selected in it, the
    // former action runs.
    const auto exportChosen = [=](const char *id, auto extract) {
        const auto row = all->find(QLatin1String(id));
        if (row != all->end())
            row->run = [this, extract, run = row->run](const QString &text) {
                const bool chosen = m_scene && m_scene->isVisible() && !m_scene->selectedPages().isEmpty();
                return chosen ? extract(m_scene) : run(text);
            };
    };
    exportChosen("ribb_menu_export", [](PageEditScene *pages) { return pages->extractPages(); });
    exportChosen("ribb_menu_exportImg", [](PageEditScene *pages) { return pages->extractPictures(); });
}

void KWPageEditFeature::showZoom()
{
    if (!m_scene || !m_scene->isVisible())
        return frame()->ribbon()->showZoom();
    // A step of -1 picks the control for smaller and 1 the one for larger; each is enabled as long
    // as the grid can still go that way.
    for (const int step : { -1, 1 })
        frame()->updateControlProp(QLatin1String(zoomControls[step > 0]), QStringLiteral("enabled_range"),
            m_scene->canZoomBy(step), QStringLiteral("enabled"));
}

void KWPageEditFeature::setDragMode(int mode)
{
    // May build the grid, so that a mode chosen before it is first shown is not lost.
    scene()->setDragMode(mode);
    updateControls(Controls::Tools);
}

void KWPageEditFeature::documentShown() { followRibbon(); }

void KWPageEditFeature::documentEnds()
{
    // The grid itself is kept, but must let go of the document.
    if (m_scene)
        m_scene->setDocument(nullptr);
}

// The ribbon may be another one than before.
void KWPageEditFeature::followRibbon()
{
    // This runs with every update of the controls. Without the unique connection, showTab() would
    // be called several times for one change of tab; that check works for a member function but
    // not for a lambda.
    if (KWRibbonBar *bar = frame()->ribbonBar())
        connect(bar, &KWRibbonBar::pageIndexChanged, this, &KWPageEditFeature::showTab, Qt::UniqueConnection);
}

void KWPageEditFeature::updateControls(int parts)
{
    followRibbon();
    if (parts & Controls::Zoom && m_scene && m_scene->isVisible())
        showZoom();
    if (!(parts & Controls::Tools) || !frame()->ribbon())
        return;
    // Asks m_scene and not scene(), since a mere update must not build the grid. Until there is
    // one, Move is shown as checked.
    const int mode = m_scene ? m_scene->dragMode() : PageEditScene::Move;
    for (int i = 0; i < 3; ++i)
        frame()->ribbon()->set(QLatin1String(dragControls[i]), QStringLiteral("checked"), i == mode);
}

void KWPageEditFeature::showTab(int index)
{
    const QWidget *tab = frame()->ribbonBar()->tabAt(index);
    const bool edits = document() && tab && tab->objectName() == QLatin1String("ribbon_tab_page");
    // Going from one ordinary tab to another changes nothing. Past this line there is either a tab
    // to show the grid for or a grid to hide.
    if (!edits && (!m_scene || m_scene->isHidden()))
        return;
    if (edits)
        view()->finishAnnotDrawing(); // a page shows what is being typed only when it is done
    view()->setVisible(!edits);
    scene()->setVisible(edits);
    const int page = view()->currentPage();
    // If the grid was last opened at page 5 and the view is still there, it keeps its place; if
    // the view has gone on to page 8, it scrolls there. On leaving the grid, m_readPage is not
    // touched.
    if (edits && std::exchange(m_readPage, page) != page) // else he goes on where he was in the grid
        m_scene->scrollTo(page);
    for (const char *id : { "zoom", "actual", "width", "height", "wh" }) // of pages that are not seen
        frame()->updateControlProp(QLatin1String("ribb_btn_page_") + QLatin1String(id),
            QStringLiteral("enabled_grid"), !edits, QStringLiteral("enabled"));
    // Has to follow the change of visibility, by which showZoom() decides whose zoom to show.
    showZoom();
    (edits ? static_cast<QWidget *>(m_scene) : view())->setFocus();
}
