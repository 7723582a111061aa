/*
 * Carries out a fixed-page document on the engine: opening and closing, page edits, cropping,
 * rotation, document bodies and versions. Edits that move pages announce pagesEnd, change the
 * engine's document under a KWDocumentUse, renumber the kept pages, and then let outline,
 * bookmarks and listeners follow. Each such edit passes a function from old to new page numbers,
 * in which 0 means that the page is gone. Engine answers are remembered for the UI thread, dropped
 * when pages or content end, and asked anew after a change.
 */
#include "document/fixed/KWFixedDocument.h"

#include <utility>

#include <QFileInfo>
#include <QPointer>
#include <QThread>

#include "base/KWLog.h"
#include "base/KWProgress.h"
#include "base/KWText.h"
#include "document/fixed/KWDocBookmarkManager.h"
#include "document/fixed/KWDocOutlineManager.h"
#include "document/IKWDocManager.h"

KWFixedDocument::KWFixedDocument(kwpw_document *handle, QObject *parent)
    : KWDocument(parent)
    , d(new KWDocumentHandle(this, handle))
{
    for (auto changed : { &KWDocument::pagesEnd, &KWDocument::contentEnds })
        connect(this, changed, this, &KWFixedDocument::forget);
}

void KWFixedDocument::forget()
{
    m_known.clear();
    // For the signature count, -1 means not counted yet, as 0 is a real answer.
    m_knownSignatures = m_knownCover = -1;
    const std::lock_guard<std::mutex> lock(m_boxLock);
    m_knownBoxes.clear();
}

// Takes a member of the engine's function table, which both makes the call and serves as the key
// to the kept answer.
int KWFixedDocument::known(Question question)
{
    // Other threads ask the engine directly and leave m_known alone, which has no lock.
    if (QThread::currentThread() != thread())
        return (kwEngine()->*question)(d->handle());
    for (const auto &answer : qAsConst(m_known))
        if (answer.first == question)
            return answer.second;
    const int answer = (kwEngine()->*question)(d->handle());
    // While the UI thread stays out, the engine may have answered that it is busy; kept, that
    // would pass for the real answer.
    if (!d->staysOut())
        m_known.append({ question, answer });
    return answer;
}

// Everybody hears of the change next and asks. Now the document is at hand: whoever changed it has just had
// it.
void KWFixedDocument::changeDocStatus(bool modified)
{
    learnAnew();
    KWDocument::changeDocStatus(modified);
}

// Asks again just those questions that were asked before. When the document is closed or the UI
// thread stays out, the old answers remain.
void KWFixedDocument::learnAnew()
{
    if (QThread::currentThread() != thread() || !d->isOpen() || d->staysOut())
        return;
    // Without this reset, signatureCount() below would hand back the old number.
    m_knownSignatures = -1;
    for (auto &answer : m_known)
        answer.second = (kwEngine()->*answer.first)(d->handle());
    signatureCount();
}

KWFixedDocument::~KWFixedDocument()
{
    KWFixedDocument::endContent();
    d->close();
    // QObject would delete the children itself, but only after d is gone. Each deletion takes the
    // child out of the list, so the loop takes the first one until none is left.
    while (!children().isEmpty()) // managers go while the document still answers them
        delete children().first();
    delete d;
}

bool KWFixedDocument::openLocalFile(const QString &path)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("openLocalFile(%1) start").arg(path));
    // A handle given to the constructor is used as it is, and the path is then not opened here.
    if (!d->handle()) {
        kwpw_document *handle = nullptr;
        kwEngine()->open_document(path.toUtf8().constData(), &handle, 0);
        d->setHandle(handle);
    }
    // A document without pages counts as not opened; negative engine codes arrive here as 0, too.
    if (d->readPageCount() == 0)
        return false;
    learn();
    KW_DEBUG(KWLogFileOperator, QStringLiteral("openLocalFile(%1) end").arg(path));
    return KWDocument::openLocalFile(path);
}

