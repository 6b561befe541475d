#include "engine/modeller/mapping/unwrapping.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

#include "engine/image/texture_texels.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/modeller/mapping/charts.h"
#include "engine/modeller/mapping/kept_normals.h"
#include "engine/modeller/mapping/texture_atlas.h"
#include "platform/basics/convert.h"
#include "platform/jobs/jobs.h"

namespace {

using Colour = std::array<uint8_t, 3>;

Colour RandomColour(RandomGenerator& random) {
    Colour colour;
    for (int channel = 2; channel >= 0; channel--) {
        colour[channel] = static_cast<uint8_t>(100 + NextRandom(random) % 155);
    }
    return colour;
}

struct PixelRectangle {
    int x0 = 0, y0 = 0, x1 = 0, y1 = 0; // up to before x1 and y1
};

// The place of a picture with its border.
PixelRectangle WholePlace(const AtlasLayout& layout, int rectangle) {
    const PackedRectangle& place = layout.rectangles[rectangle];
    return {place.x - layout.border, place.y - layout.border, place.x + place.width + layout.border,
            place.y + place.height + layout.border};
}

// Squares of 8 pixels in the colour and a darker one; squareSize 0: all in the colour.
void PaintCheckers(ImageBuffer& picture, const PixelRectangle& area, Vec2 origin, int squareSize,
                   const Colour& colour) {
    const int originX = static_cast<int>(origin.x), originY = static_cast<int>(origin.y);
    Colour darker;
    std::ranges::transform(colour, darker.begin(),
                           [](uint8_t c) { return static_cast<uint8_t>(c * 10 / 13); });
    for (int y = area.y0; y < area.y1; y++) {
        uint8_t* pixel = &picture.pixels[4 * (static_cast<size_t>(y) * picture.width + area.x0)];
        for (int x = area.x0; x < area.x1; x++) {
            const bool isLight =
                squareSize == 0 || (((x - originX) ^ (y - originY)) & squareSize) != 0;
            pixel = std::ranges::copy(isLight ? colour : darker, pixel).out;
            *pixel++ = 255;
        }
    }
}

ImageBuffer PaintCharts(const AtlasLayout& layout, int squareSize, RandomGenerator& random) {
    ImageBuffer atlas = MakeAtlasPicture(layout);
    if (atlas.pixels.empty()) {
        return atlas;
    }
    const int count = static_cast<int>(layout.rectangles.size());
    std::vector<Colour> colours(count);
    for (Colour& colour : colours) {
        colour = RandomColour(random);
    }
    ParallelFor(count, 64, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const Vec2 origin = {static_cast<float>(layout.rectangles[i].x),
                                 static_cast<float>(layout.rectangles[i].y)};
            PaintCheckers(atlas, WholePlace(layout, i), origin, squareSize, colours[i]);
        }
    });
    return atlas;
}

void ClearTags(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
}

void MirrorMaps(Object3D& object, std::span<const int> faces) {
    for (const int i : faces) {
        for (Vec2& map : object.faces[i].map) {
            map.x = 1 - map.x;
        }
    }
}

// Where the pictures of charts with these sizes go: 128 pixels for the object's radius, in steps of
// 16, and less if the largest atlas is too small for that.
std::optional<AtlasLayout> PlaceCharts(std::span<const ChartSize> charts, float radius) {
    constexpr float pixelsPerRadius = 128;
    for (const int step : {16, 8, 4, 2}) {
        const float scale =
            radius > 0 ? pixelsPerRadius * static_cast<float>(step) / 16 / radius : 0;
        const auto pixelsOf = [&](float length) {
            constexpr int longest = 8192;
            const int steps = TruncateToRange(length * scale / static_cast<float>(step) + 0.5f, 1,
                                              longest / step);
            return steps * step;
        };
        std::vector<PictureSize> sizes;
        for (const ChartSize& chart : charts) {
            sizes.push_back({pixelsOf(chart.width), pixelsOf(chart.height)});
        }
        if (std::optional<AtlasLayout> layout = PackRectangles(sizes, {.border = step / 4})) {
            return layout;
        }
    }
    return std::nullopt;
}

// ---- Charts that look along an axis

constexpr int classCount = 6;

