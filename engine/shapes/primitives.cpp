#include "engine/shapes/primitives.h"

#include <algorithm>
#include <array>

#include "engine/mesh/mapping.h"
#include "engine/shapes/mesh_building.h"

namespace {

constexpr std::array<Vec2, 4> quadMap = {Vec2{0, 0}, {1, 0}, {1, 1}, {0, 1}};

// A vertex on the end of a round shape, with the end's picture around the axis.
void SetDiscVertex(ObjectVertex& vertex, const Vec3& position, Vec2 direction) {
    SetMappedVertex(vertex, position, {(direction.x + 1) / 2, (direction.y + 1) / 2});
}

// ---- Boxes

// Which end of the box each corner of the sides lies at, along x, y and z.
constexpr float boxCorners[6][4][3] = {
    {{1, -1, -1}, {-1, -1, -1}, {-1, -1, 1}, {1, -1, 1}}, // y-
    {{-1, 1, -1}, {1, 1, -1}, {1, 1, 1}, {-1, 1, 1}},     // y+
    {{1, -1, -1}, {1, -1, 1}, {1, 1, 1}, {1, 1, -1}},     // x+
    {{1, -1, 1}, {-1, -1, 1}, {-1, 1, 1}, {1, 1, 1}},     // z+
    {{-1, -1, 1}, {-1, -1, -1}, {-1, 1, -1}, {-1, 1, 1}}, // x-
    {{-1, -1, -1}, {1, -1, -1}, {1, 1, -1}, {-1, 1, -1}}, // z-
};

void BeginSplitBox(Object3D& object, float sizeX, float sizeY, float sizeZ) {
    BeginMesh(object, 24, 12);
    for (int i = 0; i < 24; i++) {
        const float(&corner)[3] = boxCorners[i / 4][i % 4];
        SetMappedVertex(object.vertices[i],
                        {corner[0] * sizeX / 2, corner[1] * sizeY / 2, corner[2] * sizeZ / 2},
                        quadMap[i % 4]);
    }
}

} // namespace

void CreateTriangleMesh(Object3D& object, float radius) {
    // Cosine and sine of 90, 210 and 330 degrees, as they are rounded in stored objects.
    constexpr std::array<Vec2, 3> corners = {
        Vec2{-4.371139e-8f, 1}, {-0.86602527f, -0.5000002f}, {0.8660254f, -0.5f}};
    BeginMesh(object, 3, 1);
    for (int i = 0; i < 3; i++) {
        const Vec2 corner = corners[i];
        SetDiscVertex(object.vertices[i], {radius * corner.x, 0, radius * corner.y}, corner);
    }
    SetFaceIndices(object.faces[0], 0, 1, 2);
    FinishMesh(object);
}

void CreateGridMesh(Object3D& object, float sizeX, float sizeZ, int n) {
    n = std::clamp(n, 1, maximumSegments);
    BeginMesh(object, (n + 1) * (n + 1), 2 * n * n);
    const auto count = static_cast<float>(n);
    const float step = 1 / count;
    for (int i = 0; i < VertexCount(object); i++) {
        const auto column = static_cast<float>(i % (n + 1));
        const auto row = static_cast<float>(i / (n + 1));
        SetMappedVertex(object.vertices[i],
                        {column * sizeX * step - sizeX / 2, 0, row * sizeZ * step - sizeZ / 2},
                        {column / count, row / count});
    }
    for (int i = 0; i < n * n; i++) {
        const int corner = i / n * (n + 1) + i % n;
        SetQuadFaces(object, 2 * i, corner, corner + 1, corner + n + 2, corner + n + 1);
    }
    FinishMesh(object);
}

void CreateTiledPlaneMesh(Object3D& object, float halfSize) {
    constexpr float tiles = 10; // from the middle to each side
    BeginMesh(object, 4, 2);
    for (int i = 0; i < 4; i++) {
        const float x = quadMap[i].x * 2 - 1, z = quadMap[i].y * 2 - 1;
        SetMappedVertex(object.vertices[i], {x * halfSize, 0, z * halfSize},
                        {x * tiles, z * tiles});
    }
    SetQuadFaces(object, 0, 3, 2, 1, 0);
    FinishMesh(object);
}

void CreateQuadMesh(Object3D& object, const Vec3& p0, const Vec3& p1, const Vec3& p2,
                    const Vec3& p3) {
    const std::array<Vec3, 4> corners = {p0, p1, p2, p3};
    const Vec3 centre = (p0 + p1 + p2 + p3) * 0.25f;
    BeginMesh(object, 4, 2);
    for (int i = 0; i < 4; i++) {
        ObjectVertex& vertex = object.vertices[i];
        SetMappedVertex(vertex, corners[i] - centre, quadMap[i]);
        SetVertexColour(vertex, {1, 1, 1, 1});
        vertex.calcPosition = corners[i];
    }
    SetQuadFaces(object, 0, 0, 1, 2, 3);
    FinishMesh(object);
    object.name = "QUAD";
    object.x = centre.x;
    object.y = centre.y;
    object.z = centre.z;
    object.rx = object.ry = object.rz = 0;
}

