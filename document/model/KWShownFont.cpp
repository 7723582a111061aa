/*
 * Asks the engine about the fonts and letter widths it shows, and judges by script whether a
 * letter can be measured by itself. shownFont, hasHalfLetters and letterRoom go through kwEngine()
 * and so need loadEngine first; lendChineseFont fetches the function table itself.
 */
#include "document/KWShownFont.h"

#include <algorithm>

#include <QFontDatabase>

#include "document/model/KWEngine.h"

QFont shownFont(QFont font, uint character)
{
    const QString family = takeText(kwEngine()->font_shown_family(
        font.family().toUtf8().constData(), font.bold(), font.italic(), int(character)));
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
    // This QByteArray is a copy, so the font does not depend on the engine's memory.
    if (engine->font_get_data(nullptr, nullptr, &file, &length) == KWPW_OK)
        QFontDatabase::addApplicationFontFromData(QByteArray(static_cast<const char *>(file), length));
}

bool hasHalfLetters(const QString &family)
{
    return kwEngine()->font_has_half_letters(family.toUtf8().constData()) > 0;
}

double letterRoom(uint character)
{
    // A letter that takes its shape from its neighbours has no width of its own, so it gets 0.
    return changesShape(character) ? 0 : double(kwEngine()->letter_room(int(character)));
}

bool changesShape(uint character)
{
    const QChar::Script script = QChar::script(character);
    // Relies on the order of QChar::Script, where Arabic, Devanagari, Thai and Tibetan lie between
    // these two.
    return (script >= QChar::Script_Hebrew && script <= QChar::Script_Myanmar)
        || script == QChar::Script_Khmer || script == QChar::Script_Mongolian
        || character == 0x200f; // what follows is read from the right
}

bool changesShape(const QString &text)
{
    // Surrogate pairs become one character here, so those above 0xffff are judged whole.
    const QVector<uint> characters = text.toUcs4();
    return std::any_of(
        characters.begin(), characters.end(), [](uint character) { return changesShape(character); });
}
