// Pages as people see them: each row draws one small scene and looks at some points of it.
#include "engine/ofd/edit/rotate.h"
#include "engine/ofd/run/path.h"
#include "engine/ofd/run/path_data.h"
#include "engine/ofd/write/color_elements.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/file_content.h"
#include "tests/engine/picture.h"

#include <gtest/gtest.h>

#include <chrono>

namespace {

// A place on the page, counted from its upper left corner, and the colour expected there.
struct Point {
    double x, y;
    const char *color; // one digit each for red, green and blue
};

// The objects are XML that package() puts on a page; the name serves only to tell which scene
// failed.
struct Scene {
    const char *name;
    std::string objects;
    std::vector<Point> points;
};

// Picture::at returns a string, so comparing it with these compares the text and not the pointers.
const char *const white = "999", *const red = "900", *const blue = "009", *const black = "000";

// Children stand before the path data. The ID is the same for each object made here, so a scene
// may hold several objects with equal IDs.
std::string object(const std::string &attributes, const std::string &children, const std::string &path)
{
    return "<ofd:PathObject ID=\"10\" " + attributes + ">" + children + "<ofd:AbbreviatedData>" + path
        + "</ofd:AbbreviatedData></ofd:PathObject>";
}

// Both end in a blank so that further attributes can be joined on. The frame starts at 0 0, which
// makes path coordinates equal page coordinates. Stroke has to be switched off for plain fills,
// since a path without that attribute gets a black line.
const std::string inFrame = "Boundary=\"0 0 40 40\" ", filled = inFrame + "Fill=\"true\" Stroke=\"false\" ";
// The path fills the whole frame; where a smaller Boundary is given, that boundary cuts it.
const std::string redFill = "<ofd:FillColor Value=\"255 0 0\"/>", all = "M 0 0 L 40 0 L 40 40 L 0 40 C";

// Without attributes the inside of the path is the area; with Stroke and a LineWidth its outline
// is.
std::string area(const std::string &path, const std::string &attributes = {})
{
    return "<ofd:Area><ofd:Path Boundary=\"0 0 40 40\" " + attributes + "><ofd:AbbreviatedData>" + path
        + "</ofd:AbbreviatedData></ofd:Path></ofd:Area>";
}

std::string clipped(const std::string &clips)
{
    // The red square would cover the frame, so what stays red shows exactly what the clips let
    // through.
    return object(filled, redFill + "<ofd:Clips>" + clips + "</ofd:Clips>", all);
}

// These halves overlap in the upper left quarter only, which tells a union from an intersection.
const std::string left = "M 0 0 L 20 0 L 20 40 L 0 40 C", top = "M 0 0 L 40 0 L 40 20 L 0 20 C";

// Takes the element name together with its attributes, such as "AxialShd StartPoint=...", and
// fills the frame with a run from red to blue.
std::string shaded(const std::string &shading)
{
    const std::string stops = "<ofd:Segment Position=\"0\"><ofd:Color Value=\"255 0 0\"/></ofd:Segment>"
                              "<ofd:Segment Position=\"1\"><ofd:Color Value=\"0 0 255\"/></ofd:Segment>";
    // The closing tag needs the name alone, which ends at the first blank. Without a blank, find
    // gives npos and the whole text is the name.
    const std::string name = shading.substr(0, shading.find(' '));
    return object(
        filled, "<ofd:FillColor><ofd:" + shading + ">" + stops + "</ofd:" + name + "></ofd:FillColor>", all);
}

// A cell is 10 by 10 with a red square of 5 by 5 in its upper left corner. The rest is empty, so
// the white page shows through: 2, 2 is red and 7, 2 is white.
std::string tiled(const std::string &attributes)
{
    return object(filled,
        "<ofd:FillColor><ofd:Pattern Width=\"10\" Height=\"10\" " + attributes + "><ofd:CellContent>"
            + object(
                "Boundary=\"0 0 10 10\" Fill=\"true\" Stroke=\"false\"", redFill, "M 0 0 L 5 0 L 5 5 L 0 5 C")
            + "</ofd:CellContent></ofd:Pattern></ofd:FillColor>",
        all);
}

// Four pixels: red and blue above white and black.
std::string picture() { return rgbPicture(2, 2, { 255, 0, 0, 0, 0, 255, 255, 255, 255, 0, 0, 0 }); }

// White in its left half, black in the right one.
std::string mask()
{
    const TestContext ctx;
    fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_gray(ctx), 40, 40, nullptr, 0);
    // The pixmap is 40 wide with one byte per pixel and no alpha, so i % 40 is the column. Column
    // 19 is white, column 20 black.
    for (int i = 0; i < 1600; ++i)
        pixels->samples[i] = i % 40 < 20 ? 255 : 0;
    fz_buffer *png = fz_new_buffer_from_pixmap_as_png(ctx, pixels, fz_default_color_params);
    fz_drop_pixmap(ctx, pixels);
    return textOf(ctx, png);
}

// Builds the one page of 50 by 50 on which the scenes stand, with the resources they call by
// number: colour spaces 1 and 2, draw parameters 3 and 4, picture 5, mask 6 and composite units 7
// and 8. Unit 8 contains itself on purpose. The frame of most scenes ends at 40, which leaves a
// white margin to look at.
PackageBuilder package(const std::string &objects)
{
    PackageBuilder builder;
    builder.size = "0 0 50 50";
    builder.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    builder.page(objects);
    // Tests that want other pixels add a part under the same name later and rely on it taking the
    // place of this one.
    builder.part("Doc_0/Res/picture.png", picture()).part("Doc_0/Res/mask.png", mask());
    // The mask names its folder a second time, as some programs do.
    builder.part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res", " BaseLoc=\"Res\"")
            + "<ofd:ColorSpaces><ofd:ColorSpace ID=\"1\" Type=\"CMYK\"/><ofd:ColorSpace "
              "ID=\"2\"><ofd:Palette>"
              "<ofd:CV>255 0 0</ofd:CV><ofd:CV>0 0 "
              "255</ofd:CV></ofd:Palette></ofd:ColorSpace></ofd:ColorSpaces>"
              "<ofd:DrawParms><ofd:DrawParam ID=\"3\" LineWidth=\"10\"><ofd:StrokeColor Value=\"255 0 0\"/>"
              "</ofd:DrawParam><ofd:DrawParam ID=\"4\" Relative=\"3\"><ofd:StrokeColor Value=\"0 0 255\"/>"
              "</ofd:DrawParam></ofd:DrawParms><ofd:MultiMedias><ofd:MultiMedia ID=\"5\" Type=\"Image\">"
              "<ofd:Note>mask.png</ofd:Note><ofd:MediaFile>picture.png</ofd:MediaFile></ofd:MultiMedia>"
              "<ofd:MultiMedia ID=\"6\" "
              "Type=\"Image\">"
              "<ofd:MediaFile>Res/mask.png</ofd:MediaFile></ofd:MultiMedia></ofd:MultiMedias>"
              "<ofd:CompositeGraphicUnits><ofd:CompositeGraphicUnit ID=\"7\" Width=\"10\" "
              "Height=\"10\"><ofd:Content>"
            + object("Boundary=\"0 0 10 20\" Fill=\"true\" Stroke=\"false\"", redFill,
                "M 0 0 L 10 0 L 10 20 L 0 20 C")
            + "</ofd:Content></ofd:CompositeGraphicUnit><ofd:CompositeGraphicUnit ID=\"8\" Width=\"9\" "
              "Height=\"9\">"
              "<ofd:Content><ofd:CompositeObject ID=\"9\" Boundary=\"0 0 9 9\" "
              "ResourceID=\"8\"/></ofd:Content>"
              "</ofd:CompositeGraphicUnit></ofd:CompositeGraphicUnits></ofd:Res>");
    return builder;
}

