#include "engine/shapes/landscape.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "engine/mesh/object3d.h"

namespace {

LandscapeOptions Hills(int width, int height, float middle = 120, float rise = 110) {
    LandscapeOptions options = {.width = width, .height = height, .textures = {1, 2, 3}};
    for (int i = 0; i < width * height; i++) {
        const float x = static_cast<float>(i % width), y = static_cast<float>(i / width);
        options.heights.push_back(
            static_cast<uint8_t>(middle + rise * std::sin(x * 0.05f) * std::cos(y * 0.07f)));
    }
    return options;
}

// As seen from above; below 0 for a face that looks down.
float AreaFromAbove(const Object3D& object, const ObjectFace& face) {
    const auto [a, b, c] = FaceCorners(object, face);
    return -Cross(c - a, b - a).y / 2;
}

} // namespace

TEST(Landscape, CoversTheMapWithoutCracks) {
    for (const auto& [width, height] : {std::pair(300, 170), {128, 256}, {5, 3}, {2, 2}}) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        LandscapeOptions options = Hills(width, height);
        Object3D object;
        CreateLandscapeMesh(object, options);
        float area = 0;
        std::map<std::pair<int, int>, int> edges;
        for (const ObjectFace& face : object.faces) {
            EXPECT_GT(AreaFromAbove(object, face), 0);
            area += AreaFromAbove(object, face);
            for (int i = 0; i < 3; i++) {
                edges[{Corner(face, i), Corner(face, (i + 1) % 3)}]++;
            }
        }
        EXPECT_NEAR(area, static_cast<float>(width * height) / 4, 0.01f);
        for (const auto& [edge, count] : edges) {
            const ObjectVertex &a = object.vertices[edge.first], &b = object.vertices[edge.second];
            const bool isBorder =
                (a.u == b.u && (a.u == 0 || a.u == 12)) || (a.v == b.v && (a.v == 0 || a.v == 12));
            EXPECT_EQ(count, 1);
            EXPECT_TRUE(isBorder || edges.contains({edge.second, edge.first})) << "a crack";
        }
    }
}

TEST(Landscape, FlatLandIsOneFan) {
    LandscapeOptions options = {.width = 256, .height = 256};
    options.heights.resize(size_t{256} * 256);
    Object3D object;
    CreateLandscapeMesh(object, options);
    EXPECT_EQ(VertexCount(object), 5);
    EXPECT_EQ(FaceCount(object), 4);
}

// Not only their summits: nothing as high as a figure is left out.
TEST(Landscape, GentleHillsKeepTheirShape) {
    LandscapeOptions options = Hills(128, 128, 12, 10);
    Object3D object;
    CreateLandscapeMesh(object, options);
    for (const ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        const Vec3 middle = (a + b + c) * (1.0f / 3);
        const int x = static_cast<int>(2 * middle.x) + 64, y = static_cast<int>(2 * middle.z) + 64;
        const float height = -0.25f * static_cast<float>(options.heights[size_t{128} * y + x]);
        EXPECT_NEAR(middle.y, height, 1.2f);
    }
}

TEST(Landscape, HighestCornerChoosesTheTexture) {
    LandscapeOptions options = Hills(128, 128);
    Object3D object;
    CreateLandscapeMesh(object, options);
    for (const ObjectFace& face : object.faces) {
        float top = 0;
        for (int i = 0; i < 3; i++) {
            top = std::max(top, -4 * object.vertices[Corner(face, i)].y);
        }
        EXPECT_EQ(face.nt, top < 30 ? 1 : top < 80 ? 2 : 3) << top;
    }
}

TEST(Landscape, LargeMapsGetFewerTexelsAPixel) {
    for (const auto& [side, expected] : {std::pair(128, 1024), {1024, 4096}}) {
        LandscapeOptions options = Hills(side, side);
        const LandscapeColours colours = PaintLandscape(options);
        EXPECT_EQ(colours.width, expected);
        EXPECT_EQ(colours.rgba.size(), size_t{4} * expected * expected);
    }
}
