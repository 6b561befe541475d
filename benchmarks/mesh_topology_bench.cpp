// Normals, face neighbours, welding and subdivision on meshes of a million faces.

#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/weld.h"

#ifdef HAVE_MESHOPTIMIZER
#include <meshoptimizer.h>
#endif
#ifdef HAVE_OPENMESHCORE
#include <OpenMesh/Core/Mesh/TriMesh_ArrayKernelT.hh>
#include <OpenMesh/Tools/Subdivider/Uniform/LoopT.hh>
#endif

namespace {

constexpr int sideCells = 708; // twice its square is a million faces

// A bumpy torus: closed, and without seams.
const Object3D& SharedMesh() {
    static const Object3D mesh = [] {
        Object3D object;
        AllocateVerticesAndFaces(object, sideCells * sideCells, 2 * sideCells * sideCells);
        for (int i = 0; i < VertexCount(object); i++) {
            const float u = static_cast<float>(i % sideCells) / sideCells;
            const float v = static_cast<float>(i / sideCells) / sideCells;
            const float across = u * 6.2831853f, along = v * 6.2831853f;
            const float thickness = 3 + 0.2f * std::sin(along * 40) * std::sin(across * 25);
            const float distance = 10 + thickness * std::cos(across);
            SetPosition(object.vertices[i],
                        {distance * std::cos(along), thickness * std::sin(across),
                         distance * std::sin(along)});
            object.vertices[i].u = u;
            object.vertices[i].v = v;
        }
        for (int i = 0; i < VertexCount(object); i++) {
            const int row = i / sideCells * sideCells;
            const int nextRow = (row + sideCells) % VertexCount(object);
            const int column = i % sideCells, nextColumn = (column + 1) % sideCells;
            SetFaceIndices(object.faces[2 * i], row + column, row + nextColumn, nextRow + column);
            SetFaceIndices(object.faces[2 * i + 1], row + nextColumn, nextRow + nextColumn,
                           nextRow + column);
        }
        return object;
    }();
    return mesh;
}

// The same with three vertices of its own for every face.
const Object3D& SplitMesh() {
    static const Object3D mesh = [] {
        const Object3D& shared = SharedMesh();
        Object3D object;
        AllocateVerticesAndFaces(object, 3 * FaceCount(shared), FaceCount(shared));
        for (int i = 0; i < FaceCount(shared); i++) {
            for (int corner = 0; corner < 3; corner++) {
                object.vertices[3 * i + corner] = shared.vertices[Corner(shared.faces[i], corner)];
            }
            SetFaceIndices(object.faces[i], 3 * i, 3 * i + 1, 3 * i + 2);
        }
        return object;
    }();
    return mesh;
}

void InMilliseconds(benchmark::internal::Benchmark* benchmark) {
    benchmark->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

void RunInPlace(benchmark::State& state, const Object3D& mesh, void (*operation)(Object3D&)) {
    const std::unique_ptr<Object3D> object = DuplicateObject3D(mesh);
    for (auto _ : state) {
        operation(*object);
        benchmark::ClobberMemory();
    }
}

void VertexNormals(benchmark::State& state) {
    RunInPlace(state, SharedMesh(), [](Object3D& object) { ComputeVertexNormals(object); });
}
BENCHMARK(VertexNormals)->Name("VertexNormals/Brackfen")->Apply(InMilliseconds);

void SmoothNormals(benchmark::State& state) {
    RunInPlace(state, SplitMesh(), ComputeSmoothVertexNormals);
}
BENCHMARK(SmoothNormals)->Name("SmoothNormals/Brackfen")->Apply(InMilliseconds);

void FaceNeighbours(benchmark::State& state) {
    RunInPlace(state, SharedMesh(), BuildFaceNeighbours);
}
BENCHMARK(FaceNeighbours)->Name("FaceNeighbours/Brackfen")->Apply(InMilliseconds);

void FaceNeighboursSplit(benchmark::State& state) {
    RunInPlace(state, SplitMesh(), BuildFaceNeighboursWelded);
}
BENCHMARK(FaceNeighboursSplit)->Name("FaceNeighboursSplit/Brackfen")->Apply(InMilliseconds);

void Weld(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(WeldVertices(SplitMesh()));
    }
}
BENCHMARK(Weld)->Name("Weld/Brackfen")->Apply(InMilliseconds);

void Subdivide(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(Tesselate(SharedMesh()));
    }
}
BENCHMARK(Subdivide)->Name("Subdivide/Brackfen")->Apply(InMilliseconds);

#ifdef HAVE_OPENMESHCORE

using OpenMeshMesh = OpenMesh::TriMesh_ArrayKernelT<>;

