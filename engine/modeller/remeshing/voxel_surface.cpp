#include "engine/modeller/remeshing/voxel_surface.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>

#include "engine/geometry/iso_surface.h"
#include "engine/mesh/face_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/modelling/extrusion.h"
#include "engine/modeller/remeshing/surface_colours.h"
#include "engine/modeller/remeshing/surface_shrinking.h"

namespace {

constexpr float gridMargin = 0.2f;

// ---- Smoothing

// Weights of a point's own value and of those beside it, by how many of x, y and z differ.
constexpr std::array<int, 4> blurWeights = {500, 50, 29, 13};
constexpr int blurTotal =
    blurWeights[0] + 6 * blurWeights[1] + 12 * blurWeights[2] + 8 * blurWeights[3];

// Points at the border of the grid become 0, so that the surface is closed.
std::vector<uint8_t> Blur(const std::vector<uint8_t>& inside, int n, JobControl* control) {
    std::vector<uint8_t> field(inside.size());
    const auto rowAt = [&](int y, int z) { return &inside[(static_cast<size_t>(z) * n + y) * n]; };
    ParallelFor(n - 2, 1, [&](int layer, int) {
        if (IsCancelled(control)) {
            return;
        }
        std::vector<int> beside(n), diagonal(n);
        const int z = layer + 1;
        for (int y = 1; y < n - 1; y++) {
            const uint8_t *own = rowAt(y, z), *up = rowAt(y - 1, z), *down = rowAt(y + 1, z),
                          *front = rowAt(y, z - 1), *back = rowAt(y, z + 1),
                          *frontUp = rowAt(y - 1, z - 1), *frontDown = rowAt(y + 1, z - 1),
                          *backUp = rowAt(y - 1, z + 1), *backDown = rowAt(y + 1, z + 1);
            int any = 0;
            for (int x = 0; x < n; x++) {
                beside[x] = up[x] + down[x] + front[x] + back[x];
                diagonal[x] = frontUp[x] + frontDown[x] + backUp[x] + backDown[x];
                any |= own[x] | beside[x] | diagonal[x];
            }
            if (any == 0) {
                continue;
            }
            uint8_t* target = &field[(static_cast<size_t>(z) * n + y) * n];
            for (int x = 1; x < n - 1; x++) {
                const int sum = blurWeights[0] * own[x] +
                                blurWeights[1] * (own[x - 1] + own[x + 1] + beside[x]) +
                                blurWeights[2] * (beside[x - 1] + beside[x + 1] + diagonal[x]) +
                                blurWeights[3] * (diagonal[x - 1] + diagonal[x + 1]);
                target[x] = static_cast<uint8_t>(sum / blurTotal);
            }
        }
    });
    return field;
}

// ---- Sheets

struct Facing {
    Vec3 front;     // the sum of the faces' normals, twice their area long
    float area = 0; // twice that of all faces
};

Facing FindFacing(const Object3D& mesh) {
    Facing facing;
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        const Vec3 normal = Cross(c - a, b - a);
        facing.front += normal;
        facing.area += Vec3Length(normal);
    }
    return facing;
}

} // namespace

bool IsSheet(const Object3D& mesh) {
    constexpr float leastOneSided = 0.6f; // part of the area; half a ball has 0.5
    const Facing facing = FindFacing(mesh);
    return Vec3Length(facing.front) > leastOneSided * facing.area;
}

std::unique_ptr<Object3D> BodyOfSheet(const Object3D& sheet, int n) {
    constexpr float cells = 3;
    const Vec3 cell = GridAround(sheet, n, gridMargin).step;
    const float thickness = cells * std::max({cell.x, cell.y, cell.z});
    Vec3 front = FindFacing(sheet).front;
    Vec3Normalize(front);
    std::unique_ptr<Object3D> body = DuplicateObject3D(sheet), back = DuplicateObject3D(sheet);
    for (ObjectFace& face : body->faces) {
        face.mark = 1;
    }
    ExtrudeFaces(*body);
    InvertFaceOrientation(*back, true);
    for (ObjectVertex& vertex : back->vertices) {
        vertex.keyFlag = 0;
    }
    MergeObjectInto(*body, back.get());
    for (ObjectVertex& vertex : body->vertices) {
        if (vertex.keyFlag == 0) {
            SetPosition(vertex, Position(vertex) - front * thickness);
        }
    }
    return body;
}