// Draws each scene once and then looks at its points. The expectations do not stop the test, so
// one run reports every wrong point.
void check(const std::vector<Scene> &scenes)
{
    for (const Scene &scene : scenes) {
        const Picture shown(package(scene.objects));
        for (const Point &point : scene.points)
            EXPECT_EQ(shown.at(point.x, point.y), point.color)
                << scene.name << " at " << point.x << ", " << point.y;
    }
}

} // namespace

TEST(Drawing, FollowsEveryPathCommand)
{
    // With no colour given the line is black, and at width 2 it reaches one unit to either side of
    // the path.
    const auto line = [](const std::string &path) { return object(inFrame + "LineWidth=\"2\"", "", path); };
    // The points follow from the curves. The cubic is highest in number at its middle, where y is
    // (5 + 3 * 30 + 3 * 30 + 5) / 8 = 23.75. With four numbers it is quadratic and y is (5 + 2 *
    // 35 + 5) / 4 = 20. The arcs have radius 15 about 20, 20, so the sweep flag decides between y
    // = 5 and y = 35. In the row with cut commands the path must go on from the last good point,
    // 30, 5, down to 30, 30.
    check({
        { "lines", line("M 5 5 H 30 V 20 l -10 0 h -5 v 10"),
            { { 20, 5, black }, { 30, 10, black }, { 15, 25, black } } },
        { "cubic", line("M 5 5 B 5 30 35 30 35 5"), { { 20, 23.7, black }, { 20, 15, white } } },
        { "cubic with four numbers is quadratic", line("M 5 5 B 20 35 35 5"), { { 20, 20, black } } },
        { "cubic with two numbers is a line", line("M 5 5 B 35 5"), { { 20, 5, black } } },
        { "arc over the top", line("M 5 20 A 15 15 0 0 1 35 20"), { { 20, 5, black }, { 20, 35, white } } },
        { "arc below", line("M 5 20 A 15 15 0 0 0 35 20"), { { 20, 35, black }, { 20, 5, white } } },
        { "arc without radius is a line", line("M 5 20 A 0.0005 9 0 0 1 35 20"), { { 20, 20, black } } },
        { "numbers repeat the command", line("M 5 5 L 30 5 30 30"), { { 30, 20, black } } },
        { "unknown and cut commands are skipped", line("M 5 5 Z 9 L 30 5 L 7 Q 1 2 3 L 30 30"),
            { { 30, 20, black } } },
        { "S moves", line("S 5 5 L 30 5"), { { 20, 5, black } } },
        { "commas and no blanks", line("M5,5L30,5"), { { 20, 5, black } } },
        { "a flat filled shape still shows", object(filled, redFill, "M 5 5 L 30 5"), { { 20, 5, red } } },
    });
}

// Each row changes one attribute or colour form and keeps the rest simple. The sample at 0.1, 20
// catches a black outline, which a point in the middle would miss.
TEST(Drawing, PaintsWithTheObjectsAttributes)
{
    // The line crosses itself so that the centre is wound twice: filled by the non-zero rule, a
    // hole by the even-odd one. The tip at 20, 5 is wound once and is red either way.
    const std::string star = "M 20 0 L 32 38 L 0 14 L 40 14 L 8 38 C";
    // Alpha 128 leaves 127 of 255 in green and blue, hence 944. A single dash number means 5 on
    // and 5 off; offset 7 starts 2 into the gap, so dashes cover 3 to 8 and 13 to 18. The square
    // cap adds 5 before x = 10 and so reaches 7, 7. The matrix maps x, y to 40 - y, x and moves
    // the upper half to the right. Draw parameter 4 has its own blue but takes width 10 from 3, so
    // the line covers y from 15 to 25.
    check({
        { "non-zero", object(filled, redFill, star), { { 20, 20, red } } },
        { "even-odd", object(filled + "Rule=\"Even-Odd\"", redFill, star),
            { { 20, 20, white }, { 20, 5, red } } },
        { "dashes", object(inFrame + "LineWidth=\"4\" DashPattern=\"10 5\"", "", "M 0 5 L 40 5"),
            { { 5, 5, black }, { 12, 5, white }, { 20, 5, black } } },
        { "square cap", object(inFrame + "LineWidth=\"10\" Cap=\"Square\"", "", "M 10 10 L 30 10"),
            { { 7, 7, black } } },
        { "butt cap", object(inFrame + "LineWidth=\"10\"", "", "M 10 10 L 30 10"), { { 7, 7, white } } },
        { "alpha", object(filled + "Alpha=\"128\"", redFill, all), { { 20, 20, "944" } } },
        { "dashes that begin in a gap",
            object(inFrame + "LineWidth=\"4\" DashPattern=\"5\" DashOffset=\"7\"", "", "M 0 5 L 40 5"),
            { { 1, 5, white }, { 5, 5, black }, { 10, 5, white }, { 15, 5, black } } },
        { "flags with capitals", object(inFrame + "Fill=\"True\" Stroke=\"False\"", redFill, all),
            { { 0.1, 20, red }, { 20, 20, red } } },
        { "boundary cuts", object("Boundary=\"0 0 10 10\" Fill=\"true\"", redFill, all),
            { { 5, 5, red }, { 15, 5, white } } },
        { "ctm turns", object(filled + "CTM=\"0 1 -1 0 40 0\"", redFill, top),
            { { 30, 30, red }, { 10, 10, white } } },
        { "relative draw parameter", object(inFrame + "DrawParam=\"4\"", "", "M 0 20 L 40 20"),
            { { 20, 16, blue }, { 20, 26, white } } },
        { "CMYK", object(filled, "<ofd:FillColor ColorSpace=\"1\" Value=\"0 255 255 0\"/>", all),
            { { 20, 20, red } } },
        { "palette", object(filled, "<ofd:FillColor ColorSpace=\"2\" Index=\"1\"/>", all),
            { { 20, 20, blue } } },
        { "hexadecimal", object(filled, "<ofd:FillColor Value=\"#FF #00 #00\"/>", all), { { 20, 20, red } } },
        { "too many values hide a fill", object(filled, "<ofd:FillColor Value=\"255 0 0 0\"/>", all),
            { { 20, 20, white } } },
        { "a value out of range is black", object(filled, "<ofd:FillColor Value=\"300 0 0\"/>", all),
            { { 20, 20, black } } },
        { "invisible", object(filled + "Visible=\"false\"", redFill, all), { { 20, 20, white } } },
        { "a broken object leaves the others",
            object("Boundary=\"0 0 0 10\"", "", all) + object(filled, redFill, all), { { 20, 20, red } } },
    });
}