OpenMeshMesh BuildOpenMesh(const Object3D& object) {
    OpenMeshMesh mesh;
    mesh.reserve(object.vertices.size(), object.faces.size() * 3 / 2, object.faces.size());
    for (const ObjectVertex& vertex : object.vertices) {
        mesh.add_vertex({vertex.x, vertex.y, vertex.z});
    }
    for (const ObjectFace& face : object.faces) {
        mesh.add_face(mesh.vertex_handle(face.n0), mesh.vertex_handle(face.n1),
                      mesh.vertex_handle(face.n2));
    }
    return mesh;
}

void VertexNormalsOpenMesh(benchmark::State& state) {
    OpenMeshMesh mesh = BuildOpenMesh(SharedMesh());
    mesh.request_face_normals();
    mesh.request_vertex_normals();
    for (auto _ : state) {
        mesh.update_normals();
        benchmark::ClobberMemory();
    }
}
BENCHMARK(VertexNormalsOpenMesh)->Name("VertexNormals/OpenMesh")->Apply(InMilliseconds);

void FaceNeighboursOpenMesh(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(BuildOpenMesh(SharedMesh()));
    }
}
BENCHMARK(FaceNeighboursOpenMesh)->Name("FaceNeighbours/OpenMesh")->Apply(InMilliseconds);

void SubdivideOpenMesh(benchmark::State& state) {
    const OpenMeshMesh source = BuildOpenMesh(SharedMesh());
    for (auto _ : state) {
        OpenMeshMesh mesh = source;
        OpenMesh::Subdivider::Uniform::LoopT<OpenMeshMesh> subdivider;
        subdivider.attach(mesh);
        subdivider(1, false); // leaves the old vertices in their places
        subdivider.detach();
        benchmark::DoNotOptimize(mesh);
    }
}
BENCHMARK(SubdivideOpenMesh)->Name("Subdivide/OpenMesh")->Apply(InMilliseconds);

#endif

#ifdef HAVE_MESHOPTIMIZER

struct PlainVertex {
    Vec3 position, normal;
    Vec2 map;
};

struct PlainMesh {
    std::vector<PlainVertex> vertices;
    std::vector<unsigned> indices;
};

PlainMesh MakePlainMesh(const Object3D& object) {
    PlainMesh mesh;
    for (const ObjectVertex& vertex : object.vertices) {
        mesh.vertices.push_back({Position(vertex), vertex.normal, {vertex.u, vertex.v}});
    }
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            mesh.indices.push_back(Corner(face, corner));
        }
    }
    return mesh;
}

void FindNeighboursByMeshoptimizer(benchmark::State& state, const PlainMesh& mesh) {
    std::vector<unsigned> adjacency(mesh.indices.size() * 2);
    for (auto _ : state) {
        meshopt_generateAdjacencyIndexBuffer(adjacency.data(), mesh.indices.data(),
                                             mesh.indices.size(), &mesh.vertices[0].position.x,
                                             mesh.vertices.size(), sizeof(PlainVertex));
        benchmark::ClobberMemory();
    }
}
void FaceNeighboursMeshoptimizer(benchmark::State& state) {
    FindNeighboursByMeshoptimizer(state, MakePlainMesh(SharedMesh()));
}
BENCHMARK(FaceNeighboursMeshoptimizer)->Name("FaceNeighbours/meshoptimizer")->Apply(InMilliseconds);

void FaceNeighboursSplitMeshoptimizer(benchmark::State& state) {
    FindNeighboursByMeshoptimizer(state, MakePlainMesh(SplitMesh()));
}
BENCHMARK(FaceNeighboursSplitMeshoptimizer)
    ->Name("FaceNeighboursSplit/meshoptimizer")
    ->Apply(InMilliseconds);

// The same records, but without new normals and without sorting.
void WeldMeshoptimizer(benchmark::State& state) {
    const Object3D& mesh = SplitMesh();
    const size_t vertexCount = mesh.vertices.size();
    for (auto _ : state) {
        const meshopt_Stream streams[] = {
            {&mesh.vertices[0].x, sizeof(Vec3), sizeof(ObjectVertex)},
            {&mesh.vertices[0].u, sizeof(Vec2), sizeof(ObjectVertex)},
        };
        std::vector<unsigned> remap(vertexCount);
        const size_t count = meshopt_generateVertexRemapMulti(remap.data(), nullptr, vertexCount,
                                                              vertexCount, streams, 2);
        Object3D welded;
        welded.vertices.resize(count);
        meshopt_remapVertexBuffer(welded.vertices.data(), mesh.vertices.data(), vertexCount,
                                  sizeof(ObjectVertex), remap.data());
        welded.faces = mesh.faces;
        for (ObjectFace& face : welded.faces) {
            SetFaceIndices(face, remap[face.n0], remap[face.n1], remap[face.n2]);
        }
        benchmark::DoNotOptimize(welded);
    }
}
BENCHMARK(WeldMeshoptimizer)->Name("Weld/meshoptimizer")->Apply(InMilliseconds);

#endif

} // namespace
