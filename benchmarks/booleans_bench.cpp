// Joining two closed bodies, from the objects to the finished pieces.
//
// A second peer, the npm package manifold-3d, runs as WebAssembly: see booleans_manifold.mjs.

#include <benchmark/benchmark.h>

#include "engine/geometry/boolean_operations.h"
#include "engine/shapes/spheres.h"

#ifdef HAVE_CGAL
#include <CGAL/Exact_predicates_inexact_constructions_kernel.h>
#include <CGAL/Polygon_mesh_processing/corefinement.h>
#include <CGAL/Surface_mesh.h>

#include "engine/mesh/transforms.h"
#endif

namespace {

// Spheres with this many rings that cover a third of each other.
struct Bodies {
    Object3D first, second;
};

Bodies MakeBodies(int rings) {
    Bodies bodies;
    CreateSphereMeshClosed(bodies.first, 1, rings);
    CreateSphereMeshClosed(bodies.second, 1, rings);
    bodies.second.x = 0.7f;
    bodies.second.rx = 20;
    bodies.second.ry = 10;
    return bodies;
}

void Join_Brackfen(benchmark::State& state) {
    const Bodies bodies = MakeBodies(static_cast<int>(state.range(0)));
    FacePartitionTree tree;
    for (auto _ : state) {
        const BooleanPiece first =
            BooleanMergeObjects(tree, bodies.first, bodies.second, 2, 1, -1, false);
        const BooleanPiece second =
            BooleanMergeObjects(tree, bodies.second, bodies.first, 2, 1, 1, false);
        if (!first.object || !second.object) {
            state.SkipWithError("nothing is left");
        }
    }
    state.SetLabel(std::to_string(FaceCount(bodies.first)) + " faces each");
}

#ifdef HAVE_CGAL

using Kernel = CGAL::Exact_predicates_inexact_constructions_kernel;
using Mesh = CGAL::Surface_mesh<Kernel::Point_3>;

Mesh MakeMesh(Object3D& object) {
    TransformObjectVertices(object);
    Mesh mesh;
    for (const ObjectVertex& vertex : object.vertices) {
        const Vec3& p = vertex.calcPosition;
        mesh.add_vertex({p.x, p.y, p.z});
    }
    for (const ObjectFace& face : object.faces) {
        mesh.add_face(Mesh::Vertex_index(face.n0), Mesh::Vertex_index(face.n2),
                      Mesh::Vertex_index(face.n1));
    }
    return mesh;
}

void Join_Cgal(benchmark::State& state) {
    Bodies bodies = MakeBodies(static_cast<int>(state.range(0)));
    const Mesh first = MakeMesh(bodies.first), second = MakeMesh(bodies.second);
    for (auto _ : state) {
        Mesh a = first, b = second, joined;
        if (!CGAL::Polygon_mesh_processing::corefine_and_compute_union(a, b, joined)) {
            state.SkipWithError("no union");
        }
    }
}

#endif

// 19,800 and 199,080 faces.
void ForAllSizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(100)->Arg(316)->Unit(benchmark::kMillisecond)->UseRealTime();
}

BENCHMARK(Join_Brackfen)->Name("Join/Brackfen")->Apply(ForAllSizes);
#ifdef HAVE_CGAL
BENCHMARK(Join_Cgal)->Name("Join/CGAL")->Apply(ForAllSizes);
#endif

} // namespace