void KWFixedDocument::endContent()
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("close():%1").arg(filePath()));
    // From here on no new use gets in. The handle itself stays until release() or the destructor
    // closes it.
    if (!d->beginClosing())
        return;
    KWDocument::endContent();
    setPageCount(0);
}

void KWFixedDocument::release() { d->close(); }

// True for protection of the whole document; KWPW_PAGES_PROTECTED is another answer and gives
// false.
bool KWFixedDocument::isLocked() { return kwEngine()->document_encrypt_type(d->handle()) == KWPW_PROTECTED; }

void KWFixedDocument::learnDamage()
{
    const QString text = QString::fromUtf8(kwEngine()->document_get_damage(d->handle()));
    {
        const std::lock_guard<std::mutex> lock(m_boxLock);
        // Compares and stores in one step under the lock, so the same text found twice is
        // announced once.
        if (text == std::exchange(m_damage, text))
            return;
    }
    // Called after the lock is released, since a receiver that asks damage() takes it again. From
    // another thread the signal is queued to the document's own.
    QMetaObject::invokeMethod(this, &KWFixedDocument::damageFound, Qt::AutoConnection);
}

QString KWFixedDocument::damage()
{
    const std::lock_guard<std::mutex> lock(m_boxLock);
    return m_damage;
}

bool KWFixedDocument::isOvertaken() { return kwEngine()->document_is_overtaken(d->handle()); }

int KWFixedDocument::docType()
{
    // The engine is not asked about a cloud file; the suffix of its name decides.
    if (isCloudFile()) {
        const bool ofdt = QFileInfo(cloudFileName()).suffix().toLower() == QLatin1String("ofdt");
        return ofdt ? OfdtDocument : OfdDocument;
    }
    const int type = known(&kwpw_ops::document_get_type);
    // Types after KWPW_TYPE_OFD, up to KWPW_TYPE_OFD_A, become their distance from it, so the
    // first one gives 1. The rest, error codes included, count as a plain OfdDocument.
    return type > KWPW_TYPE_OFD && type <= KWPW_TYPE_OFD_A ? type - KWPW_TYPE_OFD : OfdDocument;
}

int KWFixedDocument::signatureCount()
{
    const bool window = QThread::currentThread() == thread();
    if (window && m_knownSignatures >= 0)
        return m_knownSignatures;
    int count = 0;
    for (kwpw_sign *sign = kwEngine()->get_sign_list(d->handle()); sign;
         sign = kwEngine()->sign_get_next(d->handle(), sign))
        ++count;
    // As in known(), an answer got while staying out is not kept.
    if (window && !d->staysOut())
        m_knownSignatures = count;
    return count;
}

int KWFixedDocument::pageFlag(int page)
{
    if (kwEngine()->document_encrypt_type(d->handle()) != KWPW_PAGES_PROTECTED)
        return 0;
    // The mark that isReloadPage reads is set while a page loads, so the page has to be loaded
    // first.
    d->getPageData(page); // loading tells
    return d->isReloadPage(page);
}

// `change` alters the engine's document and says whether it did; `newNumber` is applied only then.
// The use ends before finishEdit, so that its lock is not held while receivers run.
bool KWFixedDocument::editPages(const std::function<bool()> &change, const std::function<int(int)> &newNumber)
{
    emit pagesEnd();
    bool done = false;
    if (KWDocumentUse use(d); use) {
        done = change();
        if (done)
            d->renumber(newNumber);
    }
    return finishEdit(done, newNumber);
}

