#include "engine/mesh/collision_shapes.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>

#include "engine/mesh/edge_lists.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "platform/basics/convert.h"

namespace {

constexpr float third = 0.33333334f;

float HalfExtent(float centre, float a, float b, float c) {
    return std::max(centre - std::min({a, b, c}), std::max({a, b, c}) - centre);
}

void MeasureFace(const Object3D& object, ObjectFace& face) {
    const auto [p0, p1, p2] = FaceCorners(object, face);
    const Vec3 middle = (p0 + p1 + p2) * third;
    face.faceRadius =
        std::sqrt(std::max({Vec3LengthSquared(p0 - middle), Vec3LengthSquared(p1 - middle),
                            Vec3LengthSquared(p2 - middle)}));

    const auto [a, b, c] = FaceCalcCorners(object, face);
    const Vec3 centre = (a + b + c) * third;
    SetCollisionBox(face,
                    {centre,
                     {HalfExtent(centre.x, a.x, b.x, c.x), HalfExtent(centre.y, a.y, b.y, c.y),
                      HalfExtent(centre.z, a.z, b.z, c.z)}});
}

} // namespace

void ComputeFaceBoundingSpheres(Object3D& object) {
    assert(IsSoundMesh(object));
    TransformObjectVertices(object);
    for (ObjectFace& face : object.faces) {
        MeasureFace(object, face);
    }

    // Vertices at the same place count as one.
    WeldRules rules;
    rules.distanceSquared = TINY_EPSILON;
    const std::vector<int> places = FindWeldTargets(object, rules);
    EdgeToggleList edges;
    EdgeToggleListInit(edges, 3 * FaceCount(object));
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            EdgeToggleListAddUnique(edges, places[Corner(face, edge)],
                                    places[Corner(face, (edge + 1) % 3)]);
        }
    }
    for (ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int found = EdgeToggleListFind(edges, places[Corner(face, edge)],
                                                 places[Corner(face, (edge + 1) % 3)]);
            face.neighbour[edge] = found >= 0 ? 1 : 0;
        }
    }
    object.hasNeighbours = false;
    object.edgeList.clear();
    for (const MeshEdge& edge : edges.entries) {
        object.edgeList.push_back({edge.a, edge.b});
    }
}

std::unique_ptr<CollisionCellGrid> BuildCollisionCells(Object3D& object, int n) {
    assert(IsSoundMesh(object));
    auto grid = std::make_unique<CollisionCellGrid>();
    const auto [min, max] = object.vertices.empty() ? ObjectBounds() : VertexBounds(object);
    const Vec3 size = max - min;
    const float longest = std::max({size.x, size.y, size.z});
    const auto cellsAlong = [&](float extent) {
        return TruncateToRange(static_cast<float>(n) * (extent / longest), 1, 4);
    };
    grid->nx = cellsAlong(size.x);
    grid->ny = cellsAlong(size.y);
    grid->nz = cellsAlong(size.z);

    // Twice the cell along the axis with the most cells.
    const int mostCells = std::max({grid->nx, grid->ny, grid->nz});
    const float divided = grid->nx == mostCells ? size.x : grid->ny == mostCells ? size.y : size.z;
    for (int k = 0; k < grid->nz; k++) {
        for (int j = 0; j < grid->ny; j++) {
            for (int i = 0; i < grid->nx; i++) {
                const Vec3 cells = {(i + 0.5f) / grid->nx, (j + 0.5f) / grid->ny,
                                    (k + 0.5f) / grid->nz};
                CollisionCellGrid::Cell& cell = grid->cells[i + 4 * j + 16 * k];
                cell.centre = min + Vec3{cells.x * size.x, cells.y * size.y, cells.z * size.z};
                cell.radius = 2 * divided / mostCells;
                cell.used = true;
            }
        }
    }

    const auto cellOn = [](float offset, float extent, int cells) {
        return TruncateToRange((cells - 1) * offset / extent, 0, 3);
    };
    for (ObjectVertex& vertex : object.vertices) {
        const Vec3 offset = Position(vertex) - min;
        vertex.group = static_cast<int16_t>(cellOn(offset.x, size.x, grid->nx) +
                                            4 * cellOn(offset.y, size.y, grid->ny) +
                                            16 * cellOn(offset.z, size.z, grid->nz));
    }

    const auto include = [&](const ObjectVertex& vertex, const Vec3& point) {
        CollisionCellGrid::Cell& cell = grid->cells[vertex.group];
        constexpr float margin = 1.0001f; // points on the sphere count as inside
        cell.radius = std::max(cell.radius, margin * Vec3Length(point - cell.centre));
    };
    for (ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const ObjectVertex& from = object.vertices[Corner(face, edge)];
            const ObjectVertex& to = object.vertices[Corner(face, (edge + 1) % 3)];
            const Vec3 middle = (Position(from) + Position(to)) * 0.5f;
            include(from, Position(from));
            include(from, middle);
            include(to, middle);
        }
        const int16_t a = object.vertices[face.n0].group, b = object.vertices[face.n1].group,
                      c = object.vertices[face.n2].group;
        face.cell = static_cast<uint8_t>(a == c || b == c ? c : a == b ? b : a);
    }
    return grid;
}
