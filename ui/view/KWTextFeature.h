// Finding and reading the text of a document, its bookmarks and its custom tags.
#ifndef UI_VIEW_KWTEXTFEATURE_H
#define UI_VIEW_KWTEXTFEATURE_H

#include "document/DocumentRecords.h"
#include "ui/frame/KWFrameFeature.h"

class IKWDocTextManager;

class KW_EXPORT KWTextFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    KWControlTable controls() override;
    void partsMade() override;
    void documentEnds() override;

    void triggeredTextFind();
    void findAgain(bool backward);
    bool search(const QString &text, bool wholeWord, bool caseSensitive);
    bool FindNext(bool reverse);
    int GoToText(const QString &text, bool wholeWord, bool caseSensitive, bool backward, bool);
    QString getTaggedText(const QString &path);
    QString getTaggedRect(const QString &path);

private:
    IKWDocTextManager *text() const;
    bool showHit(const stTextChars &hit);
    bool findFrom(int page, bool backward);
    void uncoverHit();
    QString searchText(const QString &text);
    QString textPosition(int page, const QString &text, bool caseSensitive, int corner, bool all);
    QString contentText();
    int goToBookmark(const QString &name);

    // Of the search that a host steps through.
    QString m_sought;
    int m_askedPage = 0;
    QList<stTextChars> m_hits; // of one page
    int m_hit = 0;
};

#endif