bool KWFixedDocument::importPages(const std::function<kwpw_result()> &change, int position)
{
    emit pagesEnd();
    // The document may be destroyed during work(), so this is checked before members are touched
    // again.
    const QPointer<QObject> alive(this);
    KWProgress progress;
    bool done = false;
    QString unreadable, closed, damaged;
    int added = 0;
    // Reads `added` by reference, which is set only after the import. With 2 pages added at
    // position 3, page 3 becomes 5 and page 2 stays.
    const auto newNumber = [&](int n) { return n >= position ? n + added : n; };
    const auto steps = [&] {
        KWDocumentUse use(d); // until the pages have their new numbers
        // The engine's result doesn't tell how many pages came, so the count before and after
        // does.
        const int before = kwEngine()->count_pages(d->handle());
        const kwpw_result result = use ? change() : kwpw_result(KWPW_FAILED);
        done = result == KWPW_OK;
        if (result == KWPW_PAGE_UNREADABLE)
            unreadable = takeText(kwEngine()->error_message(d->handle(), result));
        if (result == KWPW_DAMAGED)
            damaged = takeText(kwEngine()->error_message(d->handle(), result));
        if (result == KWPW_CLOSED)
            closed = takeText(kwEngine()->error_message(d->handle(), result));
        added = done ? kwEngine()->count_pages(d->handle()) - before : 0;
        if (done)
            d->renumber(newNumber);
    };
    work(QStringLiteral("正在导入页面..."), steps, &progress);
    // The first reason that applies wins: stopped by the user, then closed, damaged, an unreadable
    // page, and last the general text.
    if (alive && !done)
        m_lastError = progress.stopped ? QStringLiteral("已停止导入")
            : !closed.isEmpty()        ? closed
            : !damaged.isEmpty()
            ? QStringLiteral("所选文件的%1。请先打开它，修复并另存为新的文件").arg(damaged)
            : !unreadable.isEmpty() ? QStringLiteral("所选文件的") + unreadable
                                    : QStringLiteral("文件无法读取、已加密或没有所选的页面");
    // finishEdit also runs after a failed import, but not once the document is gone.
    if (!alive || !finishEdit(done, newNumber))
        return false;
    emit insertPageFinished(position);
    return true;
}

void KWFixedDocument::followPlaces()
{
    // The casts are unchecked and rely on this document's managers being of exactly these types.
    static_cast<KWDocOutlineManager *>(outlineManager())->follow();
    static_cast<KWDocBookmarkManager *>(bookmarkManager())->follow();
}

// Also after a failure: what the engine put back are other records.
bool KWFixedDocument::finishEdit(bool done, const std::function<int(int)> &newNumber)
{
    if (d->handle())
        followPlaces();
    if (done) {
        // Outline and bookmarks have followed by now, so receivers that ask them meet the new
        // places.
        emit pagesRenumbered(newNumber);
        changeDocStatus(true);
    }
    return done;
}

bool KWFixedDocument::deletePage(int page)
{
    if (page < 1 || page > pageCount())
        return false;
    const auto change = [=] { return kwEngine()->delete_page(d->handle(), page) == KWPW_OK; };
    // Deleting page 2 of 4 maps 1 to 1, 2 to 0, 3 to 2 and 4 to 3.
    if (!editPages(change, [=](int n) { return n == page ? 0 : n > page ? n - 1 : n; }))
        return false;
    KW_DEBUG(KWLogFileOperator, QStringLiteral("deletePage(%1) success").arg(page));
    emit removePageFinished(page);
    return true;
}

// Pages of another file are an export of that file.
bool KWFixedDocument::mayTakePages(const QString &file)
{
    auto *manager = qobject_cast<IKWDocManager *>(parent());
    // Without a manager as parent there is nobody to ask, and the pages may be taken.
    if (!manager || manager->mayExport(file))
        return true;
    m_lastError = QStringLiteral("该文档不允许导出，不能取用其页面");
    return false;
}

bool KWFixedDocument::insertPage(int position, const QString &file, const QString &pages, QSizeF)
{
    if (!mayTakePages(file))
        return false;
    // One past the last page is allowed and appends; 0 or less becomes 1.
    position = qBound(1, position, pageCount() + 1);
    // The lambda owns both byte arrays, so the pointers it passes on are valid whenever it runs.
    const auto change = [=, path = file.toUtf8(), range = pages.toUtf8()] {
        return kwEngine()->insert_page_from_file(d->handle(), path.constData(), range.constData(), position);
    };
    if (!importPages(change, position))
        return false;
    KW_DEBUG(
        KWLogFileOperator, QStringLiteral("insertPage(%1,%2,%3) success").arg(position).arg(file, pages));
    return true;
}

