/*
 * Looks up installed fonts by name, weight and character, and checks the rules that read weights
 * and symbol codes from font names. The font list is shared by the whole process, and loading it
 * returns the number of faces, which the tests compare before and after a change. The expected
 * families and the font paths suppose a Linux machine that has these fonts installed.
 */
#include "engine/fitz/font_list.h"
#include "engine/fitz/font_rules.h"
#include "engine/mupdf/time_limit.h"

#include <chrono>
#include <filesystem>
#include <gtest/gtest.h>
#include <thread>

using namespace std::chrono_literals;

TEST(FontList, NamesOfMissingFontsFallBackToTheNearestInstalledKind)
{
    ASSERT_GT(kw_load_system_font_list(), 0);
    // The requests set no weight, so the one expected follows from the name: SimSun gives 400 and
    // "SimSun,Bold" 700. Subset prefixes such as ABCDEF+ do not count, and a name that fits no
    // rule ends at Noto Serif CJK SC.
    static const struct {
        const char *name, *family;
        int weight;
    } rows[] = {
        { "宋体", "Noto Serif CJK SC", 400 },
        { "\xcb\xce\xcc\xe5", "Noto Serif CJK SC", 400 }, // the same in GBK
        { "NSimSun", "Noto Serif CJK SC", 400 },
        { "STSong-Light", "Noto Serif CJK SC", 400 },
        { "SimSun-ExtB", "Noto Serif CJK SC", 400 },
        { "MS-Mincho", "Noto Serif CJK JP", 400 },
        { "ABCDEF+SimSun", "Noto Serif CJK SC", 400 },
        { "SimSun,Bold", "Noto Serif CJK SC", 700 },
        { "方正小标宋简体", "Noto Serif CJK SC", 700 },
        { "仿宋_GB2312", "LXGW WenKai", 300 },
        { "FangSong_GB2312", "LXGW WenKai", 300 },
        { "华文仿宋", "LXGW WenKai", 300 },
        { "楷体_GB2312", "AR PL KaitiM GB", 400 },
        { "STKaiti", "AR PL KaitiM GB", 400 },
        { "SimHei", "Noto Sans CJK SC", 400 },
        { "微软雅黑", "Noto Sans CJK SC", 400 },
        { "MicrosoftYaHei-Bold", "Noto Sans CJK SC", 700 },
        { "SourceHanSansSC-Heavy", "Noto Sans CJK SC", 900 },
        { "ArialMT", "Liberation Sans", 400 },
        { "Helvetica-Bold", "Liberation Sans", 700 },
        { "Times_New_Roman", "Liberation Serif", 400 },
        { "TimesNewRomanPS-BoldItalicMT", "Liberation Serif", 700 },
        { "CourierNewPSMT", "Liberation Mono", 400 },
        { "No Such Font", "Noto Serif CJK SC", 400 },
    };
    for (const auto &row : rows) {
        kw_font_request request;
        request.name = row.name;
        kw_font_match match = FONT_NONE;
        const kw_font_face *face = kw_lookup_font(request, &match);
        // Has to stop the test, as the next lines read from the face.
        ASSERT_NE(face, nullptr) << row.name;
        EXPECT_EQ(face->families[0], row.family) << row.name;
        EXPECT_EQ(face->weight, row.weight) << row.name;
    }
}

TEST(FontList, NameOfABoldFaceOutweighsTheWeightAskedFor)
{
    kw_font_request request;
    request.name = "MicrosoftYaHei-Bold";
    request.weight = 400;
    kw_font_match match = FONT_NONE;
    EXPECT_EQ(kw_lookup_font(request, &match)->weight, 700);
    request.name = "思源宋体 CN Heavy"; // Windows names families so
    EXPECT_GE(kw_lookup_font(request, &match)->weight, 700);
    // A single B at the end is part of the name and does not make it bold. The weight of 400 set
    // above still holds, as the request is reused.
    request.name = "OCR B";
    EXPECT_EQ(kw_lookup_font(request, &match)->weight, 400);
    // This name has no word for a weight, so the 700 asked for decides.
    request.name = "SimSun";
    request.weight = 700;
    EXPECT_EQ(kw_lookup_font(request, &match)->weight, 700);
}

