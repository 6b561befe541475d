#include "engine/edit/objects/coplanar_faces.h"

#include <algorithm>
#include <cmath>

#include "engine/mesh/object3d.h"
#include "platform/basics/convert.h"

namespace {

constexpr float parallelCosine = 0.97f;
constexpr float cellSize = 0.25f; // normals that are that parallel lie in the same or the next cell
constexpr int cellsAlongAxis = 16;

int CellAlong(float coordinate) {
    return TruncateToRange((coordinate + 2) / cellSize, 0, cellsAlongAxis - 1);
}

int CellNumber(int x, int y, int z) {
    return x + cellsAlongAxis * (y + cellsAlongAxis * z);
}

bool ReachesInto(const PositionBox& box, const Vec3& point, const Vec3& normal, float distance) {
    const Vec3 half = (box.max - box.min) * 0.5f;
    const float reach =
        std::abs(normal.x) * half.x + std::abs(normal.y) * half.y + std::abs(normal.z) * half.z;
    constexpr float rounding = 1.001f;
    return std::abs(Vec3Dot(normal, box.min + half - point)) <= (reach + distance) * rounding;
}

// Whether test(number) holds for any item in the box that reaches into the layer.
template <typename ReachesInto, typename Test>
bool AnyInLayer(const BoxTree& tree, int level, int box, ReachesInto reachesInto, Test test) {
    if (!reachesInto(tree.levels[level][box])) {
        return false;
    }
    if (level == 0) {
        return test(tree.faces[box]);
    }
    const int end =
        std::min((box + 1) * BoxTree::width, static_cast<int>(tree.levels[level - 1].size()));
    for (int child = box * BoxTree::width; child < end; child++) {
        if (AnyInLayer(tree, level - 1, child, reachesInto, test)) {
            return true;
        }
    }
    return false;
}

} // namespace

CoplanarFaces::CoplanarFaces(const Object3D& object) {
    for (const ObjectFace& face : object.faces) {
        const Vec3& normal = face.calcNormal;
        const int cell = CellNumber(CellAlong(normal.x), CellAlong(normal.y), CellAlong(normal.z));
        groups[cell].faces.push_back({object.vertices[face.n0].calcPosition, normal});
    }
    for (auto& [cell, group] : groups) {
        std::vector<PositionBox> boxes;
        for (const Face& face : group.faces) {
            boxes.push_back({face.corner, face.corner});
        }
        group.corners = BuildBoxTree(boxes);
    }
}

bool CoplanarFaces::HasAny(const Vec3& point, const Vec3& normal, float distance) const {
    const auto reachesInto = [&](const PositionBox& box) {
        return ReachesInto(box, point, normal, distance);
    };
    const auto hasAny = [&](const Group& group) {
        const auto isInPlane = [&](int i) {
            const Face& face = group.faces[i];
            return Vec3Dot(normal, face.normal) > parallelCosine &&
                   std::abs(Vec3Dot(normal, face.corner - point)) < distance;
        };
        const int top = static_cast<int>(group.corners.levels.size()) - 1;
        for (int box = 0; top >= 0 && box < std::ssize(group.corners.levels[top]); box++) {
            if (AnyInLayer(group.corners, top, box, reachesInto, isInPlane)) {
                return true;
            }
        }
        return false;
    };
    for (int x = CellAlong(normal.x) - 1; x <= CellAlong(normal.x) + 1; x++) {
        for (int y = CellAlong(normal.y) - 1; y <= CellAlong(normal.y) + 1; y++) {
            for (int z = CellAlong(normal.z) - 1; z <= CellAlong(normal.z) + 1; z++) {
                const auto group = groups.find(CellNumber(x, y, z));
                if (group != groups.end() && hasAny(group->second)) {
                    return true;
                }
            }
        }
    }
    return false;
}
