/*
 * Reads the compact path notation and turns it into device-independent paths, hit tests or
 * rewritten text. Reader splits the string into commands with their numbers, and complete decides
 * what happens to those that lack some. From there build makes an fz_path, while path_transform
 * writes the commands out again in other coordinates. Arcs become cubic curves when a path is
 * built, but stay arcs with a transformed ellipse when text is written. The hit test walks a built
 * path and measures the distance to its outline.
 */
#include "engine/ofd/run/path_data.h"

#include "engine/fitz/errors.h"
#include "engine/ofd/read/values.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

const float pi = 3.14159265f;

struct Command {
    char name;
    int count; // of the numbers that were there
    // Seven is the most that a command takes, for an arc; entries from count on hold leftovers and
    // must not be read.
    float v[7];
};

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
// An exponent letter counts as part of a number, so e and E can never be commands.
bool startsNumber(char c) { return isDigit(c) || c == '.' || c == '+' || c == '-' || c == 'e' || c == 'E'; }

// How many numbers a command takes, or -1 if it is unknown. Case matters beyond relative and
// absolute: S is a move with 2 numbers, s a smooth curve with 4.
int numbersOf(char command)
{
    switch (command) {
    case 'M':
    case 'm':
    case 'S':
    case 'L':
    case 'l':
        return 2;
    case 'Q':
    case 'q':
    case 's':
        return 4;
    case 'B':
    case 'b':
        return 6;
    case 'A':
    case 'a':
        return 7;
    case 'H':
    case 'h':
    case 'V':
    case 'v':
    case 'F':
        return 1;
    case 'C':
    case 'c':
        return 0;
    default:
        return -1;
    }
}

// Steps through the commands of the data.
class Reader {
public:
    explicit Reader(const char *data)
        : p(data ? data : "")
    {
    }

    // Numbers left over after a full command start the same command again: "L 1 2 3 4" gives two
    // lines, and "M 1 2 3 4" two moves. A command cut short by the next letter is still returned,
    // with the smaller count.
    bool next(fz_context *ctx, Command *out)
    {
        while (skipToToken()) {
            if (!startsNumber(*p)) {
                command = *p++;
                if (numbersOf(command) < 0)
                    fz_warn(ctx, "ignoring invalid command '%c'", command);
            } else if (numbersOf(command) <= 0) {
                // Reached before the first command, after a close, or after an unknown letter. The
                // number must still be consumed, or the loop would stand still.
                number(); // belongs to nothing
                continue;
            }
            const int wanted = numbersOf(command);
            if (wanted < 0)
                continue;
            out->name = command;
            out->count = 0;
            // The count is tested first, so v is never written past its end and no token of the
            // next command is touched.
            while (out->count < wanted && skipToToken() && startsNumber(*p))
                out->v[out->count++] = number();
            return true;
        }
        return false;
    }

private:
    // Whatever is neither a letter nor part of a number separates tokens, so commas, blanks and
    // stray signs are all alike.
    bool skipToToken()
    {
        while (*p && !startsNumber(*p) && !isLetter(*p))
            ++p;
        return *p != 0;
    }

    // A sign within a number never begins a new one: "1-2" is 1.
    float number()
    {
        const char *end;
        const float value = ofd_parse_float(p, &end);
        // Swallows the rest of a malformed number. Each character that can start a number is
        // consumed here, so the reader moves on even if the parser took nothing.
        for (p = end; *p; ++p) {
            if (*p == '+' || *p == '-') {
                while (*p && !isDigit(*p))
                    ++p;
                if (!*p)
                    break;
            } else if (!isDigit(*p) && *p != '.' && *p != 'e' && *p != 'E') {
                break;
            }
        }
        return value;
    }

    const char *p;
    char command = 0;
};