// 0 to 2 for the negative directions of z, y and x, and 3 to 5 for the positive ones of x, y and z.
// The thresholds tell how much longer than an axis' own part of the normal others may be.
int ClassOf(const Vec3& normal, const Vec3& thresholds) {
    const Vec3 size = {std::fabs(normal.x), std::fabs(normal.y), std::fabs(normal.z)};
    int axis = -1;
    if (size.x > size.y * thresholds.x && size.x > size.z * thresholds.x) {
        axis = 0;
    }
    if (size.y > size.x * thresholds.y && size.y > size.z * thresholds.y) {
        axis = 1;
    }
    if (size.z > size.x * thresholds.z && size.z > size.y * thresholds.z) {
        axis = 2;
    }
    if (axis < 0) {
        return -1;
    }
    const float part = axis == 0 ? normal.x : axis == 1 ? normal.y : normal.z;
    return part < 0 ? 2 - axis : 3 + axis;
}

int AxisOfClass(int number) {
    return number < 3 ? 2 - number : number - 3;
}

Vec2 SeenAlong(int axis, const Vec3& p) {
    return axis == 0 ? Vec2{p.y, p.z} : axis == 1 ? Vec2{p.z, p.x} : Vec2{p.x, p.y};
}

// Numbers the charts from 1 in the faces' tags, writes how their faces look along the axis, and
// returns the class of each chart; the first is unused. Faces without a normal go with a neighbour.
std::vector<int> CutAlongAxes(Object3D& object, const Vec3& thresholds) {
    std::vector<int> classes;
    for (ObjectFace& face : object.faces) {
        ComputeFaceNormal(face, object);
        classes.push_back(ClassOf(face.normal, thresholds));
        face.tag = 0;
    }
    BuildFaceNeighboursAlongSurface(object, true);
    std::vector<int> chartClasses = {-1};
    std::vector<int> open;
    const auto flood = [&](int seed) {
        const int chart = static_cast<int>(chartClasses.size());
        const int ownClass = classes[seed];
        chartClasses.push_back(ownClass);
        object.faces[seed].tag = chart;
        open = {seed};
        while (!open.empty()) {
            const std::array<int, 3> neighbours = object.faces[open.back()].neighbour;
            open.pop_back();
            for (const int next : neighbours) {
                if (next >= 0 && object.faces[next].tag == 0 &&
                    (classes[next] == ownClass || classes[next] < 0)) {
                    object.faces[next].tag = chart;
                    open.push_back(next);
                }
            }
        }
    };
    for (int i = 0; i < FaceCount(object); i++) {
        if (object.faces[i].tag == 0 && classes[i] >= 0) {
            flood(i);
        }
    }
    // Faces without area that touch no other share a chart.
    const auto isLeft = [](const ObjectFace& face) { return face.tag == 0; };
    if (std::ranges::any_of(object.faces, isLeft)) {
        for (ObjectFace& face : object.faces) {
            face.tag = isLeft(face) ? static_cast<int>(chartClasses.size()) : face.tag;
        }
        chartClasses.push_back(classCount - 1);
    }
    for (ObjectFace& face : object.faces) {
        const int axis = AxisOfClass(chartClasses[face.tag]);
        for (int corner = 0; corner < 3; corner++) {
            face.map[corner] = SeenAlong(axis, Position(object.vertices[Corner(face, corner)]));
        }
    }
    return chartClasses;
}

struct MapBounds {
    Vec2 low = {std::numeric_limits<float>::max(), std::numeric_limits<float>::max()};
    Vec2 high = {std::numeric_limits<float>::lowest(), std::numeric_limits<float>::lowest()};

    void Widen(Vec2 p) {
        low = {std::min(low.x, p.x), std::min(low.y, p.y)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y)};
    }
    // 0 to 1.
    Vec2 Relative(Vec2 p) const {
        return {high.x > low.x ? (p.x - low.x) / (high.x - low.x) : 0,
                high.y > low.y ? (p.y - low.y) / (high.y - low.y) : 0};
    }
};

