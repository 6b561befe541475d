#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "engine/mesh/object3d.h"
#include "engine/modeller/painting/free_texels.h"
#include "engine/modeller/painting/paint_dabs.h"
#include "engine/modeller/painting/paint_history.h"
#include "engine/modeller/painting/spray_colours.h"

namespace {

constexpr int side = 64;

ImageBuffer GreyPicture(int width = side, int height = side) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, width, height));
    std::ranges::fill(picture.pixels, uint8_t{100});
    return picture;
}

// A row of rectangles, each of two faces, that share their vertices. Their maps stand side by side,
// as high as the texture.
Object3D Strip(int rectangles, float mapWidth) {
    Object3D strip;
    for (int i = 0; i <= rectangles; i++) {
        for (const float v : {0.0f, 1.0f}) {
            ObjectVertex vertex;
            vertex.x = static_cast<float>(i);
            vertex.y = v * static_cast<float>(rectangles) / mapWidth;
            vertex.u = mapWidth * static_cast<float>(i) / static_cast<float>(rectangles);
            vertex.v = v;
            strip.vertices.push_back(vertex);
        }
    }
    for (int i = 0; i < rectangles; i++) {
        for (const auto& [a, b, c] : {std::array{0, 2, 3}, {0, 3, 1}}) {
            ObjectFace face;
            face.n0 = 2 * i + a;
            face.n1 = 2 * i + b;
            face.n2 = 2 * i + c;
            face.normal = {0, 0, 1};
            strip.faces.push_back(face);
        }
    }
    return strip;
}

bool IsOpen(const PaintMask& mask, int x, int y) {
    const int column = x - mask.area.x, row = y - mask.area.y;
    return column >= 0 && column < mask.area.width && row >= 0 && row < mask.area.height &&
           mask.isOpen[row * mask.area.width + column] != 0;
}

int OpenTexels(const PaintMask& mask) {
    return static_cast<int>(std::ranges::count(mask.isOpen, 1));
}

} // namespace

TEST(PaintMask, GoesOnOverFacesButNotOntoOthersBesideThem) {
    const ImageBuffer picture = GreyPicture();
    Object3D strip = Strip(8, 0.5f); // it takes the left half
    const Object3D other = Strip(8, 0.5f);
    for (ObjectVertex vertex : other.vertices) { // and another part the right one
        vertex.x += 100;
        vertex.u += 0.5f;
        strip.vertices.push_back(vertex);
    }
    for (ObjectFace face : other.faces) {
        for (int* corner : {&face.n0, &face.n1, &face.n2}) {
            *corner += static_cast<int>(other.vertices.size());
        }
        strip.faces.push_back(face);
    }
    PaintSurface surface = MakePaintSurface(strip);
    const PaintCentre centre = {.face = 14, .map = {0.48f, 0.5f}};
    const std::vector<PaintMask> masks = FindPaintMasks(surface, strip, centre, picture, 8, false);
    ASSERT_EQ(masks.size(), 1u);
    for (int x = 0; x < side; x++) {
        EXPECT_EQ(IsOpen(masks.front(), x, side / 2), x >= 23 && x < side / 2) << x;
    }

    strip.faces[0].mark = 1; // others take no paint then
    surface = MakePaintSurface(strip);
    EXPECT_TRUE(FindPaintMasks(surface, strip, centre, picture, 8, false).empty());
}

TEST(PaintMask, KeepsToThePlaneOfTheFirstFace) {
    Object3D strip = Strip(4, 1);
    for (size_t i = 4; i < strip.faces.size(); i++) {
        strip.faces[i].normal = {1, 0, 0};
    }
    const PaintSurface surface = MakePaintSurface(strip);
    EXPECT_EQ(FindCoplanarFaces(surface, strip, 0).size(), 4u);
    const ImageBuffer picture = GreyPicture();
    const PaintCentre centre = {.face = 2, .map = {0.49f, 0.5f}};
    EXPECT_GT(OpenTexels(FindPaintMasks(surface, strip, centre, picture, 8, false).front()),
              OpenTexels(FindPaintMasks(surface, strip, centre, picture, 8, true).front()) + 50);
}