// A cubic curve may lack numbers: 4 make a quadratic one, 2 or 3 a line.
bool complete(Command *command, bool clip)
{
    // With clip set, no curve is repaired and an incomplete command is dropped. Otherwise B with 5
    // numbers becomes Q and uses the first 4, and b with 3 becomes l and uses the first 2. The
    // count itself is left as it was.
    const int wanted = numbersOf(command->name);
    if (command->count == wanted)
        return true;
    if (clip || (command->name != 'B' && command->name != 'b') || command->count < 2)
        return false;
    const bool relative = command->name == 'b';
    command->name = command->count >= 4 ? (relative ? 'q' : 'Q') : (relative ? 'l' : 'L');
    return true;
}

void build(fz_context *ctx, fz_path *path, const char *data, bool clip, int *fillRule)
{
    Reader reader(data);
    Command c;
    fz_point reflected = { 0, 0 }; // from the end of the last cubic curve to its mirrored control point
    while (reader.next(ctx, &c)) {
        if (!complete(&c, clip))
            continue;
        // Lower case letters sort after upper case ones in ASCII.
        const bool relative = c.name >= 'a';
        const fz_point now = fz_currentpoint(ctx, path);
        const float x = relative ? now.x : 0, y = relative ? now.y : 0;
        const float *v = c.v;
        // Stays zero for all but cubic curves, so a smooth curve after anything else starts with
        // its control point on the current point.
        fz_point control = { 0, 0 };
        switch (c.name) {
        case 'M':
        case 'S':
        case 'm':
            fz_moveto(ctx, path, x + v[0], y + v[1]);
            break;
        case 'L':
        case 'l':
            fz_lineto(ctx, path, x + v[0], y + v[1]);
            break;
        case 'H':
        case 'h':
            fz_lineto(ctx, path, x + v[0], now.y);
            break;
        case 'V':
        case 'v':
            fz_lineto(ctx, path, now.x, y + v[0]);
            break;
        case 'Q':
        case 'q':
            fz_quadto(ctx, path, x + v[0], y + v[1], x + v[2], y + v[3]);
            break;
        case 'B':
        case 'b':
            fz_curveto(ctx, path, x + v[0], y + v[1], x + v[2], y + v[3], x + v[4], y + v[5]);
            // End minus second control point: after "B 0 0 10 0 10 10" it is (0, 10), so a
            // following s takes (10, 20) as its first control point.
            control = { v[4] - v[2], v[5] - v[3] };
            break;
        case 's':
            fz_curveto(ctx, path, x + reflected.x, y + reflected.y, x + v[0], y + v[1], x + v[2], y + v[3]);
            control = { v[2] - v[0], v[3] - v[1] };
            break;
        case 'A':
        case 'a':
            // The radii, the rotation and the two flags are taken as they are; only the end point
            // is relative.
            ofd_path_arc(ctx, path, v[0], v[1], v[2], v[3] != 0, v[4] != 0, x + v[5], y + v[6]);
            break;
        case 'C':
        case 'c':
            fz_closepath(ctx, path);
            break;
        case 'F':
            // The last F wins, and callers that pass null ignore the rule.
            if (fillRule)
                *fillRule = int(v[0]);
            break;
        }
        reflected = control;
    }
}

} // namespace

// The caller owns the path. Null data gives an empty one.
fz_path *ofd_parse_abbreviated_data(fz_context *ctx, const char *data, bool clip, int *fill_rule)
{
    fz_path *path = fz_new_path(ctx);
    fz_try(ctx) build(ctx, path, data, clip, fill_rule);
    fz_catch(ctx)
    {
        fz_drop_path(ctx, path);
        fz_rethrow(ctx);
    }
    return path;
}

