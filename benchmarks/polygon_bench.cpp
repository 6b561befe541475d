// Triangulating polygons with holes.

#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "engine/mesh/object3d.h"
#include "engine/mesh/triangulate_polygon.h"

#ifdef HAVE_CGAL
#include <CGAL/Constrained_Delaunay_triangulation_2.h>
#include <CGAL/Exact_predicates_inexact_constructions_kernel.h>
#include <CGAL/Triangulation_face_base_with_info_2.h>
#endif

namespace {

struct Polygon {
    std::vector<ObjectVertex> vertices;
    ContourList contours;
};

// A ring of points at alternating distances.
void AddStar(Polygon& polygon, float x, float z, float radius, int corners, int turn) {
    Contour& contour = polygon.contours.emplace_back();
    for (int i = 0; i < corners; i++) {
        const float angle = static_cast<float>(turn * i) * 6.2831853f / static_cast<float>(corners);
        const float distance = i % 2 == 0 ? radius : 0.7f * radius;
        contour.push_back(static_cast<int>(polygon.vertices.size()));
        SetPosition(polygon.vertices.emplace_back(),
                    {x + distance * std::cos(angle), 0, z + distance * std::sin(angle)});
    }
}

// As many points in the outline as in all its holes, which have 50 points each.
Polygon MakePolygon(int pointCount) {
    Polygon polygon;
    AddStar(polygon, 0, 0, 10, pointCount / 2, 1);
    const int holeCount = pointCount / 100;
    const int side = static_cast<int>(std::ceil(std::sqrt(holeCount)));
    const float spacing = 9.0f / static_cast<float>(side);
    for (int i = 0; i < holeCount; i++) {
        const float x = (static_cast<float>(i % side) + 0.5f) * spacing - 4.5f;
        const float z = (static_cast<float>(i / side) + 0.5f) * spacing - 4.5f;
        AddStar(polygon, x, z, 0.45f * spacing, 50, -1);
    }
    return polygon;
}

void Triangulate_Brackfen(benchmark::State& state) {
    const Polygon polygon = MakePolygon(static_cast<int>(state.range(0)));
    std::vector<std::array<int, 3>> triangles;
    bool sound = true;
    for (auto _ : state) {
        triangles.clear();
        sound &= TriangulateContours(polygon.vertices, polygon.contours, {0, 1, 0}, triangles);
    }
    if (!sound || triangles.size() != polygon.vertices.size() + 2 * polygon.contours.size() - 4) {
        state.SkipWithError("wrong number of triangles");
    }
}

#ifdef HAVE_CGAL

// Whether a face lies inside; -1: not known yet.
using Kernel = CGAL::Exact_predicates_inexact_constructions_kernel;
using Faces =
    CGAL::Triangulation_face_base_with_info_2<int, Kernel,
                                              CGAL::Constrained_triangulation_face_base_2<Kernel>>;
using Structure =
    CGAL::Triangulation_data_structure_2<CGAL::Triangulation_vertex_base_2<Kernel>, Faces>;
using Triangulation =
    CGAL::Constrained_Delaunay_triangulation_2<Kernel, Structure,
                                               CGAL::No_constraint_intersection_tag>;

void Triangulate_Cgal(benchmark::State& state) {
    const Polygon polygon = MakePolygon(static_cast<int>(state.range(0)));
    size_t triangleCount = 0;
    for (auto _ : state) {
        Triangulation triangulation;
        std::vector<Kernel::Point_2> points;
        std::vector<std::pair<size_t, size_t>> edges;
        for (const Contour& contour : polygon.contours) {
            for (size_t i = 0; i < contour.size(); i++) {
                const ObjectVertex& vertex = polygon.vertices[contour[i]];
                points.emplace_back(vertex.x, vertex.z);
                edges.emplace_back(contour[i], contour[(i + 1) % contour.size()]);
            }
        }
        triangulation.insert_constraints(points.begin(), points.end(), edges.begin(), edges.end());

        for (const auto face : triangulation.all_face_handles()) {
            face->info() = -1;
        }
        std::vector<Triangulation::Face_handle> open = {triangulation.infinite_face()};
        open[0]->info() = 0;
        triangleCount = 0;
        while (!open.empty()) {
            const Triangulation::Face_handle face = open.back();
            open.pop_back();
            triangleCount += face->info();
            for (int i = 0; i < 3; i++) {
                const Triangulation::Face_handle next = face->neighbor(i);
                if (next->info() < 0) {
                    next->info() = face->is_constrained(i) ? 1 - face->info() : face->info();
                    open.push_back(next);
                }
            }
        }
    }
    if (triangleCount != polygon.vertices.size() + 2 * polygon.contours.size() - 4) {
        state.SkipWithError("wrong number of triangles");
    }
}

#endif

void ForAllSizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(200)->Arg(10'000)->Arg(200'000)->Unit(benchmark::kMillisecond)->UseRealTime();
}

BENCHMARK(Triangulate_Brackfen)->Name("Triangulate/Brackfen")->Apply(ForAllSizes);
#ifdef HAVE_CGAL
BENCHMARK(Triangulate_Cgal)->Name("Triangulate/CGAL")->Apply(ForAllSizes);
#endif

} // namespace
