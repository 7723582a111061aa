/*
 * Times three steps on one large signed package, opening it, listing signatures and annotations,
 * and verifying, and prints the milliseconds of four rounds. Nothing is asserted about the times.
 */
#include "tests/engine/signed_document.h"
#include <chrono>
static double now()
{
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}
TEST(ZzTime, Open)
{
    TestProvider provider;
    PackageBuilder package = threePages();
    for (int i = 0; i < 1500; ++i)
        package.page("<ofd:PathObject ID=\"9\" Boundary=\"1 1 9 9\"><ofd:AbbreviatedData>M 0 0 L 9 "
                     "9</ofd:AbbreviatedData></ofd:PathObject>");
    const std::string path = "/tmp/zz-many.ofd";
    // The signed file stays in place after the test, so later runs skip the twelve signings. After
    // a change to the package above, delete it, or the old one is measured.
    if (!std::filesystem::exists(path)) {
        Signed document(package.file());
        for (int i = 0; i < 12; ++i)
            ASSERT_EQ(document.sign(provider, i + 1), KWPW_OK);
        std::filesystem::copy_file(document.save(), path);
    }
    for (int i = 0; i < 4; ++i) {
        const double a = now();
        Signed document(path);
        const double b = now();
        kwpw_get_sign_list(document);
        kwpw_annots_are_sealed(document);
        const double c = now();
        const std::string codes = document.verify(provider);
        const double d = now();
        printf("TIME open %.1f list+annots %.1f verify %.1f %s\n", b - a, c - b, d - c, codes.c_str());
    }
}