// A strip that is bent by a right angle. The map of its second half lies the other way round in the
// right half of the texture, so a brush at the bend paints two half discs.
TEST(PaintMask, GoesOnBeyondSeamsOfTheMap) {
    const ImageBuffer picture = GreyPicture();
    Object3D strip = Strip(4, 0.5f);
    const Object3D bent = Strip(4, 0.5f);
    for (ObjectFace face : bent.faces) {
        for (int* corner : {&face.n0, &face.n1, &face.n2}) {
            *corner += static_cast<int>(bent.vertices.size());
        }
        face.normal = {1, 0, 0};
        strip.faces.push_back(face);
    }
    for (ObjectVertex vertex : bent.vertices) {
        vertex.u = 1 - vertex.u;
        vertex.z = std::exchange(vertex.x, 4.0f);
        strip.vertices.push_back(vertex);
    }
    constexpr int radius = 10;
    const PaintCentre centre = {.face = 6, .map = {0.49f, 0.5f}};
    PaintSurface surface = MakePaintSurface(strip);
    const std::vector<PaintMask> masks =
        FindPaintMasks(surface, strip, centre, picture, radius, false);
    ASSERT_EQ(masks.size(), 2u);
    ImageBuffer painted = picture;
    for (const PaintMask& mask : masks) {
        PaintColourDab(painted, mask, TexelOfMap(centre.map, side, side),
                       {.paintColour = {1, 0, 0}, .brushRadius = radius});
    }
    const auto red = [&](int x) { return int{painted.pixels[4 * (side / 2 * side + x)]}; };
    EXPECT_GT(red(31), 230);
    EXPECT_GT(red(63), 210);
    EXPECT_NEAR(red(26), red(58), 20); // as far from the bend
    EXPECT_EQ(red(40), 100);
    EXPECT_EQ(red(50), 100);

    EXPECT_EQ(FindPaintMasks(surface, strip, centre, picture, radius, true).size(), 1u);
    for (ObjectVertex& vertex : strip.vertices) { // several faces show each texel
        vertex.u *= 2;
        vertex.v *= 2;
    }
    surface = MakePaintSurface(strip);
    EXPECT_EQ(FindPaintMasks(surface, strip, {6, {0.98f, 1}}, picture, radius, false).size(), 1u);
}

// The map is twice as wide as it should be, and the brush still round on the object.
TEST(PaintMask, IsRoundOnTheObject) {
    Object3D strip = Strip(4, 1);
    for (ObjectVertex& vertex : strip.vertices) {
        vertex.v /= 2;
    }
    const PaintCentre centre = {.face = 2, .map = {0.49f, 0.25f}};
    const std::vector<PaintMask> masks =
        FindPaintMasks(MakePaintSurface(strip), strip, centre, GreyPicture(), 10, false);
    ASSERT_EQ(masks.size(), 1u);
    int width = 0, height = 0;
    for (int i = 0; i < side; i++) {
        width += IsOpen(masks[0], i, side / 4) ? 1 : 0;
        height += IsOpen(masks[0], side / 2, i) ? 1 : 0;
    }
    EXPECT_NEAR(width, 2 * height, 3);
    EXPECT_NEAR(width * height, 20 * 20, 60);
}

// Two squares side by side in the left half of the texture; the first one is filled.
TEST(PaintMask, FilledFacesSpreadOnlyOverFreeTexels) {
    Object3D strip = Strip(2, 0.5f);
    for (ObjectVertex& vertex : strip.vertices) {
        vertex.u += 0.25f;
    }
    const PaintMask mask = MaskOfFaces(MakePaintSurface(strip), strip, {0, 1}, GreyPicture());
    const auto isOpen = [&](int x) {
        const int column = x - mask.area.x;
        return column >= 0 && column < mask.area.width &&
               mask.isOpen[side / 2 * mask.area.width + column] != 0;
    };
    EXPECT_TRUE(isOpen(16) && isOpen(31)); // its own ones
    EXPECT_TRUE(isOpen(11));
    EXPECT_FALSE(isOpen(34)); // the other square
}

