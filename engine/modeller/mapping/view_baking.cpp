#include "engine/modeller/mapping/view_baking.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cassert>
#include <cmath>
#include <limits>
#include <vector>

#include "engine/geometry/point_tree.h"
#include "engine/image/software_raster.h"
#include "engine/image/texture_texels.h"
#include "engine/mesh/face_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/mapping/charts.h"
#include "engine/modeller/mapping/texture_atlas.h"
#include "platform/jobs/jobs.h"

namespace {

// A chart as it is looked at: x and y in pixels.
struct ChartView {
    ChartPlane plane;
    int columns = 0, rows = 0;
    float front = 0; // along the plane's normal: what lies farther out isn't seen

    Vec3 Seen(const Vec3& p) const {
        const Vec3 way = p - plane.origin;
        return {Vec3Dot(way, plane.uDirection) * static_cast<float>(columns) / plane.size.width,
                Vec3Dot(way, plane.vDirection) * static_cast<float>(rows) / plane.size.height,
                front - Vec3Dot(p, plane.normal)};
    }
    Vec3 PointAt(const Vec3& seen) const {
        const float height = front - seen.z - Vec3Dot(plane.origin, plane.normal);
        return plane.origin +
               plane.uDirection * (seen.x * plane.size.width / static_cast<float>(columns)) +
               plane.vDirection * (seen.y * plane.size.height / static_cast<float>(rows)) +
               plane.normal * height;
    }
};

// `reach` tells how far before the chart things are seen.
ChartView ViewChart(const Object3D& target, std::span<const int> faces, int size, float diagonal,
                    float reach) {
    ChartView view = {.plane = FitChartPlane(target, faces)};
    const float least = std::max(diagonal * 1e-5f, 1e-12f);
    view.plane.size = {std::max(view.plane.size.width, least),
                       std::max(view.plane.size.height, least)};

    // Larger charts get a little more than their share.
    constexpr float exponent = 1.17f;
    const int longest = std::max(2048, size);
    const auto pixelsOf = [&](float length) {
        const float share = std::pow(length / std::max(diagonal, least), exponent);
        return std::clamp(static_cast<int>(share * static_cast<float>(size)) + 1, 4, longest);
    };
    view.columns = pixelsOf(view.plane.size.width);
    view.rows = pixelsOf(view.plane.size.height);

    float nearest = -INFINITY;
    for (const int i : faces) {
        for (const Vec3& p : FaceCorners(target, target.faces[i])) {
            nearest = std::max(nearest, Vec3Dot(p, view.plane.normal));
        }
    }
    view.front = nearest + std::max(reach, least);
    return view;
}

float DepthOf(const Object3D& target, std::span<const int> faces, const Vec3& normal) {
    float low = INFINITY, high = -INFINITY;
    for (const int i : faces) {
        for (const Vec3& p : FaceCorners(target, target.faces[i])) {
            low = std::min(low, Vec3Dot(p, normal));
            high = std::max(high, Vec3Dot(p, normal));
        }
    }
    return high - low;
}

RasterTriangle SeenTriangle(const ChartView& view, const Object3D& object, const ObjectFace& face) {
    const std::array<Vec3, 3> corners = FaceCorners(object, face);
    return {{view.Seen(corners[0]), view.Seen(corners[1]), view.Seen(corners[2])},
            VertexMaps(object, face)};
}

// What a chart's picture shows lies between its sides, and a pixel more for rounding.
std::array<ProbeLayer, 2> LayersOfView(const ChartView& view) {
    const auto layerOf = [&](const Vec3& direction, double length, int pixels) {
        const Vec3& origin = view.plane.origin;
        const double from = double{origin.x} * direction.x + double{origin.y} * direction.y +
                            double{origin.z} * direction.z;
        const double pixel = length / pixels;
        return ProbeLayer{direction, from - pixel, from + length + pixel};
    };
    return {layerOf(view.plane.uDirection, view.plane.size.width, view.columns),
            layerOf(view.plane.vDirection, view.plane.size.height, view.rows)};
}

// Empty; nothing is too far away for it.
SoftwareRaster MakeViewRaster(int columns, int rows) {
    SoftwareRaster raster = MakeRaster(columns, rows);
    ClearRaster(raster, 0, std::numeric_limits<float>::max());
    return raster;
}

struct ChartPicture {
    ChartView view;
    ImageBuffer picture;
    std::vector<int> bones; // of each pixel; -1: none
};

void DrawSource(const Object3D& source, const FaceTree& tree, const PictureOfTexture& pictureOf,
                bool withBones, ChartPicture& chart) {
    SoftwareRaster colours = MakeViewRaster(chart.view.columns, chart.view.rows);
    SoftwareRaster faces = withBones ? colours : SoftwareRaster();
    constexpr float far = std::numeric_limits<float>::max();
    const ProbeBox everywhere = {{-far, -far, -far}, {far, far, far}};
    for (const int i : FindFacesInBox(tree, everywhere, LayersOfView(chart.view))) {
        const ObjectFace& face = source.faces[i];
        RasterTriangle triangle = SeenTriangle(chart.view, source, face);
        colours.texture = pictureOf(face.nt);
        RasterizeTriangle(colours, triangle, RasterPaint::CutOut);
        if (withBones) {
            triangle.id = i + 1;
            RasterizeTriangle(faces, triangle, RasterPaint::Id);
        }
    }
    for (const RasterCell& cell : faces.cells) {
        chart.bones.push_back(cell.id > 0 ? source.vertices[source.faces[cell.id - 1].n0].bones[0]
                                          : -1);
    }
    chart.picture = RasterPicture(colours);

    // Transparent pixels take the colours beside them, which show where the texture is filtered.
    TexelMask mask = MakeTexelMask(chart.view.columns, chart.view.rows);
    for (size_t i = 0; i < mask.texels.size(); i++) {
        mask.texels[i] = chart.picture.pixels[4 * i + 3] != 0 ? 255 : 0;
    }
    const std::vector<uint8_t> painted = mask.texels;
    FillChartGaps(chart.picture, mask, 8);
    for (size_t i = 0; i < painted.size(); i++) {
        if (painted[i] == 0) {
            chart.picture.pixels[4 * i + 3] = 0;
        }
    }
}

void TakeBones(Object3D& target, std::span<const int> faces, const ChartPicture& chart) {
    const ChartView& view = chart.view;
    for (const int i : faces) {
        for (int corner = 0; corner < 3; corner++) {
            const Vec2 map = target.faces[i].map[corner];
            const int column = std::clamp(
                static_cast<int>(map.x * static_cast<float>(view.columns)), 0, view.columns - 1);
            const int row = std::clamp(static_cast<int>(map.y * static_cast<float>(view.rows)), 0,
                                       view.rows - 1);
            const int bone = chart.bones[static_cast<size_t>(row) * view.columns + column];
            if (bone >= 0) {
                ObjectVertex& vertex = target.vertices[Corner(target.faces[i], corner)];
                vertex.bones = {static_cast<uint16_t>(bone), 0, 0, 0};
                vertex.weights = {1, 0, 0, 0};
            }
        }
    }
}

// The faces' places on their chart's picture, 0 to 1.
void MapChart(Object3D& target, std::span<const int> faces, const ChartView& view) {
    for (const int face : faces) {
        const std::array<Vec3, 3> corners = FaceCorners(target, target.faces[face]);
        for (int corner = 0; corner < 3; corner++) {
            const Vec3 seen = view.Seen(corners[corner]);
            target.faces[face].map[corner] = {seen.x / static_cast<float>(view.columns),
                                              seen.y / static_cast<float>(view.rows)};
        }
    }
}

float DiagonalOf(const Object3D& object) {
    const ObjectBounds box = VertexBounds(object);
    return Vec3Length(box.max - box.min);
}

// ---- What lies at the surface

struct SurfaceChart {
    ChartView view;
    ImageBuffer picture;
    std::vector<float> heights; // of each pixel; NaN: unknown
    bool hasColours = false;
};

// The faces of the source that may show on the chart.
std::vector<int> FacesNearChart(const Object3D& target, std::span<const int> faces,
                                const FaceTree& source, const ChartView& view, float reach) {
    Vec3 low = FaceCorners(target, target.faces[faces[0]])[0], high = low;
    for (const int i : faces) {
        for (const Vec3& p : FaceCorners(target, target.faces[i])) {
            low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
            high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
        }
    }
    return FindFacesInBox(source,
                          {{low.x - reach, low.y - reach, low.z - reach},
                           {high.x + reach, high.y + reach, high.z + reach}},
                          LayersOfView(view));
}

// First the faces that look the same way as the chart, then the others where nothing is yet.
void DrawNearest(const SurfaceBake& bake, const ChartView& view, std::span<const int> faces,
                 SoftwareRaster& raster) {
    for (const bool fromBehind : {false, true}) {
        SoftwareRaster side = MakeViewRaster(raster.width, raster.height);
        side.surface = raster.surface;
        for (const int i : faces) {
            const ObjectFace& face = bake.source->faces[i];
            RasterTriangle triangle = SeenTriangle(view, *bake.source, face);
            if (fromBehind) {
                std::swap(triangle.corners[1], triangle.corners[2]);
                std::swap(triangle.map[1], triangle.map[2]);
            }
            side.texture = bake.pictureOf ? bake.pictureOf(face.nt) : nullptr;
            RasterizeTriangle(side, triangle, RasterPaint::CutOut);
        }
        for (size_t i = 0; i < raster.cells.size(); i++) {
            if (raster.cells[i].id == 0) {
                raster.cells[i] = side.cells[i];
            }
        }
    }
}

// A third of what was there before, but where the new picture is black.
void MixInPrevious(const SurfaceBake& bake, const ChartView& view, std::span<const int> faces,
                   ImageBuffer& picture) {
    SoftwareRaster before = MakeViewRaster(view.columns, view.rows);
    before.texture = bake.previousPicture;
    for (const int i : faces) {
        const ObjectFace& face = bake.previous->faces[i];
        RasterTriangle triangle = SeenTriangle(view, *bake.previous, face);
        triangle.map = face.map;
        RasterizeTriangle(before, triangle, RasterPaint::Blend);
    }
    const ImageBuffer old = RasterPicture(before);
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        constexpr int nearlyBlack = 10;
        uint8_t* pixel = &picture.pixels[i];
        if (old.pixels[i + 3] != 0 && *std::max_element(pixel, pixel + 3) >= nearlyBlack) {
            for (int channel = 0; channel < 3; channel++) {
                pixel[channel] =
                    static_cast<uint8_t>((old.pixels[i + channel] + 2 * pixel[channel]) / 3);
            }
        }
    }
}

