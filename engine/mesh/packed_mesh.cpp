#include "engine/mesh/packed_mesh.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <limits>

PackedArray<Vec3> PackPositions(const Object3D& object) {
    PackedArray<Vec3> positions(object.vertices.size());
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            positions[i] = Position(object.vertices[i]);
        }
    });
    return positions;
}

PackedArray<FaceVertices> PackFaceVertices(const Object3D& object) {
    PackedArray<FaceVertices> faceVertices(object.faces.size());
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = object.faces[i];
            faceVertices[i] = {face.n0, face.n1, face.n2};
        }
    });
    return faceVertices;
}

PositionBox FindPositionBox(std::span<const Vec3> positions) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    constexpr PositionBox empty = {{infinity, infinity, infinity},
                                   {-infinity, -infinity, -infinity}};
    const int count = static_cast<int>(positions.size());
    std::vector<PositionBox> boxes(count / parallelGrain + 1, empty);
    const auto widen = [](PositionBox& box, const Vec3& min, const Vec3& max) {
        box.min = {std::min(box.min.x, min.x), std::min(box.min.y, min.y),
                   std::min(box.min.z, min.z)};
        box.max = {std::max(box.max.x, max.x), std::max(box.max.y, max.y),
                   std::max(box.max.z, max.z)};
    };
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        PositionBox box = empty;
        for (int i = begin; i < end; i++) {
            widen(box, positions[i], positions[i]);
        }
        boxes[begin / parallelGrain] = box;
    });
    PositionBox whole = empty;
    for (const PositionBox& box : boxes) {
        widen(whole, box.min, box.max);
    }
    return whole;
}

ItemGroups GroupItems(std::span<const int> groupOfItem, int groupCount) {
    // First into partitions of neighbouring groups, then within each of them: what a thread writes
    // stays in its cache both times.
    constexpr int maximumPartitions = 256;
    const int itemCount = static_cast<int>(groupOfItem.size());
    const int chunkCount = (itemCount + parallelGrain - 1) / parallelGrain;
    const int shift = std::bit_width(static_cast<uint32_t>(groupCount) / maximumPartitions);
    const int partitionCount = (groupCount >> shift) + 1;
    const auto partitionOf = [&](int item) {
        const int group = groupOfItem[item];
        return group >= 0 && group < groupCount ? group >> shift : -1;
    };

    // Where the items of each chunk start in each partition. Chunks are ranges of items.
    std::vector<int> starts(static_cast<size_t>(partitionCount) * chunkCount + 1);
    ParallelFor(itemCount, parallelGrain, [&](int begin, int end) {
        std::array<int, maximumPartitions + 1> counts = {};
        for (int item = begin; item < end; item++) {
            counts[partitionOf(item) + 1]++;
        }
        for (int partition = 0; partition < partitionCount; partition++) {
            starts[partition * chunkCount + begin / parallelGrain + 1] = counts[partition + 1];
        }
    });
    std::partial_sum(starts.begin(), starts.end(), starts.begin());

    struct Entry {
        int group, item;
    };
    PackedArray<Entry> partitioned(starts.back());
    ParallelFor(itemCount, parallelGrain, [&](int begin, int end) {
        std::array<int, maximumPartitions> next;
        for (int partition = 0; partition < partitionCount; partition++) {
            next[partition] = starts[partition * chunkCount + begin / parallelGrain];
        }
        for (int item = begin; item < end; item++) {
            if (const int partition = partitionOf(item); partition >= 0) {
                partitioned[next[partition]++] = {groupOfItem[item], item};
            }
        }
    });

    ItemGroups groups;
    groups.first.resize(groupCount + 1);
    groups.items.resize(partitioned.size());
    groups.first[groupCount] = static_cast<int>(partitioned.size());
    ParallelFor(partitionCount, 1, [&](int partition, int) {
        const int firstGroup = partition << shift;
        const int groupsHere = std::min(1 << shift, groupCount - firstGroup);
        const std::span<const Entry> entries(
            partitioned.data() + starts[partition * chunkCount],
            partitioned.data() + starts[(partition + 1) * chunkCount]);
        std::vector<int> next(groupsHere + 1);
        for (const Entry& entry : entries) {
            next[entry.group - firstGroup + 1]++;
        }
        next[0] = starts[partition * chunkCount];
        std::partial_sum(next.begin(), next.end(), next.begin());
        std::copy_n(next.begin(), groupsHere, groups.first.begin() + firstGroup);
        for (const Entry& entry : entries) {
            groups.items[next[entry.group - firstGroup]++] = entry.item;
        }
    });
    return groups;
}