// Eight free texels lie between two parts of the texture: each has the paint of its edge on its
// half.
TEST(PaintMask, PaintGoesOnBeyondEdgesOverFreeTexels) {
    const Object3D left = Strip(1, 0.25f);
    Object3D right = Strip(1, 0.25f), both = Strip(1, 0.25f);
    for (ObjectVertex& vertex : right.vertices) {
        vertex.x += 100;
        vertex.u += 0.375f;
    }
    both.vertices.insert(both.vertices.end(), right.vertices.begin(), right.vertices.end());
    for (ObjectFace face : right.faces) {
        face.n0 += 4;
        face.n1 += 4;
        face.n2 += 4;
        both.faces.push_back(face);
    }
    Object3D otherTexture = Strip(2, 0.5f), folded = Strip(2, 0.5f), ground = Strip(1, 0.25f);
    otherTexture.faces[2].nt = otherTexture.faces[3].nt = 1;
    for (ObjectVertex& vertex : folded.vertices) {
        vertex.u = std::min(vertex.u, 0.5f - vertex.u);
    }
    for (ObjectVertex& vertex : ground.vertices) {
        vertex.u *= 100;
    }
    struct Case {
        const char* name;
        const Object3D& painted;
        std::vector<const Object3D*> others;
        int end; // of the paint
    };
    for (const Case& c :
         {Case{"alone", left, {}, 22}, Case{"one object", both, {}, 20},
          Case{"two objects", left, {&right}, 20},
          Case{"beside another texture", otherTexture, {}, 22}, Case{"folded map", folded, {}, 22},
          Case{"repeated by another object", left, {&ground}, 17}}) {
        SCOPED_TRACE(c.name);
        ImageBuffer picture = GreyPicture();
        const PaintCentre centre = {.face = 0, .map = {0.2f, 0.5f}};
        PaintSurface surface = MakePaintSurface(c.painted);
        surface.others = FindShownParts(surface, c.others);
        for (const PaintMask& mask :
             FindPaintMasks(surface, c.painted, centre, picture, 10, false)) {
            PaintColourDab(picture, mask, TexelOfMap(centre.map, side, side),
                           {.paintColour = {1, 0, 0}, .brushRadius = 10});
        }
        const auto red = [&](int x) { return int{picture.pixels[4 * (side / 2 * side + x)]}; };
        EXPECT_GT(red(16), 180);
        EXPECT_EQ(red(c.end - 1), red(16));
        EXPECT_EQ(red(c.end), 100);
    }
}

// Small copies of a texture mix them in. They follow each stroke, but not once something else
// stands there.
TEST(FreeTexels, TakeThePaintBesideThem) {
    const Object3D strip = Strip(1, 0.25f);
    const PaintSurface surface = MakePaintSurface(strip);
    ImageBuffer picture = GreyPicture();
    std::ranges::fill(picture.pixels, uint8_t{255});
    const auto farTexel = [&] {
        const uint8_t* texel = &picture.pixels[4 * (side / 2 * side + 40)];
        return std::array<int, 3>{texel[0], texel[1], texel[2]};
    };
    PaintUndoHistory history;
    const auto paint = [&](const Vec3& colour) {
        const PaintMask mask = MaskOfFaces(surface, strip, {0, 1}, picture);
        BeginPaintStroke(history);
        KeepPaintedRect(history, {}, picture, mask.area);
        PaintMaskedTexels(picture, mask, {.paintColour = colour});
        for (const PaintUndoRect& piece :
             FillFreeTexels(surface, history.strokes.back(), {}, picture)) {
            PasteImageRect(picture, piece);
        }
    };
    paint({1, 0, 0});
    EXPECT_EQ(farTexel(), (std::array{255, 0, 0}));
    paint({0, 0, 1});
    EXPECT_EQ(farTexel(), (std::array{0, 0, 255}));
    picture.pixels[4 * 30] = 100;
    paint({0, 1, 0});
    EXPECT_EQ(farTexel(), (std::array{0, 0, 255}));
}

TEST(PaintDabs, TexelsOfMapCoordinates) {
    EXPECT_EQ(TexelOfMap({-0.25f, 2.5f}, 256, 256).x, 192);
    EXPECT_EQ(TexelOfMap({-0.25f, 2.5f}, 256, 256).y, 128);
    EXPECT_EQ(TexelOfMap({-1e-9f, NAN}, 256, 256).x, 255);
}

TEST(PaintDabs, EffectsInTheMiddleOfTheBrush) {
    struct Case {
        const char* name;
        PaintEffect effect;
        float strength;
        std::array<int, 4> texel; // from 100, 100, 100, 100
    };
    const PaintMask all = {{0, 0, side, side}, std::vector<uint8_t>(side * side, 1)};
    for (const Case& c : {Case{"colour", PaintEffect::Colour, 1, {255, 0, 0, 100}},
                          Case{"half", PaintEffect::Colour, 0.5f, {178, 50, 50, 100}},
                          Case{"tint", PaintEffect::Tint, 1, {107, 100, 100, 100}},
                          Case{"darker", PaintEffect::Tint, 0, {92, 100, 100, 100}},
                          Case{"colorize", PaintEffect::Colorize, 1, {123, 90, 90, 100}},
                          Case{"opaque", PaintEffect::Alpha, 1, {100, 100, 100, 116}},
                          Case{"transparent", PaintEffect::Alpha, 0, {100, 100, 100, 84}}}) {
        SCOPED_TRACE(c.name);
        ImageBuffer picture = GreyPicture();
        PaintColourDab(picture, all, {32, 32},
                       {.paintColour = {1, 0, 0}, .paintStrength = c.strength, .effect = c.effect});
        for (int channel = 0; channel < 4; channel++) {
            EXPECT_EQ(picture.pixels[4 * (32 * side + 32) + channel], c.texel[channel]) << channel;
        }
        EXPECT_EQ(picture.pixels[4 * (32 * side + 49)], 100); // beyond the radius
    }
}

