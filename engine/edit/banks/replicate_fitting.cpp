#include "engine/edit/banks/replicate_fitting.h"

#include <algorithm>
#include <cmath>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/outer_meshes.h"
#include "engine/edit/shaping/voxel_bricks.h"
#include "engine/math/axes.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

struct Pattern {
    int keptLength, filledLength; // cells in a row, with and without the replicates' own sizes
    int quarterTurns;
    int replicate;
};
constexpr Pattern patterns[] = {{1, 1, 0, 0}, {3, 3, 1, 1}, {2, 2, 1, 2}, {1, 1, 2, 3},
                                {2, 3, 0, 2}, {3, 3, 0, 3}, {2, 2, 1, 1}, {3, 1, 0, 0},
                                {1, 1, 2, 1}, {2, 2, 0, 3}, {3, 3, 2, 2}, {2, 2, 0, 0},
                                {1, 1, 3, 1}, {3, 3, 1, 2}, {1, 2, 0, 0}, {2, 2, 1, 3}};

struct Brick {
    Mesh mesh;
    Vec3 size;
    Vec3 cells = {1, 1, 1}; // of the smallest brick
};

// Empty places take the replicates before them.
std::array<Brick, 4> MakeBricks(const Edit& edit) {
    const ObjectBanks& banks = *edit.bench.banks;
    std::array<const Object3D*, 4> sources = {banks.replicateObject.get()};
    for (int i = 1; i < 4; i++) {
        const Object3D* own = banks.replicateHistory[i - 1].get();
        sources[i] = own != nullptr ? own : sources[i == 3 ? 1 : 0];
    }
    std::array<Brick, 4> bricks;
    for (int i = 0; i < 4; i++) {
        bricks[i].mesh = DuplicateObject3D(*sources[i]);
        bricks[i].size = NormaliseBrickObject(*bricks[i].mesh);
    }
    return bricks;
}

// How many cells there are along each axis. Nothing: the bricks are too small, or flat.
std::optional<std::array<int, 3>> CountCells(std::array<Brick, 4>& bricks, const Vec3& extent,
                                             const ReplicateFit& options) {
    constexpr double mostCells = 4'000'000;
    std::array<int, 3> count;
    double all = 1;
    for (int axis = 0; axis < 3; axis++) {
        float smallest = 1000;
        for (const Brick& brick : bricks) {
            smallest = std::min(smallest, AxisValue(brick.size, axis));
        }
        const double fits = smallest > 0 ? std::trunc(AxisValue(extent, axis) / smallest) : 1;
        all *= std::max(fits * options.factor, 1.0);
        if (!(all <= mostCells)) {
            return std::nullopt;
        }
        count[axis] = std::max(static_cast<int>(fits), 1) * options.factor;
        for (Brick& brick : bricks) {
            if (options.keepsSizes && smallest > 0) {
                AxisValue(brick.cells, axis) = AxisValue(brick.size, axis) / smallest;
            }
        }
    }
    return count;
}

struct Cells {
    VoxelOccupancyGrid grid;
    Vec3 start, extent;
    Vec3 point; // from which the start counts
};

void MarkCell(Cells& cells, const Vec3& point) {
    std::array<int, 3> cell;
    for (int axis = 0; axis < 3; axis++) {
        const float extent = AxisValue(cells.extent, axis);
        const int last = cells.grid.size[axis] - 1;
        const float part =
            extent > 0 ? (AxisValue(point, axis) - AxisValue(cells.start, axis)) / extent : 0;
        cell[axis] = std::clamp(static_cast<int>(part * static_cast<float>(last)), 0, last);
    }
    cells.grid.At(cell[0], cell[1], cell[2]) = 1;
}

// Samples each face at a third of the smallest cell.
void MarkSurface(Cells& cells, const Object3D& mesh) {
    float smallest = std::numeric_limits<float>::max();
    for (int axis = 0; axis < 3; axis++) {
        const float side =
            AxisValue(cells.extent, axis) / static_cast<float>(cells.grid.size[axis]);
        smallest = side > 0 ? std::min(smallest, side) : smallest;
    }
    const float step = smallest / 3;
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCalcCorners(mesh, face);
        const float longest = std::max({Vec3Length(b - a), Vec3Length(c - a), Vec3Length(c - b)});
        const int steps = std::max(static_cast<int>(std::ceil(longest / step)), 1);
        for (int i = 0; i <= steps; i++) {
            for (int j = 0; i + j <= steps; j++) {
                const float u = static_cast<float>(i) / static_cast<float>(steps);
                const float v = static_cast<float>(j) / static_cast<float>(steps);
                MarkCell(cells, a + (b - a) * u + (c - a) * v);
            }
        }
    }
}

