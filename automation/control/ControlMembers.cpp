#include "automation/control/ControlMembers.h"

#include "base/KWMethodCall.h"

// clang-format off
static const ControlMethod methods[] = {
    { "bool OpenUrlFile(QString strUrl)", "OpenUrlFile", ControlMethod::OpensDocument },
    { "bool UpLoadFile(QString strUrl, QString strFormData)", "UpLoadFile" },
    { "bool DownLoadFile(QString strUrl, QString strFileName)", "DownLoadFile" },
    { "int GotoFirstPage()", "GotoFirstPage" },
    { "int GotoLastPage()", "GotoLastPage" },
    { "int GotoPreviousPage()", "GotoPreviousPage" },
    { "int GotoNextPage()", "GotoNextPage" },
    { "bool OpenLocal()", "OpenLocal", ControlMethod::OpensDocument },
    { "bool SaveLocal()", "SaveLocal" },
    { "QString SaveLocalDialog()", "SaveLocalDialog" },
    { "QString OpenLocalDialog()", "OpenLocalDialog" },
    { "bool SaveLocalFile(QString sFileName)", "SaveLocalFile" },
    { "bool OpenLocalFile(QString sFileName)", "OpenLocalFile", ControlMethod::OpensDocument },
    { "bool Close()", "closeFile" },
    { "void EnableTools(QString strEnableTools, int lEnabled)", "EnableTools" },
    { "double GetPageSize(int lPageNo, int lIndex)", "GetPageSize" },
    { "int GotoBookMark(QString strName)", "GotoBookMark" },
    { "int PrintOut(QString strPrinterName, QString strPageRange, int lContentFlag, int lCopies, QString strParam)", "PrintOut" },
    { "QString GetFilePath()", "GetFilePath" },
    { "QString GetTextPosition(int lPageNo, QString strText, bool blCase, int lType, bool blLoop)", "GetTextPosition" },
    { "bool InsertImageExt(int lPageNo, float fX, float fY, float fWidth, float fHeight, QString strImage, bool varTopOrBack, float fTran, int lRotate)", "InsertImageExt" },
    { "QString GetFileBase64()", "getFileStream" },
    { "bool SetFieldByName(QString strName, QString strValue)", "SetFieldByName" },
    { "QString GetFieldByName(QString strName)", "GetFieldByName" },
    { "bool AddWaterMark(int lStartPage, int lEndPage, QString strText, int nTrans, int lFontSize, int lRotate, bool blBack, int X, int Y, QString strWMName, QString strWMColor, int lAlignMode, float fScale)", "AddWaterMark" },
    { "bool Alert(QString strMsg)", "Alert" },
    { "int GetUKeyCount()", "GetUKeyCount" },
    { "QString GetUKeySN(int nIndex)", "GetUKeySN" },
    { "QString GetSealNames(QVariant varUKeySN)", "GetSealNames" },
    { "int CreateSignature(QVariant varUKeySN, QVariant varSealIndex, QString strPIN, int lMode, int lPageNo, QString strPosOrText, QString strParam)", "CreateSignature" },
    { "int CreateSignatureByDlg(QString strParam)", "CreateSignatureByDlg", ControlMethod::Inverted },
    { "int SignatureCount()", "GetSignatureCount" },
    { "QString SignatureItem(int nIndex)", "SignatureItem" },
    { "bool DeleteSignature(QVariant varUKeySN, QString strPIN)", "DeleteSignature" },
    { "bool SeriesSignature(QString strUKeyIndex, QString strSealIndex, QString strPIN, int mode, int startPageNo, int endPageNo, QString pos, QString strParam, int nAlign)", "SeriesSignature" },
    { "bool FindText(QString strText, bool blWholeWordOnly, bool blCaseSensitivity)", "yFindText" },
    { "bool FindNext(bool blReverse)", "FindNext" },
    { "uint GetFileSize()", "GetFileSize" },
    { "QString getPluginVersion()", "getPluginVersion" },
    { "bool openFile(QString strUrl, bool bReadOnly)", "openFile" },
    { "bool saveFile(QString strUrl)", "saveFile" },
    { "bool printFile(QString docName, bool bGray)", "printFile" },
    { "bool closeFile()", "closeFile" },
    { "void setCompositeVisible(QString strCompName, bool bVisible)", "setCompositeVisible" },
    { "void setCompositeEnable(QString compName, bool bEnable)", "setCompositeEnable" },
    { "void setViewPreference(QString key, QString value)", "setViewPreference" },
    { "void setZoomRadio(float zoomValue)", "setZoomRadio" },
    { "float getZoomRadio()", "getZoomRadio" },
    { "void setZoomMode(int iMode)", "setZoomMode" },
    { "bool setUserName(QString userName)", "setUserName" },
    { "QString getUserName()", "getUserName" },
    { "void setSealId(QString sealId)", "setSealId" },
    { "void setMetaData(QString id, QString val)", "setMetaData" },
    { "QString getMetaData(QString id)", "getMetaData" },
    { "void setLogSvrURL(QString url)", "setLogSrvURL" },
    { "void addTrackInfo(QString xmlParam)", "addTrackInfo" },
    { "void clearTrackInfo()", "clearTrackInfo" },
    { "QString getTaggedText(QString tagId)", "getTaggedText" },
    { "QString getTaggedRect(QString tagId)", "getTaggedRect" },
    { "QString getLogFilePath()", "getLogFilePath" },
    { "QString GetPrinterNames()", "getPrinterNames" },
    { "void setRibbonXml(QString fileType, QByteArray xml)", "setRibbonXml" },
};
// clang-format on

