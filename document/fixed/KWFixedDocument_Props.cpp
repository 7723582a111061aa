// What a document says about itself: properties, rights, passwords, fonts, wishes for its window.
#include <algorithm>

#include <QDateTime>

#include "base/KWLog.h"
#include "document/BesideWindow.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/IKWDocEncryptManager.h"

namespace {

struct Text {
    const char *key;
    const char *(*kwpw_ops::*get)(kwpw_document *);
    kwpw_result (*kwpw_ops::*set)(kwpw_document *, const char *); // null: read only
};

const Text s_texts[] = {
    { "DocID", &kwpw_ops::get_doc_id, &kwpw_ops::set_doc_id },
    { "Title", &kwpw_ops::get_title, &kwpw_ops::set_title },
    { "Author", &kwpw_ops::get_author, &kwpw_ops::set_author },
    { "Subject", &kwpw_ops::get_subject, &kwpw_ops::set_subject },
    { "Abstract", &kwpw_ops::get_abstract, &kwpw_ops::set_abstract },
    { "DocUsage", &kwpw_ops::get_doc_usage, &kwpw_ops::set_doc_usage },
    { "Keywords", &kwpw_ops::get_keywords, &kwpw_ops::set_keywords },
    { "CreateVersion", &kwpw_ops::get_create_version, &kwpw_ops::set_create_version },
    { "CreationDate", &kwpw_ops::get_creation_date, nullptr },
    { "ModDate", &kwpw_ops::get_mod_date, nullptr },
    { "Creator", &kwpw_ops::get_creator, nullptr },
};

// Rights stand side by side in the file. Which of them packages count only with another one is said here.
struct Right {
    KWRight right;
    int (*kwpw_ops::*get)(kwpw_document *);
    kwpw_result (*kwpw_ops::*set)(kwpw_document *, int); // null: not written by itself
    KWRight needed = KWRight::None;
};

const Right s_rights[] = {
    { KWRight::Edits, &kwpw_ops::get_perm_edit, &kwpw_ops::set_perm_edit },
    { KWRight::Annotates, &kwpw_ops::get_perm_annot, &kwpw_ops::set_perm_annot, KWRight::Edits },
    { KWRight::Exports, &kwpw_ops::get_perm_export, &kwpw_ops::set_perm_export },
    { KWRight::Signs, &kwpw_ops::get_perm_signature, &kwpw_ops::set_perm_signature, KWRight::Edits },
    { KWRight::Marks, &kwpw_ops::get_perm_watermark, &kwpw_ops::set_perm_watermark, KWRight::Edits },
    { KWRight::PrintsScreen, &kwpw_ops::get_perm_print_screen, &kwpw_ops::set_perm_print_screen },
    { KWRight::Prints, &kwpw_ops::get_perm_print, nullptr },
    { KWRight::Assembles, &kwpw_ops::get_perm_assemble, nullptr },
};

const Right *find(KWRight right)
{
    const auto *found = std::find_if(
        std::begin(s_rights), std::end(s_rights), [right](const Right &row) { return row.right == right; });
    return found == std::end(s_rights) ? nullptr : found;
}

struct Date {
    const char *key;
    int (*kwpw_ops::*get)(kwpw_document *, char *, int);
    kwpw_result (*kwpw_ops::*set)(kwpw_document *, const char *, int);
};

const Date s_dates[] = {
    { "PermsValidPriodStart", &kwpw_ops::get_perm_valid_start, &kwpw_ops::set_perm_valid_start },
    { "PermsValidPriodEnd", &kwpw_ops::get_perm_valid_end, &kwpw_ops::set_perm_valid_end },
};

template <class Entry, size_t count> const Entry *find(const Entry (&table)[count], const QString &key)
{
    for (const Entry &entry : table)
        if (key == QLatin1String(entry.key))
            return &entry;
    return nullptr;
}

QString dateText(kwpw_document *document, const Date &date)
{
    char text[30] = {};
    (kwEngine()->*date.get)(document, text, sizeof text - 1);
    return QString::fromUtf8(text);
}

// A kind of document that knows no such right forbids nothing.
bool isAllowed(int answer) { return answer == 1 || answer == KWPW_NOT_PROVIDED; }

// Rights that a host took from a document whose file cannot say so. They hold while it is open.
const char s_withheld[] = "withheldRights";

void withhold(QObject *document, KWRight right, bool allowed)
{
    QStringList rights = document->property(s_withheld).toStringList();
    rights.removeAll(rightName(right));
    if (!allowed)
        rights.append(rightName(right));
    document->setProperty(s_withheld, rights);
}

} // namespace

