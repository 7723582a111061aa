// Packages so large that their parts are digested by several threads.
#include "tests/engine/signed_document.h"

TEST(SignLarge, EveryPartIsChecked)
{
    TestProvider provider;
    PackageBuilder package = threePages();
    std::string noise(100000, '\0'), text;
    // A fixed start makes the noise the same in each run. Bits 16 to 23 are taken, as the lowest
    // bits of such a generator repeat after a few steps.
    unsigned random = 1;
    for (char &c : noise)
        c = char((random = random * 1103515245 + 12345) >> 16);
    for (int i = 0; i < 300; ++i)
        text += "<ofd:PathObject ID=\"" + std::to_string(1000 + i)
            + "\" Boundary=\"1 1 9 9\"><ofd:AbbreviatedData>M 0 0 L 9 "
              "9</ofd:AbbreviatedData></ofd:PathObject>";
    // Even numbers get 300000 bytes and odd ones 100000, so that 38.bin and 39.bin, changed below,
    // are one of each size.
    for (int i = 0; i < 40; ++i) {
        package.page(text);
        package.part("Doc_0/Res/" + std::to_string(i) + ".bin", i % 2 ? noise : noise + noise + noise);
    }
    Signed document(package.file());
    ASSERT_EQ(document.sign(provider), KWPW_OK);
    ASSERT_EQ(document.sign(provider, 2), KWPW_OK);
    const PackageParts parts = partsOf(document.save());
    EXPECT_EQ(Signed(writeFile("whole.ofd", zipOf(parts))).verify(provider), "0 0");
    for (const char *name : { "Doc_0/Res/38.bin", "Doc_0/Res/39.bin", "Doc_0/Pages/Page_20/Content.xml" }) {
        PackageParts changed = parts;
        std::string &bytes = partOf(changed, name);
        // One bit in the middle differs, and the length stays; both signatures must notice it.
        bytes[bytes.size() / 2] ^= 1;
        EXPECT_EQ(Signed(writeFile("changed.ofd", zipOf(changed))).verify(provider), "101 101") << name;
    }
}
