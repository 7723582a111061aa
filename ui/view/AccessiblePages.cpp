/*
 * Presents the page view to screen readers as a read-only document, named by its page number and
 * containing the current page's text. makeAccessible() registers a factory with Qt, which calls
 * newInterface() when a reader needs the view's interface. Text queries all go through pageText(),
 * which holds the text for a short time; a page change is announced as a change of name.
 */
#include "ui/view/AccessiblePages.h"

#include <QAccessibleWidget>
#include <QElapsedTimer>

#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/KWDocViewText.h"

namespace {

const int keptMs = 1000; // readers ask for a text in many small parts

class AccessiblePages : public QAccessibleWidget, public QAccessibleTextInterface {
public:
    explicit AccessiblePages(KWDocViewScene *view)
        : QAccessibleWidget(view, QAccessible::Document)
        , m_view(view)
    {
    }

    void *interface_cast(QAccessible::InterfaceType type) override
    {
        // The text interface is the second base and lies at another address than the first. The
        // cast has to happen here, because void * loses the type.
        return type == QAccessible::TextInterface ? static_cast<QAccessibleTextInterface *>(this)
                                                  : QAccessibleWidget::interface_cast(type);
    }
    QString text(QAccessible::Text kind) const override
    {
        IKWDocument *document = m_view->document();
        return kind == QAccessible::Name && document
            ? QStringLiteral("第 %1 页，共 %2 页").arg(m_view->currentPage()).arg(document->pageCount())
            : QAccessibleWidget::text(kind);
    }
    QAccessible::State state() const override
    {
        QAccessible::State state = QAccessibleWidget::state();
        state.readOnly = state.multiLine = true;
        return state;
    }

    QString text(int start, int end) const override
    {
        const QString all = pageText();
        // A negative end means up to the last character: of 10 characters, text(4, -1) returns the
        // last 6.
        return all.mid(start, (end < 0 ? all.size() : end) - start);
    }
    int characterCount() const override { return pageText().size(); }
    // The view reports no cursor and no selection, and requests to set them are ignored.
    int cursorPosition() const override { return 0; }
    void setCursorPosition(int) override { }
    void selection(int, int *start, int *end) const override { *start = *end = 0; }
    int selectionCount() const override { return 0; }
    void addSelection(int, int) override { }
    void removeSelection(int) override { }
    void setSelection(int, int, int) override { }
    QRect characterRect(int) const override { return QRect(); }
    int offsetAtPoint(const QPoint &) const override { return -1; }
    void scrollToSubstring(int, int) override { }
    QString attributes(int, int *start, int *end) const override
    {
        *start = 0;
        *end = characterCount();
        // Reports the whole page as one run without attributes.
        return QString();
    }

private:
    QString pageText() const
    {
        IKWDocument *document = m_view->document();
        IKWDocTextManager *texts = document ? document->textManager() : nullptr;
        const int page = m_view->currentPage();
        // Tested before the kept text is used, so a page whose flag turns to 1 gives nothing at
        // once.
        if (!texts || document->pageFlag(page) == 1)
            return QString();
        // The timer is invalid until the first fetch, so the first query always reads the page.
        // After that the text is at most about a second old.
        if (page != m_page || !m_read.isValid() || m_read.hasExpired(keptMs)) {
            m_text = textOf(texts->getText(page));
            m_page = page;
            m_read.start();
        }
        return m_text;
    }

    KWDocViewScene *m_view;
    mutable QString m_text;
    mutable int m_page = 0;
    mutable QElapsedTimer m_read;
};

QAccessibleInterface *newInterface(const QString &name, QObject *object)
{
    // Null for other classes lets Qt go on to its other factories.
    auto *view = name == QLatin1String("KWDocViewScene") ? qobject_cast<KWDocViewScene *>(object) : nullptr;
    return view ? new AccessiblePages(view) : nullptr;
}

} // namespace

void makeAccessible(KWDocViewScene *view)
{
    // A static is initialised once, so several views share a single factory.
    static const bool installed = (QAccessible::installFactory(newInterface), true);
    Q_UNUSED(installed);
    QObject::connect(view, &KWDocViewScene::currentPageChanged, view, [view] {
        if (!QAccessible::isActive())
            return;
        QAccessibleEvent changed(view, QAccessible::NameChanged);
        QAccessible::updateAccessibility(&changed);
    });
}
