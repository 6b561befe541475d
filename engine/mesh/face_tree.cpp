#include "engine/mesh/face_tree.h"

#include <xmmintrin.h>
#include <cassert>

#include <algorithm>
#include <bit>
#include <limits>
#include <numeric>

#include "engine/math/unit_length.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int noFace = std::numeric_limits<int>::max();
constexpr float highest = std::numeric_limits<float>::max();

// Before this level children are as large as it pays. From it on halves keep the tree low, whatever
// the faces are like.
constexpr int firstEvenLevel = 20;
constexpr int deepestLevel = firstEvenLevel + 32;

// ---- Building

// From and to in x, y and z.
struct Box {
    __m128 min = _mm_set1_ps(highest);
    __m128 max = _mm_set1_ps(-highest);

    void Include(const Box& other) {
        min = _mm_min_ps(min, other.min);
        max = _mm_max_ps(max, other.max);
    }
};

// A face's box. The fourth number of `min` is the face's, as a float that grows with it: so the box
// around many items also has the lowest face.
struct alignas(16) Item {
    std::array<float, 4> min, max;

    Box ToBox() const { return {_mm_load_ps(min.data()), _mm_load_ps(max.data())}; }
    float TwiceMiddle(int axis) const { return min[axis] + max[axis]; }
};

constexpr int bitsOfSmallestFloat = 1 << 23; // of those that processors are quick with

int FaceOf(float number) {
    return std::bit_cast<int>(number) - bitsOfSmallestFloat;
}

Item MakeItem(const std::array<Vec3, 3>& corners, int face) {
    const auto [min, max] = BoxOfFace(corners);
    return {{min[0], min[1], min[2], std::bit_cast<float>(face + bitsOfSmallestFloat)},
            {max[0], max[1], max[2], 0}};
}

// A face without a proper place has a box that ends before it starts. Nothing meets it.
bool HasPlace(const Item& item) {
    return item.min[0] <= item.max[0];
}

// Items that become one child of a node, or are on their way there.
struct ItemRange {
    int begin = 0, count = 0;
    Box box;
    Box middles; // twice those of the items' boxes

    void Include(const Item& item) {
        const Box other = item.ToBox();
        const __m128 middle = _mm_add_ps(other.min, other.max);
        box.Include(other);
        middles.Include({middle, middle});
        count++;
    }
    void Include(const ItemRange& other) {
        box.Include(other.box);
        middles.Include(other.middles);
        count += other.count;
    }
    int LowestFace() const { return count == 0 ? noFace : FaceOf(box.min[3]); }
};

ItemRange MeasureRange(std::span<const Item> items, int begin, int end) {
    ItemRange range = {.begin = begin};
    for (int i = begin; i < end; i++) {
        range.Include(items[i]);
    }
    return range;
}

// How likely a segment meets the box, next to others.
float HalfArea(const Box& box) {
    const __m128 size = _mm_sub_ps(box.max, box.min);
    return size[0] * size[1] + size[1] * size[2] + size[2] * size[0];
}

// By the surface area heuristic. A leaf that isn't full takes as long as a full one.
float CostOf(const ItemRange& range) {
    const int leaves = (range.count + FaceTree::width - 1) / FaceTree::width;
    return static_cast<float>(leaves) * HalfArea(range.box);
}

// Puts the items that the test takes before the others and returns their number. It swaps without
// asking, as a processor can't foresee the answers.
template <typename Test>
int PartitionOnOneThread(std::span<Item> items, Test takes) {
    int taken = 0;
    for (Item& item : items) {
        const Item moved = item;
        item = items[taken];
        items[taken] = moved;
        taken += takes(moved) ? 1 : 0;
    }
    return taken;
}

