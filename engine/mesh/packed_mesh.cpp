#include "engine/mesh/packed_mesh.h"

#include <cstdint>

#include "platform/jobs/jobs.h"

std::vector<Vec3> PackPositions(const Object3D& object) {
    std::vector<Vec3> positions(object.vertices.size());
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            positions[i] = Position(object.vertices[i]);
        }
    });
    return positions;
}

std::vector<FaceVertices> PackFaceVertices(const Object3D& object) {
    std::vector<FaceVertices> faceVertices(object.faces.size());
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = object.faces[i];
            faceVertices[i] = {face.n0, face.n1, face.n2};
        }
    });
    return faceVertices;
}

ItemGroups GroupItems(std::span<const int> groupOfItem, int groupCount) {
    ItemGroups groups;
    groups.first.assign(groupCount + 2, 0);

    // Each thread looks through all items for those of its own groups: that keeps their order, and
    // what a thread writes stays in its cache.
    const int itemCount = static_cast<int>(groupOfItem.size());
    const int ranges = itemCount < parallelGrain ? 1 : WorkerCount();
    const auto forItemsOfEachRange = [&](auto&& use) {
        ParallelFor(ranges, 1, [&](int range, int) {
            const auto begin = static_cast<uint32_t>(int64_t{groupCount} * range / ranges);
            const auto end = static_cast<uint32_t>(int64_t{groupCount} * (range + 1) / ranges);
            for (int i = 0; i < itemCount; i++) {
                if (static_cast<uint32_t>(groupOfItem[i]) - begin < end - begin) {
                    use(i, groupOfItem[i]);
                }
            }
        });
    };

    // Counts stand two places further on, so that filling moves each start to its own place.
    forItemsOfEachRange([&](int, int group) { groups.first[group + 2]++; });
    for (int i = 2; i < groupCount + 2; i++) {
        groups.first[i] += groups.first[i - 1];
    }
    groups.items.resize(groups.first.back());
    forItemsOfEachRange(
        [&](int item, int group) { groups.items[groups.first[group + 1]++] = item; });
    groups.first.pop_back();
    return groups;
}
