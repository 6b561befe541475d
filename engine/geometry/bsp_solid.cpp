#include "engine/geometry/bsp_solid.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>
#include <utility>

#include "engine/geometry/plane_split.h"

namespace {

using Elements = std::vector<std::array<Vec3, 3>>;

// Pieces that a cut close to corners leaves whole go where their middle lies.
void SplitElementByPlane(const PartitionNode& plane, const std::array<Vec3, 3>& element,
                         Elements& front, Elements& back) {
    const auto distanceOf = [&](const Vec3& point) {
        return Vec3Dot(plane.normal, point) + plane.distance;
    };
    const PlaneSplit split = FindPlaneSplit(
        {distanceOf(element[0]), distanceOf(element[1]), distanceOf(element[2])}, -TINY_EPSILON);
    if (split.lone < 0) {
        (split.loneInFront ? front : back).push_back(element);
        return;
    }
    const auto add = [&](const std::array<Vec3, 3>& piece) {
        const Vec3 middle = (piece[0] + piece[1] + piece[2]) * 0.33333334f;
        (distanceOf(middle) > -TINY_EPSILON ? front : back).push_back(piece);
    };
    const auto isInEdge = [](float along) {
        return along >= SMALL_EPSILON && along <= 1 - SMALL_EPSILON;
    };
    if (!isInEdge(split.alongNext) && !isInEdge(split.alongPrevious)) {
        add(element);
        return;
    }
    const Vec3& corner = element[split.lone];
    const Vec3& next = element[(split.lone + 1) % 3];
    const Vec3& previous = element[(split.lone + 2) % 3];
    const Vec3 a = corner + (next - corner) * std::clamp(split.alongNext, 0.0f, 1.0f);
    const Vec3 b = corner + (previous - corner) * std::clamp(split.alongPrevious, 0.0f, 1.0f);
    add({corner, a, b});
    add({a, next, previous});
    add({a, previous, b});
}

PartitionNode PlaneOf(const ElementGroup& group) {
    PartitionNode plane = {.normal = group.normal, .front = insideLeaf, .back = outsideLeaf};
    Vec3Normalize(plane.normal);
    plane.distance = -Vec3Dot(plane.normal, group.point);
    return plane;
}

void AddConvexVolume(BspVolume& volume, std::span<const ElementGroup> groups) {
    for (const ElementGroup& group : groups) {
        volume.push_back(PlaneOf(group));
        volume.back().front = static_cast<int>(volume.size());
    }
    volume.back().front = insideLeaf;
}

// ---- The light's view

constexpr float viewMargin = 0.001f; // for rounding, and points on the surface of a volume

LightView MakeLightView(const Vec3& light, bool isDirection) {
    LightView view = {.light = light, .isDirection = isDirection};
    if (isDirection) {
        Vec3Normalize(view.light);
        view.across =
            Cross(view.light, std::abs(view.light.x) < 0.5f ? Vec3{1, 0, 0} : Vec3{0, 1, 0});
        Vec3Normalize(view.across);
        view.up = Cross(view.light, view.across);
    }
    return view;
}

Vec3 SeenAt(const LightView& view, const Vec3& point) {
    if (view.isDirection) {
        return {Vec3Dot(point, view.across), Vec3Dot(point, view.up),
                std::min(Vec3Dot(point, view.light), view.farthest)};
    }
    Vec3 direction = point - view.light;
    Vec3Normalize(direction);
    return direction;
}

// For a FootprintGrid.
Vec3 WithRaysAlongY(const Vec3& seen) {
    return {seen.x, seen.z, seen.y};
}

// The box of all directions that are at most this far from the axis.
PositionBox BoxOfCone(const Vec3& axis, float angle) {
    const auto side = [angle](float coordinate, float sign) {
        const float toSide = std::acos(std::clamp(sign * coordinate, -1.0f, 1.0f));
        return toSide <= angle ? sign : sign * std::cos(toSide - angle);
    };
    return {{side(axis.x, -1), side(axis.y, -1), side(axis.z, -1)},
            {side(axis.x, 1), side(axis.y, 1), side(axis.z, 1)}};
}

} // namespace

// Around a lamp a cone holds it, unless it stands on several sides.
PositionBox SeenBox(const LightView& view, std::span<const Vec3> points) {
    PackedArray<Vec3> places;
    Vec3 axis;
    for (const Vec3& point : points) {
        places.push_back(SeenAt(view, point));
        axis += places.back();
    }
    if (view.isDirection) {
        const PositionBox box = FindPositionBox(places);
        const Vec3 farthest = {std::max(-box.min.x, box.max.x), std::max(-box.min.y, box.max.y),
                               std::max(-box.min.z, box.max.z)};
        return WidenedBox(box, viewMargin + 1e-6f * Vec3Length(farthest));
    }
    Vec3Normalize(axis);
    float nearness = 1;
    for (const Vec3& place : places) {
        nearness = std::min(nearness, Vec3Dot(place, axis));
    }
    const bool isOnOneSide = nearness > viewMargin;
    const float angle = isOnOneSide ? std::acos(nearness) + viewMargin : std::numbers::pi_v<float>;
    return WidenedBox(BoxOfCone(axis, angle), viewMargin);
}

std::vector<PositionBox> SeenBoxesOfVolumes(const BspSolid& solid) {
    if (solid.tree.levels.empty()) {
        return {};
    }
    std::vector<PositionBox> boxes(solid.volumes.size());
    for (size_t i = 0; i < solid.tree.faces.size(); i++) {
        boxes[solid.tree.faces[i]] = solid.tree.levels[0][i];
    }
    return boxes;
}

