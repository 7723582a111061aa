/*
 * Encrypts, opens and decrypts a fixed document through the engine's calls on the handle that
 * m_document holds. The state of the protection is read from the engine on every query, while the
 * secrets and the opened flag are kept here. Taking off or changing a password protection relies
 * on the stored secret, so openEncryptDoc or encryptDocByPwd must have succeeded for that user
 * before. Changes of the protection mark the document as changed only after the engine has
 * accepted them.
 */
#include "document/fixed/KWDocEncryptManager.h"

#include "base/KWLog.h"
#include "document/fixed/KWFixedDocument.h"

KWDocEncryptManager::KWDocEncryptManager(KWFixedDocument *document)
    : IKWDocEncryptManager(document)
    , m_document(document)
{
}

int KWDocEncryptManager::docEncryptArea()
{
    // A negative answer becomes 0, the value that the other methods read as not encrypted.
    return qMax(0, kwEngine()->document_encrypt_type(m_document->d->handle()));
}

// Gives 2 for case 1.1.2, 1 or 0 for case 1.1.1 with or without a bound machine, and 3 for
// anything else, an empty answer included. encryptDocByPwd changes a secret in place only below 2,
// and removeProtection takes 2 as the sign to use the provider.
int KWDocEncryptManager::machineBindState(const QString &user)
{
    char *text = nullptr;
    kwEngine()->document_get_encrypt_case_id(m_document->d->handle(), user.toUtf8().constData(), &text);
    const QString caseId = takeText(text);
    if (caseId == QLatin1String("1.1.2"))
        return 2;
    if (caseId != QLatin1String("1.1.1"))
        return 3;
    return isbindMachine(user) ? 1 : 0;
}

bool KWDocEncryptManager::isbindMachine(const QString &user)
{
    return kwEngine()->document_get_maccode_bind_flag(m_document->d->handle(), user.toUtf8().constData())
        == 1;
}

QStringList KWDocEncryptManager::getEncryptPages(const QString &user)
{
    char *text = nullptr;
    kwEngine()->document_get_page_encrypt(m_document->d->handle(), user.toUtf8().constData(), &text);
    // Without SkipEmptyParts an empty answer would become a list of one empty string. An empty
    // list matters, since protect reads it as the whole document.
    return takeText(text).split(QLatin1Char(','), Qt::SkipEmptyParts);
}

QByteArray KWDocEncryptManager::getCertData(const QString &user)
{
    void *data = nullptr;
    int length = 0;
    kwEngine()->document_get_cert_data(m_document->d->handle(), user.toUtf8().constData(), &data, &length);
    return takeBytes(data, length);
}

void KWDocEncryptManager::setOpened(const QString &user, const QString &secret)
{
    // Secret and flag are set before the signals below, so a slot that asks isOpened or
    // storedPassword gets the new answer.
    m_passwords[user] = secret;
    m_opened = true;
    if (m_document->pageCount() == 0)
        emit m_document->contentEnds(); // what managers read before was nothing
    // Comes before the status change, since the drawing that this sets off could otherwise meet
    // pages read while the document was closed.
    m_document->d->releaseReloadPages();
    m_document->changeDocStatus(m_document->isModified()); // whoever shows pages draws them anew
    emit decryptFinished();
}

bool KWDocEncryptManager::openEncryptDoc(
    const QString &user, const QString &secret, ofd_sign_interface *provider)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("openEncryptDoc(%1)").arg(user));
    const QByteArray name = user.toUtf8(), password = secret.toUtf8();
    // A provider without a secret means opening by certificate, and the engine then gets a null
    // password. With a secret, both are handed over.
    const bool byCertificate = provider && secret.isEmpty();
    if (docEncryptArea() == 0
        || kwEngine()->open_encrypt_document_by(m_document->d->handle(), name.constData(),
               byCertificate ? nullptr : password.constData(), provider)
            != KWPW_OK)
        return false;
    setOpened(user, secret);
    return true;
}