TEST(Drawing, TakesColorsByIndexFromTheDocumentsPalette)
{
    // The colour names an index but no colour space, so the space has to come from the document.
    PackageBuilder builder = package(object(filled, "<ofd:FillColor Index=\"0\"/>", all));
    builder.commonData += "<ofd:DefaultCS>2</ofd:DefaultCS>";
    // This replaces the resources of package(). Space 1 stands first with black at index 0 and
    // space 2 has red, so taking simply the first palette would give black.
    builder.part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res", " BaseLoc=\"Res\"")
            + "<ofd:ColorSpaces><ofd:ColorSpace ID=\"1\"><ofd:Palette><ofd:CV>0 0 0</ofd:CV></ofd:Palette>"
              "</ofd:ColorSpace><ofd:ColorSpace ID=\"2\"><ofd:Palette><ofd:CV>255 0 0</ofd:CV></ofd:Palette>"
              "</ofd:ColorSpace></ofd:ColorSpaces></ofd:Res>");
    EXPECT_EQ(Picture(builder).at(20, 20), red);
}

TEST(Drawing, KnowsWhatAPathCovers)
{
    const OpenPackage opened(package(""));
    // The matrix maps x to 2x + 1 and the boundary adds 10, so 0 to 10 becomes 11 to 31. In y only
    // the 20 is added, which puts the lower end at 30.
    const std::string xml = PackageBuilder::root(
                                "PathObject", " Boundary=\"10 20 30 30\" CTM=\"2 0 0 1 1 0\" LineWidth=\"1\"")
        + "<ofd:AbbreviatedData>M 0 0 L 10 10</ofd:AbbreviatedData></ofd:PathObject>";
    ofd_xml *object = kw_parse_xml_tree(
        opened.ctx, reinterpret_cast<const unsigned char *>(xml.data()), xml.size());
    const fz_rect covered = ofd_path_object_bbox(opened.ctx, opened, nullptr, object);
    EXPECT_NEAR(covered.x0, 11, 1.5); // and half the line
    EXPECT_NEAR(covered.x1, 31, 1.5);
    EXPECT_NEAR(covered.y1, 30, 1.5);
    // The tree belongs to the test and must go while the context of the opened package still
    // lives.
    kw_drop_xml_tree(opened.ctx, object);
}

// An object keeps its centre, and a picture that is turned step by step keeps its size.
TEST(Drawing, StretchesTurnsAndMirrorsArcs)
{
    const TestContext ctx;
    const char *const data = "M 10 20 A 14 9 30 1 0 25 14";
    // Collects the end points of curves and passes over moves and lines. MuPDF needs the first
    // four callbacks; for a null one among the rest it calls the general curve or line callbacks
    // instead. The arc becomes curves whose ends lie on the ellipse itself, which makes them good
    // points to compare.
    const fz_path_walker follow = { [](fz_context *, void *, float, float) {},
        [](fz_context *, void *, float, float) {},
        [](fz_context *, void *points, float, float, float, float, float x, float y) {
            static_cast<std::vector<fz_point> *>(points)->push_back({ x, y });
        },
        [](fz_context *, void *) {}, nullptr, nullptr, nullptr, nullptr };
    std::vector<fz_point> points;
    fz_path *path = ofd_parse_abbreviated_data(ctx, data, false, nullptr);
    fz_walk_path(ctx, path, &follow, &points);
    fz_drop_path(ctx, path);
    // With too few points the loops below would pass without having tested much.
    ASSERT_GT(points.size(), 2u);
    // An uneven stretch, a turn, a mirror image and a skewed matrix with a shift. Under the first
    // and last the ellipse changes its radii and its angle, and a mirror reverses its sweep.
    for (const fz_matrix &matrix :
        { fz_scale(3, 1), fz_rotate(40), fz_scale(1, -1), fz_make_matrix(2, 1, -.5f, 1.5f, 7, 8) }) {
        // The last argument chooses the direction: true applies the matrix, false takes it back.
        // So moved must pass through the transformed points and back through the original ones,
        // both within 0.02.
        char *moved = path_transform(ctx, data, &matrix, 0, 0, 1, true);
        char *back = path_transform(ctx, moved, &matrix, 0, 0, 1, false);
        for (const fz_point &point : points) {
            EXPECT_TRUE(ofd_path_hit_test(ctx, fz_transform_point(point, matrix), 0.02f, moved)) << moved;
            EXPECT_TRUE(ofd_path_hit_test(ctx, point, 0.02f, back)) << back;
        }
        // Both strings are allocated for the caller, who frees them with the same context.
        fz_free(ctx, moved);
        fz_free(ctx, back);
    }
}

TEST(Drawing, TurnsObjectsAboutTheirCentre)
{
    // A box of 20 by 10 about the centre 20, 15. After a quarter turn it is 10 by 20 about the
    // same centre, so x runs from 15 to 25 and y from 5 to 25.
    fz_rect boundary = { 10, 10, 30, 20 };
    // The matrix takes the unit square to the size of the box, as it does for pictures. Its origin
    // is the corner of the boundary and not that of the page.
    fz_matrix ctm = fz_scale(20, 10);
    // Three turns of 30 degrees must equal one of 90. A first turn needs a boundary about 22.3 by
    // 18.7; building the next one from that boundary instead of from the matrix would make the
    // object grow.
    for (int i = 0; i < 3; ++i)
        ofd_rotate_rect(&boundary, &ctm, 30);
    // Moving the matrix to the boundary's corner gives the real outline on the page. It must agree
    // with the boundary after the turns, so both are held against the same numbers.
    const fz_rect covered = fz_transform_rect(
        fz_unit_rect, fz_concat(ctm, fz_translate(boundary.x0, boundary.y0)));
    for (const fz_rect &turned : { boundary, covered }) {
        EXPECT_NEAR(turned.x0, 15, 1e-3);
        EXPECT_NEAR(turned.y0, 5, 1e-3);
        EXPECT_NEAR(turned.x1, 25, 1e-3);
        EXPECT_NEAR(turned.y1, 25, 1e-3);
    }
}

TEST(Drawing, TurnsRectanglesWithinTheirBuffer)
{
    const TestContext ctx;
    fz_path *path = fz_new_path(ctx);
    // MuPDF stores a rectangle in a short form. Once turned it can no longer be kept so and has to
    // be written out as lines, which takes more room; two hundred of them make the path outgrow
    // what it held.
    for (int i = 0; i < 200; ++i)
        fz_rectto(ctx, path, float(i), 0, float(i) + 1, 10);
    // The matrix maps x, y to 0.6x - 0.8y, 0.8x + 0.6y. The row covers 0 to 200 by 0 to 10, so x
    // runs from -0.8 * 10 = -8 to 0.6 * 200 = 120, and y ends at 160 + 6 = 166.
    fz_transform_path(ctx, path, fz_make_matrix(0.6f, 0.8f, -0.8f, 0.6f, 0, 0));
    const fz_rect box = fz_bound_path(ctx, path, nullptr, fz_identity);
    fz_drop_path(ctx, path);
    EXPECT_NEAR(box.x0, -8, 1e-3);
    EXPECT_NEAR(box.x1, 120, 1e-3);
    EXPECT_NEAR(box.y1, 166, 1e-3);
}

