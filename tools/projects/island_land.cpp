#include "tools/projects/island_land.h"

#include <algorithm>
#include <cmath>

#include "engine/image/texture_slots.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"
#include "tools/projects/island_noise.h"

namespace {

// ---- Shapes

struct Hill {
    float x, z, radius, height;
};
// The lighthouse stands on the first one.
constexpr Hill hills[] = {
    {9, 11, 13, 5.2f}, {-13, 6, 8, 2.6f}, {-3, 15, 7, 1.8f}, {14, -7, 7, 1.5f}};

float HillAt(const Hill& hill, float x, float z) {
    const float part = std::hypot(x - hill.x, z - hill.z) / hill.radius;
    const float rise = std::max(1 - part * part, 0.0f);
    return hill.height * rise * rise;
}

// How far the path is, from the jetty by the cottage up to the lighthouse.
constexpr Vec2 path[] = {{0, -25}, {-1, -15}, {-4, -7}, {-2, 0},
                         {4, 3},   {11, 3},   {15, 9},  {9.5f, 10}};

float DistanceToPath(float x, float z) {
    float nearest = 100;
    for (size_t i = 1; i < std::size(path); i++) {
        const Vec2 a = path[i - 1], way = path[i] - a;
        const float part = std::clamp(
            ((x - a.x) * way.x + (z - a.y) * way.y) / (way.x * way.x + way.y * way.y), 0.0f, 1.0f);
        nearest = std::min(nearest, std::hypot(x - a.x - part * way.x, z - a.y - part * way.y));
    }
    return nearest;
}

// ---- Pictures

template <typename ColourAt>
bool PaintSquare(SceneRecord& scene, int slot, int pictureSide, ColourAt colourAt) {
    ImageBuffer picture;
    if (!CreateImage(picture, pictureSide, pictureSide)) {
        return false;
    }
    const float pixel = islandSide / static_cast<float>(pictureSide);
    const auto place = [pixel](int line) {
        return (static_cast<float>(line) + 0.5f) * pixel - islandSide / 2;
    };
    ParallelFor(pictureSide * pictureSide, pictureSide, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const Vec3 colour = colourAt(place(i % pictureSide), place(i / pictureSide));
            PaintPixel(&picture.pixels[size_t{4} * i], colour);
        }
    });
    return TextureImageSet(scene, slot, picture, {});
}

Vec3 ColourOfLand(float x, float z) {
    constexpr Vec3 darkGrass = {74, 112, 48}, lightGrass = {142, 164, 70}, sand = {226, 200, 148},
                   wetSand = {176, 148, 106}, rock = {134, 126, 120}, earth = {178, 142, 98};
    const float height = LandHeight(x, z);
    const float slope = std::hypot(LandHeight(x + 0.5f, z) - LandHeight(x - 0.5f, z),
                                   LandHeight(x, z + 0.5f) - LandHeight(x, z - 0.5f));
    const float wide = Spots(0.16f * x, 0.16f * z), fine = Spots(1.7f * x, 1.7f * z);
    Vec3 colour = Mix(darkGrass, lightGrass, Smooth(0.25f, 0.75f, 0.6f * wide + 0.4f * fine));
    colour = Mix(colour, rock, Smooth(0.75f, 0.95f, slope + 0.25f * (fine - 0.5f)));
    const float pathEdge = DistanceToPath(x, z) + 0.9f * (fine - 0.5f);
    colour = Mix(earth, colour, Smooth(0.55f, 1.05f, pathEdge));
    const float beach = height + 0.35f * (fine - 0.5f) + 0.5f * (wide - 0.5f);
    colour = Mix(sand, colour, Smooth(0.5f, 0.85f, beach));
    colour = Mix(wetSand, colour, Smooth(0.04f, 0.2f, height));
    return colour * (0.86f + 0.28f * SoftNoise(5.5f * x, 5.5f * z));
}

} // namespace

