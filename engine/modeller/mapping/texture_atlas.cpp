#include "engine/modeller/mapping/texture_atlas.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <numeric>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"

namespace {

int64_t RoundUp(int64_t value, int step) {
    return (value + step - 1) / step * step;
}

// The upper border of what is placed already: steps from the left to the right, which together are
// as wide as the atlas.
struct Step {
    int x = 0, top = 0, width = 0;
};

struct Spot {
    size_t step = 0;
    int top = std::numeric_limits<int>::max();
    int bottom = std::numeric_limits<int>::max();
};

class Skyline {
public:
    explicit Skyline(int width) : steps{{0, 0, width}} {}

    // The spot for a rectangle whose bottom lies highest in the picture, else the leftmost one.
    Spot Find(int width, int height) const {
        Spot best;
        for (size_t i = 0; i < steps.size(); i++) {
            if (steps[i].top + height >= best.bottom) {
                continue;
            }
            int top = 0, covered = 0;
            for (size_t j = i; j < steps.size() && covered < width; j++) {
                top = std::max(top, steps[j].top);
                covered += steps[j].width;
                if (top + height >= best.bottom) {
                    break;
                }
            }
            if (covered >= width && top + height < best.bottom) {
                best = {i, top, top + height};
            }
        }
        return best;
    }

    // Returns the rectangle's left border.
    int Place(const Spot& spot, int width) {
        const int x = steps[spot.step].x;
        size_t end = spot.step;
        int covered = 0;
        while (covered + steps[end].width <= width) {
            covered += steps[end].width;
            end++;
            if (end == steps.size()) {
                break;
            }
        }
        if (end < steps.size()) {
            const int cut = width - covered;
            steps[end].x += cut;
            steps[end].width -= cut;
        }
        const auto first = steps.begin() + static_cast<ptrdiff_t>(spot.step);
        steps.insert(steps.erase(first, steps.begin() + static_cast<ptrdiff_t>(end)),
                     {x, spot.bottom, width});
        Join(spot.step);
        return x;
    }

private:
    // Steps of one height become one.
    void Join(size_t step) {
        const auto joinNext = [&](size_t i) {
            if (i + 1 < steps.size() && steps[i].top == steps[i + 1].top) {
                steps[i].width += steps[i + 1].width;
                steps.erase(steps.begin() + static_cast<ptrdiff_t>(i) + 1);
            }
        };
        joinNext(step);
        if (step > 0) {
            joinNext(step - 1);
        }
    }

    std::vector<Step> steps;
};

// Places all, the longest first, in an atlas of this width. Its height is 0 if it would grow above
// the limit.
AtlasLayout PackInWidth(std::span<const PictureSize> sizes, std::span<const int> order, int width,
                        const PackOptions& options) {
    AtlasLayout layout;
    layout.border = options.border;
    layout.rectangles.resize(sizes.size());
    Skyline skyline(width);
    int64_t bottom = 0;
    for (const int i : order) {
        const int w = sizes[i].width + 2 * options.border;
        const int h = sizes[i].height + 2 * options.border;
        const Spot plain = skyline.Find(w, h);
        const Spot turned = w == h ? Spot() : skyline.Find(h, w);
        const bool isTurned = turned.bottom < plain.bottom;
        const Spot& spot = isTurned ? turned : plain;
        if (spot.bottom > options.maximumSide) {
            return layout;
        }
        const int x = skyline.Place(spot, isTurned ? h : w);
        layout.rectangles[i] = {x + options.border, spot.top + options.border,
                                isTurned ? sizes[i].height : sizes[i].width,
                                isTurned ? sizes[i].width : sizes[i].height, isTurned};
        bottom = std::max<int64_t>(bottom, spot.bottom);
    }
    const int64_t height = RoundUp(bottom, options.alignment);
    if (height <= options.maximumSide) {
        layout.width = width;
        layout.height = static_cast<int>(height);
    }
    return layout;
}

int64_t AreaOf(const AtlasLayout& layout) {
    return int64_t{layout.width} * layout.height;
}

int Wrapped(int place, int size) {
    return (place % size + size) % size;
}

} // namespace

std::optional<AtlasLayout> PackRectangles(std::span<const PictureSize> sizes,
                                          const PackOptions& options) {
    assert(options.border >= 0 && options.alignment > 0 && options.maximumSide <= maximumAtlasSide);
    if (sizes.empty()) {
        return std::nullopt;
    }
    std::vector<PictureSize> pictures(sizes.begin(), sizes.end());
    int64_t area = 0, longest = 0;
    for (PictureSize& size : pictures) {
        size = {std::max(size.width, 1), std::max(size.height, 1)};
        if (std::max(size.width, size.height) > options.maximumSide) {
            return std::nullopt;
        }
        const int64_t width = size.width + 2 * options.border;
        const int64_t height = size.height + 2 * options.border;
        area += width * height;
        longest = std::max(longest, std::min(width, height));
    }
    // A picture that is the whole atlas meets only itself at its borders.
    const PictureSize& first = pictures.front();
    if (pictures.size() == 1 && first.width % options.alignment == 0 &&
        first.height % options.alignment == 0) {
        return AtlasLayout{
            first.width, first.height, 0, {{0, 0, first.width, first.height, false}}};
    }

    std::vector<int> order(pictures.size());
    std::iota(order.begin(), order.end(), 0);
    const auto isBefore = [&](int a, int b) {
        const auto [longA, shortA] =
            std::minmax({pictures[a].width, pictures[a].height}, std::greater<int>());
        const auto [longB, shortB] =
            std::minmax({pictures[b].width, pictures[b].height}, std::greater<int>());
        return longA != longB ? longA > longB : shortA > shortB;
    };
    std::ranges::stable_sort(order, isBefore);

    // Widths around that of a square. Many pictures fill any width equally well.
    constexpr size_t manyPictures = 1000;
    const double side = std::sqrt(static_cast<double>(area));
    const std::vector<double> factors =
        pictures.size() > manyPictures ? std::vector<double>{1.02, 1.4, 2}
                                       : std::vector<double>{1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3};
    std::optional<AtlasLayout> best;
    int64_t lastWidth = 0;
    for (const double factor : factors) {
        const int64_t width = RoundUp(
            std::max(longest, static_cast<int64_t>(std::ceil(side * factor))), options.alignment);
        if (width == lastWidth || width > options.maximumSide) {
            continue;
        }
        lastWidth = width;
        AtlasLayout layout = PackInWidth(pictures, order, static_cast<int>(width), options);
        if (AreaOf(layout) > 0 && (!best || AreaOf(layout) < AreaOf(*best))) {
            best = std::move(layout);
        }
        if (best && pictures.size() > manyPictures) {
            break;
        }
    }
    if (!best) {
        const int widest = options.maximumSide / options.alignment * options.alignment;
        AtlasLayout layout = PackInWidth(pictures, order, widest, options);
        if (AreaOf(layout) > 0) {
            best = std::move(layout);
        }
    }
    return best;
}