std::unique_ptr<Object3D> BuildVoxelSurface(const Object3D& mesh, const VoxelSurface& options,
                                            JobControl* control) {
    assert(options.n > 2 && IsSoundMesh(mesh));
    constexpr float latticeCell = 2;
    constexpr float level = 15.1f; // keeps thin parts; the surface lies outside of the mesh
    const VoxelGrid grid = GridAround(mesh, options.n, gridMargin);
    const VoxelisedMesh voxels = VoxeliseByAxisRays(mesh, grid, control);
    const std::vector<uint8_t> inside = CountInside(voxels, grid, options.vote, control);
    if (inside.empty()) {
        return nullptr;
    }
    const std::vector<uint8_t> field = Blur(inside, grid.n, control);
    std::unique_ptr<Object3D> surface = PolygonizeIsoSurface(
        {.field = field, .n = grid.n, .level = level, .cellSize = latticeCell}, control);
    if (surface == nullptr || surface->faces.empty() || IsCancelled(control)) {
        return nullptr;
    }
    ShrinkOntoMesh(*surface, mesh, grid, control);
    for (ObjectVertex& vertex : surface->vertices) {
        SetPosition(vertex, grid.ToObject(Position(vertex)));
    }
    if (!voxels.facesOutward) {
        InvertFaceOrientation(*surface, false);
    }
    ComputeVertexNormals(*surface);
    surface->changed = true;
    return IsCancelled(control) ? nullptr : std::move(surface);
}

ImageBuffer PaintSphericalColours(const Object3D& mesh, int size,
                                  const PictureOfTexture& pictureOf) {
    ImageBuffer picture;
    if (!CreateImage(picture, size, size)) {
        return picture;
    }
    constexpr float pi = std::numbers::pi_v<float>;
    constexpr int samplesPerSide = 2; // of a pixel
    const FaceTree tree = BuildFaceTree(mesh, FacePositions::Stored);
    const float outside = ObjectRadius(mesh) * 1.01f;
    TexelMask seen = MakeTexelMask(size, size);
    ParallelFor(size, 1, [&](int row, int) {
        for (int column = 0; column < size; column++) {
            std::array<int, 3> sum = {};
            int count = 0;
            for (int sample = 0; sample < samplesPerSide * samplesPerSide; sample++) {
                const auto at = [&](int pixel, int part) {
                    const float within =
                        (static_cast<float>(part) + 0.5f) / static_cast<float>(samplesPerSide);
                    return (static_cast<float>(pixel) + within) / static_cast<float>(size);
                };
                const float turn = at(column, sample % samplesPerSide) * 2 * pi;
                const float rise = (at(row, sample / samplesPerSide) - 0.5f) * pi;
                const Vec3 direction = {std::cos(rise) * std::sin(turn), std::sin(rise),
                                        std::cos(rise) * std::cos(turn)};
                const FaceMeeting hit =
                    FindNearestFace(tree, MakeFaceProbe(direction * outside, {}));
                if (hit.face < 0) {
                    continue;
                }
                const ObjectFace& face = mesh.faces[hit.face];
                const TexelColour colour =
                    SampleFaceTexel(mesh, face, direction * (outside - hit.distance),
                                    pictureOf ? pictureOf(face.nt) : nullptr)
                        .colour;
                for (int channel = 0; channel < 3; channel++) {
                    sum[channel] += colour[channel];
                }
                count++;
            }
            const size_t pixel = static_cast<size_t>(row) * size + column;
            for (int channel = 0; channel < 3 && count > 0; channel++) {
                picture.pixels[pixel * 4 + channel] = static_cast<uint8_t>(sum[channel] / count);
            }
            seen.texels[pixel] = count > 0 ? 255 : 0;
        }
    });
    FillChartGaps(picture, seen, -1);
    FillImageAlpha(picture, 255);
    return picture;
}