void KWFixedDocument::learn()
{
    m_openedWithin = validPeriod();
    for (const Right &right : s_rights)
        known(right.get);
    for (Question wish :
        { &kwpw_ops::document_encrypt_type, &kwpw_ops::document_get_type, &kwpw_ops::get_tab_display,
            &kwpw_ops::get_page_mode, &kwpw_ops::get_page_layout, &kwpw_ops::get_zoom_mode,
            &kwpw_ops::get_hide_toolbar, &kwpw_ops::get_hide_window_ui, &kwpw_ops::get_hide_menubar })
        known(wish);
    signatureCount();
    learnDamage();
    workBesideWindow([engine = kwEngine(), handle = d->handle()] { // it reads each signature once
        for (kwpw_sign *sign = engine->get_sign_list(handle); sign;
             sign = engine->sign_get_next(handle, sign))
            engine->sign_is_closing(handle, sign);
    });
    coverImage(nullptr);
}

// Whatever rights its file grants: it is protected, and the protection was not opened since it was, only a
// part of it is here, or it is of a kind that can only be shown.
bool KWFixedDocument::isClosedToChanges()
{
    const bool locked = known(&kwpw_ops::document_encrypt_type) > 0
        && !encryptManager()->isOpened(QStringLiteral("admin"));
    const bool onlyShown = known(&kwpw_ops::get_perm_edit) == KWPW_NOT_PROVIDED;
    return locked || onlyShown || m_showsWhileLoading || m_onlyRead;
}

bool KWFixedDocument::grants(KWRight right, KWRightAsked asked)
{
    if (right == KWRight::None) // for changes that no right governs
        return d->isOpen() && !isClosedToChanges() && !(m_readOnly && asked != KWRightAsked::ByHost);
    const Right *row = d->isOpen() ? find(right) : nullptr;
    if (!row)
        return false;
    const bool withOthers = asked == KWRightAsked::ByUser || asked == KWRightAsked::ByHost;
    const bool needsOther = withOthers && row->needed != KWRight::None;
    if (needsOther && rightsNeedOthers() && !grants(row->needed, asked))
        return false;
    const bool edit = right == KWRight::Edits || needsOther, effective = asked != KWRightAsked::InFile;
    if ((effective && edit && isClosedToChanges())
        || property(s_withheld).toStringList().contains(rightName(right)))
        return false;
    if (effective && m_passwordAccepted)
        return true;
    if (withOthers && right == KWRight::Exports && !m_openedWithin.holds())
        return false;
    const bool readOnly = edit && m_readOnly && effective && asked != KWRightAsked::ByHost;
    return isAllowed(known(row->get)) && !readOnly;
}

QVariant KWFixedDocument::getDocProperty(const QString &key, int body, bool effective)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("getDocProperty(%1)").arg(key));
    const kwpw_ops *engine = kwEngine();
    if (!d->isOpen())
        return QVariant();
    if (key == QLatin1String("Title") && body != -1)
        return takeText(engine->get_title_at(d->handle(), body));
    if (const Text *text = find(s_texts, key))
        return QString::fromUtf8((engine->*text->get)(d->handle()));
    if (const KWRight right = rightNamed(key); right != KWRight::None)
        return grants(right, effective ? KWRightAsked::Alone : KWRightAsked::InFile);
    if (const Date *date = find(s_dates, key))
        return timeOfPeriod(dateText(d->handle(), *date));
    if (key == QLatin1String("PermsPrintCount"))
        return grantedCopies();
    if (key == QLatin1String("CustomDatas"))
        return customDatas();
    if (key == QLatin1String("docPremsDecrypt"))
        return m_passwordAccepted;
    if (key == QLatin1String("docPremsPassWord"))
        return m_password;
    return QVariant();
}

// Whoever does not know the document's password, a host included, may take rights but give none. Without a
// password they are wishes, which anybody may change.
bool KWFixedDocument::mayLiftRights()
{
    if (!grants(KWRight::None, KWRightAsked::ByHost))
        return false;
    if (!m_password.isEmpty())
        return true;
    const kwpw_result answer = kwEngine()->document_property_verify(d->handle(), "");
    return answer == KWPW_NO_PASSWORD || answer == KWPW_NOT_PROVIDED;
}

void KWFixedDocument::setRight(KWRight right, bool granted, int copies)
{
    const kwpw_ops *engine = kwEngine();
    kwpw_document *document = d->handle();
    const Right *row = find(right);
    if (!row)
        return;
    kwpw_result result = KWPW_FAILED;
    if (right == KWRight::Prints) {
        const int before = engine->get_perm_print(document) == 1 ? engine->get_perm_print_count(document) : 0;
        const bool lifts = granted && before >= 0 && (copies < 0 || copies > before); // below 0: any number
        if (!lifts || mayLiftRights())
            result = engine->set_perm_print(document, granted, copies);
    } else if (row->set && granted != isAllowed((engine->*row->get)(document))
        && (!granted || mayLiftRights())) {
        result = (engine->*row->set)(document, granted);
    }
    if (result == KWPW_NOT_PROVIDED || granted)
        withhold(this, right, granted);
    changeDocStatus(result == KWPW_OK || isModified()); // listeners ask for the rights anew
}

