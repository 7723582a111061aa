/*
 * Answers commands and buttons that look for text, bookmarks and tags in the document, and scrolls
 * to what was found. There are two separate searches: search and FindNext keep the hits of one
 * page in m_hits and walk through them, while GoToText, which the find dialog invokes, leaves the
 * search to the view and doesn't touch m_hits. Whatever may need many pages goes through
 * readPages, which can end early, so its result has to be checked before anything collected is
 * used. Changes to the order or number of pages empty m_hits.
 */
#include "ui/view/KWTextFeature.h"

#include <QScrollBar>

#include "document/IKWDocBookmark.h"
#include "document/IKWDocBookmarkManager.h"
#include "document/IKWDocCustomTag.h"
#include "document/IKWDocCustomTagManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/KWFindDialog.h"
#include "ui/view/PageByPage.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/Attendance.h"

using Feature = KWTextFeature;

// The two commands that hand out text of the document itself, ContentText and getTaggedText, ask
// for the right to export; those that only move the view or return places don't. Without a
// document the two getters return an invalid QVariant, which a host can tell from false.
KWCommandTable KWTextFeature::commands()
{
    return {
        { "search", command(KWRight::None, this, &Feature::search) },
        { "GoToText", command(KWRight::None, this, &Feature::GoToText) },
        { "FindNext", command(KWRight::None, this, &Feature::FindNext) },
        { "FindFirst", command(KWRight::None, this, &Feature::triggeredTextFind) },
        { "getCasesensitive",
            command(KWRight::None,
                [this] { return text() ? QVariant(text()->getCasesensitive()) : QVariant(); }) },
        { "setCasesensitive",
            command(KWRight::None,
                [this](bool on) {
                    if (text())
                        text()->setCasesensitive(on);
                }) },
        { "getWholeWord",
            command(
                KWRight::None, [this] { return text() ? QVariant(text()->getWholeWord()) : QVariant(); }) },
        { "setWholeWord",
            command(KWRight::None,
                [this](bool on) {
                    if (text())
                        text()->setWholeWord(on);
                }) },
        { "SearchText", command(KWRight::None, this, &Feature::searchText) },
        { "GetTextPosition", command(KWRight::None, this, &Feature::textPosition) },
        { "ContentText", command(KWRight::Exports, this, &Feature::contentText) },
        { "GotoBookMark", command(KWRight::None, this, &Feature::goToBookmark) },
        { "getTaggedText", command(KWRight::Exports, this, &Feature::getTaggedText) },
        { "getTaggedRect", command(KWRight::None, this, &Feature::getTaggedRect) },
    };
}

KWControlTable KWTextFeature::controls()
{
    const auto again = [this](bool backward) { return control([this, backward] { findAgain(backward); }); };
    return {
        { "ribb_btn_textfind", control(this, &Feature::triggeredTextFind).byKeys("Ctrl+F") },
        { "find_next", again(false).byKeys("F3") },
        { "find_previous", again(true).byKeys("Shift+F3") },
    };
}

IKWDocTextManager *KWTextFeature::text() const { return document() ? document()->textManager() : nullptr; }

void KWTextFeature::triggeredTextFind() { KWFindDialog::of(window())->showBeside(view()); }

// A new dialog has an empty text field, so its find returns false at once and the dialog is shown.
void KWTextFeature::findAgain(bool backward)
{
    KWFindDialog *dialog = KWFindDialog::of(window());
    if (!dialog->find(backward))
        dialog->showBeside(view()); // nothing to look for yet, or something to say
}

bool KWTextFeature::showHit(const stTextChars &hit)
{
    if (hit.isEmpty())
        return false;
    // Starts as a null rectangle, and uniting that with another gives the other, so the first
    // character needs no special case. The page is taken from the first character alone: a hit
    // lies on one page, as searchPage looks at one at a time.
    QRectF place;
    for (const stTextChar &character : hit)
        place |= character.rect;
    view()->selectText(hit, 2);
    goToRect(view(), hit.first().page, place);
    return true;
}

