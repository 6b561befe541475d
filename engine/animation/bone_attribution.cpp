#include "engine/animation/bone_attribution.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <vector>

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "platform/basics/convert.h"

namespace {

constexpr int cellsAcross = 32;   // the object's shortest side
constexpr int maximumCells = 128; // along a side, for thin objects

// The box of an object in cubes, with the bone of the nearest surface.
class BoneGrid {
public:
    explicit BoneGrid(const ObjectBounds& bounds) : start(bounds.min) {
        const Vec3 size = bounds.max - bounds.min;
        const float shortest = std::min({size.x, size.y, size.z});
        const float longest = std::max({size.x, size.y, size.z});
        cellSize = std::max(shortest / cellsAcross, longest / maximumCells);
        cellSize = cellSize > 0 ? cellSize : 1;
        const auto countCells = [&](float length) {
            return TruncateToRange(length / cellSize, 0, maximumCells - 1) + 1;
        };
        counts = {countCells(size.x), countCells(size.y), countCells(size.z)};
        cells.resize(static_cast<size_t>(counts[0]) * counts[1] * counts[2]);
    }

    struct Cell {
        uint16_t bone = unattributedBone;
        int16_t distance = -1; // from the surface, in cells; -1: not known
    };

    int IndexAt(const Vec3& point) const {
        const Vec3 p = (point - start) * (1 / cellSize);
        const auto cell = [&](float value, int axis) {
            return TruncateToRange(value, 0, counts[axis] - 1);
        };
        return (cell(p.x, 0) * counts[1] + cell(p.y, 1)) * counts[2] + cell(p.z, 2);
    }
    const Cell& At(const Vec3& point) const { return cells[IndexAt(point)]; }

    // Puts the bone into the cells that the face runs through and that have none.
    void AddFace(const std::array<Vec3, 3>& corners, uint16_t bone) {
        const Vec3 side = corners[1] - corners[0], otherSide = corners[2] - corners[0];
        const float longest = std::max(
            {Vec3Length(side), Vec3Length(otherSide), Vec3Length(corners[2] - corners[1])});
        const int steps = TruncateToRange(2 * longest / cellSize, 0, 4 * maximumCells) + 1;
        const float step = 1 / static_cast<float>(steps);
        for (int i = 0; i <= steps; i++) {
            for (int j = 0; i + j <= steps; j++) {
                Fill(IndexAt(corners[0] + side * (step * static_cast<float>(i)) +
                             otherSide * (step * static_cast<float>(j))),
                     {bone, 0});
            }
        }
    }

    // From the surface to all other cells.
    void Spread() {
        for (size_t i = 0; i < filled.size(); i++) {
            const int index = filled[i];
            const Cell next = {cells[index].bone, static_cast<int16_t>(cells[index].distance + 1)};
            const std::array<int, 3> place = {index / (counts[1] * counts[2]),
                                              index / counts[2] % counts[1], index % counts[2]};
            const std::array<int, 3> strides = {counts[1] * counts[2], counts[2], 1};
            for (const int axis : {1, 0, 2}) {
                if (place[axis] + 1 < counts[axis]) {
                    Fill(index + strides[axis], next);
                }
                if (place[axis] > 0) {
                    Fill(index - strides[axis], next);
                }
            }
        }
    }

private:
    void Fill(int index, const Cell& cell) {
        if (cells[index].distance == -1) {
            cells[index] = cell;
            filled.push_back(index);
        }
    }

    Vec3 start;
    float cellSize = 1;
    std::array<int, 3> counts = {}; // along x, y and z
    std::vector<Cell> cells;
    std::vector<int> filled; // in the order of their distances
};

} // namespace

void PropagateBoneAttribution(const Object3D& object, std::span<uint16_t> boneOf) {
    assert(boneOf.size() == object.vertices.size() && object.hasNeighbours);
    std::vector<char> done(object.faces.size()); // has a bone, or belongs to a region
    BoneGrid grid(VertexBounds(object));
    bool anyBone = false;
    for (int i = 0; i < FaceCount(object); i++) {
        const ObjectFace& face = object.faces[i];
        if (boneOf[face.n0] != unattributedBone && boneOf[face.n1] != unattributedBone &&
            boneOf[face.n2] != unattributedBone) {
            grid.AddFace(FaceCorners(object, face), boneOf[face.n0]);
            done[i] = 1;
            anyBone = true;
        }
    }
    if (!anyBone || std::ranges::count(done, 0) == 0) {
        return;
    }
    grid.Spread();

    std::vector<int> region;
    for (int first = 0; first < FaceCount(object); first++) {
        if (done[first] != 0) {
            continue;
        }
        region = {first};
        done[first] = 1;
        BoneGrid::Cell nearest;
        for (size_t i = 0; i < region.size(); i++) {
            const ObjectFace& face = object.faces[region[i]];
            const std::array<Vec3, 3> corners = FaceCorners(object, face);
            const BoneGrid::Cell& cell =
                grid.At((corners[0] + corners[1] + corners[2]) * (1.0f / 3));
            if (nearest.distance == -1 || cell.distance < nearest.distance) {
                nearest = cell;
            }
            for (const int neighbour : face.neighbour) {
                if (neighbour >= 0 && done[neighbour] == 0) {
                    done[neighbour] = 1;
                    region.push_back(neighbour);
                }
            }
        }
        for (const int i : region) {
            const ObjectFace& face = object.faces[i];
            boneOf[face.n0] = boneOf[face.n1] = boneOf[face.n2] = nearest.bone;
        }
    }
}
