#include "engine/geometry/box_tree.h"

#include <bit>
#include <cassert>
#include <cstdint>
#include <limits>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
#include "platform/basics/convert.h"

namespace {

constexpr float infinity = std::numeric_limits<float>::infinity();
constexpr PositionBox noBounds = {{infinity, infinity, infinity},
                                  {-infinity, -infinity, -infinity}};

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
            return SpreadBits(TruncateToRange(offset * cellsPerUnit, 0, 1023));
        };
        return cell(p.x - low.x) | cell(p.y - low.y) << 1 | cell(p.z - low.z) << 2;
    }

private:
    Vec3 low;
    float cellsPerUnit;
};

} // namespace

BoxTree BuildBoxTree(const Surface& surface) {
    PackedArray<PositionBox> boxes(surface.faces.size());
    ParallelFor(static_cast<int>(boxes.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            boxes[i] = IsCollapsed(surface.faces[i]) ? noBounds : BoundsOfFace(surface, i);
        }
    });
    return BuildBoxTree(boxes);
}

BoxTree BuildBoxTree(std::span<const PositionBox> boxes) {
    const int faceCount = static_cast<int>(boxes.size());
    PackedArray<Vec3> middles(faceCount);
    const auto isLeftOut = [&](int i) { return boxes[i].min.x > boxes[i].max.x; };
    ParallelFor(faceCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            middles[i] = isLeftOut(i) ? Vec3() : boxes[i].min * 0.5f + boxes[i].max * 0.5f;
        }
    });
    const SpaceLine line(FindPositionBox(middles));

    // By the high bits of the place on the line; each group is sorted by the others.
    const int groupBits = std::clamp(static_cast<int>(std::bit_width(boxes.size())) - 3, 1, 15);
    struct Entry {
        uint32_t place;
        int face;
    };
    PackedArray<uint32_t> placeOf(faceCount);
    PackedArray<int> groupOf(faceCount);
    ParallelFor(faceCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            placeOf[i] = line.PlaceOf(middles[i]);
            groupOf[i] = isLeftOut(i) ? -1 : static_cast<int>(placeOf[i] >> (30 - groupBits));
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
    PackedArray<PositionBox>& faceBoxes = tree.levels.emplace_back(sortedCount);
    ParallelFor(sortedCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            tree.faces[i] = groups.items[i].face;
            faceBoxes[i] = boxes[tree.faces[i]];
        }
    });
    while (tree.levels.back().size() > BoxTree::width) {
        const PackedArray<PositionBox>& below = tree.levels.back();
        const int belowCount = static_cast<int>(below.size());
        const int count = (belowCount + BoxTree::width - 1) / BoxTree::width;
        PackedArray<PositionBox> level(count);
        ParallelFor(count, parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                level[i] = noBounds;
                const int last = std::min(belowCount, (i + 1) * BoxTree::width);
                for (int child = i * BoxTree::width; child < last; child++) {
                    WidenBounds(level[i], below[child]);
                }
            }
        });
        tree.levels.push_back(std::move(level));
    }
    assert(AreDifferentAndBelow(tree.faces, faceCount));
    assert(tree.levels.size() <= 11); // or the stack of ForEachBoxInBounds would overflow
    return tree;
}