int KWFixedDocument::grantedCopies()
{
    return d->isOpen() ? kwEngine()->get_perm_print_count(d->handle()) : -1;
}

KWValidPeriod KWFixedDocument::validPeriod()
{
    const auto day = [this](const Date &date) {
        return getDocProperty(QLatin1String(date.key), -1, true).toDate();
    };
    return { day(s_dates[0]), day(s_dates[1]) };
}

void KWFixedDocument::setValidPeriod(const KWValidPeriod &period)
{
    setDocProperty(QLatin1String(s_dates[0].key), period.first, -1);
    setDocProperty(QLatin1String(s_dates[1].key), period.last, -1);
}

// Rights, as hosts write them, and everything else.
void KWFixedDocument::setDocProperty(const QString &key, const QVariant &value, int)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("setDocProperty(%1)").arg(key));
    const kwpw_ops *engine = kwEngine();
    kwpw_document *document = d->handle();
    const QString text = value.toString();
    if (const KWRight right = rightNamed(key); right == KWRight::Prints) { // "0,-1": with the copies
        const QStringList parts = text.split(QLatin1Char(','));
        bool isFlag = false, isCount = false;
        const int allowed = parts.first().toInt(&isFlag), copies = parts.last().toInt(&isCount);
        if (parts.size() == 2 && isFlag && isCount)
            setRight(right, allowed, copies);
        return;
    } else if (right != KWRight::None) {
        return setRight(right, value.toBool());
    }
    kwpw_result result = KWPW_FAILED;
    if (const Text *field = find(s_texts, key)) {
        if (field->set && text != QString::fromUtf8((engine->*field->get)(document)))
            result = (engine->*field->set)(document, text.toUtf8().constData());
    } else if (const Date *date = mayLiftRights() ? find(s_dates, key) : nullptr) {
        // Removing one end removes the whole period: the other end is written again.
        const Date &other = date == s_dates ? s_dates[1] : s_dates[0];
        const QString kept = dateText(document, other);
        const QString written = value.type() == QVariant::DateTime || value.type() == QVariant::Date
            ? value.toDateTime().toString(Qt::ISODate)
            : text;
        result = (engine->*date->set)(document, written.toUtf8().constData(), !written.isEmpty());
        if (written.isEmpty() && !kept.isEmpty())
            result = (engine->*other.set)(document, kept.toUtf8().constData(), 1);
    } else if (key == QLatin1String("CustomDatas")) {
        QStringList names;
        for (const QString &entry : value.toStringList())
            names.append(entry.section(QLatin1Char(','), 0, 0));
        for (const QString &entry : customDatas()) {
            const QString name = entry.section(QLatin1Char(','), 0, 0);
            if (!names.contains(name)
                && engine->delete_custom_data(document, name.toUtf8().constData()) == KWPW_OK)
                result = KWPW_OK;
        }
        for (const QString &entry : value.toStringList()) {
            const QByteArray name = entry.section(QLatin1Char(','), 0, 0).toUtf8();
            const QByteArray content = entry.section(QLatin1Char(','), 1).toUtf8();
            if (engine->set_custom_data(document, name.constData(), content.constData()) == KWPW_OK)
                result = KWPW_OK;
        }
    }
    if (result == KWPW_OK)
        changeDocStatus(true);
}

QStringList KWFixedDocument::customDatas()
{
    QStringList list;
    for (int i = 0; i < getDocumentMetaDataCount(); ++i) {
        QString name, value;
        getDocumentMetaDataByIndex(i, &name, &value);
        list.append(name + QLatin1Char(',') + value);
    }
    return list;
}

bool KWFixedDocument::setDocPassword(const QString &password)
{
    if (!d->handle() || !mayLiftRights())
        return false;
    const kwpw_ops *engine = kwEngine();
    if (!m_password.isEmpty()) {
        if (password == m_password)
            return true;
        if (engine->document_add_permissions_encrypt(d->handle(), nullptr) != KWPW_OK)
            return false;
    }
    if ((!password.isEmpty() || m_password.isEmpty())
        && engine->document_add_permissions_encrypt(
               d->handle(), password.isEmpty() ? nullptr : password.toUtf8().constData())
            != KWPW_OK)
        return false;
    m_password = password;
    if (password.isEmpty())
        m_passwordAccepted = false;
    changeDocStatus(true);
    return true;
}