bool KWFixedDocument::insertPage(int position, QSizeF sizeMM)
{
    if (sizeMM.isEmpty())
        return false;
    position = qBound(1, position, pageCount() + 1);
    const auto change = [=] {
        kwpw_page *page = kwEngine()->insert_page(
            d->handle(), position, 0, 0, float(sizeMM.width()), float(sizeMM.height()));
        kwEngine()->drop_page(page);
        // Tests just the pointer's value; the page has been given back and is loaded through
        // getPageData when somebody needs it.
        return page != nullptr;
    };
    if (!editPages(change, [=](int n) { return n >= position ? n + 1 : n; }))
        return false;
    KW_DEBUG(KWLogFileOperator,
        QStringLiteral("insertPage(%1, QSizeF(%2,%3)) success")
            .arg(position)
            .arg(sizeMM.width())
            .arg(sizeMM.height()));
    emit insertPageFinished(position);
    return true;
}

bool KWFixedDocument::movePage(int from, int to)
{
    if (from == to || qMin(from, to) < 1 || qMax(from, to) > pageCount())
        return false;
    const auto change = [=] { return kwEngine()->move_page_to(d->handle(), from, to) == KWPW_OK; };
    // Moving 2 to 4 maps 2 to 4, 3 to 2 and 4 to 3. Moving 4 to 2 maps 4 to 2, 2 to 3 and 3 to 4.
    // Pages outside the span keep their numbers.
    const auto newNumber = [=](int n) {
        if (n == from)
            return to;
        if (n > from && n <= to)
            return n - 1;
        return n < from && n >= to ? n + 1 : n;
    };
    if (!editPages(change, newNumber))
        return false;
    KW_DEBUG(KWLogFileOperator, QStringLiteral("movePage(%1,%2) success").arg(from).arg(to));
    emit movePageFinished(from, to);
    return true;
}

bool KWFixedDocument::copyPage(int from, int to)
{
    if (from < 1 || from > pageCount())
        return false;
    to = qBound(1, to, pageCount() + 1);
    const auto change = [=] {
        return kwEngine()->copy_pages_to(d->handle(), QByteArray::number(from).constData(), to) == KWPW_OK;
    };
    // Asked before the edit, which shifts the hidden numbers as well: after copying 5 to 2, the
    // source is page 6.
    const bool hidden = hiddenPages().contains(from);
    if (!editPages(change, [=](int n) { return n >= to ? n + 1 : n; }))
        return false;
    if (hidden)
        hidePage(to); // as what it shows
    KW_DEBUG(KWLogFileOperator, QStringLiteral("copyPage(%1,%2) success").arg(from).arg(to));
    emit insertPageFinished(to);
    return true;
}

bool KWFixedDocument::appendDocument(const QString &file, const QString &pages)
{
    if (!mayTakePages(file))
        return false;
    const auto change = [this, path = file.toUtf8(), range = pages.toUtf8()] {
        return kwEngine()->append_ofd(d->handle(), path.constData(), range.constData());
    };
    QString chosen;
    withoutQueryItems(filePath(), { QStringLiteral("docIndex") }, &chosen);
    // A path without a docIndex gives body 0. The version is read before the import, to see below
    // whether the import changed it.
    const int body = chosen.toInt(), before = defaultVersion(body);
    if (!importPages(change, pageCount() + 1))
        return false;
    const int now = defaultVersion(body);
    // An unchanged default version leaves the earlier value of m_newVersion in place.
    m_newVersion = now == before ? m_newVersion : now;
    return true;
}

