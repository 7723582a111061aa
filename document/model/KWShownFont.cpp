#include "document/KWShownFont.h"

#include "document/model/KWEngine.h"

QFont shownFont(QFont font)
{
    const QString family = takeText(
        kwEngine()->font_shown_family(font.family().toUtf8().constData(), font.bold(), font.italic()));
    if (!family.isEmpty())
        font.setFamily(family);
    return font;
}

bool hasHalfLetters(const QString &family)
{
    return kwEngine()->font_has_half_letters(family.toUtf8().constData()) > 0;
}