TEST(Drawing, ClipsToUnionsWithinEachClipAndToWhatAllClipsShare)
{
    // Two quarters that touch only in the centre; the point 30, 10 is in neither.
    const std::string corner = "M 0 0 L 20 0 L 20 20 L 0 20 C",
                      opposite = "M 20 20 L 40 20 L 40 40 L 20 40 C";
    // The left half and the upper half, each in a clip of its own.
    const std::string one = "<ofd:Clip>" + area(left) + "</ofd:Clip>",
                      two = "<ofd:Clip>" + area(top) + "</ofd:Clip>";
    // Both quarters in one clip, so either of them lets the object through.
    const std::string either = "<ofd:Clip>" + area(corner) + area(opposite) + "</ofd:Clip>";
    // Two clips leave the quarter that both halves share, so 10, 10 is red while 10, 30 and 30, 10
    // are white. In the row with both, 30, 30 is in the union but not in the left half, and 10, 30
    // is in the left half but not in the union. The outline is 10 wide about y = 20 and lets
    // through 15 to 25.
    check({
        { "one area", clipped(one), { { 10, 30, red }, { 30, 10, white } } },
        { "an area that its boundary cuts",
            clipped("<ofd:Clip><ofd:Area><ofd:Path Boundary=\"0 0 20 40\"><ofd:AbbreviatedData>" + all
                + "</ofd:AbbreviatedData></ofd:Path></ofd:Area></ofd:Clip>"),
            { { 10, 30, red }, { 30, 10, white } } },
        { "two clips", clipped(one + two), { { 10, 10, red }, { 10, 30, white }, { 30, 10, white } } },
        { "two areas", clipped(either), { { 10, 10, red }, { 30, 30, red }, { 30, 10, white } } },
        { "both", clipped(either + one), { { 10, 10, red }, { 30, 30, white }, { 10, 30, white } } },
        { "outline",
            clipped(
                "<ofd:Clip>" + area("M 0 20 L 40 20", "Stroke=\"true\" LineWidth=\"10\"") + "</ofd:Clip>"),
            { { 20, 20, red }, { 20, 5, white } } },
    });
}

TEST(Drawing, ShadesAlongTheAxisFromTheObjectsCorner)
{
    // The axis covers only the middle of the frame, so points before 10 and after 20 tell what the
    // extension does.
    const std::string axis = "AxialShd StartPoint=\"10 0\" EndPoint=\"20 0\"";
    // Both circles share a centre and the first has no radius, so the colour depends on the
    // distance alone: red at the centre, blue at 10.
    const std::string rings = "RadialShd StartPoint=\"20 20\" EndPoint=\"20 20\" EndRadius=\"10\"";
    // In a repeated run 20.7 is just past a new start, so it is almost red again. Reflected runs
    // meet in equal colours: 29.7 lies near the end of the mirrored run from blue to red. With a
    // unit of 40, x = 10 is a quarter on: 0.75 * 9 = 6.75 and 0.25 * 9 = 2.25 give 702.
    // Eccentricity 0.9 leaves a short radius of 10 * sqrt(1 - 0.81), about 4.4, so 28, 20 is
    // outside. For the object that starts at -10, page x = 0 is 10 along an axis of 20, hence the
    // half mixed colour.
    check({
        { "without extension", shaded(axis), { { 5, 5, white }, { 15, 5, "405" }, { 25, 5, white } } },
        { "extended", shaded(axis + " Extend=\"3\""), { { 5, 5, red }, { 25, 5, blue } } },
        { "repeated", shaded(axis + " Extend=\"3\" MapType=\"Repeat\""),
            { { 0.5, 5, red }, { 9.5, 5, blue }, { 20.7, 5, "801" } } },
        { "reflected", shaded(axis + " Extend=\"3\" MapType=\"Reflect\""),
            { { 0.5, 5, blue }, { 9.7, 5, red }, { 29.7, 5, red } } },
        { "in periods",
            shaded("AxialShd StartPoint=\"0 0\" EndPoint=\"40 0\" MapType=\"Reflect\" MapUnit=\"20\""),
            { { 0.5, 5, red }, { 20, 5, blue }, { 39.5, 5, red } } },
        { "in more periods than can be seen",
            shaded("AxialShd StartPoint=\"0 0\" EndPoint=\"9999 0\" MapType=\"Reflect\" MapUnit=\"40\""),
            { { 10, 5, "702" }, { 30, 5, "207" } } },
        { "no length", shaded("AxialShd StartPoint=\"5 5\" EndPoint=\"5 5\" Extend=\"3\""),
            { { 5, 5, white } } },
        { "round one point", shaded(rings), { { 20.2, 20.2, red }, { 20, 29.8, blue }, { 20, 32, white } } },
        { "rings go on", shaded(rings + " Extend=\"2\" MapType=\"Repeat\""),
            { { 20, 30.5, red }, { 20, 39.5, "108" } } },
        { "ellipse along its angle", shaded(rings + " Eccentricity=\"0.9\" Angle=\"90\""),
            { { 20, 28, "207" }, { 28, 20, white } } },
        { "an object cut by the page's edge keeps its axis",
            "<ofd:PathObject ID=\"10\" Boundary=\"-10 0 40 40\" Fill=\"true\" "
            "Stroke=\"false\"><ofd:FillColor>"
            "<ofd:AxialShd StartPoint=\"0 0\" EndPoint=\"20 0\" Extend=\"3\"><ofd:Segment><ofd:Color "
            "Value=\"255 0 0\"/>"
            "</ofd:Segment><ofd:Segment><ofd:Color Value=\"0 0 "
            "255\"/></ofd:Segment></ofd:AxialShd></ofd:FillColor>"
            "<ofd:AbbreviatedData>"
                + all + "</ofd:AbbreviatedData></ofd:PathObject>",
            { { 0, 5, "404" }, { 12, 5, blue } } },
    });
    // Closes one red point and opens the next, so that coordinates can be strung together between
    // copies of it.
    const std::string corner = "\"><ofd:Color Value=\"255 0 0\"/></ofd:Point><ofd:Point X=\"";
    // Four corners of the frame, three of them opaque red and the last transparent. Near 39, 39
    // almost nothing of the red is left and the page shows white.
    const std::string mesh = "<ofd:Point X=\"0\" Y=\"0" + corner + "40\" Y=\"0" + corner + "0\" Y=\"40"
        + corner + "40\" Y=\"40\" EdgeFlag=\"1\"><ofd:Color Value=\"255 0 0\" Alpha=\"0\"/></ofd:Point>";
    // The same four points serve as triangles, where the edge flag joins the fourth point to an
    // edge of the first triangle, and as a lattice with two points per row. Both must look alike.
    // On the ground, the triangle ends at x + y = 20: 5, 5 is inside, while 18, 18 lies beyond it
    // and takes the back colour.
    check({ { "triangles",
                object(filled, "<ofd:FillColor><ofd:GouraudShd>" + mesh + "</ofd:GouraudShd></ofd:FillColor>",
                    all),
                { { 10, 10, red }, { 39, 39, white } } },
        { "lattice",
            object(filled,
                "<ofd:FillColor><ofd:LaGouraudShd VerticesPerRow=\"2\">" + mesh
                    + "</ofd:LaGouraudShd></ofd:FillColor>",
                all),
            { { 10, 10, red }, { 39, 39, white } } },
        { "triangle on a ground",
            object(filled,
                "<ofd:FillColor><ofd:GouraudShd Extend=\"1\"><ofd:Point X=\"0\" Y=\"0" + corner + "20\" Y=\"0"
                    + corner
                    + "0\" Y=\"20\"><ofd:Color Value=\"255 0 0\"/></ofd:Point><ofd:BackColor Value=\"0 0 "
                      "255\"/></ofd:GouraudShd></ofd:FillColor>",
                all),
            { { 5, 5, red }, { 18, 18, blue }, { 35, 35, blue } } },
        { "lattice by its other name",
            object(filled,
                "<ofd:FillColor><ofd:LaGourandShd VerticesPerRow=\"2\">" + mesh
                    + "</ofd:LaGourandShd></ofd:FillColor>",
                all),
            { { 10, 10, red }, { 39, 39, white } } } });
}