TEST(FontList, TakesAFolderOnce)
{
    const int count = kw_load_system_font_list();
    // The system list already has this folder, so adding it must not count its faces twice.
    kw_add_font_folder("/usr/share/fonts/truetype/liberation");
    EXPECT_EQ(kw_load_system_font_list(), count);
}

// As the next document is opened, in a program that runs for weeks. What that one may cost says nothing of the
// list.
TEST(FontList, HasWhatWasInstalledMeanwhile)
{
    // The fonts folder below is removed with all that is in it, so XDG_DATA_HOME has to point to a
    // place made for tests.
    const char *data = getenv("XDG_DATA_HOME");
    if (!data)
        GTEST_SKIP() << "no folder for fonts of its own";
    const std::filesystem::path folder = std::string(data) + "/fonts", file = folder / "new.ttf";
    const int count = kw_load_system_font_list();
    std::this_thread::sleep_for(1s); // the list knows its time by the second
    std::filesystem::create_directories(folder);
    std::filesystem::copy_file("/usr/share/fonts/truetype/liberation/LiberationMono-Regular.ttf", file);
    const kw_budget before = kw_open_budget(nullptr, nullptr);
    // The search runs while a budget for opening is about to end, and must find the new file all
    // the same. Afterwards the former budget is put back, or later tests would run under this one.
    kw_end_budget_after(100);
    kw_look_for_new_fonts();
    kw_end_budget_after(0);
    kw_close_budget(before);
    const int later = kw_load_system_font_list();
    // Comes before the check, and the list was counted again before it, so a failure leaves no
    // font behind.
    std::filesystem::remove_all(folder);
    EXPECT_EQ(later, count + 1);
}

TEST(FontList, MissingCharactersComeFromAFaceThatHasThem)
{
    // Chinese, Japanese, Korean, Cyrillic and Hebrew letters as well as signs; 0x20b9f does not
    // fit into 16 bits. The face may be of another family than the Arial asked for, but it must
    // have the character.
    for (const int character : { 0x4e2d, 0x20b9f, 0x3042, 0xac00, 0x2611, 0x2460, 0x416, 0x5d0 }) {
        kw_font_request request;
        request.name = "Arial";
        const kw_font_face *face = kw_lookup_font_for_character(request, character);
        ASSERT_NE(face, nullptr) << std::hex << character;
        EXPECT_TRUE(kw_face_has_character(face, character));
    }
}

TEST(FontRules, CodesOfMissingSymbolFontsStandForTheirSigns)
{
    // Symbol fonts place their signs from 0xf000 on, and the same sign has another code in each
    // font: 0xf052 and 0xf0fe both become the ticked box 0x2611. A font that is no symbol font
    // keeps its codes, as Arial does with 'a'.
    EXPECT_EQ(kw_symbol_character(kw_font_key("Wingdings 2"), 0xf052), 0x2611);
    EXPECT_EQ(kw_symbol_character(kw_font_key("Wingdings"), 0xf0fe), 0x2611);
    EXPECT_EQ(kw_symbol_character(kw_font_key("Symbol"), 'a'), 0x3b1);
    EXPECT_EQ(kw_symbol_character(kw_font_key("Arial"), 'a'), 'a');
}

TEST(FontRules, WeightComesFromTheWordsOfAName)
{
    EXPECT_EQ(ofd_font_weight_from_name("Arial Bold"), 700);
    EXPECT_EQ(ofd_font_weight_from_name("Source Han Sans Heavy"), 900);
    EXPECT_EQ(ofd_font_weight_from_name("Light"), 300);
    // 0 means that the name says nothing of a weight, which is not the same as 400. A null name
    // gives 0, too.
    EXPECT_EQ(ofd_font_weight_from_name("arial"), 0);
    EXPECT_EQ(ofd_font_weight_from_name(nullptr), 0);
}