// Stretches what each face shows over its cell, whose number is that of the face's bounds, and
// draws the faces' edges.
void MapToCells(Object3D& object, std::span<const MapBounds> bounds,
                std::span<const PixelRectangle> cells, std::span<const int> cellOf,
                ImageBuffer& picture) {
    const auto width = static_cast<float>(picture.width);
    const auto height = static_cast<float>(picture.height);
    for (int i = 0; i < FaceCount(object); i++) {
        const PixelRectangle& cell = cells[cellOf[i]];
        // So far from the neighbours that these don't bleed in.
        const int margin = std::min(2, std::min(cell.x1 - cell.x0, cell.y1 - cell.y0) / 4);
        std::array<std::array<int, 2>, 3> pixels;
        for (int corner = 0; corner < 3; corner++) {
            Vec2& map = object.faces[i].map[corner];
            const Vec2 place = bounds[cellOf[i]].Relative(map);
            const float x = static_cast<float>(cell.x0 + margin) +
                            place.x * static_cast<float>(cell.x1 - cell.x0 - 2 * margin - 1);
            const float y = static_cast<float>(cell.y0 + margin) +
                            place.y * static_cast<float>(cell.y1 - cell.y0 - 2 * margin - 1);
            map = {(x + 0.5f) / width, (y + 0.5f) / height};
            pixels[corner] = {static_cast<int>(x), static_cast<int>(y)};
        }
        for (int corner = 0; corner < 3; corner++) {
            const auto [x0, y0] = pixels[corner];
            const auto [x1, y1] = pixels[(corner + 1) % 3];
            DrawPixelLine(picture, x0, y0, x1, y1, {255, 255, 255});
        }
    }
}

void FinishButcher(Object3D& object, int texture) {
    for (ObjectFace& face : object.faces) {
        face.nt = static_cast<int16_t>(texture);
        face.tag = 0;
        face.mark = 0;
    }
    ShareVerticesByFaceMaps(object);
    object.changed = true;
}

// ---- Maps that vertices find against their normals

// Where the chart is looked at from, and what is right and below there.
struct ChartView {
    Vec3 centre, inward, right, down;
};

ChartView ViewOfChart(const Object3D& object, std::span<const int> faces, float outward) {
    ChartView view;
    Vec3 normal;
    for (const int i : faces) {
        const auto [a, b, c] = FaceCorners(object, object.faces[i]);
        view.centre += a + b + c;
        normal += object.faces[i].normal * outward;
    }
    view.centre = view.centre * (1 / static_cast<float>(3 * faces.size()));
    if (Vec3Normalize(normal) == 0) {
        normal = {0, 0, 1};
    }
    Vec3PerpendicularBasis(view.down, normal, 0);
    view.down = -view.down;
    view.right = Cross(normal, view.down);
    view.inward = -normal;
    return view;
}

Vec2 MapOnPlane(const ChartView& view, const Vec3& from, const Vec3& way, float radius) {
    constexpr float steepest = 0.1f;
    const float depth = 2 * radius - Vec3Dot(from - view.centre, view.inward);
    const Vec3 point = from + way * (depth / std::max(Vec3Dot(way, view.inward), steepest));
    return {Vec3Dot(point - view.centre, view.right), Vec3Dot(point - view.centre, view.down)};
}

// Degrees of longitude and latitude, so to speak: 0 lies straight behind the chart.
Vec2 MapOnBall(const ChartView& view, const Vec3& from, const Vec3& way, float radius) {
    const float ballRadius = 2 * radius;
    const float half = Vec3Dot(from, way);
    const float root = half * half - Vec3LengthSquared(from) + ballRadius * ballRadius;
    const Vec3 point = from + way * (std::sqrt(std::max(root, 0.0f)) - half);
    return {std::atan2(Vec3Dot(point, view.right), Vec3Dot(point, view.inward)),
            std::asin(std::clamp(Vec3Dot(point, view.down) / ballRadius, -1.0f, 1.0f))};
}

} // namespace