bool IsConvexVolume(std::span<const ElementGroup> groups) {
    for (const ElementGroup& side : groups) {
        const PartitionNode plane = PlaneOf(side);
        const auto isInFront = [&](const Vec3& point) {
            const float distance = Vec3Dot(plane.normal, point) + plane.distance;
            return distance > -TINY_EPSILON ||
                   distance > -(TINY_EPSILON + 1e-6f * Vec3Length(point));
        };
        for (const ElementGroup& group : groups) {
            for (const std::array<Vec3, 3>& element : group.elements) {
                if (&group != &side && !std::ranges::all_of(element, isInFront)) {
                    return false;
                }
            }
        }
    }
    return true;
}

BspVolume MakeConvexBspVolume(std::span<const ElementGroup> groups) {
    BspVolume volume;
    volume.reserve(groups.size());
    AddConvexVolume(volume, groups);
    return volume;
}

BspVolume MakeBspVolume(std::span<const ElementGroup> groups) {
    if (!groups.empty() && IsConvexVolume(groups)) { // nearly all are: spare them the copy
        return MakeConvexBspVolume(groups);
    }
    BspVolume volume;
    struct Task {
        std::vector<ElementGroup> groups;
        int parent;
        bool isFront;
    };
    std::vector<Task> tasks;
    tasks.push_back({{groups.begin(), groups.end()}, -1, false});
    while (!tasks.empty()) {
        const Task task = std::move(tasks.back());
        tasks.pop_back();
        if (task.groups.empty()) {
            continue; // the parent has a leaf there
        }
        const int number = static_cast<int>(volume.size());
        if (task.parent >= 0) {
            PartitionNode& parent = volume[task.parent];
            (task.isFront ? parent.front : parent.back) = number;
        }
        if (IsConvexVolume(task.groups)) {
            AddConvexVolume(volume, task.groups);
            continue;
        }
        const PartitionNode plane = PlaneOf(task.groups[0]);
        volume.push_back(plane);

        Task front = {{}, number, true}, back = {{}, number, false};
        for (size_t i = 1; i < task.groups.size(); i++) {
            const ElementGroup& group = task.groups[i];
            ElementGroup inFront = {{}, group.normal, group.point}, behind = inFront;
            for (const std::array<Vec3, 3>& element : group.elements) {
                SplitElementByPlane(plane, element, inFront.elements, behind.elements);
            }
            if (!inFront.elements.empty()) {
                front.groups.push_back(std::move(inFront));
            }
            if (!behind.elements.empty()) {
                back.groups.push_back(std::move(behind));
            }
        }
        tasks.push_back(std::move(back));
        tasks.push_back(std::move(front));
    }
    return volume;
}

void IndexBspVolumes(BspSolid& solid, const Vec3& light, bool isDirection,
                     std::span<const std::vector<Vec3>> casters) {
    assert(casters.size() == solid.volumes.size());
    solid.view = MakeLightView(light, isDirection);
    solid.view.farthest = std::numeric_limits<float>::max();
    std::vector<PositionBox> boxes;
    for (const std::vector<Vec3>& corners : casters) {
        boxes.push_back(SeenBox(solid.view, corners));
    }
    if (isDirection && !boxes.empty()) {
        // The volumes have no end, but the tree sorts boxes by their middles.
        solid.view.farthest =
            std::ranges::max(boxes, {}, [](const PositionBox& box) { return box.max.z; }).max.z;
        for (PositionBox& box : boxes) {
            box.max.z = solid.view.farthest;
        }
    }
    solid.tree = BuildBoxTree(boxes);
    boxes.clear();
    if (isDirection && !solid.tree.levels.empty()) {
        for (const PositionBox& box : solid.tree.levels[0]) {
            boxes.push_back({WithRaysAlongY(box.min), WithRaysAlongY(box.max)});
        }
    }
    solid.grid = BuildFootprintGrid(boxes);
}

bool IsPointOutsideBspVolumes(const BspSolid& solid, const Vec3& worldPoint) {
    const Vec3 point = worldPoint - solid.origin;
    const auto isInside = [&](const BspVolume& volume) {
        return IsInsidePartition(volume, point, -TINY_EPSILON);
    };
    if (solid.tree.levels.empty()) {
        return std::ranges::none_of(solid.volumes, isInside);
    }
    bool isOutside = true;
    const Vec3 place = SeenAt(solid.view, point);
    const auto ask = [&](int volume) { isOutside = isOutside && !isInside(solid.volumes[volume]); };
    if (!solid.view.isDirection || IsCrowdedAt(solid.grid, WithRaysAlongY(place))) {
        ForEachFaceInBounds(solid.tree, {place, place}, ask);
        return isOutside;
    }
    ForEachItemOver(solid.grid, WithRaysAlongY(place), [&](int i) {
        const auto& [min, max] = solid.tree.levels[0][i];
        // One branch for all sides: the processor can't guess them.
        if ((place.x >= min.x) & (place.x <= max.x) & (place.y >= min.y) & (place.y <= max.y) &
            (place.z >= min.z)) {
            ask(solid.tree.faces[i]);
        }
    });
    return isOutside;
}

std::vector<int> FindBspVolumesNear(const BspSolid& solid, std::span<const Vec3> points) {
    std::vector<int> found;
    if (solid.tree.levels.empty()) {
        found.resize(solid.volumes.size());
        std::iota(found.begin(), found.end(), 0);
        return found;
    }
    ForEachFaceInBounds(solid.tree, SeenBox(solid.view, points),
                        [&](int volume) { found.push_back(volume); });
    std::ranges::sort(found);
    return found;
}