int KWFixedDocument::checkDocPassword(const QString &password)
{
    switch (kwEngine()->document_property_verify(d->handle(), password.toUtf8().constData())) {
    case KWPW_OK:
        m_passwordAccepted = true;
        m_password = password;
        changeDocStatus(isModified()); // rights changed: listeners ask for them anew
        return 0;
    case KWPW_NO_PASSWORD:
    case KWPW_NOT_PROVIDED:
        return 2;
    default:
        return 1;
    }
}

QString KWFixedDocument::getDocumentMetaData(const QString &key)
{
    const char *value = nullptr;
    kwEngine()->get_custom_data(d->handle(), key.toUtf8().constData(), &value);
    return QString::fromUtf8(value);
}

void KWFixedDocument::setDocumentMetaData(const QString &key, const QString &value)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("setDocumentMetaData(%1)").arg(key));
    if (kwEngine()->set_custom_data(d->handle(), key.toUtf8().constData(), value.toUtf8().constData())
        == KWPW_OK)
        changeDocStatus(true);
}

int KWFixedDocument::getDocumentMetaDataCount()
{
    return qMax(0, kwEngine()->get_custom_data_count(d->handle()));
}

void KWFixedDocument::getDocumentMetaDataByIndex(int index, QString *key, QString *value)
{
    char *name = nullptr, *text = nullptr;
    kwEngine()->get_custom_data_at(d->handle(), index, &name, &text);
    *key = takeText(name);
    *value = takeText(text);
}

void KWFixedDocument::deleteDocumentMateData(const QString &key)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("deleteDocumentMateData(%1)").arg(key));
    if (kwEngine()->delete_custom_data(d->handle(), key.toUtf8().constData()) == KWPW_OK)
        changeDocStatus(true);
}

void KWFixedDocument::deleteDocumentMetaDataByIndex(int index)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("deleteDocumentMetaDataByIndex(%1)").arg(index));
    if (kwEngine()->delete_custom_data_at(d->handle(), index) == KWPW_OK)
        changeDocStatus(true);
}

int KWFixedDocument::setDocumentData(const QString &name, const QByteArray &data)
{
    const int result = kwEngine()->set_document_part(
        d->handle(), name.toUtf8().constData(), data.constData(), data.size());
    if (result == KWPW_OK)
        changeDocStatus(true);
    return result;
}

QList<stFontInfo> KWFixedDocument::getFontInfo()
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("getFontInfo()"));
    const kwpw_ops *engine = kwEngine();
    QList<stFontInfo> fonts;
    for (kwpw_font *font = engine->font_get_font(d->handle()); font;
         font = engine->font_next(d->handle(), font)) {
        stFontInfo info;
        info.family = QString::fromUtf8(engine->font_get_family(d->handle(), font));
        info.name = QString::fromUtf8(engine->font_get_name(d->handle(), font));
        info.encoding = QString::fromUtf8(engine->font_get_charset(d->handle(), font));
        info.type = QString::fromUtf8(engine->font_get_type(d->handle(), font));
        info.missing = engine->font_is_missing(d->handle(), font) == 1;
        const auto same = [&](const stFontInfo &other) {
            return other.family == info.family && other.name == info.name && other.encoding == info.encoding;
        };
        if (std::none_of(fonts.cbegin(), fonts.cend(), same))
            fonts.append(info);
    }
    return fonts;
}

QList<stResourceInfo> KWFixedDocument::getResourceInfo()
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("getResourceInfo()"));
    const kwpw_ops *engine = kwEngine();
    QList<stResourceInfo> resources;
    kwpw_resource_list *list = engine->document_get_resource_list(d->handle());
    for (kwpw_resource_list *item = list; item; item = engine->resource_list_next(item)) {
        stResourceInfo info;
        const char *path = nullptr;
        engine->resource_list_get(item, &info.id, &info.kind, &path);
        info.name = QString::fromUtf8(path);
        if (path)
            resources.append(info);
    }
    engine->document_release_resource_list(d->handle(), list);
    return resources;
}

int KWFixedDocument::getDocTabDisplay() { return qMax(0, known(&kwpw_ops::get_tab_display)); }

bool KWFixedDocument::docHideToolbar() { return known(&kwpw_ops::get_hide_toolbar) == 1; }

bool KWFixedDocument::docHideWindowUI() { return known(&kwpw_ops::get_hide_window_ui) == 1; }

bool KWFixedDocument::docHideMenubar() { return known(&kwpw_ops::get_hide_menubar) == 1; }

int KWFixedDocument::getDocPageMode() { return qMax(0, known(&kwpw_ops::get_page_mode)); }

int KWFixedDocument::getDocPageLayout() { return qMax(0, known(&kwpw_ops::get_page_layout)); }

int KWFixedDocument::getDocZoomMode() { return qMax(0, known(&kwpw_ops::get_zoom_mode)); }

float KWFixedDocument::getDocZoom() { return kwEngine()->get_zoom(d->handle()); }
