#include "engine/geometry/box_tree.h"

#include <cstdint>
#include <limits>

#include "engine/mesh/item_groups.h"

namespace {

constexpr float infinity = std::numeric_limits<float>::infinity();
constexpr FaceBounds noBounds = {{infinity, infinity, infinity}, {-infinity, -infinity, -infinity}};

// Puts two zero bits before each of the low ten bits.
uint32_t SpreadBits(uint32_t value) {
    value = (value | value << 16) & 0x030000ff;
    value = (value | value << 8) & 0x0300f00f;
    value = (value | value << 4) & 0x030c30c3;
    return (value | value << 2) & 0x09249249;
}

// The place of a point on a line that runs through the box in short steps, as a 30-bit number.
class SpaceLine {
public:
    explicit SpaceLine(const PositionBox& box) : low(box.min) {
        const Vec3 size = box.max - box.min;
        const float longest = std::max({size.x, size.y, size.z});
        cellsPerUnit = longest > 0 ? 1023 / longest : 0;
    }
    uint32_t PlaceOf(const Vec3& p) const {
        const auto cell = [&](float offset) {
            return SpreadBits(
                static_cast<uint32_t>(std::clamp(offset * cellsPerUnit, 0.0f, 1023.0f)));
        };
        return cell(p.x - low.x) | cell(p.y - low.y) << 1 | cell(p.z - low.z) << 2;
    }

private:
    Vec3 low;
    float cellsPerUnit;
};

} // namespace

void WidenBounds(FaceBounds& bounds, const FaceBounds& other) {
    bounds.min = {std::min(bounds.min.x, other.min.x), std::min(bounds.min.y, other.min.y),
                  std::min(bounds.min.z, other.min.z)};
    bounds.max = {std::max(bounds.max.x, other.max.x), std::max(bounds.max.y, other.max.y),
                  std::max(bounds.max.z, other.max.z)};
}

FaceBounds BoundsOfFace(const Surface& surface, int face) {
    const auto [a, b, c] = surface.faces[face];
    FaceBounds bounds = {surface.positions[a], surface.positions[a]};
    WidenBounds(bounds, {surface.positions[b], surface.positions[b]});
    WidenBounds(bounds, {surface.positions[c], surface.positions[c]});
    return bounds;
}

BoxTree BuildBoxTree(const Surface& surface) {
    const int faceCount = static_cast<int>(surface.faces.size());
    const SpaceLine line(FindPositionBox(surface.positions));

    // By the high bits of the place on the line; each group is sorted by the others.
    constexpr int groupBits = 15;
    struct Entry {
        uint32_t place;
        int face;
    };
    PackedArray<uint32_t> placeOf(faceCount);
    PackedArray<int> groupOf(faceCount);
    ParallelFor(faceCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const FaceBounds bounds = BoundsOfFace(surface, i);
            placeOf[i] = line.PlaceOf((bounds.min + bounds.max) * 0.5f);
            groupOf[i] = IsFlatFace(surface.faces[i])
                             ? -1
                             : static_cast<int>(placeOf[i] >> (30 - groupBits));
        }
    });
    GroupedItems<Entry> groups = GroupItems(groupOf, 1 << groupBits, [&](int i) {
        return Entry{placeOf[i], i};
    });
    ParallelFor(1 << groupBits, 1024, [&](int begin, int end) {
        for (int group = begin; group < end; group++) {
            std::sort(groups.items.begin() + groups.first[group],
                      groups.items.begin() + groups.first[group + 1],
                      [](const Entry& a, const Entry& b) {
                          return a.place != b.place ? a.place < b.place : a.face < b.face;
                      });
        }
    });

    BoxTree tree;
    const int sortedCount = static_cast<int>(groups.items.size());
    if (sortedCount == 0) {
        return tree;
    }
    tree.faces.resize(sortedCount);
    PackedArray<FaceBounds>& faceBoxes = tree.levels.emplace_back(sortedCount);
    ParallelFor(sortedCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            tree.faces[i] = groups.items[i].face;
            faceBoxes[i] = BoundsOfFace(surface, tree.faces[i]);
        }
    });
    while (tree.levels.back().size() > BoxTree::width) {
        const PackedArray<FaceBounds>& below = tree.levels.back();
        const int belowCount = static_cast<int>(below.size());
        const int count = (belowCount + BoxTree::width - 1) / BoxTree::width;
        PackedArray<FaceBounds> boxes(count);
        ParallelFor(count, parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                boxes[i] = noBounds;
                const int last = std::min(belowCount, (i + 1) * BoxTree::width);
                for (int child = i * BoxTree::width; child < last; child++) {
                    WidenBounds(boxes[i], below[child]);
                }
            }
        });
        tree.levels.push_back(std::move(boxes));
    }
    return tree;
}