ImageBuffer MakeAtlasPicture(const AtlasLayout& layout, bool grey) {
    ImageBuffer atlas;
    if (CreateImage(atlas, layout.width, layout.height, grey)) {
        atlas.hasAlpha = !grey;
    }
    return atlas;
}

void CopyIntoAtlas(const ImageBuffer& picture, const AtlasLayout& layout, int rectangle,
                   ImageBuffer& atlas, AtlasBorder border) {
    const PackedRectangle& place = layout.rectangles[rectangle];
    if (picture.width <= 0 || picture.height <= 0 || picture.grey != atlas.grey ||
        atlas.pixels.empty()) {
        return;
    }
    assert(atlas.width == layout.width && atlas.height == layout.height);
    const int channels = picture.grey ? 1 : 4;
    // The picture as it is repeated over its place.
    const int width = place.turned ? place.height : place.width;
    const int height = place.turned ? place.width : place.height;
    const auto source = [border](int i, int placeSize, int pictureSize) {
        return Wrapped(border == AtlasBorder::Wrapped ? i : std::clamp(i, 0, placeSize - 1),
                       pictureSize);
    };
    for (int row = -layout.border; row < place.height + layout.border; row++) {
        uint8_t* target =
            &atlas.pixels[channels * (static_cast<size_t>(place.y + row) * atlas.width + place.x -
                                      layout.border)];
        for (int column = -layout.border; column < place.width + layout.border; column++) {
            const int x = source(place.turned ? row : column, width, picture.width);
            const int y = source(place.turned ? column : row, height, picture.height);
            const uint8_t* pixel =
                &picture.pixels[channels * (static_cast<size_t>(y) * picture.width + x)];
            target = std::copy(pixel, pixel + channels, target);
        }
    }
}

Vec2 MapInAtlas(const AtlasLayout& layout, int rectangle, Vec2 map) {
    const PackedRectangle& place = layout.rectangles[rectangle];
    const Vec2 within = place.turned ? Vec2{map.y, map.x} : map;
    return {(static_cast<float>(place.x) + within.x * static_cast<float>(place.width)) /
                static_cast<float>(layout.width),
            (static_cast<float>(place.y) + within.y * static_cast<float>(place.height)) /
                static_cast<float>(layout.height)};
}

void RemapUvsToPackedAtlas(Object3D& object, const AtlasLayout& layout,
                           std::span<const int> pictureOfFace, int texture) {
    assert(pictureOfFace.size() == object.faces.size());
    assert(AreBelowOrNone(pictureOfFace, static_cast<int>(layout.rectangles.size())));
    for (int i = 0; i < FaceCount(object); i++) {
        ObjectFace& face = object.faces[i];
        if (pictureOfFace[i] < 0) {
            continue;
        }
        for (Vec2& map : face.map) {
            map = MapInAtlas(layout, pictureOfFace[i], map);
        }
        face.nt = static_cast<int16_t>(texture);
    }
    ShareVerticesByFaceMaps(object);
    object.changed = true;
}

std::vector<int> PicturesByTag(const Object3D& object) {
    std::vector<int> pictures(object.faces.size());
    std::ranges::transform(object.faces, pictures.begin(),
                           [](const ObjectFace& face) { return face.tag - 1; });
    return pictures;
}

PictureSize MoveToFirstRepeat(ObjectFace& face) {
    PictureSize repeats;
    const auto move = [&](float Vec2::*axis, int& count) {
        for (Vec2& map : face.map) {
            map.*axis = std::isfinite(map.*axis) ? map.*axis : 0;
        }
        // A corner may lie a rounding error before a border.
        constexpr float slack = 1e-4f;
        const float low = std::min({face.map[0].*axis, face.map[1].*axis, face.map[2].*axis});
        const float first = std::floor(low + slack);
        float high = 0;
        for (Vec2& map : face.map) {
            map.*axis -= first;
            high = std::max(high, map.*axis);
        }
        count = static_cast<int>(std::clamp(std::ceil(high - slack), 1.0f, 1e6f));
    };
    move(&Vec2::x, repeats.width);
    move(&Vec2::y, repeats.height);
    return repeats;
}
