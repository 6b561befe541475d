#include "engine/modeller/mapping/view_baking.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "engine/image/software_raster.h"
#include "engine/mesh/measures.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/mapping/charts.h"
#include "engine/modeller/mapping/texture_atlas.h"
#include "platform/jobs/jobs.h"

namespace {

// A chart as it is looked at: x and y in pixels, z from 1 to 2 over the chart's own depth.
struct ChartView {
    ChartPlane plane;
    int columns = 0, rows = 0;
    float front = 0, depth = 1; // along the plane's normal, from the nearest place on

    Vec3 Seen(const Vec3& p) const {
        const Vec3 way = p - plane.origin;
        return {Vec3Dot(way, plane.uDirection) * static_cast<float>(columns) / plane.size.width,
                Vec3Dot(way, plane.vDirection) * static_cast<float>(rows) / plane.size.height,
                (front - Vec3Dot(p, plane.normal)) / depth + 1};
    }
};

ChartView ViewChart(const Object3D& target, std::span<const int> faces, int size, float diagonal) {
    ChartView view = {.plane = FitChartPlane(target, faces)};
    const float least = std::max(diagonal * 1e-5f, 1e-12f);
    view.plane.size = {std::max(view.plane.size.width, least),
                       std::max(view.plane.size.height, least)};

    // Larger charts get a little more than their share.
    constexpr float exponent = 1.17f;
    constexpr int longest = 2048;
    const auto pixelsOf = [&](float length) {
        const float share = std::pow(length / std::max(diagonal, least), exponent);
        return std::clamp(static_cast<int>(share * static_cast<float>(size)) + 1, 4, longest);
    };
    view.columns = pixelsOf(view.plane.size.width);
    view.rows = pixelsOf(view.plane.size.height);

    const float margin = std::max(0.01f * diagonal, least);
    float near = -INFINITY, far = INFINITY;
    for (const int i : faces) {
        for (const Vec3& p : FaceCorners(target, target.faces[i])) {
            near = std::max(near, Vec3Dot(p, view.plane.normal));
            far = std::min(far, Vec3Dot(p, view.plane.normal));
        }
    }
    view.front = near + margin;
    view.depth = view.front - far + margin;
    return view;
}

struct ChartPicture {
    ChartView view;
    ImageBuffer picture;
    std::vector<int> bones; // of each pixel; -1: none
};

void DrawSource(const Object3D& source, const PictureOfTexture& pictureOf, bool withBones,
                ChartPicture& chart) {
    SoftwareRaster colours = MakeRaster(chart.view.columns, chart.view.rows);
    SoftwareRaster faces = withBones ? colours : SoftwareRaster();
    std::vector<Vec3> seen(source.vertices.size());
    std::ranges::transform(source.vertices, seen.begin(), [&](const ObjectVertex& vertex) {
        return chart.view.Seen(Position(vertex));
    });
    for (int i = 0; i < FaceCount(source); i++) {
        const ObjectFace& face = source.faces[i];
        RasterTriangle triangle = {{seen[face.n0], seen[face.n1], seen[face.n2]},
                                   VertexMaps(source, face)};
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

} // namespace

ImageBuffer BakeProjectedTexture(Object3D& target, const Object3D& source,
                                 const PictureOfTexture& pictureOf, const ProjectedBake& options,
                                 int texture) {
    constexpr float threshold = 0.985f;
    const int end = TagNormalCharts(target, threshold, false);
    if (end == 1) {
        return {};
    }
    const GroupedNumbers faces = FacesByTag(target, end);
    const ObjectBounds box = VertexBounds(target);
    const float diagonal = Vec3Length(box.max - box.min);
    std::vector<ChartPicture> charts(end - 1);
    std::vector<int> pictures(target.faces.size());
    ParallelFor(end - 1, 1, [&](int i, int) {
        charts[i].view = ViewChart(target, faces[i + 1], options.size, diagonal);
        DrawSource(source, pictureOf, options.withBones, charts[i]);
        const ChartView& view = charts[i].view;
        for (const int face : faces[i + 1]) {
            const std::array<Vec3, 3> corners = FaceCorners(target, target.faces[face]);
            for (int corner = 0; corner < 3; corner++) {
                const Vec3 seen = view.Seen(corners[corner]);
                target.faces[face].map[corner] = {seen.x / static_cast<float>(view.columns),
                                                  seen.y / static_cast<float>(view.rows)};
            }
            pictures[face] = i;
        }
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
    RemapUvsToPackedAtlas(target, *layout, pictures, texture);
    for (ObjectFace& face : target.faces) {
        face.tag = 0;
    }
    return atlas;
}