TEST(Drawing, ShowsTheColorsThatWereWritten)
{
    const TestContext ctx;
    // The local name hides the function object(), which is why the call further down has leading
    // colons.
    ofd_xml *object = kw_xml_new_element(ctx, "ofd", "PathObject", nullptr);
    const ofd_axial_stop stops[] = { { 0, { 255, 0, 0, 0 } }, { 1, { 0, 0, 255, 0 } } };
    const ofd_axial_shading axis = { { 10, 0 }, { 20, 0 }, 3, "Direct", 0, 3, 2, stops };
    ofd_write_axial_shading(ctx, object, &axis, false);
    // The first of the four numbers is the opacity: half opaque blue over white is what the point
    // with 449 shows. The flag makes this the colour of the line; the shading above is the fill.
    ofd_write_color(ctx, object, "128 0 0 255", true, -1);
    std::string colors;
    // The written elements are turned back into text and drawn, so the test asks whether they are
    // understood and not how they are spelled.
    for (ofd_xml *color = fz_xml_down(object); color; color = fz_xml_next(color)) {
        fz_buffer *text = fz_new_buffer(ctx, 256);
        kw_xml_write_element(ctx, text, color);
        colors += textOf(ctx, text);
    }
    kw_drop_xml_tree(ctx, object);
    // The axis runs from 10 to 20, so 5 and 25 lie in its extensions. The line at x = 30 is 2
    // wide, which puts 30.5 in its outer half, clear of the fill.
    check({ { "written",
        ::object(inFrame + "Fill=\"true\" LineWidth=\"2\"", colors, "M 0 0 L 30 0 L 30 30 L 0 30 C"),
        { { 5, 5, red }, { 25, 5, blue }, { 30.5, 20, "449" } } } });
}

TEST(Drawing, RepeatsPatternCells)
{
    // In a mirrored column the square sits at the right of its cell, from 15 to 20, but rows stay
    // as they are, so 17, 12 is red too. The grid moved by 5 has a cell from -5 to 5 whose square
    // ends at 0, so 2, 2 is white. The turn maps x, y to -y, x and puts squares at x from 5 to 10.
    // In the last row cells are 0.05 wide, 800 by 800 of them; a quarter is red, so green is 0.75
    // * 9 = 6.75, hence 977.
    check({
        { "plain", tiled(""), { { 2, 2, red }, { 7, 2, white }, { 12, 32, red }, { 45, 2, white } } },
        { "steps", tiled("XStep=\"20\""), { { 2, 2, red }, { 12, 2, white }, { 22, 2, red } } },
        { "mirrored columns", tiled("ReflectMethod=\"Column\""),
            { { 2, 2, red }, { 12, 2, white }, { 17, 2, red }, { 17, 12, red } } },
        { "mirrored rows and columns, many", tiled("ReflectMethod=\"RowAndColumn\" CTM=\"0.1 0 0 0.1 0 0\""),
            { { 0.25, 0.25, red }, { 1.25, 1.25, white }, { 1.75, 1.75, red } } },
        { "moved grid", tiled("CTM=\"1 0 0 1 5 5\""), { { 7, 7, red }, { 2, 2, white } } },
        { "turned", tiled("CTM=\"0 1 -1 0 0 0\""), { { 7, 2, red }, { 2, 2, white } } },
        { "as many as a plan has", tiled("CTM=\"0.005 0 0 0.005 0 0\""), { { 20, 20, "977" } } },
    });
}

// MuPDF's PDF device draws a repeated cell once. A picture of them all would be blurred on a plan.
TEST(Drawing, RepeatsPatternCellsInPdfFiles)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    for (const double size : { 2., 0.5 }) { // as shapes, as a pattern
        // A cell is 10 wide before the matrix, so a tenth of the wanted size is the scale. There
        // are 20 by 20 cells at size 2 and 80 by 80 at 0.5.
        const std::string scale = std::to_string(size / 10);
        const PackageBuilder builder = package(tiled("CTM=\"" + scale + " 0 0 " + scale + " 0 0\""));
        const std::string pdf = testFolder() + "/cells.pdf";
        ASSERT_EQ(ops->document_convert_file(builder.file().c_str(), pdf.c_str(), "", "pdf", 0, nullptr, 0),
            KWPW_OK);
        const Picture paper(pdf);
        // The first cell, one in the middle and the 20th, whose last sample at size 2 is 19.75 * 2
        // = 39.5 and still inside the frame.
        for (const int cell : { 0, 7, 19 }) {
            // A quarter into the cell is the middle of the red square; three quarters across is
            // the empty part. Less green than there proves the square, without asking for an exact
            // colour of such small shapes.
            const std::string drawn = paper.at((cell + 0.25) * size, (cell + 0.25) * size);
            EXPECT_LT(drawn[1], paper.at((cell + 0.75) * size, (cell + 0.25) * size)[1])
                << size << " " << cell;
            EXPECT_EQ(drawn[0], '9');
        }
        const std::string file = contentOf(pdf);
        EXPECT_EQ(file.find("/Image"), file.npos);
        // Large cells must be drawn as shapes and small ones as a tiling pattern, so the pattern
        // is missing exactly when the size is over 1.
        EXPECT_EQ(file.find("/PatternType 1") == file.npos, size > 1);
    }
}