ImageBuffer MappingUnwarp(Object3D& object, const UnwarpOptions& options, int texture,
                          RandomGenerator& random) {
    const int end = TagNormalCharts(object, options.threshold, options.continuous);
    const GroupedNumbers charts = FacesByTag(object, end);
    const float radius = ObjectRadius(object);
    std::vector<ChartSize> sizes(end - 1);
    ParallelFor(end - 1, 16, [&](int begin, int last) {
        for (int i = begin; i < last; i++) {
            sizes[i] = MapChartOriented(object, charts[i + 1], radius);
            if (options.isSeenBehind) {
                MirrorMaps(object, charts[i + 1]);
            }
        }
    });
    const std::optional<AtlasLayout> layout = PlaceCharts(sizes, radius);
    constexpr int squareSize = 8;
    ImageBuffer atlas = layout ? PaintCharts(*layout, squareSize, random) : ImageBuffer();
    if (!atlas.pixels.empty()) {
        RemapUvsToPackedAtlas(object, *layout, PicturesByTag(object), texture);
    }
    ClearTags(object);
    return atlas;
}

void MappingUnwarpPlain(Object3D& object, const UnwarpOptions& options) {
    const int end = TagNormalCharts(object, options.threshold, options.continuous);
    if (end == 1) {
        return;
    }
    const GroupedNumbers charts = FacesByTag(object, end);
    ParallelFor(end - 1, 16, [&](int begin, int last) {
        for (int i = begin; i < last; i++) {
            MapChartPlanarUpright(object, charts[i + 1]);
            if (options.isSeenBehind) {
                MirrorMaps(object, charts[i + 1]);
            }
        }
    });
    ClearTags(object);
    ShareVerticesByFaceMaps(object);
    object.changed = true;
}

ImageBuffer MappingDissociate(Object3D& object, const DissociateOptions& options, int texture,
                              RandomGenerator& random) {
    constexpr float threshold = 0.92f;
    constexpr int tileSize = 8;
    const int end = TagNormalCharts(object, threshold, false);
    const GroupedNumbers charts = FacesByTag(object, end);
    const float radius = ObjectRadius(object);
    const float outward = options.isSeenBehind ? -1.0f : 1.0f;
    ParallelFor(end - 1, 16, [&](int begin, int last) {
        for (int chart = begin + 1; chart <= last; chart++) {
            const ChartView view = ViewOfChart(object, charts[chart], outward);
            MapBounds bounds;
            for (const int i : charts[chart]) {
                ObjectFace& face = object.faces[i];
                for (int corner = 0; corner < 3; corner++) {
                    const ObjectVertex& vertex = object.vertices[Corner(face, corner)];
                    Vec3 way = vertex.normal * -outward;
                    way = Vec3Normalize(way) > 0 ? way : view.inward;
                    face.map[corner] = options.onBall
                                           ? MapOnBall(view, Position(vertex), way, radius)
                                           : MapOnPlane(view, Position(vertex), way, radius);
                    bounds.Widen(face.map[corner]);
                }
            }
            for (const int i : charts[chart]) {
                for (Vec2& map : object.faces[i].map) {
                    map = bounds.Relative(map);
                }
            }
        }
    });
    const std::optional<AtlasLayout> layout =
        PackRectangles(std::vector<PictureSize>(end - 1, {tileSize, tileSize}));
    ImageBuffer atlas = layout ? PaintCharts(*layout, 0, random) : ImageBuffer();
    if (!atlas.pixels.empty()) {
        RemapUvsToPackedAtlas(object, *layout, PicturesByTag(object), texture);
    }
    ClearTags(object);
    return atlas;
}

ImageBuffer MappingButcher(Object3D& object, int texture) {
    constexpr int side = 4096;
    ImageBuffer picture;
    if (object.faces.empty() || !CreateImage(picture, side, side)) {
        return {};
    }
    FillImageAlpha(picture, 255);
    const std::vector<int> classes = CutAlongAxes(object, {0.9f, 0.9f, 0.9f});
    const int columns = 1 + static_cast<int>(std::sqrt(static_cast<double>(classes.size())));
    std::vector<PixelRectangle> cells(classes.size());
    for (int chart = 1; chart < static_cast<int>(classes.size()); chart++) {
        const int column = (chart - 1) % columns, row = (chart - 1) / columns;
        cells[chart] = {column * side / columns, row * side / columns,
                        (column + 1) * side / columns, (row + 1) * side / columns};
        constexpr Colour colours[] = {{180, 60, 60}, {60, 180, 60}, {60, 60, 180}};
        PaintCheckers(picture, cells[chart], {}, 0, colours[AxisOfClass(classes[chart])]);
    }
    std::vector<MapBounds> bounds(classes.size());
    std::vector<int> cellOf;
    for (const ObjectFace& face : object.faces) {
        cellOf.push_back(face.tag);
        for (const Vec2& map : face.map) {
            bounds[face.tag].Widen(map);
        }
    }
    MapToCells(object, bounds, cells, cellOf, picture);
    FinishButcher(object, texture);
    return picture;
}