// False: the chart covers pixels, but nothing within reach has colours for them.
bool DrawSurfaceChart(const Object3D& target, std::span<const int> faces, const SurfaceBake& bake,
                      const FaceTree& source, float reach, SurfaceChart& chart) {
    const ChartView& view = chart.view;
    SoftwareRaster own =
        MakeViewRaster(view.columns, view.rows); // the numbers of the target's faces
    for (const int i : faces) {
        RasterTriangle triangle = SeenTriangle(view, target, target.faces[i]);
        triangle.id = i + 1;
        RasterizeTriangle(own, triangle, RasterPaint::Id);
    }
    SoftwareRaster colours = MakeViewRaster(view.columns, view.rows);
    colours.surface = &own;
    if (bake.source != nullptr) {
        DrawNearest(bake, view, FacesNearChart(target, faces, source, view, reach), colours);
    }
    chart.picture = RasterPicture(colours);
    TexelMask mask = MakeTexelMask(view.columns, view.rows);
    chart.heights.assign(bake.withHeights ? mask.texels.size() : 0, NAN);
    for (size_t i = 0; i < mask.texels.size(); i++) {
        const float height = own.cells[i].depth - colours.cells[i].depth;
        const bool isCovered = own.cells[i].id != 0;
        const bool isNear = colours.cells[i].id != 0 && std::fabs(height) <= reach;
        mask.texels[i] = isCovered && isNear ? 255 : 0;
        if (bake.withHeights && mask.texels[i] != 0) {
            chart.heights[i] = height;
        }
        if (isCovered && bake.colourAt) {
            const float column = static_cast<float>(i % view.columns) + 0.5f;
            const float row = static_cast<float>(i / view.columns) + 0.5f;
            const ObjectFace& face = target.faces[own.cells[i].id - 1];
            if (const auto colour =
                    bake.colourAt(view.PointAt({column, row, own.cells[i].depth}), face.normal)) {
                std::ranges::copy(*colour, chart.picture.pixels.begin() + 4 * i);
                mask.texels[i] = 255;
            }
        }
    }
    if (bake.previous != nullptr && bake.previousPicture != nullptr) {
        MixInPrevious(bake, view, faces, chart.picture);
    }
    chart.hasColours = std::ranges::any_of(mask.texels, [](uint8_t texel) { return texel; });
    const bool isEmpty = std::ranges::none_of(own.cells, &RasterCell::id);
    FillChartGaps(chart.picture, mask, -1);
    return chart.hasColours || isEmpty;
}