TEST(Drawing, PlacesImages)
{
    // A picture of 2 by 2 pixels in a box from 10 to 30, so each pixel covers 10 by 10.
    const auto image = [](const std::string &attributes, const std::string &children = {}) {
        return "<ofd:ImageObject ID=\"10\" Boundary=\"10 10 20 20\" ResourceID=\"5\" " + attributes + ">"
            + children + "</ofd:ImageObject>";
    };
    // Maps the unit square, in which a picture is defined, onto its box. The row without a matrix
    // expects the same result.
    const std::string size = "CTM=\"20 0 0 20 0 0\" ";
    const std::string border = "<ofd:Border LineWidth=\"4\"><ofd:BorderColor Value=\"0 255 "
                               "0\"/></ofd:Border>";
    // The turning matrix maps x, y to 20 - 20y, 20x, which brings the first, red corner to the
    // upper right. The mask is black on the right, so at 28, 28 the red ground shows in place of
    // the black pixel. Multiplying blue with red leaves black, and white leaves the red as it is.
    // The frame line shows at 11 but neither at 13 nor, outside the box, at 9.
    check({
        { "upright", image(size),
            { { 12, 12, red }, { 28, 12, blue }, { 28, 28, black }, { 32, 12, white } } },
        { "without matrix", image(""), { { 12, 12, red }, { 28, 28, black } } },
        { "turned", image("CTM=\"0 20 -20 0 20 0\""), { { 28, 12, red }, { 28, 28, blue } } },
        { "masked", object(filled, redFill, all) + image(size + "ImageMask=\"6\""),
            { { 11, 29, white }, { 28, 28, red } } },
        { "half seen", image(size + "Alpha=\"128\""), { { 12, 12, "944" } } },
        { "multiplied", object(filled, redFill, all) + image(size + "BlendMode=\"Multiply\""),
            { { 28, 12, black }, { 12, 28, red } } },
        { "frame", image(size, border), { { 11, 20, "090" }, { 13, 13, red }, { 9, 20, white } } },
    });
}

// Such as the modules of a code that people scan.
TEST(Drawing, KeepsThePixelsOfSmallPicturesInTwoColorsSharp)
{
    // A pixel is 20 wide here, and 19, 30 lies in the lower left one, a single unit from its blue
    // neighbour. Smoothing would mix blue into it.
    const auto shown = [](const std::string &pixels) {
        PackageBuilder builder = package(
            "<ofd:ImageObject ID=\"10\" Boundary=\"0 0 40 40\" ResourceID=\"5\"/>");
        builder.part("Doc_0/Res/picture.png", pixels);
        return Picture(builder).at(19, 30);
    };
    EXPECT_EQ(shown(rgbPicture(2, 2, { 255, 0, 0, 0, 0, 255, 255, 0, 0, 0, 0, 255 })), red);
    // A blue of 254 beside one of 255 makes a third colour, and such a picture is smoothed. This
    // proves that the point above is near enough to the edge to notice.
    EXPECT_NE(shown(rgbPicture(2, 2, { 255, 0, 0, 0, 0, 255, 255, 0, 0, 0, 0, 254 })), red);
}

// Whichever of them was shown first.
TEST(Drawing, TellsResourcesApartByTheWholeId)
{
    // These hide the colour names of the same spelling; here they are whole pictures.
    const std::string red = rgbPicture(1, 1, { 255, 0, 0 }), blue = rgbPicture(1, 1, { 0, 0, 255 });
    PackageBuilder package;
    std::string list, objects;
    int x = 0;
    // 50 and 050 are equal as numbers, and the other two are no numbers at all and differ in the
    // last character. Neighbours get different pictures, so any mix-up changes a colour.
    for (const char *id : { "50", "050", "img1", "img2" }) {
        const std::string file = std::string(id) + ".png", place = std::to_string(10 * x);
        list += "<ofd:MultiMedia ID=\"" + std::string(id) + "\" Type=\"Image\"><ofd:MediaFile>" + file
            + "</ofd:MediaFile></ofd:MultiMedia>";
        objects += "<ofd:ImageObject ID=\"" + std::to_string(10 + x) + "\" Boundary=\"" + place
            + " 0 10 10\" ResourceID=\"" + id + "\"/>";
        package.part("Doc_0/" + file, x++ % 2 ? blue : red);
    }
    package.commonData = "<ofd:PublicRes>Res.xml</ofd:PublicRes>";
    package.part("Doc_0/Res.xml",
        PackageBuilder::root("Res") + "<ofd:MultiMedias>" + list + "</ofd:MultiMedias></ofd:Res>");
    // The four pictures stand side by side, 10 wide each, and are read at their centres in one
    // string.
    const Picture page(package.page(objects));
    EXPECT_EQ(page.at(5, 5) + page.at(15, 5) + page.at(25, 5) + page.at(35, 5), "900009900009");
}

// Together they would have ten billion pixels.
TEST(Drawing, ShowsAWidePictureThroughATallMask)
{
    const int length = 100000;
    // Three values per pixel, all black at first.
    std::vector<int> halfWhite(size_t(length) * 3);
    // Half of the 300000 values are the first 50000 pixels, so the upper half of the mask is
    // white.
    std::fill_n(halfWhite.begin(), halfWhite.size() / 2, 255);
    PackageBuilder builder = package("<ofd:ImageObject ID=\"10\" Boundary=\"0 0 40 40\" ResourceID=\"5\" "
                                     "ImageMask=\"6\" CTM=\"40 0 0 40 0 0\"/>");
    builder.part("Doc_0/Res/picture.png", rgbPicture(length, 1, { 255, 0, 0 }))
        .part("Doc_0/Res/mask.png", rgbPicture(1, length, halfWhite));
    const Picture shown(builder);
    // The mask is stretched over 40 units and changes at 20. Points half a unit to either side
    // show that it kept its fine resolution in height.
    EXPECT_EQ(shown.at(20, 19.5), red);
    EXPECT_EQ(shown.at(20, 20.5), white);
}

TEST(Drawing, GivesFinePrintersTheirOwnPictures)
{
    // Picture 5 is the one for normal use and 6 its substitute, whose left half is white.
    const PackageBuilder builder = package(
        "<ofd:ImageObject ID=\"10\" Boundary=\"0 0 50 50\" ResourceID=\"5\" Substitution=\"6\"/>");
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(builder.file().c_str(), &doc, 0), KWPW_OK);
    // Looks at the first byte of the first pixel. Red gives 0 there, so the byte is not the red
    // one. Without a pixmap the result is -1, which matches neither expectation.
    const auto firstBlue = [&](float dpi) {
        const unsigned contentInColor = 1;
        kwpw_pixmap *print = ops->get_page_print_pixmap(
            doc, 1, 0, nullptr, contentInColor, dpi, dpi, 0, nullptr, 0);
        const int blue = print ? ops->pixmap_get_samples(print)[0] : -1;
        ops->drop_pixmap(doc, print);
        return blue;
    };
    // At 96 dots per inch the normal picture is used, at 300 the substitute.
    EXPECT_EQ(firstBlue(96), 0);    // the red corner
    EXPECT_EQ(firstBlue(300), 255); // white in the other one
    ops->close_document(doc);
}

