#include "engine/scene/drawing/picture_layers.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

bool DoOverlap(const PicturePart& a, const PicturePart& b) {
    return a.lower.x < b.upper.x && b.lower.x < a.upper.x && a.lower.y < b.upper.y &&
           b.lower.y < a.upper.y;
}

// Squares over the parts that are within the picture; those at its edges reach on without end.
class PictureGrid {
public:
    explicit PictureGrid(std::span<const PicturePart> parts)
        : side(std::clamp(static_cast<int>(std::sqrt(parts.size())), 1, 64)), cells(side * side) {
        lower = {1, 1};
        Vec2 upper = {-1, -1};
        for (const PicturePart& part : parts) {
            lower = {std::min(lower.x, part.lower.x), std::min(lower.y, part.lower.y)};
            upper = {std::max(upper.x, part.upper.x), std::max(upper.y, part.upper.y)};
        }
        lower = {std::max(lower.x, -1.0f), std::max(lower.y, -1.0f)};
        scale = {ScaleOf(lower.x, upper.x), ScaleOf(lower.y, upper.y)};
    }

    struct Range {
        int left, right, top, bottom;
    };
    Range RangeOf(const PicturePart& part) const {
        return {
            CellOf((part.lower.x - lower.x) * scale.x), CellOf((part.upper.x - lower.x) * scale.x),
            CellOf((part.lower.y - lower.y) * scale.y), CellOf((part.upper.y - lower.y) * scale.y)};
    }
    // They would fill many cells.
    bool IsLarge(const Range& range) const {
        return (range.right - range.left + 1) * (range.bottom - range.top + 1) > side;
    }
    template <class Visit>
    void VisitCells(const Range& range, const Visit& visit) {
        for (int y = range.top; y <= range.bottom; y++) {
            for (int x = range.left; x <= range.right; x++) {
                visit(cells[y * side + x]);
            }
        }
    }

private:
    float ScaleOf(float from, float to) const {
        const float size = std::min(to, 1.0f) - from;
        return size > 0 ? static_cast<float>(side) / size : 0;
    }
    int CellOf(float place) const { // the first one for what is no number
        return static_cast<int>(std::min(std::max(0.0f, place), static_cast<float>(side - 1)));
    }

    const int side;
    std::vector<std::vector<int>> cells;
    Vec2 lower, scale;
};

} // namespace

std::vector<int> FindPictureLayers(std::span<const PicturePart> parts, int lastLayer) {
    PictureGrid grid(parts);
    std::vector<int> layers(parts.size());
    std::vector<int> all, large; // those that something may lie behind
    for (int i = 0; i < std::ssize(parts); i++) {
        const PicturePart& part = parts[i];
        if (!(part.lower.x <= part.upper.x && part.lower.y <= part.upper.y)) {
            continue; // its place is no number
        }
        int& layer = layers[i];
        // The last ones lie farthest, and often decide it at once.
        const auto lieBehind = [&](const std::vector<int>& others) {
            for (size_t j = others.size(); j-- > 0 && layer < lastLayer;) {
                const PicturePart& other = parts[others[j]];
                const int behind = std::min(layers[others[j]] + (other.dims ? 1 : 0), lastLayer);
                if (behind > layer && DoOverlap(part, other)) {
                    layer = behind;
                }
            }
        };
        const PictureGrid::Range range = grid.RangeOf(part);
        const bool isLarge = grid.IsLarge(range);
        if (isLarge) {
            lieBehind(all);
        } else {
            lieBehind(large);
            grid.VisitCells(range, lieBehind);
        }
        if (part.dims || layer > 0) {
            all.push_back(i);
            if (isLarge) {
                large.push_back(i);
            } else {
                grid.VisitCells(range, [i](std::vector<int>& cell) { cell.push_back(i); });
            }
        }
    }
    return layers;
}