// The colours at the vertices of the source, for what closes its holes.
class VertexColours {
public:
    explicit VertexColours(const SurfaceBake& bake)
        : source(*bake.source), pictureOf(bake.pictureOf), faceAt(source.vertices.size()) {
        // Vertices without faces have no colour, and are never found.
        std::vector<Vec3> places(source.vertices.size(), Vec3{NAN, NAN, NAN});
        for (const ObjectFace& face : source.faces) {
            for (const int vertex : {face.n0, face.n1, face.n2}) {
                places[vertex] = Position(source.vertices[vertex]);
                faceAt[vertex] = &face;
            }
        }
        tree = NearestPointTree(places);
    }

    // Each pixel takes that of the nearest vertex.
    void Paint(const ChartView& view, float depth, ImageBuffer& picture) const {
        for (int i = 0; i < view.columns * view.rows; i++) {
            const Vec3 seen = {static_cast<float>(i % view.columns) + 0.5f,
                               static_cast<float>(i / view.columns) + 0.5f, depth};
            const int vertex = tree.Nearest(view.PointAt(seen));
            const ObjectFace* face = vertex >= 0 ? faceAt[vertex] : nullptr;
            const ImageBuffer* texture = face && pictureOf ? pictureOf(face->nt) : nullptr;
            uint8_t* pixel = &picture.pixels[size_t{4} * i];
            std::fill_n(pixel, 4, uint8_t{255});
            if (texture != nullptr && !texture->pixels.empty()) {
                const ObjectVertex& nearest = source.vertices[vertex];
                std::copy_n(TexelAt(*texture, {nearest.u, nearest.v}), 3, pixel);
            }
        }
    }

private:
    const Object3D& source;
    const PictureOfTexture& pictureOf;
    std::vector<const ObjectFace*> faceAt;
    NearestPointTree tree = NearestPointTree({});
};