float LandHeight(float x, float z) {
    const float angle = std::atan2(z, x);
    const float radius = 23 + 2 * std::sin(3 * angle + 0.6f) + 1.4f * std::sin(5 * angle + 2);
    const float shore = Smooth(1.14f, 0.7f, std::hypot(x, z) / radius);
    float height = std::lerp(-1.6f, 1.1f, shore);
    for (const Hill& hill : hills) {
        height += HillAt(hill, x, z);
    }
    height += 0.5f * shore * (Spots(0.2f * x, 0.2f * z) - 0.5f);
    // A level place for the lighthouse.
    const float top = Smooth(4.2f, 2.6f, std::hypot(x - hills[0].x, z - hills[0].z));
    return std::lerp(height, 5.6f, top);
}

Vec3 OnLand(float x, float z, float above) {
    return {x, -LandHeight(x, z) - above, z};
}

std::unique_ptr<Object3D> MakeLand() {
    constexpr int cells = 50;
    constexpr float deepest = -0.3f; // what lies lower would be seen in the water's mirror
    const auto place = [](int line) {
        return (static_cast<float>(line) / cells - 0.5f) * islandSide;
    };
    auto land = std::make_unique<Object3D>();
    land->name = "LAND";
    land->status = exteriorStatus;
    for (int row = 0; row <= cells; row++) {
        for (int column = 0; column <= cells; column++) {
            const float x = place(column), z = place(row);
            ObjectVertex& vertex = land->vertices.emplace_back();
            SetPosition(vertex, {x, -std::max(LandHeight(x, z), deepest), z});
            vertex.u = x / islandSide + 0.5f;
            vertex.v = z / islandSide + 0.5f;
        }
    }
    const auto addFace = [&land](int a, int b, int c) {
        const auto isDry = [&land](int vertex) { return land->vertices[vertex].y < 0; };
        if (isDry(a) || isDry(b) || isDry(c)) {
            SetFaceIndices(land->faces.emplace_back(), a, b, c);
        }
    };
    for (int row = 0; row < cells; row++) {
        for (int column = 0; column < cells; column++) {
            // Seen from below: that is how the world is stored outside.
            const int a = row * (cells + 1) + column, b = a + 1, c = a + cells + 1, d = c + 1;
            addFace(a, b, c);
            addFace(b, d, c);
        }
    }
    CompactObjectVertices(*land);
    ComputeVertexNormals(*land);
    return land;
}

std::unique_ptr<Object3D> MakeMeadow() {
    constexpr float lowest = 0.95f, besidePath = 1.3f;
    std::unique_ptr<Object3D> meadow = MakeLand();
    std::erase_if(meadow->faces, [&meadow](const ObjectFace& face) {
        return std::ranges::any_of(FaceCorners(*meadow, face), [](const Vec3& corner) {
            return -corner.y < lowest || DistanceToPath(corner.x, corner.z) < besidePath;
        });
    });
    CompactObjectVertices(*meadow);
    meadow->name = "MEADOW";
    return meadow;
}

bool PaintLand(SceneRecord& scene, int slot, std::span<const Shade> shades) {
    return PaintSquare(scene, slot, 1024, [shades](float x, float z) {
        float light = 1;
        for (const Shade& shade : shades) {
            const float distance = std::hypot(x - shade.x, z - shade.z);
            light *= 1 - 0.45f * Smooth(shade.radius, 0.2f * shade.radius, distance);
        }
        return ColourOfLand(x, z) * light;
    });
}

bool PaintWater(SceneRecord& scene, int slot) {
    constexpr Vec3 deep = {28, 72, 100}, shallow = {92, 176, 168}, foam = {236, 244, 240};
    return PaintSquare(scene, slot, 1024, [&](float x, float z) {
        const float depth = -LandHeight(x, z) + 0.5f * (Spots(0.5f * x, 0.5f * z) - 0.5f);
        const float edge = -LandHeight(x, z) + 0.16f * (Spots(2 * x, 2 * z) - 0.5f);
        const Vec3 colour = Mix(shallow, deep, Smooth(0.1f, 1.45f, depth));
        return Mix(foam, colour, Smooth(0.05f, 0.16f, edge));
    });
}
