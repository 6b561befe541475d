#include "engine/modeller/mapping/chart_texels.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <utility>

#include "engine/mesh/object3d.h"

namespace {

constexpr float mostRepeats = 16;

int Wrapped(int place, int size) {
    return (place % size + size) % size;
}

// The triangle in texels, moved by whole repeats next to the texture's corner, where numbers are
// exact. False: it isn't one that can be drawn.
bool PlaceOnTexture(const MapTriangle& map, int width, int height, MapTriangle& triangle) {
    if (width <= 0 || height <= 0) {
        return false;
    }
    const float left = std::min({map[0].x, map[1].x, map[2].x});
    const float top = std::min({map[0].y, map[1].y, map[2].y});
    const Vec2 first = {std::floor(left), std::floor(top)};
    for (int i = 0; i < 3; i++) {
        const Vec2 place = map[i] - first;
        if (!(place.x <= mostRepeats && place.y <= mostRepeats)) {
            return false;
        }
        triangle[i] = {place.x * static_cast<float>(width), place.y * static_cast<float>(height)};
    }
    return true;
}

// Twice the area of a, b and p; its sign tells the side.
float Side(Vec2 a, Vec2 b, Vec2 p) {
    return (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x);
}

struct Span {
    float left = std::numeric_limits<float>::max();
    float right = std::numeric_limits<float>::lowest();

    void Widen(float x) {
        left = std::min(left, x);
        right = std::max(right, x);
    }
};

// What the triangle takes between two heights.
Span SpanBetween(const MapTriangle& triangle, float top, float bottom) {
    Span span;
    for (int i = 0; i < 3; i++) {
        const Vec2 a = triangle[i], b = triangle[(i + 1) % 3];
        if (a.y >= top && a.y <= bottom) {
            span.Widen(a.x);
        }
        for (const float y : {top, bottom}) {
            if ((a.y < y) != (b.y < y)) {
                span.Widen(a.x + (b.x - a.x) * ((y - a.y) / (b.y - a.y)));
            }
        }
    }
    return span;
}

// Texels from the first to before the end that a stretch touches by more than a rounding error.
std::pair<int, int> TouchedTexels(float low, float high) {
    constexpr float slack = 1e-3f;
    const int first = static_cast<int>(std::floor(low + slack));
    return {first, std::max(first + 1, static_cast<int>(std::ceil(high - slack)))};
}

} // namespace

MapTriangle VertexMaps(const Object3D& object, const ObjectFace& face) {
    MapTriangle map;
    for (int corner = 0; corner < 3; corner++) {
        const ObjectVertex& vertex = object.vertices[Corner(face, corner)];
        map[corner] = {vertex.u, vertex.v};
    }
    return map;
}

float MapAreaOf(const MapTriangle& map) {
    const Vec2 ab = map[1] - map[0], ac = map[2] - map[0];
    return (ab.x * ac.y - ab.y * ac.x) / 2;
}

void ForEachTexel(const MapTriangle& map, int width, int height, const VisitTexel& visit) {
    MapTriangle triangle;
    if (!PlaceOnTexture(map, width, height, triangle)) {
        return;
    }
    const auto& [a, b, c] = triangle;
    const float area = Side(a, b, c);
    if (!(std::fabs(area) > 0)) {
        return;
    }
    const auto [top, bottom] = std::minmax({a.y, b.y, c.y});
    for (int y = static_cast<int>(top); y <= static_cast<int>(bottom); y++) {
        const float middle = static_cast<float>(y) + 0.5f;
        const Span span = SpanBetween(triangle, middle, middle);
        if (span.right < span.left) {
            continue;
        }
        for (int x = static_cast<int>(std::ceil(span.left - 0.5f));
             static_cast<float>(x) + 0.5f < span.right; x++) {
            const Vec2 p = {static_cast<float>(x) + 0.5f, middle};
            const float first = Side(b, c, p) / area, second = Side(c, a, p) / area;
            visit(Wrapped(x, width), Wrapped(y, height), {first, second, 1 - first - second});
        }
    }
}

TexelMask MakeTexelMask(int width, int height) {
    TexelMask mask = {std::max(width, 0), std::max(height, 0), {}};
    mask.texels.resize(static_cast<size_t>(mask.width) * mask.height);
    return mask;
}

