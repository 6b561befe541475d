#include "engine/scene/baking/vegetal_coverage.h"

#include <algorithm>
#include <array>
#include <utility>

#include "engine/image/slot_pictures.h"
#include "engine/image/texture_texels.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/vegetation_object.h"
#include "platform/basics/convert.h"

namespace {

constexpr float leastCoverage = 0.001f;

// ---- Triangles

// In whole cells.
struct CoverageCorner {
    int x, y;
    Vec2 map;
};

struct CoverageGrid {
    int size;
    std::vector<uint8_t> cells; // row by row
};

// How opaque the texture is, 0 to 1. Without pixels it is so everywhere.
float CoverageAt(const ImageBuffer& texture, Vec2 map) {
    return texture.pixels.empty() ? 1 : static_cast<float>(TexelAt(texture, map)[3]) / 255;
}

struct EdgePoint {
    float x;
    Vec2 map;
};

EdgePoint PointOfEdge(const CoverageCorner& from, const CoverageCorner& to, int row) {
    const float along = static_cast<float>(row - from.y) / static_cast<float>(to.y - from.y);
    return {static_cast<float>(from.x) + static_cast<float>(to.x - from.x) * along,
            from.map + (to.map - from.map) * along};
}

void DrawRow(CoverageGrid& grid, int row, const EdgePoint& left, const EdgePoint& right,
             const ImageBuffer& texture) {
    const int first = static_cast<int>(left.x), end = static_cast<int>(right.x + 0.5f);
    for (int x = std::max(first, 0); x < std::min(end, grid.size); x++) {
        const float along = static_cast<float>(x - first) / static_cast<float>(end - first);
        const float coverage = CoverageAt(texture, left.map + (right.map - left.map) * along);
        if (coverage > leastCoverage) {
            uint8_t& cell = grid.cells[row * grid.size + x];
            const float old = static_cast<float>(cell) / 255;
            cell = static_cast<uint8_t>(
                TruncateToRange(255 * ((1 - coverage) * old + coverage), 0, 255));
        }
    }
}

// Only triangles that run clockwise: leaves have another one for their other side.
void DrawTriangle(CoverageGrid& grid, std::array<CoverageCorner, 3> corners,
                  const ImageBuffer& texture) {
    std::ranges::rotate(corners, std::ranges::min_element(corners, {}, &CoverageCorner::y));
    const auto& [top, second, third] = corners;
    const int64_t turn = int64_t{second.x - top.x} * (third.y - top.y) -
                         int64_t{second.y - top.y} * (third.x - top.x);
    if (turn < 0) {
        return;
    }
    const int end = std::min(std::max(second.y, third.y), grid.size);
    for (int row = std::max(top.y, 0); row < end; row++) {
        const EdgePoint left =
            row < third.y ? PointOfEdge(top, third, row) : PointOfEdge(third, second, row);
        const EdgePoint right =
            row < second.y ? PointOfEdge(top, second, row) : PointOfEdge(second, third, row);
        DrawRow(grid, row, left, right, texture);
    }
}

// ---- Plants

// A level of the plant as it is seen; x and y lie in the picture.
struct SeenLevel {
    const Object3D* mesh;
    std::vector<Vec3> places;
    CopyOnWrite<ImageBuffer> texture; // lets light through, unless it has no pixels
};

PositionBox BoxOfLevels(const std::vector<SeenLevel>& levels) {
    PositionBox box = FindPositionBox({});
    for (const SeenLevel& level : levels) {
        box = WidenBox(box, FindPositionBox(level.places));
    }
    return box;
}

// From the box to cells.
void FitIntoPicture(std::vector<SeenLevel>& levels, int size) {
    const PositionBox box = BoxOfLevels(levels);
    const Vec3 extent = box.max - box.min;
    const auto scale = [&](float length) {
        return length > 0 ? static_cast<float>(size) / length : 0.0f;
    };
    for (SeenLevel& level : levels) {
        for (Vec3& place : level.places) {
            place = {(place.x - box.min.x) * scale(extent.x),
                     (place.y - box.min.y) * scale(extent.y), 0};
        }
    }
}

// Puts the foot of the trunk into the middle.
void CentreOnFoot(std::vector<SeenLevel>& levels, int size) {
    const std::vector<Vec3>& trunk = levels[0].places;
    const auto foot = std::ranges::max_element(trunk, {}, &Vec3::y);
    if (foot == trunk.end() || !(foot->y > 0)) {
        return;
    }
    const float shift = foot->x - static_cast<float>(size / 2);
    for (SeenLevel& level : levels) {
        for (Vec3& place : level.places) {
            place.x -= shift;
        }
    }
}

// Damaged meshes have vertices anywhere.
int CellOf(float place) {
    constexpr int farthest = 1 << 20;
    return TruncateToRange(place, -farthest, farthest);
}

CoverageGrid DrawLevels(const std::vector<SeenLevel>& levels, int size) {
    CoverageGrid grid = {size, std::vector<uint8_t>(size_t{1} * size * size)};
    for (const SeenLevel& level : levels) {
        for (const ObjectFace& face : level.mesh->faces) {
            std::array<CoverageCorner, 3> corners;
            for (int i = 0; i < 3; i++) {
                const int vertex = Corner(face, i);
                const Vec3& place = level.places[vertex];
                const ObjectVertex& source = level.mesh->vertices[vertex];
                corners[i] = {CellOf(place.x), CellOf(place.y), {source.u, source.v}};
            }
            DrawTriangle(grid, corners, *level.texture);
        }
    }
    return grid;
}

} // namespace

std::vector<uint8_t> RasteriseVegetalShadow(const SceneRecord& scene, int vegetal, int size) {
    const VegetationObject* const plant = scene.vegetals[vegetal].displayed.get();
    if (plant == nullptr || size <= 0) {
        return {};
    }
    const bool fromSun = scene.vegetalSunShadows != 0;
    const int deepest = std::clamp(plant->params.depth, 0, maximumVegetationLevels - 1);
    Mat4 view;
    Mat4LookAlong(view, {}, scene.lightDirection, 0);

    std::vector<SeenLevel> levels;
    const int leafTexture = plant->levelTextures[deepest];
    const CopyOnWrite<ImageBuffer> leaves = TexturePixels(scene, leafTexture);
    for (int i = fromSun ? 0 : deepest; i <= deepest; i++) {
        const Object3D* const mesh = plant->levelMeshes[i].get();
        if (mesh == nullptr || mesh->vertices.empty()) {
            continue;
        }
        SeenLevel& level = levels.emplace_back();
        level.mesh = mesh;
        if (plant->levelTextures[i] == leafTexture) {
            level.texture = leaves;
        }
        for (const ObjectVertex& vertex : mesh->vertices) {
            const Vec3 position = Position(vertex);
            level.places.push_back(fromSun ? Transformed(position, view)
                                           : Vec3{position.x, position.z, position.y});
        }
    }
    if (levels.empty()) {
        return {};
    }
    FitIntoPicture(levels, size);
    if (!fromSun) {
        return DrawLevels(levels, size).cells;
    }

    // The picture lies on its side, as it is thrown.
    CentreOnFoot(levels, size);
    const CoverageGrid seen = DrawLevels(levels, size);
    std::vector<uint8_t> turned(seen.cells.size());
    for (int y = 0; y < size; y++) {
        for (int x = 0; x < size; x++) {
            turned[x * size + size - 1 - y] = seen.cells[y * size + x];
        }
    }
    return turned;
}
