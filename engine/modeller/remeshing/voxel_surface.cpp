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
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/remeshing/surface_colours.h"

namespace {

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

// ---- Back onto the mesh

// The level keeps thin parts, and lies this many steps outside of thick ones.
constexpr float level = 15.1f, swelling = 1.15f;

// Over creases and holes some vertices meet the mesh far away, or not at all. They go as far as
// their neighbours do.
void EvenOutWays(const Object3D& surface, std::vector<float>& ways) {
    constexpr int rounds = 12;
    constexpr float largestStep = 0.4f;
    std::vector<float> sums(ways.size());
    std::vector<int> counts(ways.size());
    for (int round = 0; round < rounds; round++) {
        std::ranges::fill(sums, 0.0f);
        std::ranges::fill(counts, 0);
        for (const ObjectFace& face : surface.faces) {
            for (int corner = 0; corner < 3; corner++) {
                const float way = ways[Corner(face, (corner + 1) % 3)];
                const int vertex = Corner(face, corner);
                if (!std::isnan(way)) {
                    sums[vertex] += way;
                    counts[vertex]++;
                }
            }
        }
        for (size_t i = 0; i < ways.size(); i++) {
            if (counts[i] > 0) {
                const float mean = sums[i] / static_cast<float>(counts[i]);
                ways[i] = std::isnan(ways[i])
                              ? mean
                              : std::clamp(ways[i], mean - largestStep, mean + largestStep);
            }
        }
    }
    std::ranges::replace_if(
        ways, [](float way) { return std::isnan(way); }, swelling);
}

// Neighbours go nearly the same way, so that creases don't pull them apart.
std::vector<Vec3> EvenNormals(const Object3D& surface) {
    constexpr int rounds = 3;
    std::vector<Vec3> normals, sums;
    for (const ObjectVertex& vertex : surface.vertices) {
        normals.push_back(vertex.normal);
    }
    for (int round = 0; round < rounds; round++) {
        sums = normals;
        for (const ObjectFace& face : surface.faces) {
            const Vec3 sum = normals[face.n0] + normals[face.n1] + normals[face.n2];
            for (int corner = 0; corner < 3; corner++) {
                sums[Corner(face, corner)] += sum;
            }
        }
        for (Vec3& normal : sums) {
            Vec3Normalize(normal);
        }
        std::swap(normals, sums);
    }
    return normals;
}

// All in steps of the grid. Vertices go inward along their normals until they meet the mesh.
void ShrinkOntoMesh(Object3D& surface, const Object3D& mesh, const VoxelGrid& grid,
                    JobControl* control) {
    const FaceTree tree = BuildFaceTree(FaceCount(mesh), [&](int face) {
        std::array<Vec3, 3> corners = FaceCorners(mesh, mesh.faces[face]);
        for (Vec3& corner : corners) {
            corner = grid.ToGrid(corner);
        }
        return corners;
    });
    constexpr float before = 0.5f, behind = 2.2f;
    const std::vector<Vec3> normals = EvenNormals(surface);
    std::vector<Vec3> former(surface.vertices.size()), moved = former;
    std::vector<float> ways(surface.vertices.size(),
                            NAN); // how far each goes; NaN: it meets nothing
    ParallelFor(VertexCount(surface), 1024, [&](int begin, int end) {
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            const Vec3 place = former[i] = Position(surface.vertices[i]);
            const FaceProbe probe =
                MakeFaceProbe(place + normals[i] * before, place - normals[i] * behind);
            const FaceMeeting hit = FindNearestFace(tree, probe);
            ways[i] = hit.face >= 0 ? hit.distance - before : NAN;
        }
    });
    EvenOutWays(surface, ways);
    for (size_t i = 0; i < moved.size(); i++) {
        moved[i] = former[i] - normals[i] * ways[i];
    }

    // Where that would turn faces far, or fold them over, their vertices go to the middle of their
    // neighbours.
    const auto normalOf = [](const std::vector<Vec3>& places, const ObjectFace& face) {
        return Cross(places[face.n2] - places[face.n0], places[face.n1] - places[face.n0]);
    };
    constexpr int rounds = 8;
    std::vector<Vec3> sums(moved.size());
    std::vector<int> counts(moved.size());
    for (int round = 0; round < rounds; round++) {
        std::vector<char> isFolded(moved.size());
        for (const ObjectFace& face : surface.faces) {
            constexpr float leastCosine = 0.5f;
            const Vec3 was = normalOf(former, face), is = normalOf(moved, face);
            if (Vec3Dot(was, is) < leastCosine * Vec3Length(was) * Vec3Length(is)) {
                isFolded[face.n0] = isFolded[face.n1] = isFolded[face.n2] = 1;
            }
        }
        if (std::ranges::count(isFolded, 1) == 0) {
            break;
        }
        std::ranges::fill(sums, Vec3());
        std::ranges::fill(counts, 0);
        for (const ObjectFace& face : surface.faces) {
            for (int corner = 0; corner < 3; corner++) {
                const int vertex = Corner(face, corner);
                sums[vertex] += moved[Corner(face, (corner + 1) % 3)];
                counts[vertex]++;
            }
        }
        for (size_t i = 0; i < moved.size(); i++) {
            if (isFolded[i] != 0) {
                moved[i] = sums[i] * (1 / static_cast<float>(counts[i]));
            }
        }
    }
    for (int i = 0; i < VertexCount(surface); i++) {
        SetPosition(surface.vertices[i], moved[i]);
    }
}

} // namespace

std::unique_ptr<Object3D> BuildVoxelSurface(const Object3D& mesh, const VoxelSurface& options,
                                            JobControl* control) {
    assert(options.n > 2 && IsSoundMesh(mesh));
    constexpr float margin = 0.2f, latticeCell = 2;
    const VoxelGrid grid = GridAround(mesh, options.n, margin);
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