// The same on all processors: each parts its own items, and those that are then on the wrong side
// of the whole change places.
template <typename Test>
int PartitionItems(std::span<Item> items, Test takes) {
    const int count = static_cast<int>(items.size());
    if (count <= parallelGrain) {
        return PartitionOnOneThread(items, takes);
    }
    std::vector<int> taken(count / parallelGrain + 1);
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        taken[begin / parallelGrain] =
            PartitionOnOneThread(items.subspan(begin, end - begin), takes);
    });
    const int middle = std::accumulate(taken.begin(), taken.end(), 0);

    std::vector<std::span<Item>> tooEarly, tooLate; // as many of each
    const auto note = [&](std::vector<std::span<Item>>& runs, int begin, int end) {
        if (begin < end) {
            runs.push_back(items.subspan(begin, end - begin));
        }
    };
    for (int begin = 0; begin < count; begin += parallelGrain) {
        const int end = std::min(begin + parallelGrain, count);
        const int firstOther = begin + taken[begin / parallelGrain];
        note(tooEarly, firstOther, std::min(end, middle));
        note(tooLate, std::max(begin, middle), firstOther);
    }
    while (!tooEarly.empty()) {
        std::span<Item>&a = tooEarly.back(), &b = tooLate.back();
        const size_t swapped = std::min(a.size(), b.size());
        std::ranges::swap_ranges(a.first(swapped), b.first(swapped));
        a = a.subspan(swapped);
        b = b.subspan(swapped);
        if (a.empty()) {
            tooEarly.pop_back();
        }
        if (b.empty()) {
            tooLate.pop_back();
        }
    }
    return middle;
}

// Equal parts of a range along an axis, by the middles of the items.
constexpr int binCount = 16;
using Bins = std::array<ItemRange, binCount>;

struct Binning {
    int axis;
    float start, binsPerUnit;

    int BinOf(const Item& item) const {
        const float bin = (item.TwiceMiddle(axis) - start) * binsPerUnit;
        return std::min(static_cast<int>(bin), binCount - 1);
    }
};

Bins FillBins(std::span<const Item> items, const Binning& binning) {
    const int count = static_cast<int>(items.size());
    const auto fill = [&](Bins& bins, int begin, int end) {
        for (const Item& item : items.subspan(begin, end - begin)) {
            bins[binning.BinOf(item)].Include(item);
        }
    };
    Bins bins;
    if (count <= parallelGrain) {
        fill(bins, 0, count);
        return bins;
    }
    std::vector<Bins> parts(count / parallelGrain + 1);
    ParallelFor(count, parallelGrain,
                [&](int begin, int end) { fill(parts[begin / parallelGrain], begin, end); });
    for (const Bins& part : parts) {
        for (int i = 0; i < binCount; i++) {
            bins[i].Include(part[i]);
        }
    }
    return bins;
}

// The two parts of the bins that cost least. Neither is empty when the first and the last bin have
// items. The second one doesn't know yet where it begins.
struct BinSplit {
    int bin = 1; // the first of the second part
    ItemRange first, second;
};

BinSplit FindBestSplit(const Bins& bins) {
    Bins behind = bins; // with all bins after each
    for (int i = binCount - 2; i > 0; i--) {
        behind[i].Include(behind[i + 1]);
    }
    BinSplit best = {1, bins[0], behind[1]};
    float bestCost = CostOf(best.first) + CostOf(best.second);
    ItemRange before = bins[0];
    for (int i = 2; i < binCount; i++) {
        before.Include(bins[i - 1]);
        const float cost = CostOf(before) + CostOf(behind[i]);
        if (cost < bestCost) {
            bestCost = cost;
            best = {i, before, behind[i]};
        }
    }
    return best;
}

// Parts the items along the longest axis of their middles. `halve` makes both parts equally large.
std::array<ItemRange, 2> SplitRange(std::span<Item> items, const ItemRange& range, bool halve) {
    const __m128 size = _mm_sub_ps(range.middles.max, range.middles.min);
    const int longerOfTwo = size[1] > size[0] ? 1 : 0;
    const int axis = size[2] > size[longerOfTwo] ? 2 : longerOfTwo;
    const std::span<Item> own = items.subspan(range.begin, range.count);
    constexpr float smallest = 1e-30f; // that can be divided into bins
    if (halve || !(size[axis] > smallest)) {
        const int middle = range.count / 2;
        std::nth_element(own.begin(), own.begin() + middle, own.end(),
                         [axis](const Item& a, const Item& b) {
                             return a.TwiceMiddle(axis) < b.TwiceMiddle(axis);
                         });
        return {MeasureRange(items, range.begin, range.begin + middle),
                MeasureRange(items, range.begin + middle, range.begin + range.count)};
    }
    const Binning binning = {axis, range.middles.min[axis], binCount / size[axis]};
    BinSplit split = FindBestSplit(FillBins(own, binning));
    split.first.begin = range.begin;
    split.second.begin = range.begin + PartitionItems(own, [&](const Item& item) {
                             return binning.BinOf(item) < split.bin;
                         });
    return {split.first, split.second};
}