// Hosts wait for what these find; the window goes on meanwhile. False when the user gave it up, or closed it.
// Reads from `first` on, to the end of the document or, backwards, to its beginning.
static bool readPages(IKWDocViewScene *view, int first, bool backward,
    const std::function<bool(IKWDocTextManager *text, int page)> &visit)
{
    // From page 3 of 5 this reads 3, 4, 5, or backwards 3, 2, 1. A start outside the document or a
    // missing text manager leaves the list empty, and the result is false. A visitor returns false
    // to stop early; findFrom and textPosition do so at the first page with hits and count on true
    // from here all the same.
    IKWDocument *document = view ? view->document() : nullptr;
    IKWDocTextManager *text = document ? document->textManager() : nullptr;
    QVector<int> pages;
    for (int page = first; text && page >= 1 && page <= document->pageCount(); page += backward ? -1 : 1)
        pages.append(page);
    const auto visitOne = [&](int page) { return visit(text, page); };
    return !pages.isEmpty()
        && PageByPage::of(view)->read(pages, QStringLiteral("正在读取文字"), visitOne) == PageByPage::Done;
}

void KWTextFeature::partsMade()
{
    // The stored hits carry page numbers, which no longer fit once pages are added, removed or
    // moved.
    for (const auto edit : { &IKWDocument::removePageFinished, &IKWDocument::insertPageFinished })
        connect(document(), edit, this, [this] { m_hits.clear(); });
    connect(document(), &IKWDocument::movePageFinished, this, [this] { m_hits.clear(); });
}

void KWTextFeature::documentEnds() { m_hits.clear(); }

bool KWTextFeature::search(const QString &text, bool wholeWord, bool caseSensitive)
{
    IKWDocTextManager *manager = this->text();
    if (!manager || text.isEmpty())
        return false;
    // Hosts ask again with the page they began on, or with the one that shows the hit.
    const int page = qMax(1, view()->currentPage());
    // Decides between going on and starting afresh. If the host asked on page 3 and the hit is on
    // page 7, the same question from page 3 or page 7 moves to the next hit, but from page 5 it
    // searches anew from there. The two options are compared with those in the manager, so
    // changing them through setWholeWord or setCasesensitive also starts a new search.
    if (!m_hits.isEmpty() && text == m_sought && wholeWord == manager->getWholeWord()
        && caseSensitive == manager->getCasesensitive()
        && (page == m_askedPage || page == m_hits.first().first().page))
        return FindNext(false);
    // Stored before the search, because findFrom takes the text from m_sought and the options from
    // the manager.
    m_sought = text;
    m_askedPage = page;
    manager->setWholeWord(wholeWord);
    manager->setCasesensitive(caseSensitive);
    return findFrom(page, false);
}

bool KWTextFeature::FindNext(bool reverse)
{
    if (m_hits.isEmpty())
        return false;
    const int step = reverse ? -1 : 1, page = m_hits.first().first().page;
    // With three hits on page 4, going on from the last makes the index 3, and the search
    // continues on page 5; going back from the first makes it -1 and leads to page 3. There is no
    // wrapping round: past either end findFrom has no page to read, and as it has emptied m_hits,
    // FindNext returns false until the next search.
    m_hit += step;
    return m_hit >= 0 && m_hit < m_hits.size() ? showHit(m_hits[m_hit]) : findFrom(page + step, reverse);
}

bool KWTextFeature::findFrom(int page, bool backward)
{
    m_hits.clear();
    QList<stTextChars> hits;
    // Copied, because the window stays usable while pages are read and another search may change
    // m_sought meanwhile. The hits are gathered in a local list for the same reason.
    const QString sought = m_sought;
    const auto search = [&](IKWDocTextManager *manager, int at) {
        hits = manager->searchPage(at, sought, manager->getWholeWord(), manager->getCasesensitive());
        return hits.isEmpty();
    };
    // After a false result the view may be closed, so no member is touched on this way out.
    if (!readPages(view(), page, backward, search) || hits.isEmpty())
        return false;
    m_hits = hits;
    // Backwards, the hit nearest to where the search came from is the last one on the page.
    m_hit = backward ? hits.size() - 1 : 0;
    return showHit(m_hits[m_hit]);
}