// Leaves the stored secret, the flag and the document's status to its callers. Case 2 goes by the
// provider; the others need a stored password and fail without one before the engine is asked.
bool KWDocEncryptManager::removeProtection(const QString &user, ofd_sign_interface *provider)
{
    kwpw_document *document = m_document->d->handle();
    const QByteArray name = user.toUtf8();
    if (machineBindState(user) == 2)
        return kwEngine()->document_cert_decrypt(document, name.constData(), provider) == KWPW_OK;
    const QByteArray password = storedPassword(user).toUtf8();
    return !password.isEmpty()
        && kwEngine()->document_pwd_decrypt(document, name.constData(), password.constData()) == KWPW_OK;
}

bool KWDocEncryptManager::decryptDocByPwd(const QString &user, ofd_sign_interface *provider)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("decryptDocByPwd(%1)").arg(user));
    if (docEncryptArea() == 0 || !removeProtection(user, provider))
        return false;
    m_passwords.remove(user);
    m_opened = true;
    m_document->changeDocStatus(true);
    emit decryptFinished();
    return true;
}

// All of it or nothing.
bool KWDocEncryptManager::protect(
    const QString &user, const QString &secret, const QStringList &pages, bool bindMachine)
{
    const kwpw_ops *engine = kwEngine();
    kwpw_document *document = m_document->d->handle();
    const QByteArray name = user.toUtf8(), password = secret.toUtf8();
    // No pages means the whole document; otherwise the numbers go over as one text, such as "0,2".
    const kwpw_result result = pages.isEmpty()
        ? engine->document_pwd_encrypt(document, name.constData(), password.constData())
        : engine->document_pwd_encrypt_page(document, name.constData(), password.constData(),
            pages.join(QLatin1Char(',')).toUtf8().constData());
    if (result != KWPW_OK)
        return false;
    if (engine->document_set_maccode_bind_flag(document, name.constData(), bindMachine) == KWPW_OK)
        return true;
    // The encryption already stands when the flag is refused, so it is taken off again with the
    // password just set.
    engine->document_pwd_decrypt(document, name.constData(), password.constData());
    return false;
}

bool KWDocEncryptManager::encryptDocByPwd(const QString &user, const QString &secret, bool bindMachine,
    const QString &pages, ofd_sign_interface *provider)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("encryptDocByPwd(%1)").arg(user));
    QStringList numbers;
    for (int page : m_document->parsePageDesc(pages))
        numbers.append(QString::number(page));
    // A page text that yields no number is refused, because protect would take the empty list as
    // the whole document.
    if (secret.isEmpty() || (!pages.isEmpty() && numbers.isEmpty()))
        return false;

    // The old protection is read before anything is altered, as the steps back further down need
    // it.
    const QString oldSecret = storedPassword(user);
    const QStringList oldPages = getEncryptPages(user);
    const int area = docEncryptArea();
    const bool wasBound = isbindMachine(user);
    bool done;
    // The lists are compared as texts and in order: "0" and "2" match an engine answer of "0,2",
    // while "2" and "0" do not and take the longer way below.
    if (area != 0 && machineBindState(user) < 2 && numbers == oldPages) {
        // The same protection under another secret.
        kwpw_document *document = m_document->d->handle();
        const QByteArray name = user.toUtf8(), before = oldSecret.toUtf8(), after = secret.toUtf8();
        const kwpw_ops *engine = kwEngine();
        // The flag goes first, and is set back to its old value if the password change then fails.
        done = engine->document_set_maccode_bind_flag(document, name.constData(), bindMachine) == KWPW_OK;
        if (done
            && engine->document_change_pwd(document, name.constData(), before.constData(), after.constData())
                != KWPW_OK) {
            engine->document_set_maccode_bind_flag(document, name.constData(), wasBound);
            done = false;
        }
    } else {
        if (area != 0 && !removeProtection(user, provider))
            return false;
        done = protect(user, secret, numbers, bindMachine);
        if (!done && area != 0)
            protect(user, oldSecret, oldPages, wasBound); // never leave a protected document open
    }
    if (!done)
        return false;
    m_passwords[user] = secret;
    m_opened = true;
    m_document->changeDocStatus(true);
    return true;
}