// The children of a node, in the order of their lowest faces.
std::vector<ItemRange> SplitIntoChildren(std::span<Item> items, const ItemRange& range,
                                         bool halve) {
    std::vector<ItemRange> children;
    children.reserve(FaceTree::width);
    children.push_back(range);
    while (children.size() < FaceTree::width) {
        ItemRange* largest = nullptr;
        for (ItemRange& child : children) {
            if (child.count > FaceTree::width &&
                (largest == nullptr || HalfArea(child.box) > HalfArea(largest->box))) {
                largest = &child;
            }
        }
        if (largest == nullptr) {
            break;
        }
        const auto [first, second] = SplitRange(items, *largest, halve);
        *largest = first;
        children.push_back(second);
    }
    std::ranges::sort(children, {}, &ItemRange::LowestFace);
    return children;
}

FaceTree::Leaf MakeLeaf(std::span<const Item> items, const FaceCornersOf& cornersOf) {
    FaceTree::Leaf leaf = {};
    leaf.face.fill(noFace);
    for (size_t i = 0; i < items.size(); i++) {
        leaf.face[i] = FaceOf(items[i].min[3]);
        const std::array<Vec3, 3> corners = cornersOf(leaf.face[i]);
        for (int corner = 0; corner < 3; corner++) {
            leaf.corners[3 * corner][i] = corners[corner].x;
            leaf.corners[3 * corner + 1][i] = corners[corner].y;
            leaf.corners[3 * corner + 2][i] = corners[corner].z;
        }
    }
    return leaf;
}

FaceTree::Node MakeNode(const std::vector<ItemRange>& children) {
    FaceTree::Node node = {};
    node.lowestFace.fill(noFace);
    for (int axis = 0; axis < 3; axis++) {
        node.box[axis].fill(highest);
        node.box[axis + 3].fill(-highest);
    }
    for (size_t i = 0; i < children.size(); i++) {
        node.lowestFace[i] = children[i].LowestFace();
        for (int axis = 0; axis < 3; axis++) {
            node.box[axis][i] = children[i].box.min[axis];
            node.box[axis + 3][i] = children[i].box.max[axis];
        }
    }
    return node;
}

// ---- Searching, with eight boxes or triangles at a time. The steps are those of MeetsBox and
// MeetsTriangle, so that rounding gives the same result.

struct Lanes {
    __m128 low, high;
};

inline Lanes Spread(float value) {
    return {_mm_set1_ps(value), _mm_set1_ps(value)};
}
inline Lanes Load(const std::array<float, FaceTree::width>& values) {
    return {_mm_load_ps(values.data()), _mm_load_ps(values.data() + 4)};
}
inline Lanes operator+(const Lanes& a, const Lanes& b) {
    return {_mm_add_ps(a.low, b.low), _mm_add_ps(a.high, b.high)};
}
inline Lanes operator-(const Lanes& a, const Lanes& b) {
    return {_mm_sub_ps(a.low, b.low), _mm_sub_ps(a.high, b.high)};
}
inline Lanes operator*(const Lanes& a, const Lanes& b) {
    return {_mm_mul_ps(a.low, b.low), _mm_mul_ps(a.high, b.high)};
}
inline Lanes operator/(const Lanes& a, const Lanes& b) {
    return {_mm_div_ps(a.low, b.low), _mm_div_ps(a.high, b.high)};
}
inline Lanes Min(const Lanes& a, const Lanes& b) {
    return {_mm_min_ps(a.low, b.low), _mm_min_ps(a.high, b.high)};
}
inline Lanes Max(const Lanes& a, const Lanes& b) {
    return {_mm_max_ps(a.low, b.low), _mm_max_ps(a.high, b.high)};
}

// One bit for each lane where a is not above b; NaN gives 0.
inline unsigned NotAbove(const Lanes& a, const Lanes& b) {
    return _mm_movemask_ps(_mm_cmple_ps(a.low, b.low)) |
           _mm_movemask_ps(_mm_cmple_ps(a.high, b.high)) << 4;
}

struct Lanes3 {
    Lanes x, y, z;
};