ImageBuffer MappingButcherSixFaces(Object3D& object, int texture) {
    constexpr int cellSide = 1024, columns = 3, rows = 2;
    ImageBuffer picture;
    if (object.faces.empty() || !CreateImage(picture, columns * cellSide, rows * cellSide)) {
        return {};
    }
    // Flat objects show more of themselves along their shortest side.
    constexpr float usual = 0.9f, wide = 0.6f;
    const ObjectBounds box = VertexBounds(object);
    const Vec3 size = box.max - box.min;
    const Vec3 thresholds = {size.x < size.y && size.x < size.z ? wide : usual,
                             size.y < size.x && size.y < size.z ? wide : usual,
                             size.z < size.x && size.z < size.y ? wide : usual};
    const std::vector<int> classes = CutAlongAxes(object, thresholds);

    std::array<PixelRectangle, classCount> cells;
    for (int i = 0; i < classCount; i++) {
        const int x = i % columns * cellSide, y = i / columns * cellSide;
        cells[i] = {x, y, x + cellSide, y + cellSide};
        constexpr Colour colours[] = {{255, 127, 127}, {127, 255, 127}, {127, 127, 255}};
        Colour colour = colours[AxisOfClass(i)];
        for (uint8_t& channel : colour) {
            channel = static_cast<uint8_t>(i < 3 ? channel / 2 : channel);
        }
        PaintCheckers(picture, cells[i], {}, 0, colour);
    }
    std::array<MapBounds, classCount> bounds;
    std::vector<int> cellOf;
    for (const ObjectFace& face : object.faces) {
        cellOf.push_back(classes[face.tag]);
        for (const Vec2& map : face.map) {
            bounds[cellOf.back()].Widen(map);
        }
    }
    MapToCells(object, bounds, cells, cellOf, picture);
    FinishButcher(object, texture);
    return picture;
}

ImageBuffer TextureGroupCheckers(Object3D& object, int texture, RandomGenerator& random) {
    constexpr int checkerSize = 32, squareSize = 8;
    const KeptNormals kept(object);
    // All parts count, whatever is selected.
    std::vector<int16_t> marks;
    for (ObjectFace& face : object.faces) {
        marks.push_back(std::exchange(face.mark, int16_t{0}));
    }
    const int end = TagConnectedPartsWelded(object);
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].mark = marks[i];
    }
    if (end < 2) {
        return {};
    }
    const std::optional<AtlasLayout> layout = PackRectangles(
        std::vector<PictureSize>(end - 1, {checkerSize, checkerSize}), {.border = 0});
    ImageBuffer atlas = layout ? PaintCharts(*layout, squareSize, random) : ImageBuffer();
    if (atlas.pixels.empty()) {
        return atlas;
    }

    // A part whose texture repeats is scaled down to one repeat, so that it stays on its checker.
    CopyVertexMapsToFaces(object);
    std::vector<bool> repeats(end);
    std::vector<MapBounds> bounds(end);
    std::vector<std::array<Vec2, 3>> before;
    for (ObjectFace& face : object.faces) {
        before.push_back(face.map);
        for (const Vec2& map : face.map) {
            bounds[face.tag].Widen(map);
        }
        const PictureSize reach = MoveToFirstRepeat(face);
        repeats[face.tag] = repeats[face.tag] || reach.width > 1 || reach.height > 1;
    }
    for (int i = 0; i < FaceCount(object); i++) {
        ObjectFace& face = object.faces[i];
        for (int corner = 0; corner < 3 && repeats[face.tag]; corner++) {
            face.map[corner] = bounds[face.tag].Relative(before[i][corner]);
        }
    }
    RemapUvsToPackedAtlas(object, *layout, PicturesByTag(object), texture);
    ClearTags(object);
    return atlas;
}
