#include "ui/frame/UnsealedCopy.h"

#include <QFileInfo>

#include "document/IKWDocument.h"
#include "ui/widgets/KWMessageBox.h"

bool acceptsUnsealedCopy(QWidget *parent, IKWDocument *document, const QString &path)
{
    const bool isPdf = document->docType() == PdfDocument;
    const QString suffix = QFileInfo(path).suffix().toLower();
    const bool converts = suffix == (isPdf ? QLatin1String("ofd") : QLatin1String("pdf"));
    const int seals = converts ? document->signatureCount() : 0;
    return seals == 0
        || KWMessageBox::ask(parent,
            QStringLiteral(
                "文档有 %1 个签章。转换为 %2 的副本不再有签章：只留下图样，不受保护，也无法验证。\n"
                "是否继续？")
                .arg(seals)
                .arg(suffix.toUpper()));
}
