#include "engine/edit/meshes/grid_snapping.h"

#include <algorithm>
#include <cmath>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/spatial_sort.h"

namespace {

// Keys follow the vertex.
void MoveVertex(Object3D& object, int vertex, const Vec3& place) {
    const Vec3 shift = place - Position(object.vertices[vertex]);
    SetPosition(object.vertices[vertex], place);
    for (VertexKey& key : object.keys) {
        key.vertices[vertex].position += shift;
    }
}

float GridStep(const Object3D& object) {
    double sum = 0;
    int edges = 0;
    for (const ObjectFace& face : object.faces) {
        const std::array<Vec3, 3> corners = FaceCorners(object, face);
        for (int edge = 0; edge < 3; edge++) {
            const Vec3 way = corners[(edge + 1) % 3] - corners[edge];
            // An edge along an axis doesn't say how fine the mesh is across it.
            float shortest = 0;
            for (const float length : {std::abs(way.x), std::abs(way.y), std::abs(way.z)}) {
                const bool isShorter = shortest == 0 || length < shortest;
                shortest = length > SMALL_EPSILON && isShorter ? length : shortest;
            }
            sum += shortest;
            edges += shortest > 0 ? 1 : 0;
        }
    }
    return edges > 0 ? static_cast<float>(sum / edges) : 0;
}

Vec3 OnGrid(const Vec3& point, float step) {
    const auto snap = [step](float value) { return std::trunc(value / step) * step; };
    return {snap(point.x), snap(point.y), snap(point.z)};
}

std::vector<bool> VerticesOfOpenEdges(Object3D& object) {
    BuildFaceNeighboursWelded(object);
    std::vector<bool> isOpen(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            if (face.neighbour[edge] < 0) {
                isOpen[Corner(face, edge)] = isOpen[Corner(face, (edge + 1) % 3)] = true;
            }
        }
    }
    return isOpen;
}

// Vertices that belong together stand within the window.
void CloseOpenEdges(Object3D& object, float step, int window) {
    constexpr float farthestSquared = 10000;
    constexpr int windows = 4;
    const std::vector<bool> isOpen = VerticesOfOpenEdges(object);
    for (int i = 0; i < VertexCount(object); i++) {
        if (!isOpen[i]) {
            continue;
        }
        int nearest = -1;
        float best = farthestSquared;
        const int end = std::min(i + windows * window, VertexCount(object));
        for (int j = std::max(i - windows * window, 0); j < end; j++) {
            const Vec3 way = Position(object.vertices[j]) - Position(object.vertices[i]);
            const float distance = Vec3Dot(way, way);
            if (j != i && distance < best) {
                best = distance;
                nearest = j;
            }
        }
        if (nearest >= 0) {
            const Vec3 middle = OnGrid(
                (Position(object.vertices[i]) + Position(object.vertices[nearest])) * 0.5f, step);
            MoveVertex(object, i, middle);
            MoveVertex(object, nearest, middle);
        }
    }
}

bool AreSame(const Vec3& a, const Vec3& b) {
    return Vec3Dot(a - b, a - b) < TINY_EPSILON;
}

int SharedCorners(const Object3D& object, const ObjectFace& a, const ObjectFace& b) {
    const std::array<Vec3, 3> corners = FaceCorners(object, b);
    return static_cast<int>(std::ranges::count_if(FaceCorners(object, a), [&](const Vec3& corner) {
        return std::ranges::any_of(corners,
                                   [&](const Vec3& other) { return AreSame(corner, other); });
    }));
}

bool AreSecondNeighbours(const Object3D& object, int a, int b) {
    return std::ranges::any_of(object.faces[a].neighbour, [&](int next) {
        return next >= 0 && std::ranges::find(object.faces[next].neighbour, b) !=
                                object.faces[next].neighbour.end();
    });
}

enum Mark : int16_t { sound = 0, doubled = 1, turnedOver = 2 };

// Of faces that lie on each other, or fold back onto a neighbour's neighbour.
void MarkDoubles(Object3D& object, int window) {
    for (int i = 0; i < FaceCount(object); i++) {
        const int end = std::min(i + 2 * window, FaceCount(object));
        for (int j = std::max(i - 2 * window, 0); j < end && object.faces[i].mark == sound; j++) {
            if (j == i || object.faces[j].mark != sound) {
                continue;
            }
            const int shared = SharedCorners(object, object.faces[i], object.faces[j]);
            if (shared == 3 || (shared == 2 && AreSecondNeighbours(object, i, j))) {
                object.faces[i].mark = doubled;
            }
        }
    }
}

} // namespace

bool SnapMeshToEdgeGrid(Object3D& object) {
    const float step = GridStep(object);
    if (!(step > 0) || !std::isfinite(step)) {
        return false;
    }
    ComputeVertexNormals(object);
    const int vertexWindow = SortVerticesAlongLongestAxis(object);
    for (int i = 0; i < VertexCount(object); i++) {
        MoveVertex(object, i, OnGrid(Position(object.vertices[i]), step));
        object.vertices[i].keyFlag = 0;
    }
    CloseOpenEdges(object, step, vertexWindow);

    for (ObjectFace& face : object.faces) {
        const Vec3 oldNormal = face.normal;
        ComputeFaceNormal(face, object);
        face.mark = Vec3Dot(oldNormal, face.normal) > 0 ? sound : turnedOver;
    }
    const int faceWindow = SortMeshAlongLongestAxis(object);
    BuildFaceNeighboursWelded(object);
    MarkDoubles(object, faceWindow);
    for (ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        const bool lostEdge = AreSame(a, b) || AreSame(b, c) || AreSame(c, a);
        face.mark = face.mark != sound || lostEdge ? 1 : 0;
    }
    ComputeVertexNormals(object);
    object.changed = true;
    return true;
}
