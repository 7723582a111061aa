#ifndef READER_MAINFRAME_OPENINGPAGE_H
#define READER_MAINFRAME_OPENINGPAGE_H

#include <memory>
#include <utility>

#include "ui/frame/KWChildFrame.h"

class KWOpening;

// Stands in the place of a document that is not there yet. Closing it ends the opening.
class OpeningPage : public KWChildFrame {
    Q_OBJECT
public:
    OpeningPage(IKWMainWindow *window, const QString &name, const std::shared_ptr<KWOpening> &opening,
        bool isAwaited);

    const std::shared_ptr<KWOpening> &opening() const { return m_opening; } // null: it was taken, or ended
    std::shared_ptr<KWOpening> takeOpening() { return std::exchange(m_opening, nullptr); }
    bool isAwaited() const { return m_isAwaited; } // by a caller who wants to know how it ends
    QVariant invoke(const QString &name, const QVariantList &args) override;
    QString infoText(int kind) override;
    bool close() override;

private:
    const QString m_name;
    const bool m_isAwaited;
    std::shared_ptr<KWOpening> m_opening;
};

#endif