TEST(PaintDabs, RadiusZeroChangesNothing) {
    const PaintMask all = {{0, 0, side, side}, std::vector<uint8_t>(side * side, 1)};
    ImageBuffer picture = GreyPicture();
    PaintColourDab(picture, all, {32, 32}, {.brushRadius = 0});
    EXPECT_EQ(picture.pixels, GreyPicture().pixels);
}

TEST(PaintDabs, HeightsRiseAndSinkWithinTheirRange) {
    const PaintMask all = {{0, 0, side, side}, std::vector<uint8_t>(side * side, 1)};
    ImageBuffer heights;
    ASSERT_TRUE(CreateImage(heights, side, side, true));
    const auto middle = [&] { return heights.pixels[32 * side + 32]; };
    PaintBumpDab(heights, all, {32, 32}, {.paintColour = {1, 1, 1}, .paintStrength = 1});
    EXPECT_EQ(middle(), 24);
    for (int i = 0; i < 2; i++) {
        PaintBumpDab(heights, all, {32, 32}, {.paintColour = {1, 1, 1}, .paintStrength = 0.5f});
    }
    EXPECT_EQ(middle(), 0);
}

TEST(PaintHistory, StrokesComeBackOneByOne) {
    const PaintedPicture name = {3, false};
    PaintUndoHistory history;
    ImageBuffer picture = GreyPicture(200, 100);
    std::vector<std::vector<uint8_t>> states;
    for (int stroke = 0; stroke < 3; stroke++) {
        states.push_back(picture.pixels);
        BeginPaintStroke(history);
        for (int dab = 0; dab < 5; dab++) {
            const PictureRect rect =
                ClippedToPicture({40 * dab - 10, 20 * stroke - 10, 30, 30}, picture);
            KeepPaintedRect(history, name, picture, rect);
            for (int y = rect.y; y < rect.y + rect.height; y++) {
                std::fill_n(&picture.pixels[4 * (y * 200 + rect.x)], 4 * rect.width,
                            static_cast<uint8_t>(stroke + dab));
            }
        }
    }
    while (!history.strokes.empty()) {
        for (const PaintUndoRect& rect : TakeNewestPaintStroke(history).rects) {
            EXPECT_EQ(rect.picture, name);
            PasteImageRect(picture, rect);
        }
        EXPECT_EQ(picture.pixels, states.back());
        states.pop_back();
    }
    EXPECT_EQ(history.byteCount, 0u);
}

// The oldest ones are forgotten, and what they painted stays.
TEST(PaintHistory, LimitsItsLength) {
    PaintUndoHistory history;
    const ImageBuffer picture = GreyPicture();
    for (size_t i = 0; i < maximumPaintStrokes + 6; i++) {
        BeginPaintStroke(history);
        KeepPaintedRect(history, {}, picture, {0, 0, 1, 1});
    }
    EXPECT_EQ(history.strokes.size(), maximumPaintStrokes);
}

TEST(SprayColours, PickedColoursFindTheirPlaces) {
    struct Case {
        const char* name;
        Vec3 colour;
        Vec2 place;
        float brightness;
    };
    for (const Case& c :
         {Case{"red", {1, 0, 0}, {0, 0}, 0.5f}, Case{"blue", {0, 0, 1}, {1, 0}, 0.5f},
          Case{"green", {0, 1, 0}, {0.5f, 1}, 0.5f}, Case{"black", {0, 0, 0}, {0.3f, 0.2f}, 0}}) {
        SCOPED_TRACE(c.name);
        SpraySettings spray = {.pickerCursor = {0.3f, 0.2f}};
        SetPaintColorFromRGB(spray, c.colour);
        EXPECT_EQ(spray.pickerCursor, c.place);
        EXPECT_NEAR(spray.brightnessPos, c.brightness, 1e-5f);
        ChooseBrightness(spray, spray.brightnessPos);
        EXPECT_EQ(spray.sprayColor, c.colour);
    }
    SpraySettings spray;
    SetPaintColorFromRGB(spray, {1, 1, 1});
    EXPECT_NEAR(spray.brightnessPos, 1, 1e-5f);
}