// Draws an elliptical arc from the current point to (x, y): finds the centre that fits both
// points, then covers the angle between them with cubic curves. The rotation is in degrees.
void ofd_path_arc(fz_context *ctx, fz_path *path, float rx, float ry, float rotation, bool large_arc,
    bool sweep, float x, float y)
{
    const fz_point from = fz_currentpoint(ctx, path);
    rx = std::fabs(rx);
    ry = std::fabs(ry);
    // Such an ellipse has no usable centre, and equal end points would make lambda zero, by which
    // is divided below.
    if (rx < 0.001f || ry < 0.001f || (from.x == x && from.y == y)) {
        fz_lineto(ctx, path, x, y);
        return;
    }
    // From the end points to the centre, in the ellipse's own axes.
    const fz_matrix turn = fz_rotate(rotation);
    const fz_point half = fz_transform_vector(
        fz_make_point((from.x - x) / 2, (from.y - y) / 2), fz_rotate(-rotation));
    // Above 1 the ellipse is too small to touch both points and grows until it just does: radii of
    // 3 over a distance of 10 give 25 / 9, so both become 5 and the centre falls half way.
    const float lambda = (half.x * half.x) / (rx * rx) + (half.y * half.y) / (ry * ry);
    if (lambda > 1) {
        rx *= std::sqrt(lambda);
        ry *= std::sqrt(lambda);
    }
    // Two centres are possible, one on each side of the chord; the flags choose between them. The
    // max keeps rounding from putting a negative number under the root.
    const float factor = (large_arc == sweep ? -1.0f : 1.0f) * std::sqrt(std::max(0.0f, 1 / lambda - 1))
        * (lambda > 1 ? 0.0f : 1.0f);
    const fz_point centre = { factor * rx * half.y / ry, -factor * ry * half.x / rx };
    const float start = std::atan2((half.y - centre.y) / ry, (half.x - centre.x) / rx);
    float span = std::atan2((-half.y - centre.y) / ry, (-half.x - centre.x) / rx) - start;
    // The difference of two angles may run the wrong way round, so a full turn is added or taken
    // off to match the sweep.
    if (sweep && span < 0)
        span += 2 * pi;
    else if (!sweep && span > 0)
        span -= 2 * pi;

    const fz_point shift = fz_transform_vector(centre, turn);
    // Maps the unit circle onto the ellipse, so the pieces can be computed with plain sines and
    // cosines.
    fz_matrix ellipse = fz_concat(fz_scale(rx, ry), turn);
    ellipse.e = shift.x + (from.x + x) / 2;
    ellipse.f = shift.y + (from.y + y) / 2;

    // At most a quarter turn for each curve. The small deduction keeps rounding from adding a
    // piece: a half turn that comes out as 2.0001 still gives 2.
    const int pieces = std::clamp(int(std::ceil(std::fabs(span) / (pi / 2) - 0.001f)), 1, 4);
    const float step = span / pieces, reach = 4 / 3.0f * std::tan(step / 4);
    for (int i = 0; i < pieces; ++i) {
        const float a = start + i * step, b = a + step;
        const fz_point p1 = fz_transform_point_xy(
            std::cos(a) - reach * std::sin(a), std::sin(a) + reach * std::cos(a), ellipse);
        const fz_point p2 = fz_transform_point_xy(
            std::cos(b) + reach * std::sin(b), std::sin(b) - reach * std::cos(b), ellipse);
        // The last piece ends on the given point itself, so rounding leaves no gap before the next
        // command.
        const fz_point end = i + 1 == pieces ? fz_make_point(x, y)
                                             : fz_transform_point_xy(std::cos(b), std::sin(b), ellipse);
        fz_curveto(ctx, path, p1.x, p1.y, p2.x, p2.y, end.x, end.y);
    }
}

// ---- hit test ----

