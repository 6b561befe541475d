#include "engine/geometry/bsp_solid.h"

#include <algorithm>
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

} // namespace

void BuildBspVolume(BspSolid& solid, std::span<const ElementGroup> groups) {
    BspVolume& volume = solid.volumes.emplace_back();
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
        PartitionNode plane = {
            .normal = task.groups[0].normal, .front = insideLeaf, .back = outsideLeaf};
        Vec3Normalize(plane.normal);
        plane.distance = -Vec3Dot(plane.normal, task.groups[0].point);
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
}

bool IsPointOutsideBspVolumes(const BspSolid& solid, const Vec3& point) {
    return std::none_of(solid.volumes.begin(), solid.volumes.end(), [&](const BspVolume& volume) {
        return IsInsidePartition(volume, point, -TINY_EPSILON);
    });
}