void CreateBoxMesh(Object3D& object, float sizeX, float sizeY, float sizeZ) {
    BeginSplitBox(object, sizeX, sizeY, sizeZ);
    for (int i = 0; i < 24; i += 4) {
        SetQuadFaces(object, i / 2, i, i + 1, i + 2, i + 3);
    }
    FinishMesh(object);
}

void CreateCubeMesh(Object3D& object, float sizeX, float sizeY, float sizeZ) {
    BeginSplitBox(object, sizeX, sizeY, sizeZ);
    // The corner maps of the first two sides stay behind when their faces turn: stored textures
    // rely on it.
    SetQuadFaces(object, 0, 0, 1, 2, 3);
    SetQuadFaces(object, 2, 4, 5, 6, 7);
    InvertFaceOrientation(object, false);
    for (int i = 8; i < 24; i += 4) {
        SetQuadFacesReversed(object, i / 2, i, i + 1, i + 2, i + 3);
    }
    FinishMesh(object);
    MapInvertU(object);
}

void CreateBoxMeshShared(Object3D& object, float sizeX, float sizeY, float sizeZ) {
    CreateBoxMeshFromCorners(object, -sizeX / 2, -sizeY / 2, -sizeZ / 2, sizeX / 2, sizeY / 2,
                             sizeZ / 2);
}

void CreateBoxMeshFromCorners(Object3D& object, float x0, float y0, float z0, float x1, float y1,
                              float z1) {
    const std::array<Vec3, 8> corners = {Vec3{x0, y1, z1}, {x1, y1, z1}, {x1, y0, z1},
                                         {x0, y0, z1},     {x0, y1, z0}, {x1, y1, z0},
                                         {x1, y0, z0},     {x0, y0, z0}};
    constexpr int sides[6][4] = {{0, 1, 2, 3}, {3, 2, 6, 7}, {0, 3, 7, 4},
                                 {1, 0, 4, 5}, {2, 1, 5, 6}, {4, 7, 6, 5}};
    BeginMesh(object, 8, 12);
    for (int i = 0; i < 8; i++) {
        SetMappedVertex(object.vertices[i], corners[i], quadMap[i % 4]);
    }
    for (int i = 0; i < 6; i++) {
        SetQuadFaces(object, 2 * i, sides[i][0], sides[i][1], sides[i][2], sides[i][3]);
    }
    FinishMesh(object);
}

void CreateConeMesh(Object3D& object, float height, float radius, int n) {
    n = std::clamp(n, 1, maximumSegments);
    BeginMesh(object, 2 * n + 2, 2 * n);
    SetPosition(object.vertices[0], {0, -height / 2, 0});
    SetPosition(object.vertices[1], {0, height / 2, 0});
    const std::vector<Vec2> circle = MakeCircle(n);
    for (int i = 0; i < n; i++) {
        // Side and base have a ring each, to keep their own normals.
        const Vec3 position = {radius * circle[i].x, height / 2, radius * circle[i].y};
        SetPosition(object.vertices[2 + i], position);
        SetPosition(object.vertices[n + 2 + i], position);
        const int next = (i + 1) % n;
        SetFaceIndices(object.faces[i], 0, 2 + next, 2 + i);
        SetFaceIndices(object.faces[n + i], 1, n + 2 + i, n + 2 + next);
    }
    FinishMesh(object);
}

void CreateCylinderMesh(Object3D& object, float height, float radius, int n) {
    n = std::clamp(n, 1, maximumSegments);
    BeginMesh(object, 6 * n + 2, 4 * n);
    const float end = height / 2;
    SetDiscVertex(object.vertices[0], {0, end, 0}, {});
    SetDiscVertex(object.vertices[1], {0, -end, 0}, {});
    const std::vector<Vec2> circle = MakeCircle(n);
    const auto rim = [&](int i, float y) {
        return Vec3{radius * circle[i].x, y, radius * circle[i].y};
    };
    const int firstTop = 4 * n + 2, firstBottom = 5 * n + 2;
    for (int i = 0; i < n; i++) {
        const int side = 4 * i + 2;
        SetPosition(object.vertices[side], rim(i, end));
        SetPosition(object.vertices[side + 1], rim(i + 1, end));
        SetPosition(object.vertices[side + 2], rim(i + 1, -end));
        SetPosition(object.vertices[side + 3], rim(i, -end));
        SetQuadFacesVertexMapped(object, 2 * i, side, side + 1, side + 2, side + 3);

        SetDiscVertex(object.vertices[firstTop + i], rim(i, end), circle[i]);
        SetDiscVertex(object.vertices[firstBottom + i], rim(i, -end), circle[i]);
        const int next = (i + 1) % n;
        SetFaceIndices(object.faces[2 * n + 2 * i], 0, firstTop + next, firstTop + i);
        SetFaceIndices(object.faces[2 * n + 2 * i + 1], 1, firstBottom + i, firstBottom + next);
    }
    FinishMesh(object);
    MapInvertV(object);
    MapInvertU(object);
}

