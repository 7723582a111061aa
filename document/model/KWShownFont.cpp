#include "document/KWShownFont.h"

#include <QFontDatabase>

#include "document/model/KWEngine.h"

QFont shownFont(QFont font)
{
    const QString family = takeText(
        kwEngine()->font_shown_family(font.family().toUtf8().constData(), font.bold(), font.italic()));
    if (!family.isEmpty())
        font.setFamily(family);
    return font;
}

void lendChineseFont()
{
    if (!QFontDatabase().families(QFontDatabase::SimplifiedChinese).isEmpty())
        return;
    kwpw_ops *engine = nullptr;
    kwpw_load(&engine); // no document may be open yet
    const void *file = nullptr;
    int length = 0;
    if (engine->font_get_data(nullptr, nullptr, &file, &length) == KWPW_OK)
        QFontDatabase::addApplicationFontFromData(QByteArray(static_cast<const char *>(file), length));
}

bool hasHalfLetters(const QString &family)
{
    return kwEngine()->font_has_half_letters(family.toUtf8().constData()) > 0;
}