inline Lanes3 Spread(const Vec3& v) {
    return {Spread(v.x), Spread(v.y), Spread(v.z)};
}
inline Lanes3 operator-(const Lanes3& a, const Lanes3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline Lanes Dot(const Lanes3& a, const Lanes3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline Lanes3 Cross(const Lanes3& a, const Lanes3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

// A probe in all lanes.
struct WideProbe {
    Lanes3 from, direction, inverseDirection;
    Lanes length, boxSlack, lowestDistance, highestDistance;
    std::array<int, 3> entrySide, exitSide; // of a node's boxes, by axis
};

WideProbe Widen(const FaceProbe& probe) {
    assert(HasUnitLength(probe.direction));
    const auto [x, y, z] = probe.inverseDirection;
    WideProbe wide = {.from = Spread(probe.from),
                      .direction = Spread(probe.direction),
                      .inverseDirection = Spread(Vec3{x, y, z}),
                      .length = Spread(probe.length),
                      .boxSlack = Spread(probe.boxSlack),
                      .lowestDistance = Spread(-probe.endSlack),
                      .highestDistance = Spread(probe.length + probe.endSlack),
                      .entrySide = {},
                      .exitSide = {}};
    for (int axis = 0; axis < 3; axis++) {
        const bool backward = probe.inverseDirection[axis] < 0;
        wide.entrySide[axis] = backward ? axis + 3 : axis;
        wide.exitSide[axis] = backward ? axis : axis + 3;
    }
    return wide;
}

// One bit for each child whose box the segment meets; `entry` is where.
unsigned ChildrenMet(const FaceTree::Node& node, const WideProbe& probe, Lanes& entry) {
    const auto distances = [&](const std::array<int, 3>& sides) {
        return Lanes3{(Load(node.box[sides[0]]) - probe.from.x) * probe.inverseDirection.x,
                      (Load(node.box[sides[1]]) - probe.from.y) * probe.inverseDirection.y,
                      (Load(node.box[sides[2]]) - probe.from.z) * probe.inverseDirection.z};
    };
    const Lanes3 entries = distances(probe.entrySide);
    const Lanes3 exits = distances(probe.exitSide);
    entry = Max(Max(entries.x, entries.y), Max(entries.z, Spread(0.0f)));
    const Lanes exit = Min(Min(exits.x, exits.y), Min(exits.z, probe.length));
    return NotAbove(entry - exit, probe.boxSlack);
}

unsigned ChildrenMet(const FaceTree::Node& node, const WideProbe& probe) {
    Lanes entry;
    return ChildrenMet(node, probe, entry);
}

// One bit for each triangle that the segment meets.
unsigned TrianglesMet(const FaceTree::Leaf& leaf, const WideProbe& probe,
                      std::array<float, FaceTree::width>& distances) {
    const auto corner = [&](int first) {
        return Lanes3{Load(leaf.corners[first]), Load(leaf.corners[first + 1]),
                      Load(leaf.corners[first + 2])};
    };
    const Lanes zero = Spread(0.0f), one = Spread(1.0f);
    const Lanes least = Spread(-triangleSlack), most = Spread(1 + triangleSlack);
    const Lanes3 corner0 = corner(0);
    const Lanes3 edge1 = corner(3) - corner0;
    const Lanes3 edge2 = corner(6) - corner0;
    const Lanes3 p = Cross(probe.direction, edge2);
    const Lanes determinant = Dot(edge1, p);
    const Lanes size = Min(one, Dot(edge1, edge1) + Dot(edge2, edge2));
    const Lanes3 offset = probe.from - corner0;
    const Lanes u = Dot(offset, p) / determinant;
    const Lanes3 q = Cross(offset, edge1);
    const Lanes v = Dot(probe.direction, q) / determinant;
    const Lanes distance = Dot(edge2, q) / determinant;
    _mm_storeu_ps(distances.data(), distance.low);
    _mm_storeu_ps(distances.data() + 4, distance.high);
    return NotAbove(Spread(TINY_EPSILON) * size, Max(determinant, zero - determinant)) &
           NotAbove(least, u) & NotAbove(least, v) & NotAbove(u + v, most) &
           NotAbove(probe.lowestDistance, distance) & NotAbove(distance, probe.highestDistance);
}

// The same for pictures, which need no lower limit for the determinant.
inline unsigned TrianglesSeen(const FaceTree::Leaf& leaf, const WideProbe& probe,
                              std::array<float, FaceTree::width>& distances) {
    const auto corner = [&](int first) {
        return Lanes3{Load(leaf.corners[first]), Load(leaf.corners[first + 1]),
                      Load(leaf.corners[first + 2])};
    };
    const Lanes3 corner0 = corner(0);
    const Lanes3 edge1 = corner(3) - corner0;
    const Lanes3 edge2 = corner(6) - corner0;
    const Lanes3 p = Cross(probe.direction, edge2);
    const Lanes3 offset = probe.from - corner0;
    const Lanes3 q = Cross(offset, edge1);
    // A triangle without area gives infinities or NaN, which are never met.
    const Lanes inverse = Spread(1.0f) / Dot(edge1, p);
    const Lanes u = Dot(offset, p) * inverse;
    const Lanes v = Dot(probe.direction, q) * inverse;
    const Lanes distance = Dot(edge2, q) * inverse;
    _mm_storeu_ps(distances.data(), distance.low);
    _mm_storeu_ps(distances.data() + 4, distance.high);
    const Lanes least = Spread(-triangleSlack);
    return NotAbove(least, Min(u, v)) & NotAbove(u + v, Spread(1 + triangleSlack)) &
           NotAbove(Spread(0.0f), distance) & NotAbove(distance, probe.length);
}

// Calls met(face, distance) for each face of the leaf that counts as met.
template <typename Met>
void VisitMetFaces(const FaceTree::Leaf& leaf, const FaceProbe& probe, const WideProbe& wide,
                   Met met) {
    std::array<float, FaceTree::width> distances;
    for (unsigned left = TrianglesMet(leaf, wide, distances); left != 0; left &= left - 1) {
        const int i = std::countr_zero(left);
        std::array<Vec3, 3> corners;
        for (int corner = 0; corner < 3; corner++) {
            const auto* axes = &leaf.corners[3 * corner];
            corners[corner] = {axes[0][i], axes[1][i], axes[2][i]};
        }
        if (CountsAsMet(probe, corners, distances[i])) {
            met(leaf.face[i], distances[i]);
        }
    }
}

// Memory is what a search waits for: fetching all children at once takes a third off its time.
template <typename T>
void Prefetch(const T& record) {
    for (size_t byte = 0; byte < sizeof(T); byte += 64) {
        _mm_prefetch(reinterpret_cast<const char*>(&record) + byte, _MM_HINT_T0);
    }
}

bool ReachesInto(const ProbeBox& box, const ProbeLayer& layer) {
    double from = 0, to = 0;
    int axis = 0;
    for (const double part : {layer.normal.x, layer.normal.y, layer.normal.z}) {
        from += part * (part > 0 ? box.min : box.max)[axis];
        to += part * (part > 0 ? box.max : box.min)[axis];
        axis++;
    }
    return from <= layer.to && to >= layer.from;
}

} // namespace

FaceTree BuildFaceTree(const Object3D& object, FacePositions positions) {
    // Packed, as the tree asks for them twice and the second time in its own order.
    const PackedArray<FaceVertices> faces = PackFaceVertices(object);
    PackedArray<Vec3> places(object.vertices.size());
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectVertex& vertex = object.vertices[i];
            places[i] = positions == FacePositions::Stored ? Position(vertex) : vertex.calcPosition;
        }
    });
    return BuildFaceTree(FaceCount(object), [&](int face) {
        const auto [a, b, c] = faces[face];
        return std::array{places[a], places[b], places[c]};
    });
}