namespace {

struct Hit {
    // Point is what is looked for, now the end of the last segment, and start the place to which a
    // close returns.
    fz_point point, now, start;
    float tolerance;
    bool found;
};

void testLine(Hit *hit, float x, float y)
{
    const float dx = x - hit->now.x, dy = y - hit->now.y;
    const float px = hit->point.x - hit->now.x, py = hit->point.y - hit->now.y;
    const float length = dx * dx + dy * dy;
    // The nearest place on the segment, held between its ends: from (0, 0) to (10, 0) the point
    // (12, 1) gives 1.2, cut to 1, and so a distance of about 2.24. Length is squared here; a
    // segment without length is tested as a point.
    const float t = length > 0 ? std::clamp((px * dx + py * dy) / length, 0.0f, 1.0f) : 0;
    hit->found = hit->found || std::hypot(px - t * dx, py - t * dy) <= hit->tolerance;
    hit->now = { x, y };
}

void onMove(fz_context *, void *arg, float x, float y)
{
    Hit *hit = static_cast<Hit *>(arg);
    hit->now = hit->start = { x, y };
}

void onLine(fz_context *, void *arg, float x, float y) { testLine(static_cast<Hit *>(arg), x, y); }

void onCurve(fz_context *, void *arg, float x1, float y1, float x2, float y2, float x3, float y3)
{
    Hit *hit = static_cast<Hit *>(arg);
    // Kept aside, because testLine moves now with each small line.
    const fz_point from = hit->now;
    const int steps = 100;
    for (int i = 1; i <= steps; ++i) {
        const float t = float(i) / steps, u = 1 - t;
        const float a = u * u * u, b = 3 * u * u * t, c = 3 * u * t * t, d = t * t * t;
        testLine(hit, a * from.x + b * x1 + c * x2 + d * x3, a * from.y + b * y1 + c * y2 + d * y3);
    }
}

void onClose(fz_context *, void *arg)
{
    Hit *hit = static_cast<Hit *>(arg);
    testLine(hit, hit->start.x, hit->start.y);
}

} // namespace

// Point and tolerance are in the coordinates of the data. Only the outline counts: a point deep
// inside a closed shape is not a hit.
bool ofd_path_hit_test(fz_context *ctx, fz_point point, float tolerance, const char *data)
{
    // For the callbacks left null, fz_walk_path falls back on lines and cubic curves.
    static const fz_path_walker walker = { onMove, onLine, onCurve, onClose, nullptr, nullptr, nullptr,
        nullptr };
    Hit hit = { point, { 0, 0 }, { 0, 0 }, tolerance, false };
    fz_path *path = ofd_parse_abbreviated_data(ctx, data, false, nullptr);
    fz_try(ctx) fz_walk_path(ctx, path, &walker, &hit);
    fz_always(ctx) fz_drop_path(ctx, path);
    fz_catch(ctx) fz_rethrow(ctx);
    return hit.found;
}

// ---- other coordinates ----

ofd_ellipse ofd_transform_ellipse(const ofd_ellipse &ellipse, const fz_matrix &map)
{
    const float cosine = std::cos(ellipse.rotation * pi / 180), sine = std::sin(ellipse.rotation * pi / 180);
    // The two half axes after mapping. They need not be at right angles any more, so the true axes
    // are worked out from their squares and products.
    const fz_point x = fz_transform_vector({ ellipse.rx * cosine, ellipse.rx * sine }, map),
                   y = fz_transform_vector({ -ellipse.ry * sine, ellipse.ry * cosine }, map);
    const float across = x.x * x.x + y.x * y.x, down = x.y * x.y + y.y * y.y, lean = x.x * x.y + y.x * y.y;
    const float middle = (across + down) / 2, reach = std::hypot((across - down) / 2, lean);
    // Without lean the radii can be read off directly: a circle of 10 stretched to double width
    // gives 20, 10 and no rotation. This also covers circles, whose direction is undefined.
    if (std::fabs(lean) <= 1e-6f * middle) // upright
        return { std::sqrt(across), std::sqrt(down), 0 };
    // The larger radius comes first and the rotation belongs to it. Multiplying by 90 / pi halves
    // the angle and turns it into degrees. The max catches a flattened ellipse whose small radius
    // rounds below zero.
    return { std::sqrt(middle + reach), std::sqrt(std::max(middle - reach, 0.f)),
        std::atan2(2 * lean, across - down) * 90 / pi };
}

