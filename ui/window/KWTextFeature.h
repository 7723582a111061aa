// Finding and reading the text of a document, its bookmarks and its custom tags.
#ifndef UI_WINDOW_KWTEXTFEATURE_H
#define UI_WINDOW_KWTEXTFEATURE_H

#include <QPointer>

#include "document/DocumentRecords.h"
#include "ui/window/KWFrameFeature.h"

class IKWDocTextManager;
// Only declared here; a source file that uses the dialog through m_findDialog must include its
// header.
class KWFindDialog;

class KW_EXPORT KWTextFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;
    ~KWTextFeature() override;

    KWCommandTable commands() override;
    KWControlTable controls() override;
    void partsMade() override;

    void triggeredTextFind();
    bool search(const QString &text, bool wholeWord, bool caseSensitive);
    bool FindNext(bool reverse);
    int GoToText(const QString &text, bool wholeWord, bool caseSensitive, bool backward, bool unused);
    QString getTaggedText(const QString &path);
    QString getTaggedRect(const QString &path);

private:
    // Qt calls this for objects on which this feature was installed as event filter. Returning
    // true keeps the event from the watched object.
    bool eventFilter(QObject *watched, QEvent *event) override;
    IKWDocTextManager *text() const;
    bool showHit(const stTextChars &hit);
    void uncoverHit();
    QString searchText(const QString &text);
    QString textPosition(int page, const QString &text, bool caseSensitive, int corner, bool all);
    QString contentText();
    int goToBookmark(const QString &name);

    // Becomes null by itself when the dialog is deleted, so test it before use. It does not own
    // the dialog: letting go of the pointer deletes nothing.
    QPointer<KWFindDialog> m_findDialog;
};

#endif
