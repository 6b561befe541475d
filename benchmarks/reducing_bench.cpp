// Halves a mesh of a million faces. The counter "error" is the root of the mean squared distance
// from the true surface, in millionths of the object's size.

#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/modelling/reducing.h"

#ifdef HAVE_MESHOPTIMIZER
#include <meshoptimizer.h>
#endif

namespace {

constexpr int sideCells = 708; // twice its square is a million faces
constexpr float ringRadius = 10;

float ThicknessAt(float across, float along) {
    return 3 + 0.2f * std::sin(along * 40) * std::sin(across * 25);
}

// A bumpy torus: closed, and without seams in its map.
const Object3D& SharedMesh() {
    static const Object3D mesh = [] {
        constexpr float turn = 6.2831853f;
        Object3D object;
        AllocateVerticesAndFaces(object, sideCells * sideCells, 2 * sideCells * sideCells);
        for (int i = 0; i < VertexCount(object); i++) {
            const float across = turn * static_cast<float>(i % sideCells) / sideCells;
            const float along = turn * static_cast<float>(i / sideCells) / sideCells;
            const float thickness = ThicknessAt(across, along);
            const float distance = ringRadius + thickness * std::cos(across);
            SetPosition(object.vertices[i],
                        {distance * std::cos(along), thickness * std::sin(across),
                         distance * std::sin(along)});
            const int row = i / sideCells * sideCells;
            const int nextRow = (row + sideCells) % VertexCount(object);
            const int column = i % sideCells, nextColumn = (column + 1) % sideCells;
            SetFaceIndices(object.faces[2 * i], row + column, row + nextColumn, nextRow + column);
            SetFaceIndices(object.faces[2 * i + 1], row + nextColumn, nextRow + nextColumn,
                           nextRow + column);
        }
        ComputeVertexNormals(object);
        return object;
    }();
    return mesh;
}

class ErrorSum {
public:
    void Add(const Vec3& a, const Vec3& b, const Vec3& c) {
        const Vec3 p = (a + b + c) * (1 / 3.0f);
        const float along = std::atan2(p.z, p.x), out = std::hypot(p.x, p.z) - ringRadius;
        const double apart = std::hypot(out, p.y) - ThicknessAt(std::atan2(p.y, out), along);
        const double faceArea = Vec3Length(Cross(b - a, c - a));
        sum += apart * apart * faceArea;
        area += faceArea;
    }
    double InMillionths() const {
        constexpr double size = 2 * (ringRadius + 3);
        return std::sqrt(sum / area) / size * 1e6;
    }

private:
    double sum = 0, area = 0;
};

void Reduce(benchmark::State& state) {
    const Object3D& mesh = SharedMesh();
    std::unique_ptr<Object3D> reduced;
    for (auto _ : state) {
        reduced = ReduceFaces(mesh, 50, ReduceProfile::KeepBorders);
    }
    ErrorSum error;
    for (const ObjectFace& face : reduced->faces) {
        const auto [a, b, c] = FaceCorners(*reduced, face);
        error.Add(a, b, c);
    }
    state.counters["faces"] = FaceCount(*reduced);
    state.counters["error"] = error.InMillionths();
}
BENCHMARK(Reduce)->Name("Reduce/Brackfen")->Unit(benchmark::kMillisecond)->UseRealTime();

#ifdef HAVE_MESHOPTIMIZER
void ReduceMeshoptimizer(benchmark::State& state) {
    const Object3D& mesh = SharedMesh();
    std::vector<Vec3> positions;
    std::vector<unsigned> indices, reduced;
    for (const ObjectVertex& vertex : mesh.vertices) {
        positions.push_back(Position(vertex));
    }
    for (const ObjectFace& face : mesh.faces) {
        for (int corner = 0; corner < 3; corner++) {
            indices.push_back(static_cast<unsigned>(Corner(face, corner)));
        }
    }
    size_t count = 0;
    for (auto _ : state) {
        reduced.resize(indices.size());
        count = meshopt_simplify(reduced.data(), indices.data(), indices.size(), &positions[0].x,
                                 positions.size(), sizeof(Vec3), indices.size() / 2, 1, 0, nullptr);
    }
    ErrorSum error;
    for (size_t i = 0; i < count; i += 3) {
        error.Add(positions[reduced[i]], positions[reduced[i + 1]], positions[reduced[i + 2]]);
    }
    state.counters["faces"] = static_cast<double>(count) / 3;
    state.counters["error"] = error.InMillionths();
}
BENCHMARK(ReduceMeshoptimizer)
    ->Name("Reduce/meshoptimizer")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
#endif

} // namespace
