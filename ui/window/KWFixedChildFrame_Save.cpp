// Saving to files and addresses.
#include "ui/window/KWFixedChildFrame.h"

#include <QFileInfo>
#include <QUrlQuery>

#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "base/KWLog.h"
#include "base/KWText.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "document/IKWHttpFile.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWTools.h"
#include "ui/window/IKWMainWindow.h"
#include "ui/window/KWSaveAsDialog.h"

static const QString errorTitle = QStringLiteral("错误");

static bool isSameFile(const QString &a, const QString &b)
{
    const QString real = QFileInfo(a).canonicalFilePath(); // empty when there is no such file
    return a == b || (!real.isEmpty() && real == QFileInfo(b).canonicalFilePath());
}

bool KWFixedChildFrame::save()
{
    if (!m_document)
        return false;
    m_view->finishAnnotDrawing();
    return m_document->isModified() && saveFile(m_document->filePath(), false);
}

bool KWFixedChildFrame::saveFileAs(const QString &fileName)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("saveFileAs: fileName(%1)").arg(withoutLogin(fileName)));
    if (!m_document)
        return false;
    if (!permission("PermsExport")) {
        tell(QStringLiteral("另存为"), QStringLiteral("当前文档不允许导出"));
        return false;
    }
    IKWGlobalManager *global = m_window->globalManager();
    const QString withFonts = QStringLiteral("带嵌入字体文档(*.ofd)");
    QString target = fileName, filter;
    if (target.isEmpty()) {
        const QString pdf = QStringLiteral("版式文档(*.pdf)"), ofd = QStringLiteral("版式文档(*.ofd)");
        const QString filters = m_document->docType() == 4 ? pdf : ofd + QStringLiteral(";;") + withFonts;
        target = getSaveFileNameWithSuffix(this, QStringLiteral("另存为"),
            global->lastSaveFilePath() + QLatin1Char('/') + QFileInfo(infoText(2)).completeBaseName(),
            filters, &filter);
        if (target.isEmpty())
            return false;
    }
    if (!isWebUrl(target))
        global->setLastSaveFilePath(QFileInfo(target).path());
    m_view->finishAnnotDrawing();
    if (!saveCopy(target, filter == withFonts))
        return false;
    m_creationFlag = false;
    emit OnModifyChange(); // the tab takes the new name
    updateRibbons(0xffff);
    return true;
}

// The document lives at `fileName` afterwards. What stood there is replaced only when the new file is whole.
bool KWFixedChildFrame::saveCopy(const QString &fileName, bool embedFonts)
{
    const bool saved = isSameFile(fileName, m_document->localFilePath()) && !m_document->isTemporary()
            && !embedFonts
        ? !m_document->isModified() || m_document->save()
        : m_document->saveAs(fileName, embedFonts, true);
    if (!saved)
        tellSaveError();
    return saved;
}

void KWFixedChildFrame::tellSaveError()
{
    const QString reason = m_document->lastError();
    tell(errorTitle, reason.isEmpty() ? QStringLiteral("保存失败!") : reason);
}

bool KWFixedChildFrame::saveFile(const QString &fileName, bool embedFonts)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("saveFile: %1").arg(withoutLogin(fileName)));
    if (!m_document)
        return false;
    m_view->finishAnnotDrawing();
    const QString path = m_document->filePath();
    const bool own = fileName.isEmpty() || fileName == path;
    if (isWebUrl(own ? path : fileName))
        return saveToAddress(own ? path : fileName);
    if (!own)
        return saveCopy(fileName, embedFonts);
    if (m_document->isTemporary() || m_document->isCloudFile()) { // it never had a file
        if (!saveFileAs(QString()))
            return false;
        const QFileInfo file(m_document->filePath());
        m_window->globalManager()->recentFileManager()->addRecentFile(
            file.fileName(), file.filePath(), file.suffix().toLower());
        return true;
    }
    const bool saved = m_document->save();
    if (!saved)
        tellSaveError();
    return saved;
}

// The document's own address, or another one for a copy.
bool KWFixedChildFrame::saveToAddress(const QString &address)
{
    const QString path = m_document->filePath();
    if (address != path)
        return m_document->uploadFile(address, QString());
    bool saved;
    if (!m_saveUrl.isEmpty()) {
        saved = m_document->uploadFile(m_saveUrl, QString());
    } else if (m_creationFlag) {
        const QString id = QUrlQuery(QUrl(path)).queryItemValue(QStringLiteral("fileID"), QUrl::FullyDecoded);
        saved = m_window
                    ->invoke(QStringLiteral("uploadMyCloudFile"),
                        { currentFileName(), id, m_document->urlContent(), !m_closing })
                    .toBool();
    } else { // a file of the user's own first; what becomes of the upload is told by itself
        const QString target = GetFilePath();
        if (!saveFileAs(QString()))
            return false;
        m_document->uploadFile(target, QString());
        return true;
    }
    if (saved)
        m_document->changeDocStatus(false);
    return saved;
}

bool KWFixedChildFrame::upLoadFile(const QString &address, const QString &fileName)
{
    if (!isWebUrl(address))
        return saveFile(address, false);
    // A failure is told by the document's signal.
    return m_document && m_document->uploadFile(address, fileName);
}

QString KWFixedChildFrame::saveFileWithResponse(const QString &fileName, const QString &address)
{
    if (!isWebUrl(address))
        return {};
    const QFileInfo info(fileName);
    if (!info.isFile())
        return m_document ? m_document->uploadFileWithResponse(address) : QString();
    QFile file(fileName);
    IKWDocManager *documents = m_window->globalManager()->docManager();
    if (!documents || !file.open(QIODevice::ReadOnly))
        return {};
    IKWHttpFile *upload = documents->createHttpFile(this);
    connect(upload, &IKWHttpFile::uploadURLError, this, &KWFixedChildFrame::onUploadURLError);
    connect(upload, &IKWHttpFile::uploadURLFinished, this, &KWFixedChildFrame::onUploadURLFinished);
    const QString answer = upload->uploadFileWithReponseByData(file.readAll(), info.fileName(), address);
    upload->deleteLater();
    return answer;
}

void KWFixedChildFrame::onUploadURLError()
{
    tell(errorTitle, QStringLiteral("文件上传失败"));
    emit OnFileUploadFinished(false, QString());
}

void KWFixedChildFrame::onUploadURLFinished() { emit OnFileUploadFinished(true, QString()); }

bool KWFixedChildFrame::saveAsGraySeal(const QString &fileName)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("saveAsGraySeal: %1").arg(fileName));
    if (!m_document)
        return false;
    if (!fileName.isEmpty())
        return m_document->saveAsGraySeal(fileName);
    auto *dialog = new KWSaveAsDialog(this);
    dialog->setModal(true);
    connect(dialog, &QDialog::accepted, this, &KWFixedChildFrame::onSaveAsFile);
    connect(dialog, &QDialog::finished, dialog, &QObject::deleteLater);
    dialog->show();
    return true;
}

void KWFixedChildFrame::onSaveAsFile()
{
    auto *dialog = qobject_cast<KWSaveAsDialog *>(sender());
    if (dialog && !saveAsGraySeal(dialog->fileName()))
        tellSaveError();
}

void KWFixedChildFrame::on_appmenu_save_clicked() { save(); }
void KWFixedChildFrame::on_appmenu_saveas_clicked() { saveFileAs(QString()); }