// Unknown heights are those beside them, so that charts have no steps at their borders.
ImageBuffer GreyHeights(const SurfaceChart& chart, float low, float high) {
    ImageBuffer colours, picture;
    if (!CreateImage(colours, chart.view.columns, chart.view.rows) ||
        !CreateImage(picture, chart.view.columns, chart.view.rows, true)) {
        return picture;
    }
    TexelMask known = MakeTexelMask(chart.view.columns, chart.view.rows);
    for (size_t i = 0; i < chart.heights.size(); i++) {
        const bool isKnown = !std::isnan(chart.heights[i]);
        known.texels[i] = isKnown ? 255 : 0;
        colours.pixels[4 * i] = QuantizedHeight(isKnown ? chart.heights[i] : 0, low, high);
    }
    FillChartGaps(colours, known, -1);
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        picture.pixels[i] = colours.pixels[4 * i];
    }
    return picture;
}

} // namespace

ImageBuffer BakeProjectedTexture(Object3D& target, const Object3D& source,
                                 const PictureOfTexture& pictureOf, const ProjectedBake& options,
                                 int texture) {
    assert(options.size > 0 && IsSoundMesh(target) && IsSoundMesh(source));
    const int end = TagFlatCharts(target);
    if (end == 1) {
        return {};
    }
    const GroupedNumbers faces = FacesByTag(target, end);
    const float diagonal = DiagonalOf(target);
    std::vector<ChartPicture> charts(end - 1);
    const FaceTree tree = BuildFaceTree(source, FacePositions::Stored);
    ParallelFor(end - 1, 1, [&](int i, int) {
        const Vec3 normal = FitChartPlane(target, faces[i + 1]).normal;
        const float reach =
            std::max(options.reach, 0.02f * diagonal + DepthOf(target, faces[i + 1], normal));
        charts[i].view = ViewChart(target, faces[i + 1], options.size, diagonal, reach);
        DrawSource(source, tree, pictureOf, options.withBones, charts[i]);
        MapChart(target, faces[i + 1], charts[i].view);
    });

    std::vector<PictureSize> sizes;
    for (const ChartPicture& chart : charts) {
        sizes.push_back({chart.view.columns, chart.view.rows});
    }
    const std::optional<AtlasLayout> layout = PackRectangles(sizes);
    ImageBuffer atlas = layout ? MakeAtlasPicture(*layout) : ImageBuffer();
    if (atlas.pixels.empty()) {
        return atlas;
    }
    for (int i = 0; i < end - 1; i++) {
        CopyIntoAtlas(charts[i].picture, *layout, i, atlas, AtlasBorder::Stretched);
        if (options.withBones) {
            TakeBones(target, faces[i + 1], charts[i]);
        }
    }
    RemapUvsToPackedAtlas(target, *layout, PicturesByTag(target), texture);
    for (ObjectFace& face : target.faces) {
        face.tag = 0;
    }
    return atlas;
}