FaceTree BuildFaceTree(int faceCount, const FaceCornersOf& cornersOf) {
    PackedArray<Item> items(faceCount);
    std::vector<ItemRange> parts(faceCount / parallelGrain + 1);
    ParallelFor(faceCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            items[i] = MakeItem(cornersOf(i), i);
            if (HasPlace(items[i])) {
                parts[begin / parallelGrain].Include(items[i]);
            }
        }
    });
    ItemRange whole;
    for (const ItemRange& part : parts) {
        whole.Include(part);
    }
    if (whole.count < faceCount) {
        std::erase_if(items, [](const Item& item) { return !HasPlace(item); });
    }

    // Level by level: threads share the work, and what stands close together is stored so.
    FaceTree tree;
    tree.nodes.reserve(items.size() / 16); // few trees need more
    std::vector<std::span<const Item>> leaves;
    std::vector<ItemRange> ranges = {whole};
    for (int level = 0; !ranges.empty(); level++) {
        const int nodeCount = static_cast<int>(ranges.size());
        const size_t firstNode = tree.nodes.size();
        tree.nodes.resize(firstNode + nodeCount);
        std::vector<std::vector<ItemRange>> children(nodeCount);
        ParallelFor(nodeCount, 1 + nodeCount / 256, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                children[i] = SplitIntoChildren(items, ranges[i], level >= firstEvenLevel);
                tree.nodes[firstNode + i] = MakeNode(children[i]);
            }
        });
        ranges.clear();
        for (int i = 0; i < nodeCount; i++) {
            for (size_t slot = 0; slot < children[i].size(); slot++) {
                const ItemRange& child = children[i][slot];
                int& number = tree.nodes[firstNode + i].child[slot];
                if (child.count <= FaceTree::width) {
                    number = ~static_cast<int>(leaves.size());
                    leaves.emplace_back(items.data() + child.begin, child.count);
                } else {
                    number = static_cast<int>(tree.nodes.size() + ranges.size());
                    ranges.push_back(child);
                }
            }
        }
    }
    tree.leaves.resize(leaves.size());
    ParallelFor(static_cast<int>(leaves.size()), 2048, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            tree.leaves[i] = MakeLeaf(leaves[i], cornersOf);
        }
    });
    return tree;
}

