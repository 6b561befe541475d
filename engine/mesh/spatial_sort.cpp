#include "engine/mesh/spatial_sort.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <limits>
#include <span>
#include <utility>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "platform/basics/convert.h"

namespace {

constexpr int sliceCount = 512;
constexpr int smallestSorted = 256; // vertices

struct Range {
    float low = std::numeric_limits<float>::infinity(), high = -low;

    void Add(const Range& other) {
        low = std::min(low, other.low);
        high = std::max(high, other.high);
    }
    float Extent() const { return high - low; }
};

// The range of coordinates; the function gives that of one item.
template <typename Function>
Range FindRange(size_t count, Function rangeOf) {
    std::vector<Range> ranges(count / parallelGrain + 1);
    ParallelFor(static_cast<int>(count), parallelGrain, [&](int begin, int end) {
        Range range;
        for (int i = begin; i < end; i++) {
            range.Add(rangeOf(i));
        }
        ranges[begin / parallelGrain] = range;
    });
    Range whole;
    for (const Range& range : ranges) {
        whole.Add(range);
    }
    return whole;
}

// Slices of a range of coordinates.
class Slicer {
public:
    explicit Slicer(const Range& range)
        : low(range.low - SMALL_EPSILON), scale(1 / (range.Extent() + 2 * SMALL_EPSILON)) {}

    int SliceOf(float coordinate) const {
        const int slice = TruncateToInt((coordinate - low) * (sliceCount - 1) * scale);
        return slice >= 0 && slice < sliceCount ? slice : sliceCount / 2;
    }

private:
    float low, scale;
};

GroupedNumbers Slice(std::span<const float> coordinates, const Range& range) {
    const Slicer slicer(range);
    PackedArray<int> slices(coordinates.size());
    ParallelFor(static_cast<int>(slices.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            slices[i] = slicer.SliceOf(coordinates[i]);
        }
    });
    return GroupNumbers(slices, sliceCount);
}

int LargestGroup(const GroupedNumbers& groups) {
    int largest = 0;
    for (size_t i = 1; i < groups.first.size(); i++) {
        largest = std::max(largest, groups.first[i] - groups.first[i - 1]);
    }
    return largest;
}

// The largest number of faces and corners in a slice, larger still when the faces' sizes differ a
// lot.
int FaceWindow(const Object3D& object, std::span<const float> coordinates,
               std::span<const float> faceCentres, const Range& range) {
    const Slicer slicer(range);
    std::array<int, sliceCount> counts = {};
    float shortest = 100000;
    float longest = 0;
    for (size_t i = 0; i < object.faces.size(); i++) {
        const ObjectFace& face = object.faces[i];
        counts[slicer.SliceOf(faceCentres[i])]++;
        const std::array<Vec3, 3> corners = FaceCorners(object, face);
        for (int corner = 0; corner < 3; corner++) {
            counts[slicer.SliceOf(coordinates[Corner(face, corner)])]++;
            const float edge = Vec3LengthSquared(corners[(corner + 1) % 3] - corners[corner]);
            shortest = std::min(shortest, edge);
            longest = std::max(longest, edge);
        }
    }
    const int64_t window = *std::max_element(counts.begin(), counts.end());
    const int factor =
        shortest > 0 ? TruncateToInt(std::sqrt(longest) / std::sqrt(shortest) * 0.01f) : 1;
    // All faces are as good as more.
    return static_cast<int>(
        std::max(window, std::min<int64_t>(window * std::max(factor, 1), object.faces.size())));
}

AxisOrder FindOrder(const Object3D& object, bool windowForFaces) {
    assert(IsSoundMesh(object));
    AxisOrder order;
    order.window = VertexCount(object);
    if (order.window < smallestSorted) {
        return order;
    }

    const PackedArray<Vec3> positions = PackPositions(object);
    const PositionBox box = FindPositionBox(positions);
    float Vec3::*const axis = LongestAxis(box);
    PackedArray<float> coordinates(positions.size());
    ParallelFor(order.window, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            coordinates[i] = positions[i].*axis;
        }
    });

    order.faceCentres.resize(object.faces.size());
    const Range cornerRange = FindRange(object.faces.size(), [&](int i) {
        const ObjectFace& face = object.faces[i];
        const float c0 = coordinates[face.n0], c1 = coordinates[face.n1], c2 = coordinates[face.n2];
        order.faceCentres[i] = (c1 + c0 + c2) * 0.33333334f;
        return Range{std::min({c0, c1, c2}), std::max({c0, c1, c2})};
    });
    const Range centreRange = FindRange(object.faces.size(), [&](int i) {
        return Range{order.faceCentres[i], order.faceCentres[i]};
    });
    const Range& faceRange = windowForFaces ? cornerRange : centreRange;
    if (!(faceRange.Extent() > SMALL_EPSILON)) {
        return order;
    }

    const Range vertexRange = {box.min.*axis, box.max.*axis};
    GroupedNumbers vertices = Slice(coordinates, vertexRange);
    order.window = windowForFaces ? FaceWindow(object, coordinates, order.faceCentres, faceRange)
                                  : LargestGroup(vertices);
    order.vertices = std::move(vertices.items);
    order.slices = std::move(vertices.first);
    order.faces = std::move(Slice(order.faceCentres, faceRange).items);
    return order;
}

template <typename T>
void Reorder(std::vector<T>& items, std::span<const int> order) {
    assert(order.size() == items.size());
    std::vector<T> sorted(items.size());
    ParallelFor(static_cast<int>(items.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            sorted[i] = items[order[i]];
        }
    });
    items = std::move(sorted);
}

int Sort(Object3D& object, bool windowForFaces) {
    const AxisOrder order = FindOrder(object, windowForFaces);
    for (size_t i = 0; i < order.faceCentres.size(); i++) {
        object.faces[i].faceRadius = order.faceCentres[i];
    }
    if (order.vertices.empty()) {
        return order.window;
    }

    std::vector<int> newNumber(order.vertices.size());
    for (size_t i = 0; i < order.vertices.size(); i++) {
        newNumber[order.vertices[i]] = static_cast<int>(i);
    }
    Reorder(object.vertices, order.vertices);
    for (VertexKey& key : object.keys) {
        Reorder(key.vertices, order.vertices);
    }
    Reorder(object.faces, order.faces);
    for (ObjectFace& face : object.faces) {
        SetFaceIndices(face, newNumber[face.n0], newNumber[face.n1], newNumber[face.n2]);
    }
    object.hasNeighbours = false;
    object.rayCache = object.storedRayCache = nullptr;
    return order.window;
}

} // namespace

int SortVerticesAlongLongestAxis(Object3D& object) {
    return Sort(object, false);
}

int SortMeshAlongLongestAxis(Object3D& object) {
    return Sort(object, true);
}

AxisOrder FindOrderAlongLongestAxis(const Object3D& object) {
    return FindOrder(object, false);
}