bool KWFixedDocument::clipPage(int page, const QRectF &margins, QSizeF size)
{
    float width = 0, height = 0, kept[4] = {};
    // Also turns away a page that the engine doesn't know, before anything is changed.
    if (kwEngine()->get_page_crop(d->handle(), page, &width, &height, kept) != KWPW_OK)
        return false;
    const auto mm = [this](double px) { return float(pxConvertToMM(px)); };
    // The rectangle carries four margins and no area: its width and height are the third and
    // fourth edge. All four at -1 mean that the page keeps the margins it has.
    float edges[4] = { mm(margins.x()), mm(margins.y()), mm(margins.width()), mm(margins.height()) };
    if (margins == QRectF(-1, -1, -1, -1))
        std::copy(kept, kept + 4, edges);
    if (kwEngine()->set_page_crop(
            d->handle(), page, mm(size.width()), mm(size.height()), edges[0], edges[1], edges[2], edges[3])
        != KWPW_OK)
        return false;
    followPlaces();
    changeDocStatus(true);
    KW_DEBUG(KWLogFileOperator, QStringLiteral("clipPage(%1) success").arg(page));
    emit pageLoaded(page);
    return true;
}

void KWFixedDocument::setRotate(int degrees, const QString &pages)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("setRotate(%1, %2)").arg(degrees).arg(pages));
    bool turned = false;
    for (int page : parsePageDesc(pages)) {
        int before = 0;
        if (kwEngine()->document_get_page_rotation(d->handle(), page, &before) != KWPW_OK)
            continue;
        // The remainder of a negative number is negative in C++, hence the added 360: 0 turned by
        // -90 gives 270, and 270 turned by 180 gives 90.
        const int after = ((before + degrees) % 360 + 360) % 360;
        if (kwEngine()->document_set_page_rotation(d->handle(), page, after) != KWPW_OK)
            continue;
        turned = true;
        // Tells the turn itself from 0 to 359, so going from 270 to 90 is reported as 180.
        emit pageTurned(page, ((after - before) % 360 + 360) % 360);
        emit pageLoaded(page);
    }
    // Pages that failed were passed over; if none turned, the document stays unmodified.
    if (!turned)
        return;
    followPlaces();
    changeDocStatus(true);
}

int KWFixedDocument::pageNoToId(int page)
{
    const int id = kwEngine()->document_get_page_id(d->handle(), page);
    // Ids are positive, so 0 and error codes both become -1. The way back, pageIdToNo, answers 0
    // for an unknown id.
    return id > 0 ? id : -1;
}

int KWFixedDocument::pageIdToNo(int id)
{
    return qMax(0, kwEngine()->document_get_page_number(d->handle(), id));
}

int KWFixedDocument::documentCount() { return qMax(0, kwEngine()->count_doc_bodies(d->handle())); }

bool KWFixedDocument::switchDoc(int body)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("switchDoc(%1)").arg(body));
    if (body < 0 || body >= documentCount())
        return false;
    // Both signals go out before the pages are released, as another body replaces the pages and
    // all remembered answers.
    emit pagesEnd();
    emit contentEnds();
    {
        // One use spans release and switch, so no other thread can load a page of the old body in
        // between.
        KWDocumentUse use(d);
        if (!use)
            return false;
        d->releasePages();
        if (kwEngine()->switch_doc(d->handle(), body) != KWPW_OK)
            return false;
        d->readPageCount();
    }
    emit pageLoaded(1);
    return true;
}

QStringList KWFixedDocument::versionList(int body)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("versionList(%1)").arg(body));
    int *versions = nullptr;
    const int count = kwEngine()->get_doc_versions(d->handle(), body, &versions);
    QStringList list;
    for (int version : takeNumbers(versions, count))
        list.append(QString::number(version));
    return list;
}

int KWFixedDocument::defaultVersion(int body)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("defaultVersion(%1)").arg(body));
    // -1 says that nothing is open, while an error code from the engine becomes 0.
    return d->handle() ? qMax(0, kwEngine()->get_doc_default_version(d->handle(), body)) : -1;
}