TEST(Drawing, CutsCompositeUnitsToTheirSizeAndEndsCircles)
{
    // Unit 7 is 10 by 10 but holds a rectangle 20 high. Doubled in width and placed at 10, 10 it
    // covers 10 to 30 by 10 to 20, so 31, 18 and 28, 22 are white. Unit 8 refers to itself;
    // drawing must come back from it and still paint the object that follows.
    check({
        { "unit",
            "<ofd:CompositeObject ID=\"10\" Boundary=\"10 10 30 30\" CTM=\"2 0 0 1 0 0\" ResourceID=\"7\"/>",
            { { 28, 18, red }, { 31, 18, white }, { 28, 22, white } } },
        { "circle",
            "<ofd:CompositeObject ID=\"10\" Boundary=\"0 0 9 9\" ResourceID=\"8\"/>"
                + object(filled, redFill, all),
            { { 20, 20, red } } },
    });
}

TEST(Drawing, LaysTemplatesAndLayersInOrder)
{
    // Makes a layer with one bar, 20 wide from the given x. Neighbouring bars overlap by 10, and
    // the overlap tells which layer is on top.
    const auto content = [](const std::string &color, const std::string &layer, const std::string &x) {
        return "<ofd:Layer ID=\"20\" " + layer + ">"
            + object("Boundary=\"" + x + " 0 20 40\" Fill=\"true\" Stroke=\"false\"",
                "<ofd:FillColor Value=\"" + color + "\"/>", all)
            + "</ofd:Layer>";
    };
    PackageBuilder builder = package("");
    builder.commonData += "<ofd:TemplatePage ID=\"30\" BaseLoc=\"T.xml\" ZOrder=\"Foreground\"/>";
    builder.part("Doc_0/T.xml",
        PackageBuilder::root("Page") + "<ofd:Content>" + content("0 0 0", "", "30")
            + "</ofd:Content></ofd:Page>");
    // The layers stand in the file with the foreground first and the background last. Drawn in
    // that order blue would win; drawn by type, red lies over green and green over blue.
    builder.part("Doc_0/Pages/Page_0/Content.xml",
        PackageBuilder::root("Page") + "<ofd:Template TemplateID=\"30\"/><ofd:Content>"
            + content("255 0 0", "Type=\"Foreground\"", "0") + content("0 255 0", "", "10")
            + content("0 0 255", "Type=\"Background\"", "20") + "</ofd:Content></ofd:Page>");
    const Picture shown(builder);
    EXPECT_EQ(shown.at(15, 5), red);
    EXPECT_EQ(shown.at(25, 5), "090");
    // The foreground template starts at 30 and covers the blue bar, although the page names it
    // before its content.
    EXPECT_EQ(shown.at(35, 5), black);
    // With layers alone the template is left out and the blue below it appears.
    EXPECT_EQ(Picture(builder, "Print", PART_LAYERS).at(35, 5), blue);
}

TEST(Drawing, TurnsThePageWithAllItsParts)
{
    PackageBuilder builder = package("");
    // A page of 40 by 20 turned by 90 degrees becomes 20 wide and 40 high, and a point x, y moves
    // to 20 - y, x.
    builder.part("Doc_0/Pages/Page_0/Content.xml",
        PackageBuilder::root("Page")
            + "<ofd:Area><ofd:PhysicalBox>0 0 40 "
              "20</ofd:PhysicalBox><ofd:Rotate>90</ofd:Rotate></ofd:Area><ofd:Content>"
              "<ofd:Layer ID=\"20\">"
            + object("Boundary=\"0 0 10 10\" Fill=\"true\" Stroke=\"false\"", redFill, all)
            + "<ofd:ImageObject ID=\"10\" Boundary=\"20 0 20 20\" "
              "ResourceID=\"5\"/></ofd:Layer></ofd:Content></ofd:Page>");
    const Picture shown(builder);
    // The square from 0 to 10 moves to x from 10 to 20. The picture's first corner, 20, 0, goes to
    // 20, 20 and its blue one, 40, 0, to 20, 40.
    EXPECT_EQ(shown.at(15, 5), red);
    EXPECT_EQ(shown.at(18, 22), red); // the picture's first corner
    EXPECT_EQ(shown.at(18, 38), blue);
    // The turned page is only 20 wide, so 25 is no longer on it.
    EXPECT_EQ(shown.at(25, 5), "outside");
}

// MuPDF's PDF device knows no shadings, mixes masks up and forgets to end blending.
TEST(Drawing, LooksTheSameInPdfFiles)
{
    const std::string corner = "M 0 0 L 20 0 L 20 20 L 0 20 C",
                      opposite = "M 20 20 L 40 20 L 40 40 L 20 40 C";
    // It lies on the bare page below the frame, where multiplying with white changes nothing: the
    // picture keeps its red and blue.
    const std::string blended = "<ofd:ImageObject ID=\"10\" Boundary=\"0 40 10 10\" ResourceID=\"5\" "
                                "BlendMode=\"Multiply\"/>";
    // Painted last, at a place outside both clip areas. If the clip had not ended the square would
    // be missing, and if the blending had not ended it would be mixed with the shading.
    const std::string after = object(
        "Boundary=\"0 20 10 10\" Fill=\"true\" Stroke=\"false\"", "<ofd:FillColor Value=\"0 0 255\"/>", all);
    const PackageBuilder builder = package(shaded("AxialShd StartPoint=\"0 0\" EndPoint=\"40 0\"") + blended
        + clipped("<ofd:Clip>" + area(corner) + area(opposite) + "</ofd:Clip>") + after);
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    const std::string pdf = testFolder() + "/same.pdf";
    ASSERT_EQ(ops->document_convert_file(builder.file().c_str(), pdf.c_str(), nullptr, "pdf", 0, nullptr, 0),
        KWPW_OK);
    // Both are read at the same points: the package as it is drawn directly, and the PDF made from
    // it.
    const Picture screen(builder), paper(pdf);
    const Point points[] = { { 10, 10, red }, { 30, 30, red }, { 39, 5, blue }, { 5, 25, blue },
        { 2, 42, red }, { 8, 42, blue } };
    for (const Point &point : points) {
        EXPECT_EQ(screen.at(point.x, point.y), point.color) << point.x << ", " << point.y;
        EXPECT_EQ(paper.at(point.x, point.y), point.color) << point.x << ", " << point.y;
    }
}

// What limits repeated content leaves out nothing that stands in the file.
TEST(Drawing, ShowsTheLastOfManyObjects)
{
    std::string objects;
    // These tiny lines stand in one composite unit before the red square. A limit on the number of
    // objects that stopped too early would lose the square.
    for (int i = 0; i < 25000; ++i)
        objects += "<ofd:PathObject Boundary=\"0 0 1 1\"><ofd:AbbreviatedData>M 0 0 L 1 "
                   "1</ofd:AbbreviatedData>"
                   "</ofd:PathObject>";
    PackageBuilder builder = package(
        "<ofd:CompositeObject ID=\"1\" Boundary=\"0 0 50 50\" ResourceID=\"100\"/>");
    // The unit lives in a second resource file beside the one of package(), so both have to be
    // searched.
    builder.commonData += "<ofd:DocumentRes>More.xml</ofd:DocumentRes>";
    builder.part("Doc_0/More.xml",
        PackageBuilder::root("Res")
            + "<ofd:CompositeGraphicUnits><ofd:CompositeGraphicUnit ID=\"100\" Width=\"50\" Height=\"50\">"
              "<ofd:Content>"
            + objects + object(filled, redFill, all)
            + "</ofd:Content></ofd:CompositeGraphicUnit></ofd:CompositeGraphicUnits></ofd:Res>");
    EXPECT_EQ(Picture(builder).at(20, 20), red);
}

