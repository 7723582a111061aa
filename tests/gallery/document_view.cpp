// A document in the page view: `ui-gallery FILE`. The keys 0 to 5 choose the page layout, W, H, P and A the
// width, the height, the whole page and the actual size, R turns, T selects text, F finds what was last
// copied.
#include "tests/gallery/pages.h"

#include <QClipboard>
#include <QKeyEvent>
#include <QGuiApplication>
#include <QVBoxLayout>

#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/window/SharedLayers.h"

namespace {

// Shows one document in a view that fills the window, and turns keys into calls on the view or the
// document. The title follows page and scale through their signals.
class DocumentWindow : public QWidget {
public:
    explicit DocumentWindow(IKWDocument *document)
        : m_document(document)
        , m_view(new KWDocViewScene(nullptr, this))
    {
        addSharedLayers(m_view);
        auto *box = new QVBoxLayout(this);
        box->setContentsMargins(0, 0, 0, 0);
        box->addWidget(m_view);
        resize(1000, 800);
        m_view->setDocument(document);
        // 1 is the fit to the width, the same number that the key W sends below.
        m_view->setZoomMode(1);
        m_view->renderVisiblePages();
        m_view->runOpenActions();
        connect(m_view, &KWDocViewScene::fullScreenRead, m_view, [this] { m_view->switchFullScreenRead(); });
        connect(m_view, &KWDocViewScene::currentPageChanged, this, &DocumentWindow::showTitle);
        connect(document, &IKWDocument::scaleChanged, this, &DocumentWindow::showTitle);
        showTitle();
        m_view->setFocus();
    }

protected:
    // The base class is not called, so keys without a meaning here end in this window too.
    void keyPressEvent(QKeyEvent *event) override
    {
        const int key = event->key();
        // The codes of the digit keys follow each other, so Key_3 - Key_0 gives layout 3. The zoom
        // keys have no such order and are mapped one by one: A is 0, W 1, H 2 and P 3.
        if (key >= Qt::Key_0 && key <= Qt::Key_5)
            m_view->setPageLayout(key - Qt::Key_0);
        else if (key == Qt::Key_A || key == Qt::Key_W || key == Qt::Key_H || key == Qt::Key_P)
            m_view->setZoomMode(key == Qt::Key_A ? 0 : key == Qt::Key_W ? 1 : key == Qt::Key_H ? 2 : 3);
        else if (key == Qt::Key_R)
            m_document->setRotate(m_document->rotation() + 90);
        else if (key == Qt::Key_T)
            m_view->setMouseMode(m_view->mouseMode() == 3 ? 0 : 3);
        else if (key == Qt::Key_F)
            m_view->findText(
                QGuiApplication::clipboard()->text(), false, false, event->modifiers() == Qt::ShiftModifier);
        showTitle();
    }

private:
    void showTitle()
    {
        // The scale is a factor, so 1.5 is shown as 150.
        setWindowTitle(QStringLiteral("%1/%2  %3 %")
                           .arg(m_view->currentPage())
                           .arg(m_document->pageCount())
                           .arg(qRound(double(m_document->scale()) * 100)));
    }

    // Keys and title use the document without a check, so it must outlive the window.
    IKWDocument *m_document;
    KWDocViewScene *m_view;
};

} // namespace

// A document that cannot be opened gives null, on which main ends with exit code 1. The window has
// no parent.
QWidget *documentView(const QString &path)
{
    void *manager = nullptr;
    KW_CreateDocInstane(&manager, nullptr);
    int result = 0;
    IKWDocument *document = static_cast<IKWDocManager *>(manager)->open(path, &result);
    return document ? new DocumentWindow(document) : nullptr;
}