// The find dialog reads the result: 0 is a hit, 1 means nothing was found, and 2 that the end, or
// backwards the beginning, was reached and the next search starts from the other side. Without a
// view it is -1. The last argument is accepted but has no effect.
int KWTextFeature::GoToText(const QString &text, bool wholeWord, bool caseSensitive, bool backward, bool)
{
    const int result = view() ? view()->findText(text, wholeWord, caseSensitive, backward) : -1;
    if (result == 0)
        uncoverHit();
    return result;
}

// Moves the pages when the find dialog lies over what it found: the dialog stays where the user expects it.
void KWTextFeature::uncoverHit()
{
    const KWFindDialog *dialog = KWFindDialog::of(window());
    const stTextChars hit = view()->selectedText();
    if (hit.isEmpty() || !dialog->isVisible())
        return;
    QRectF place;
    for (const stTextChar &character : hit)
        place |= character.rect;
    const int page = hit.first().page;
    // On a rotated page the two corners can change places, which would give a negative width or
    // height; normalized() puts them in order before they are compared.
    const QRect covered(view()->pagePointToViewport(page, place.topLeft()).toPoint(),
        view()->pagePointToViewport(page, place.bottomRight()).toPoint());
    // The dialog is a window, so its geometry is in screen coordinates and has to be mapped to the
    // viewport, where the hit is measured.
    const QRect above(view()->viewport()->mapFromGlobal(dialog->geometry().topLeft()), dialog->size());
    if (!above.intersects(covered.normalized()))
        return;
    QScrollBar *bar = view()->verticalScrollBar();
    // Lowering the value moves the pages down. If the dialog's last row is 150 and the hit begins
    // at 100, the value falls by 51 and the hit begins at 151, just below the dialog.
    bar->setValue(bar->value() - (above.bottom() + 1 - covered.normalized().top()));
}

QString KWTextFeature::contentText()
{
    // Whole code points are gathered and converted at the end, so characters beyond 16 bits become
    // proper surrogate pairs.
    QVector<uint> codes;
    QStringList unreadable;
    const bool whole = readPages(view(), 1, false, [&](IKWDocTextManager *manager, int page) {
        bool readable = true;
        for (const stTextChar &character : manager->getText(page, &readable))
            codes.append(uint(character.code));
        // A page that can't be read doesn't stop the others; its number is kept for the message to
        // the host.
        if (!readable)
            unreadable.append(QString::number(page));
        return true;
    });
    if (!unreadable.isEmpty())
        tellHost(
            view(), QStringLiteral("第%1页无法读取，文字不完整").arg(unreadable.join(QStringLiteral("、"))));
    // When reading was given up the result is empty, not the part read so far.
    return whole ? QString::fromUcs4(codes.constData(), codes.size()) : QString();
}

// Returns each hit as page, left and top of its first character, such as "3@100@250,3@100@400".
// Case and word boundaries are ignored whatever the manager is set to, and the selection stays as
// it is.
QString KWTextFeature::searchText(const QString &text)
{
    QStringList hits;
    const bool whole = readPages(view(), 1, false, [&hits, &text](IKWDocTextManager *manager, int page) {
        for (const stTextChars &hit : manager->searchPage(page, text, false, false)) {
            if (!hit.isEmpty())
                hits.append(QStringLiteral("%1@%2@%3")
                                .arg(page)
                                .arg(hit.first().rect.left())
                                .arg(hit.first().rect.top()));
        }
        return true;
    });
    return whole ? hits.join(QLatin1Char(',')) : QString();
}