BakedSurface BakeSurface(Object3D& target, const SurfaceBake& bake, int texture) {
    assert(bake.size > 0 && IsSoundMesh(target));
    assert(bake.previous == nullptr || bake.previousPicture != nullptr);
    const int end = TagFlatCharts(target);
    if (end == 1) {
        return {};
    }
    const GroupedNumbers faces = FacesByTag(target, end);
    const float diagonal = DiagonalOf(target), reach = diagonal / 20;
    std::vector<SurfaceChart> charts(end - 1);

    // Smaller pictures when the largest atlas can't take them.
    std::optional<AtlasLayout> layout;
    for (int size = bake.size; size >= 16 && !layout; size /= 2) {
        std::vector<PictureSize> sizes;
        for (int i = 0; i < end - 1; i++) {
            if (IsCancelled(bake.control)) {
                return {};
            }
            charts[i].view = ViewChart(target, faces[i + 1], size, diagonal, reach);
            sizes.push_back({charts[i].view.columns, charts[i].view.rows});
        }
        layout = PackRectangles(sizes);
    }
    BakedSurface baked;
    baked.picture = layout ? MakeAtlasPicture(*layout) : ImageBuffer();
    if (baked.picture.pixels.empty()) {
        return {};
    }
    const FaceTree source =
        bake.source != nullptr ? BuildFaceTree(*bake.source, FacePositions::Stored) : FaceTree();
    std::atomic<int> done = 0;
    ParallelFor(end - 1, 1, [&](int i, int) {
        if (IsCancelled(bake.control)) {
            return;
        }
        // Coarse meshes lie far from what they were built from, but no farther than this. What has
        // nothing before it, such as the underside of land, would look for long.
        float chartReach = reach;
        while (!DrawSurfaceChart(target, faces[i + 1], bake, source, chartReach, charts[i]) &&
               bake.source != nullptr && chartReach < diagonal / 4 && !IsCancelled(bake.control)) {
            charts[i].view.front += chartReach;
            chartReach *= 2;
        }
        if (charts[i].hasColours || bake.source == nullptr) {
            CopyIntoAtlas(charts[i].picture, *layout, i, baked.picture, AtlasBorder::Stretched);
            charts[i].picture = {};
        }
        ReportProgress(bake.control, static_cast<float>(++done) / static_cast<float>(end - 1));
    });
    if (bake.source != nullptr && !std::ranges::all_of(charts, &SurfaceChart::hasColours)) {
        const VertexColours colours(bake);
        ParallelFor(end - 1, 1, [&](int i, int) {
            if (!charts[i].hasColours && !IsCancelled(bake.control)) {
                const ChartView& view = charts[i].view;
                const Vec3 corner = FaceCorners(target, target.faces[faces[i + 1][0]])[0];
                colours.Paint(view, view.Seen(corner).z, charts[i].picture);
                CopyIntoAtlas(charts[i].picture, *layout, i, baked.picture, AtlasBorder::Stretched);
                charts[i].picture = {};
            }
        });
    }
    if (IsCancelled(bake.control)) {
        return {};
    }

    if (bake.withHeights) {
        float low = 0, high = 0;
        for (const SurfaceChart& chart : charts) {
            for (const float height : chart.heights) {
                low = std::isnan(height) ? low : std::min(low, height);
                high = std::isnan(height) ? high : std::max(high, height);
            }
        }
        baked.heights = MakeAtlasPicture(*layout, true);
        for (int i = 0; i < end - 1 && !baked.heights.pixels.empty(); i++) {
            CopyIntoAtlas(GreyHeights(charts[i], low, high), *layout, i, baked.heights,
                          AtlasBorder::Stretched);
        }
    }
    for (int i = 0; i < end - 1; i++) {
        MapChart(target, faces[i + 1], charts[i].view);
    }
    RemapUvsToPackedAtlas(target, *layout, PicturesByTag(target), texture);
    for (ObjectFace& face : target.faces) {
        face.tag = 0;
    }
    return baked;
}

uint8_t QuantizedHeight(float height, float low, float high) {
    return high > low
               ? static_cast<uint8_t>(255 * (std::clamp(height, low, high) - low) / (high - low))
               : 0;
}