// Takes a run of cells for the next pattern that fits, and places its brick. False: the table is
// full.
bool FillCell(Edit& edit, Cells& cells, const std::array<Brick, 4>& bricks,
              const std::array<int, 3>& cell, const ReplicateFit& options, int& pattern) {
    constexpr int percents = 100;
    constexpr float overlap = 1.4f, quarter = 90;
    for (size_t tries = 0; tries < std::size(patterns); tries++) {
        pattern = (pattern + 1) % static_cast<int>(std::size(patterns));
        const Pattern& next = patterns[pattern];
        const Brick& brick = bricks[next.replicate];
        const int length = options.keepsSizes ? next.keptLength : next.filledLength;
        const auto run = [length](float size) {
            return static_cast<int>(static_cast<float>(length) * size);
        };
        const bool isAcross = next.quarterTurns % 2 == 1;
        const int axis =
            ClaimBrickRun(cells.grid, cell,
                          {run(isAcross ? brick.cells.x : brick.cells.z), run(brick.cells.y),
                           run(isAcross ? brick.cells.z : brick.cells.x)},
                          NextRandom(edit.bench.random) % percents);
        if (axis == 0) {
            continue;
        }
        Vec3 place, scale;
        for (int i = 0; i < 3; i++) {
            const float side = AxisValue(cells.extent, i) / static_cast<float>(cells.grid.size[i]);
            const float box = i == axis - 1 ? static_cast<float>(length) : 1;
            AxisValue(place, i) =
                AxisValue(cells.start, i) + (static_cast<float>(cell[i]) + box / 2) * side;
            AxisValue(scale, i) = overlap * side * box * AxisValue(brick.cells, i);
        }
        return AddVoxelBrick(edit.scene, *brick.mesh,
                             {place, {0, quarter * static_cast<float>(next.quarterTurns), 0}},
                             cells.point, scale);
    }
    return true; // the cell stays empty
}

} // namespace

Outcome FitReplicates(Edit& edit, const ReplicateFit& options) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> target = SingleTarget(scene);
    if (target.empty() || edit.bench.banks->replicateObject == nullptr) {
        return NothingToDo();
    }
    const Mesh shape = CopyOuterMesh(scene, target.front());
    if (shape->faces.empty()) {
        return NothingToDo();
    }
    Cells cells = {.point = PointNear(*shape)};
    StandAbout(*shape, cells.point);
    TransformObjectVertices(*shape);
    cells.start = shape->vertices.front().calcPosition;
    Vec3 end = cells.start;
    for (const ObjectVertex& vertex : shape->vertices) {
        for (int axis = 0; axis < 3; axis++) {
            const float value = AxisValue(vertex.calcPosition, axis);
            AxisValue(cells.start, axis) = std::min(AxisValue(cells.start, axis), value);
            AxisValue(end, axis) = std::max(AxisValue(end, axis), value);
        }
    }
    cells.extent = end - cells.start;
    std::array<Brick, 4> bricks = MakeBricks(edit);
    const std::optional<std::array<int, 3>> size = CountCells(bricks, cells.extent, options);
    if (!size) {
        return Refused("The replicates are too small for this object.");
    }
    cells.grid.size = *size;
    cells.grid.cells.resize(size_t(1) * (*size)[0] * (*size)[1] * (*size)[2]);
    MarkSurface(cells, *shape);
    const auto used = std::ranges::count(cells.grid.cells, 1);
    if (used + AddedObjectCount(scene) > maximumSceneObjects) {
        return Refused("This would take " + std::to_string(used) +
                       " pieces. Make the replicates larger first.");
    }

    ClearObjectMarks(scene);
    int pattern = 0;
    for (int x = 0; x < (*size)[0]; x++) {
        for (int y = 0; y < (*size)[1]; y++) {
            for (int z = 0; z < (*size)[2]; z++) {
                if (cells.grid.At(x, y, z) != 0 &&
                    !FillCell(edit, cells, bricks, {x, y, z}, options, pattern)) {
                    return TooManyObjects(true);
                }
            }
        }
    }
    scene.multiSelectMode = true;
    scene.editTargetAdded = true;
    return Done();
}