// The first place from that page on; with `all` the others of that page, too.
QString KWTextFeature::textPosition(int page, const QString &text, bool caseSensitive, int corner, bool all)
{
    QList<stTextChars> hits;
    const auto search = [&](IKWDocTextManager *manager, int at) {
        hits = manager->searchPage(at, text, false, caseSensitive);
        return hits.isEmpty();
    };
    if (!readPages(view(), page, false, search) || hits.isEmpty())
        return QString();
    // `all` counts only when the hits are on the page asked for. If page 2 was asked and the first
    // hits are on page 5, just one place is returned.
    if (!all || hits.first().first().page != page)
        hits = hits.mid(0, 1);
    QString places;
    for (const stTextChars &hit : qAsConst(hits)) {
        const QRectF first = hit.first().rect, last = hit.last().rect;
        // With first and last characters at (100, 50) and (140, 50) and no corner asked for, the
        // place is their middle, (120, 50), written as "Page:2,X:120,Y:50;" on page 2.
        const QPointF place = corner ? first.bottomLeft() : (first.topLeft() + last.topLeft()) / 2;
        places += QStringLiteral("Page:%1,X:%2,Y:%3;").arg(hit.first().page).arg(place.x()).arg(place.y());
    }
    return places;
}

int KWTextFeature::goToBookmark(const QString &name)
{
    IKWDocBookmarkManager *bookmarks = document() ? document()->bookmarkManager() : nullptr;
    IKWDocBookmark *bookmark = bookmarks ? bookmarks->findBookmark(name) : nullptr;
    if (!bookmark)
        return 0;
    goToRect(view(), bookmark->page(), linesAt(bookmark->position()));
    return 1;
}

// The tags that "a/b/c" names, as far as they exist.
static QList<IKWDocCustomTag *> tagsAlong(IKWDocument *document, const QStringList &names)
{
    // Goes down one level for each name and takes the first child that bears it. The list ends at
    // the first name not found, so "a/x/c" without an x gives only a, and callers compare lengths
    // to see whether the path was complete.
    IKWDocCustomTagManager *manager = document ? document->customTagManager() : nullptr;
    IKWDocCustomTag *tag = manager ? manager->root() : nullptr;
    QList<IKWDocCustomTag *> found;
    for (const QString &name : names) {
        IKWDocCustomTag *next = nullptr;
        for (int i = 0; tag && !next && i < tag->childCount(); ++i) {
            IKWDocCustomTag *child = tag->child(i);
            if (child && child->name() == name)
                next = child;
        }
        if (!next)
            break;
        // The assignment inside makes the tag found the parent for the next name.
        found.append(tag = next);
    }
    return found;
}

QString KWTextFeature::getTaggedText(const QString &path)
{
    // The deepest tag that exists answers: where b has no c, "a/b/c" gives the text of b.
    // getTaggedRect wants the complete path instead.
    const auto tags = tagsAlong(document(), path.split(QLatin1Char('/'), Qt::SkipEmptyParts));
    return tags.isEmpty() ? QString() : tags.last()->text();
}

QString KWTextFeature::getTaggedRect(const QString &path)
{
    const QStringList names = path.split(QLatin1Char('/'), Qt::SkipEmptyParts);
    const auto tags = tagsAlong(document(), names);
    // An empty path has to be caught by itself: 0 tags for 0 names would pass the length test, and
    // last() needs an element.
    if (names.isEmpty() || tags.size() < names.size())
        return {};
    QStringList places;
    const auto add = [&](IKWDocCustomTag *tag) {
        const QRect rect = tag->objectRect();
        places.append(QStringLiteral("%1 %2 %3 %4 %5")
                          .arg(rect.x())
                          .arg(rect.y())
                          .arg(rect.width())
                          .arg(rect.height())
                          .arg(tag->page()));
    };
    add(tags.last());
    IKWDocCustomTag *parent = tags.last()->parentTag();
    // tagsAlong chose the first child of that name, so repeated tags can only follow it. Each adds
    // x, y, width, height and page, as in "10 20 30 5 2;10 40 30 5 2".
    for (int i = tags.last()->indexInParent() + 1; parent && i < parent->childCount(); ++i) {
        IKWDocCustomTag *sibling = parent->child(i);
        if (sibling && sibling->name() == names.last())
            add(sibling);
    }
    return places.join(QLatin1Char(';'));
}