TEST(Drawing, ShowsPalettesOfTiffPictures)
{
    // Red and blue in turn, each value of the palette times 256.
    std::string file("II*\0\x08\1\0\0", 8);
    // The picture is 16 by 16 with one byte per pixel, and neighbours use palette entries 0 and 1
    // in turn.
    for (int i = 0; i < 256; ++i)
        file += char(i % 2);
    // Appends the lowest byte first, the order that the II at the start of the file announces.
    const auto number = [&file](unsigned value, int bytes) {
        for (int i = 0; i < bytes; ++i)
            file += char(value >> 8 * i & 255);
    };
    // Each row is tag, type, count and value. The pixels follow the 8 bytes of the header, so the
    // directory begins at 8 + 256 = 264. It takes 2 bytes for the count, 10 entries of 12 and 4
    // for the link to the next, which puts the palette at 264 + 2 + 120 + 4 = 390. Adding an entry
    // moves that offset.
    const unsigned entries[][4] = { { 256, 3, 1, 16 }, { 257, 3, 1, 16 }, { 258, 3, 1, 8 }, { 259, 3, 1, 1 },
        { 262, 3, 1, 3 }, { 273, 4, 1, 8 }, { 277, 3, 1, 1 }, { 278, 3, 1, 16 }, { 279, 4, 1, 256 },
        { 320, 3, 768, 390 } };
    // This count must match the number of rows above.
    number(10, 2);
    for (const auto &entry : entries) {
        number(entry[0], 2);
        number(entry[1], 2);
        number(entry[2], 4);
        number(entry[3], 4);
    }
    // Zero in the link says that no further directory follows.
    number(0, 4);
    // A TIFF palette lists 256 reds, then the greens, then the blues. Index 0 is the red of entry
    // 0, and 513 = 512 + 1 is the blue of entry 1. The value 0xff00 is 255 * 256.
    for (int i = 0; i < 768; ++i)
        number(i == 0 || i == 513 ? 0xff00 : 0, 2);

    const TestContext ctx;
    fz_buffer *bytes = fz_new_buffer_from_copied_data(
        ctx, reinterpret_cast<const unsigned char *>(file.data()), file.size());
    fz_image *image = fz_new_image_from_buffer(ctx, bytes);
    fz_pixmap *pixels = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr);
    const unsigned char *at = pixels->samples;
    // The bounds leave room for colour conversion, yet a palette read as zeros or with its
    // channels swapped would fail.
    EXPECT_GT(at[0], 240);
    EXPECT_LT(at[2], 20);
    // A pixel has n bytes, so n + 2 is the blue of the second one.
    EXPECT_GT(at[pixels->n + 2], 240);
    fz_drop_pixmap(ctx, pixels);
    fz_drop_image(ctx, image);
    fz_drop_buffer(ctx, bytes);
}

// Each of these once took minutes or all memory in some program.
TEST(Drawing, EndsQuicklyWhateverThePageAsks)
{
    std::string nested = "<ofd:CompositeGraphicUnits>";
    // Each of 30 units draws the next one ten times, so following them in full would mean some ten
    // to the power of 30 objects, with no cycle to detect.
    for (int i = 0; i < 30; ++i) {
        const std::string id = std::to_string(100 + i), next = std::to_string(101 + i);
        nested += "<ofd:CompositeGraphicUnit ID=\"" + id + "\" Width=\"9\" Height=\"9\"><ofd:Content>";
        for (int k = 0; k < 10; ++k)
            nested += "<ofd:CompositeObject ID=\"1\" Boundary=\"0 0 9 9\" ResourceID=\"" + next + "\"/>";
        nested += "</ofd:Content></ofd:CompositeGraphicUnit>";
    }
    // Two draw parameters that inherit from each other; the object with DrawParam 90 below walks
    // into this circle.
    const std::string cyclic = "<ofd:DrawParams><ofd:DrawParam ID=\"90\" Relative=\"91\"/><ofd:DrawParam "
                               "ID=\"91\" "
                               "Relative=\"90\"/></ofd:DrawParams>";
    // The sizes are chosen to explode when taken literally. Cells of 0.001 would number 40000 by
    // 40000 in the frame, dashes of 0.02 over 900000000 units come to some thirty billion, and a
    // period of 0.00001 repeats four million times. The others have no extent at all, radii that
    // do not grow, or coordinates near the end of the float range.
    const std::string tests[] = {
        "<ofd:CompositeObject ID=\"1\" Boundary=\"0 0 9 9\" ResourceID=\"100\"/>",
        tiled("CTM=\"0.0001 0 0 0.0001 0 0\""),
        tiled("CTM=\"0 0 0 0 0 0\""),
        object(inFrame + "DashPattern=\"0.02 0.02\"", "", "M 0 0 L 900000000 900000000"),
        object(inFrame + "DashPattern=\"0 0\" LineWidth=\"0\" DrawParam=\"90\"", "", "M 0 0 L 30 30"),
        object(inFrame + "LineWidth=\"100000000\" Join=\"Round\"", "", "M 0 0 L 30 30 L 0 9"),
        shaded("AxialShd StartPoint=\"0 0\" EndPoint=\"40 0\" Extend=\"3\" MapType=\"Repeat\" "
               "MapUnit=\"0.00001\""),
        shaded("RadialShd StartPoint=\"0 0\" EndPoint=\"40 0\" EndRadius=\"1\" StartRadius=\"1\" "
               "Extend=\"3\" MapType=\"Repeat\""),
        object(filled, redFill, "M 1e30 -1e30 L 1e38 1e38 A 1e30 1 0 1 1 5 5 B 1 2 1e20 9 4 4 C"),
    };
    for (const std::string &test : tests) {
        // The red square is drawn after the costly object, so finding it proves that the page was
        // finished and not given up.
        PackageBuilder builder = package(
            test + object("Boundary=\"40 40 10 10\" Fill=\"true\"", redFill, all));
        builder.commonData += "<ofd:DocumentRes>More.xml</ofd:DocumentRes>";
        // The nested units and the circular parameters are present for every test, also where the
        // object does not use them.
        builder.part("Doc_0/More.xml",
            PackageBuilder::root("Res") + cyclic + nested + "</ofd:CompositeGraphicUnits></ofd:Res>");
        // Opening and drawing both happen in the constructor of Picture below, so both count. The
        // limit is checked afterwards and does not interrupt a drawing that hangs.
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(Picture(builder).at(45, 45), red) << test;
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10)) << test;
    }
}