FaceMeeting FindFirstFace(const FaceTree& tree, const FaceProbe& probe) {
    struct Waiting {
        int child, lowestFace;
    };
    std::array<Waiting, FaceTree::width * deepestLevel> stack;
    int stackSize = 0;
    stack[stackSize++] = {0, 0};
    const WideProbe wide = Widen(probe);
    FaceMeeting first = {.face = noFace};
    while (stackSize > 0) {
        const auto [child, lowestFace] = stack[--stackSize];
        if (lowestFace >= first.face) {
            continue;
        }
        if (child >= 0) {
            // The children with the lowest faces come first, and so stand last on the stack.
            const FaceTree::Node& node = tree.nodes[child];
            for (unsigned met = ChildrenMet(node, wide); met != 0;) {
                const int i = std::bit_width(met) - 1;
                met -= 1u << i;
                if (node.child[i] >= 0) {
                    Prefetch(tree.nodes[node.child[i]]);
                } else {
                    Prefetch(tree.leaves[~node.child[i]]);
                }
                stack[stackSize++] = {node.child[i], node.lowestFace[i]};
            }
            continue;
        }

        VisitMetFaces(tree.leaves[~child], probe, wide, [&](int face, float distance) {
            if (face < first.face) {
                first = {face, distance};
            }
        });
    }
    return first.face == noFace ? FaceMeeting() : first;
}

FaceMeeting FindNearestFace(const FaceTree& tree, const FaceProbe& probe,
                            const FaceFilter& filter) {
    struct Waiting {
        int child;
        float entry;
    };
    std::array<Waiting, FaceTree::width * deepestLevel> stack;
    int stackSize = 0;
    stack[stackSize++] = {0, 0};
    WideProbe wide = Widen(probe);
    FaceMeeting nearest = {.distance = probe.length};
    std::array<float, FaceTree::width> distances;
    while (stackSize > 0) {
        const auto [child, entry] = stack[--stackSize];
        if (entry > nearest.distance + probe.boxSlack) {
            continue;
        }
        if (child < 0) {
            const FaceTree::Leaf& leaf = tree.leaves[~child];
            for (unsigned seen = TrianglesSeen(leaf, wide, distances); seen != 0;
                 seen &= seen - 1) {
                const int i = std::countr_zero(seen);
                // Of equally near ones the first, whatever the order of the search.
                const bool isNearer =
                    distances[i] < nearest.distance ||
                    (distances[i] == nearest.distance &&
                     static_cast<unsigned>(leaf.face[i]) < static_cast<unsigned>(nearest.face));
                if (isNearer && leaf.face[i] != noFace &&
                    (filter.accepts == nullptr ||
                     filter.accepts(filter.context, leaf.face[i], distances[i]))) {
                    nearest = {leaf.face[i], distances[i]};
                    wide.length = Spread(nearest.distance);
                }
            }
            continue;
        }

        // The nearest child comes first, and so stands last on the stack.
        const FaceTree::Node& node = tree.nodes[child];
        Lanes entries;
        unsigned met = ChildrenMet(node, wide, entries);
        _mm_storeu_ps(distances.data(), entries.low);
        _mm_storeu_ps(distances.data() + 4, entries.high);
        const int first = stackSize;
        for (; met != 0; met &= met - 1) {
            const int i = std::countr_zero(met);
            int place = stackSize++;
            for (; place > first && stack[place - 1].entry < distances[i]; place--) {
                stack[place] = stack[place - 1];
            }
            stack[place] = {node.child[i], distances[i]};
        }
    }
    return nearest.face < 0 ? FaceMeeting() : nearest;
}