void FillUvTriangleMask(TexelMask& mask, const MapTriangle& map) {
    FillUvTriangleMask(mask, map, mask.width, mask.height, 0, 0);
}

void FillUvTriangleMask(TexelMask& part, const MapTriangle& map, int width, int height, int left,
                        int top) {
    assert(part.texels.size() == size_t{1} * part.width * part.height);
    MapTriangle triangle;
    if (!PlaceOnTexture(map, width, height, triangle)) {
        return;
    }
    const auto [lowest, highest] = std::minmax({triangle[0].y, triangle[1].y, triangle[2].y});
    const auto [firstRow, endRow] = TouchedTexels(lowest, highest);
    for (int y = firstRow; y < endRow; y++) {
        const int row = Wrapped(y, height) - top;
        if (row < 0 || row >= part.height) {
            continue;
        }
        const Span span = SpanBetween(triangle, static_cast<float>(y), static_cast<float>(y) + 1);
        if (span.right < span.left) {
            continue;
        }
        const auto [first, end] = TouchedTexels(span.left, span.right);
        const int count = std::min(end - first, width), start = Wrapped(first, width) - left;
        const auto texels = part.texels.begin() + static_cast<ptrdiff_t>(row) * part.width;
        for (const int from : {start, start - width}) { // what runs over the edge goes on at 0
            const int low = std::clamp(from, 0, part.width);
            std::fill(texels + low, texels + std::clamp(from + count, low, part.width),
                      uint8_t{255});
        }
    }
}

TexelMask BuildSelectedFacesMask(const Object3D& object, int texture, int width, int height) {
    TexelMask mask = MakeTexelMask(width, height);
    for (const ObjectFace& face : object.faces) {
        if (face.nt == texture && face.mark == 1) {
            FillUvTriangleMask(mask, VertexMaps(object, face));
        }
    }
    return mask;
}

void FillChartGaps(ImageBuffer& picture, TexelMask& mask, int distance) {
    const int width = picture.width, height = picture.height;
    if (picture.grey || mask.width != width || mask.height != height) {
        return;
    }
    constexpr uint8_t waiting = 1; // reached, and filled in this round
    constexpr std::array<std::array<int, 2>, 8> ways = {
        {{1, 0}, {-1, 0}, {0, 1}, {0, -1}, {1, 1}, {-1, 1}, {1, -1}, {-1, -1}}};
    const auto forNeighbours = [&](int texel, auto visit) {
        const int x = texel % width, y = texel / width;
        for (const auto& way : ways) {
            const int nextX = x + way[0], nextY = y + way[1];
            if (nextX >= 0 && nextX < width && nextY >= 0 && nextY < height) {
                visit(nextY * width + nextX);
            }
        }
    };

    assert(picture.pixels.size() == 4 * mask.texels.size());
    // Each round takes the texels beside the last one's.
    std::vector<int> last, next;
    for (int texel = 0; texel < width * height; texel++) {
        if (mask.texels[texel] == 255) {
            bool isInside = true;
            forNeighbours(texel, [&](int other) { isInside &= mask.texels[other] == 255; });
            if (!isInside) {
                last.push_back(texel);
            }
        }
    }
    for (int round = 0; round != distance && !last.empty(); round++) {
        next.clear();
        for (const int texel : last) {
            forNeighbours(texel, [&](int other) {
                if (mask.texels[other] == 0) {
                    mask.texels[other] = waiting;
                    next.push_back(other);
                }
            });
        }
        for (const int texel : next) {
            std::array<int, 4> sum = {};
            int count = 0;
            forNeighbours(texel, [&](int other) {
                if (mask.texels[other] == 255) {
                    for (int channel = 0; channel < 4; channel++) {
                        sum[channel] += picture.pixels[size_t{4} * other + channel];
                    }
                    count++;
                }
            });
            for (int channel = 0; channel < 4; channel++) {
                picture.pixels[size_t{4} * texel + channel] =
                    static_cast<uint8_t>((sum[channel] + count / 2) / count);
            }
        }
        for (const int texel : next) {
            mask.texels[texel] = 255;
        }
        std::swap(last, next);
    }
}
