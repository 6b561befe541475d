// A mesh built anew from the space that it encloses, beside OpenVDB's way over a distance field.

#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "engine/mesh/object3d.h"
#include "engine/modeller/remeshing/voxel_surface.h"

#ifdef HAVE_OPENVDB
#include <openvdb/openvdb.h>
#include <openvdb/tools/MeshToVolume.h>
#include <openvdb/tools/VolumeToMesh.h>
#endif

namespace {

// A ball with bumps, of 2 * side * side faces.
Object3D MakeBumpyBall(int side) {
    constexpr float pi = 3.1415927f;
    Object3D ball;
    for (int row = 0; row <= side; row++) {
        for (int column = 0; column < side; column++) {
            const float turn = 2 * pi * static_cast<float>(column) / static_cast<float>(side);
            const float rise = pi * (static_cast<float>(row) / static_cast<float>(side) - 0.5f);
            const float radius = 1 + 0.1f * std::sin(6 * turn) * std::cos(8 * rise);
            SetPosition(ball.vertices.emplace_back(),
                        {radius * std::cos(rise) * std::cos(turn), radius * std::sin(rise),
                         radius * std::cos(rise) * std::sin(turn)});
        }
    }
    for (int row = 0; row < side; row++) {
        for (int column = 0; column < side; column++) {
            const int a = row * side + column, b = row * side + (column + 1) % side;
            SetFaceIndices(ball.faces.emplace_back(), a, b, a + side);
            SetFaceIndices(ball.faces.emplace_back(), b, b + side, a + side);
        }
    }
    return ball;
}

void Remesh_Brackfen(benchmark::State& state) {
    const Object3D ball = MakeBumpyBall(300);
    int faces = 0;
    for (auto _ : state) {
        faces = FaceCount(*BuildVoxelSurface(ball, {.n = static_cast<int>(state.range(0))}));
    }
    state.SetLabel(std::to_string(faces) + " triangles");
}

#ifdef HAVE_OPENVDB

// Cells as large as ours.
void Remesh_OpenVdb(benchmark::State& state) {
    const Object3D ball = MakeBumpyBall(300);
    openvdb::initialize();
    const VoxelGrid grid = GridAround(ball, static_cast<int>(state.range(0)), 0.2f);
    size_t faces = 0;
    for (auto _ : state) {
        std::vector<openvdb::Vec3s> points;
        std::vector<openvdb::Vec3I> triangles;
        for (const ObjectVertex& vertex : ball.vertices) {
            const Vec3 place = grid.ToGrid(Position(vertex));
            points.emplace_back(place.x, place.y, place.z);
        }
        for (const ObjectFace& face : ball.faces) {
            triangles.emplace_back(face.n0, face.n1, face.n2);
        }
        const auto transform = openvdb::math::Transform::createLinearTransform(1);
        const auto distances =
            openvdb::tools::meshToLevelSet<openvdb::FloatGrid>(*transform, points, triangles);
        std::vector<openvdb::Vec3s> newPoints;
        std::vector<openvdb::Vec4I> quads;
        openvdb::tools::volumeToMesh(*distances, newPoints, quads);
        faces = quads.size();
    }
    state.SetLabel(std::to_string(faces) + " quads");
}

#endif

BENCHMARK(Remesh_Brackfen)
    ->Name("VoxelRemesh/Brackfen")
    ->Arg(50)
    ->Arg(200)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
#ifdef HAVE_OPENVDB
BENCHMARK(Remesh_OpenVdb)
    ->Name("VoxelRemesh/OpenVDB")
    ->Arg(50)
    ->Arg(200)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
#endif

} // namespace
