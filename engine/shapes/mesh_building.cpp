#include "engine/shapes/mesh_building.h"

#include <cmath>
#include <numbers>

#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"

namespace {

void SetFace(ObjectFace& face, int a, int b, int c) {
    SetFaceIndices(face, a, b, c);
    face.tag = 0;
}

void SetMap(ObjectVertex& vertex, float u, float v) {
    vertex.u = u;
    vertex.v = v;
}

} // namespace

void SetQuadFaces(Object3D& object, int f, int a, int b, int c, int d) {
    ObjectFace& first = object.faces[f];
    ObjectFace& second = object.faces[f + 1];
    SetFace(first, a, b, c);
    SetFace(second, a, c, d);
    first.map = {Vec2{0, 0}, {1, 0}, {1, 1}};
    second.map = {Vec2{0, 0}, {1, 1}, {0, 1}};
}

void SetQuadFacesReversed(Object3D& object, int f, int a, int b, int c, int d) {
    SetQuadFaces(object, f, d, c, b, a);
}

void SetQuadFacesVertexMapped(Object3D& object, int f, int a, int b, int c, int d) {
    SetFace(object.faces[f], a, b, c);
    SetFace(object.faces[f + 1], a, c, d);
    SetMap(object.vertices[a], 0, 0);
    SetMap(object.vertices[b], 1, 0);
    SetMap(object.vertices[c], 1, 1);
    SetMap(object.vertices[d], 0, 1);
}

void BeginMesh(Object3D& object, int vertexCount, int faceCount) {
    AllocateVerticesAndFaces(object, vertexCount, faceCount);
    object.name = "OBJ";
}

void FinishMesh(Object3D& object) {
    ComputeVertexNormals(object);
    ClearObjectTags(object);
}

std::vector<Vec2> MakeCircle(int segments, float offset) {
    constexpr float fullTurn = 2 * std::numbers::pi_v<float>;
    const float step = 1 / static_cast<float>(segments);
    std::vector<Vec2> circle(segments + 1);
    for (int i = 0; i <= segments; i++) {
        const float angle = (static_cast<float>(i) * fullTurn + offset) * step;
        circle[i] = {std::cos(angle), std::sin(angle)};
    }
    circle.back() = circle.front(); // rounding would leave a gap at the seam
    return circle;
}