static const ControlProperty properties[] = {
    { "SaveRight", QMetaType::Bool, "getSaveRight", "setSaveRight" },
    { "PrintRight", QMetaType::Bool, "getPrintRight", "setPrintRight" },
    { "Rotate", QMetaType::Int, "getRotate", "setRotate" },
    { "CurPageNo", QMetaType::Int, "getCurPage", "setCurPage" },
    { "PageCount", QMetaType::Int, "getPageCount", "" },
    { "EditStatus", QMetaType::Bool, "getEditStatus", nullptr },
    { "PrintStatus", QMetaType::Bool, "getPrintStatus", nullptr },
    { "isOpen", QMetaType::Int, "getisOpen", "" },
    { "ContentText", QMetaType::QString, "getContentText", nullptr },
    { "Version", QMetaType::QString, "getVersion", nullptr },
    { "CursorState", QMetaType::Int, "getCursorState", "setCursorState" },
    { "DocumentModified", QMetaType::Int, "getDocumentModified", nullptr },
    { "AppKey", QMetaType::QString, "getAppKey", "setAppKey" },
};

QStringList controlDeclarations()
{
    QStringList all;
    for (const ControlMethod &method : methods)
        all.append(QString::fromLatin1(method.declaration));
    return all;
}

const ControlMethod &controlMethod(int number) { return methods[number - 1]; }

const ControlProperty *controlProperty(const QString &name)
{
    for (const ControlProperty &property : properties) {
        if (name == QLatin1String(property.name))
            return &property;
    }
    return nullptr;
}

static bool convert(QVariant *value, int type)
{
    if (type == QMetaType::QVariant)
        return true;
    if (!convertTo(type, value))
        return false;
    if (type == QMetaType::QString) // as callers from C end it
        *value = value->toString().section(QChar::Null, 0, 0);
    return true;
}

bool convertArguments(const KWComponentMember &member, QVariantList *arguments)
{
    if (arguments->size() != member.parameters.size())
        return false;
    for (int i = 0; i < arguments->size(); ++i) {
        if (!convert(&(*arguments)[i], member.parameters[i].type))
            return false;
    }
    return true;
}

QVariant controlAnswer(int type, const QVariant &answer, ControlMethod::Kind kind)
{
    const bool isFlag = answer.userType() == QMetaType::Bool;
    if (!answer.isValid())
        return {};
    if (kind == ControlMethod::Inverted)
        return answer.toBool() ? 0 : 1;
    if (type == QMetaType::QString && answer.userType() != type)
        return {};
    if (type == QMetaType::Int && isFlag) // callers know this number as success
        return answer.toBool() ? 0xffff : 0;
    QVariant converted = answer;
    return converted.convert(type) ? converted : QVariant();
}