bool MeetsAnyFace(const FaceTree& tree, const FaceProbe& probe, const FaceFilter& filter) {
    const WideProbe wide = Widen(probe);
    std::array<int, FaceTree::width * deepestLevel> stack;
    int stackSize = 0;
    stack[stackSize++] = 0;
    std::array<float, FaceTree::width> distances;
    while (stackSize > 0) {
        const int child = stack[--stackSize];
        if (child >= 0) {
            const FaceTree::Node& node = tree.nodes[child];
            for (unsigned met = ChildrenMet(node, wide); met != 0; met &= met - 1) {
                stack[stackSize++] = node.child[std::countr_zero(met)];
            }
            continue;
        }
        const FaceTree::Leaf& leaf = tree.leaves[~child];
        for (unsigned seen = TrianglesSeen(leaf, wide, distances); seen != 0; seen &= seen - 1) {
            const int i = std::countr_zero(seen);
            if (leaf.face[i] != noFace &&
                (filter.accepts == nullptr ||
                 filter.accepts(filter.context, leaf.face[i], distances[i]))) {
                return true;
            }
        }
    }
    return false;
}

std::vector<FaceMeeting> FindAllFaces(const FaceTree& tree, const FaceProbe& probe) {
    const WideProbe wide = Widen(probe);
    std::vector<FaceMeeting> found;
    found.reserve(8);
    std::array<int, FaceTree::width * deepestLevel> stack;
    int stackSize = 0;
    stack[stackSize++] = 0;
    while (stackSize > 0) {
        const int child = stack[--stackSize];
        if (child < 0) {
            VisitMetFaces(tree.leaves[~child], probe, wide, [&](int face, float distance) {
                found.push_back({face, distance});
            });
            continue;
        }
        const FaceTree::Node& node = tree.nodes[child];
        for (unsigned met = ChildrenMet(node, wide); met != 0; met &= met - 1) {
            const int i = std::countr_zero(met);
            if (node.lowestFace[i] == noFace) { // there is no such child
                continue;
            }
            if (node.child[i] >= 0) {
                Prefetch(tree.nodes[node.child[i]]);
            } else {
                Prefetch(tree.leaves[~node.child[i]]);
            }
            stack[stackSize++] = node.child[i];
        }
    }
    std::ranges::sort(found, {}, &FaceMeeting::face);
    return found;
}

std::vector<int> FindFacesInBox(const FaceTree& tree, const ProbeBox& box,
                                std::span<const ProbeLayer> layers) {
    const auto isWanted = [&](const ProbeBox& other) {
        return DoBoxesMeet(other, box) && std::ranges::all_of(layers, [&](const ProbeLayer& layer) {
                   return ReachesInto(other, layer);
               });
    };
    std::vector<int> found;
    std::vector<int> waiting = {0};
    while (!waiting.empty()) {
        const int child = waiting.back();
        waiting.pop_back();
        if (child >= 0) {
            const FaceTree::Node& node = tree.nodes[child];
            for (int i = 0; i < FaceTree::width; i++) {
                const ProbeBox ofChild = {{node.box[0][i], node.box[1][i], node.box[2][i]},
                                          {node.box[3][i], node.box[4][i], node.box[5][i]}};
                if (node.lowestFace[i] != noFace && isWanted(ofChild)) {
                    waiting.push_back(node.child[i]);
                }
            }
            continue;
        }
        const FaceTree::Leaf& leaf = tree.leaves[~child];
        for (int i = 0; i < FaceTree::width && leaf.face[i] != noFace; i++) {
            std::array<Vec3, 3> corners;
            for (int corner = 0; corner < 3; corner++) {
                const auto* axes = &leaf.corners[3 * corner];
                corners[corner] = {axes[0][i], axes[1][i], axes[2][i]};
            }
            if (isWanted(BoxOfFace(corners))) {
                found.push_back(leaf.face[i]);
            }
        }
    }
    std::ranges::sort(found);
    return found;
}
