#include "engine/ofd/write/add_resource.h"
#include "engine/ofd/run/fonts.h"
#include "tests/engine/open_package.h"

#include <gtest/gtest.h>

TEST(AddResource, StoresFilesOnceAndGivesFontsTheirOwn)
{
    PackageBuilder builder;
    const OpenPackage package(builder.page(""));
    fz_context *ctx = package.ctx;
    fz_buffer *sound = ofd_new_bytes(ctx, "sound");
    const int id = ofd_add_media_resource(ctx, package, sound, "Audio", "mp3");
    EXPECT_GT(id, 0);
    EXPECT_EQ(ofd_add_media_resource(ctx, package, sound, "Audio", "mp3"), id);
    EXPECT_EQ(package.text(("/Doc_0/Res/" + std::to_string(id) + ".mp3").c_str()), "sound");

    int length = 0;
    const unsigned char *data = fz_lookup_base14_font(ctx, "Courier", &length);
    fz_buffer *file = ofd_new_bytes(ctx, data, size_t(length));
    const int font = ofd_add_font_resource(ctx, package, "a/b", false, false);
    EXPECT_EQ(ofd_embedded_font_file(ctx, package, font, file), 0);
    EXPECT_EQ(ofd_embedded_font_file(ctx, package, id, file), OFD_ERROR_GENERIC);
    EXPECT_TRUE(ofd_load_font_res(ctx, package, nullptr, std::to_string(font).c_str())->embedded);
    fz_drop_buffer(ctx, file);
    fz_drop_buffer(ctx, sound);
}