static void transformArc(Command *arc, const fz_matrix &map)
{
    const ofd_ellipse shape = ofd_transform_ellipse({ arc->v[0], arc->v[1], arc->v[2] }, map);
    arc->v[0] = shape.rx;
    arc->v[1] = shape.ry;
    arc->v[2] = shape.rotation;
    if (map.a * map.d - map.b * map.c < 0) // a mirror turns the direction round
        arc->v[4] = arc->v[4] == 0;
}

// Forward applies the matrix, then the shift, then the scale; backward undoes them in the opposite
// order. With no matrix, dx 5 and scale 2, an x of 10 becomes 30, and 30 / 2 - 5 leads back to 10.
// Backward needs a scale other than zero. The caller owns the returned text.
char *path_transform(
    fz_context *ctx, const char *data, const fz_matrix *matrix, float dx, float dy, float scale, bool forward)
{
    // A matrix that flattens the plane cannot be undone; the way back then uses the identity.
    const bool invertible = matrix
        && std::fabs(matrix->a * matrix->d - matrix->b * matrix->c) >= 1.1920929e-7f;
    const fz_matrix inverse = invertible ? fz_invert_matrix(*matrix) : fz_identity;
    // Relative numbers are distances: nothing moves them.
    const auto pair = [&](char command, float x, float y) {
        const bool relative = command >= 'a';
        const float mx = relative ? 0 : dx, my = relative ? 0 : dy;
        fz_point point = { forward ? x : x / scale - mx, forward ? y : y / scale - my };
        const fz_matrix map = !forward ? inverse : matrix ? *matrix : fz_identity;
        point = relative ? fz_transform_vector(point, map) : fz_transform_point(point, map);
        return forward ? fz_make_point((point.x + mx) * scale, (point.y + my) * scale) : point;
    };

    // Only a first guess at the size, as the buffer grows when needed.
    fz_buffer *out = fz_new_buffer(ctx, strlen(data ? data : "") * 2 + 16);
    char *text = nullptr;
    fz_var(text);
    fz_try(ctx)
    {
        Reader reader(data);
        Command c;
        while (reader.next(ctx, &c)) {
            if (!complete(&c, false))
                continue;
            // The name is written after complete has run, so a shortened curve appears as the
            // simpler command it was turned into.
            fz_append_printf(ctx, out, "%c ", c.name);
            int i = 0;
            if (c.name == 'A' || c.name == 'a') {
                // The matrix has no part in this factor; transformArc puts it into the radii and
                // the rotation.
                const float size = forward ? scale : 1 / scale;
                if (matrix)
                    transformArc(&c, forward ? *matrix : inverse);
                fz_append_printf(ctx, out, "%f %f %f %d %d ", c.v[0] * size, c.v[1] * size, c.v[2],
                    c.v[3] != 0, c.v[4] != 0);
                // Skips radii, rotation and flags, so the loop below converts just the end point.
                i = 5;
            }
            // Whole pairs only: an odd number left from a shortened curve is not written, and
            // commands with a single number are dealt with below.
            for (; i + 1 < c.count; i += 2) {
                const fz_point point = pair(c.name, c.v[i], c.v[i + 1]);
                fz_append_printf(ctx, out, "%f %f ", point.x, point.y);
            }
            if (c.name == 'F')
                fz_append_printf(ctx, out, "%d ", int(c.v[0]));
            else if (c.name == 'H' || c.name == 'h')
                fz_append_printf(ctx, out, "%f ", pair(c.name, c.v[0], 0).x);
            else if (c.name == 'V' || c.name == 'v')
                fz_append_printf(ctx, out, "%f ", pair(c.name, 0, c.v[0]).y);
        }
        text = fz_strdup(ctx, fz_string_from_buffer(ctx, out));
    }
    fz_always(ctx) fz_drop_buffer(ctx, out);
    // Whatever went wrong inside, callers see this one error code.
    fz_catch(ctx) ofd_throw(ctx, OFD_ERROR_RESOURCE, "path_transform  exception");
    return text;
}