void CreatePrismMesh(Object3D& object, float radius, float height) {
    constexpr float third = 0.33333334f;
    BeginMesh(object, 12, 8);
    const std::vector<Vec2> circle = MakeCircle(3);
    for (int i = 0; i < 12; i++) {
        // The first and the last three serve the ends, the others the sides.
        const int corner = i % 3;
        const float end = i < 6 ? -1 : 1;
        SetMappedVertex(object.vertices[i],
                        {radius * circle[corner].x, end * height / 2, radius * circle[corner].y},
                        {static_cast<float>(corner) * third, (end + 1) / 2});
    }
    SetFaceIndices(object.faces[0], 0, 1, 2);
    SetFaceIndices(object.faces[1], 9, 11, 10);
    SetQuadFacesReversed(object, 2, 3, 4, 7, 6);
    SetQuadFacesReversed(object, 4, 4, 5, 8, 7);
    SetQuadFacesReversed(object, 6, 5, 3, 6, 8);
    FinishMesh(object);
}

void CreateTorusMesh(Object3D& object, float ringRadius, float tubeRadius, int n) {
    n = std::clamp(n, 1, maximumSegments);
    const int rings = 3 * n / 2;
    BeginMesh(object, rings * n, 2 * rings * n);
    const std::vector<Vec2> aroundAxis = MakeCircle(rings), aroundTube = MakeCircle(n);
    for (int i = 0; i < rings; i++) {
        const int ring = i * n, nextRing = (i + 1) % rings * n;
        for (int k = 0; k < n; k++) {
            const float distance = tubeRadius * aroundTube[k].x + ringRadius;
            ObjectVertex& vertex = object.vertices[ring + k];
            SetMappedVertex(vertex,
                            {distance * aroundAxis[i].x, tubeRadius * aroundTube[k].y,
                             distance * aroundAxis[i].y},
                            {static_cast<float>(i) / static_cast<float>(rings),
                             static_cast<float>(k) / static_cast<float>(n)});
            SetVertexColour(vertex, {1, 1, 1, 1});
            const int next = (k + 1) % n;
            SetQuadFaces(object, 2 * (ring + k), ring + k, ring + next, nextRing + next,
                         nextRing + k);
        }
    }
    FinishMesh(object);
}

void CreateArrowMesh(Object3D& object, float length, float radius, int n) {
    struct Ring {
        float radius, z, grey;
    };
    // The end of the shaft has a ring of its own, to keep its normals.
    constexpr std::array<Ring, 4> rings = {
        Ring{1, 0, 1}, {1, 0, 1}, {1, 0.8f, 1}, {2, 0.8f, 0.75f}};
    n = std::clamp(n, 2, maximumSegments);
    BeginMesh(object, 4 * n + 1, 8 * n - 2);
    SetPosition(object.vertices[0], {0, 0, length});
    SetVertexColour(object.vertices[0], {1, 1, 1, 1});
    const std::vector<Vec2> circle = MakeCircle(n);
    for (int i = 0; i < 4 * n; i++) {
        const Ring& ring = rings[i / n];
        const Vec2 direction = circle[i % n] * (ring.radius * radius);
        ObjectVertex& vertex = object.vertices[1 + i];
        SetPosition(vertex, {direction.x, direction.y, ring.z * length});
        SetVertexColour(vertex, {ring.grey, ring.grey, ring.grey, 1});
    }

    for (int i = 0; i < n; i++) {
        SetFaceIndices(object.faces[i], 3 * n + 1 + i, 0, 3 * n + 1 + (i + 1) % n);
    }
    for (int i = 0; i < 3 * n; i++) {
        const int corner = 1 + i, next = 1 + i / n * n + (i + 1) % n;
        SetQuadFacesVertexMapped(object, n + 2 * i, corner, corner + n, next + n, next);
    }
    for (int i = 2; i < n; i++) {
        SetFaceIndices(object.faces[7 * n + i - 2], 1, i, i + 1);
    }
    FinishMesh(object);
}
