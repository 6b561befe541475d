#include "engine/render/shadow_volumes.h"

#include <algorithm>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/weld.h"
#include "engine/render/object_buffers.h"

namespace {

bool AllocateVolume(VertexBuffer& buffer, const Object3D& object, int flags, int vertexCount,
                    int triangleCount) {
    int keyCount = flags & bufferMorph ? 1 : 0;
    if (flags & bufferObjectKeys) {
        keyCount = KeyCount(object);
    }
    buffer.flags = flags;
    if (!VertexBufferAllocateKeys(buffer, vertexCount, 3 * triangleCount, keyCount)) {
        return false;
    }
    buffer.sourceVertex.assign(vertexCount, 0);
    buffer.sourceFace.assign(vertexCount, 0);
    buffer.edgeTriangleCount = 0;
    return true;
}

// An edge's four vertices run along one face and back along the other.
void SetEdgeSources(VertexBuffer& buffer, int edge, int a, int b, int face, int otherFace) {
    const int vertices[] = {a, b, b, a};
    const int faces[] = {face, face, otherFace, otherFace};
    std::copy_n(vertices, 4, buffer.sourceVertex.begin() + 4 * edge);
    std::copy_n(faces, 4, buffer.sourceFace.begin() + 4 * edge);
}

// Positions and normals, by the buffer's source maps. The object may have shrunk since they were
// made.
void FillFromSources(VertexBuffer& buffer, const Object3D& object) {
    const int count =
        static_cast<int>(std::min(buffer.sourceVertex.size(), buffer.sourceFace.size()));
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const int vertex = buffer.sourceVertex[i];
            const bool isOtherSide = buffer.sourceFace[i] < 0;
            const int face = isOtherSide ? ~buffer.sourceFace[i] : buffer.sourceFace[i];
            if (vertex < VertexCount(object) && face < FaceCount(object)) {
                const Vec3& normal = object.faces[face].normal;
                VertexBufferSetPosition(buffer, i, Position(object.vertices[vertex]));
                VertexBufferSetNormal(buffer, i, isOtherSide ? -normal : normal);
            }
        }
    });
}

// Vertices and faces, with these corners.
Object3D CopyGeometry(const Object3D& object, std::span<const FaceVertices> corners) {
    Object3D copy;
    copy.vertices = object.vertices;
    copy.faces = object.faces;
    for (int i = 0; i < FaceCount(copy); i++) {
        SetFaceIndices(copy.faces[i], corners[i][0], corners[i][1], corners[i][2]);
    }
    return copy;
}

void FillKeys(VertexBuffer& buffer, const Object3D& object, std::span<const FaceVertices> corners) {
    Object3D moved;
    if (buffer.flags & bufferObjectKeys) {
        moved = CopyGeometry(object, corners);
    }
    for (int k = 0; k < static_cast<int>(buffer.keys.size()); k++) {
        VertexBufferLockKey(buffer, k);
        if (buffer.flags & bufferObjectKeys) {
            const std::vector<KeyVertex>& vertices = object.keys[k].vertices;
            for (size_t i = 0; i < std::min(vertices.size(), moved.vertices.size()); i++) {
                SetPosition(moved.vertices[i], vertices[i].position);
            }
            for (ObjectFace& face : moved.faces) {
                ComputeFaceNormal(face, moved);
            }
            FillFromSources(buffer, moved);
        }
        VertexBufferUnlockKey(buffer);
    }
}

// Edges where the faces on both sides face the same way don't count.
bool IsCreaseEdge(const Object3D& object, const SharedEdge& edge) {
    return edge.otherFace >= 0 && Vec3Dot(object.faces[edge.face].normal,
                                          object.faces[edge.otherFace].normal) <= 1 - SMALL_EPSILON;
}

} // namespace

bool FillShadowVolumeBuffer(VertexBuffer& buffer, const Object3D& object, int flags) {
    if (object.vertices.empty() || object.faces.empty()) {
        return true;
    }
    const PackedArray<FaceVertices> corners = DrawnCorners(object);
    const std::vector<SharedEdge> edges = FindSharedEdges(corners, VertexCount(object));
    const int edgeCount = static_cast<int>(edges.size());
    const int capCount = flags & bufferEdgesOnly ? 0 : FaceCount(object);
    const int firstCap = 4 * edgeCount;
    if (!AllocateVolume(buffer, object, flags, firstCap + 3 * capCount, 2 * edgeCount + capCount)) {
        return false;
    }

    VertexBufferLock(buffer);
    VertexBufferCreateIndexResource(buffer);
    for (int i = 0; i < edgeCount; i++) {
        const auto [face, edge, otherFace] = edges[i];
        const bool isOpen = otherFace < 0;
        SetEdgeSources(buffer, i, corners[face][edge], corners[face][(edge + 1) % 3], face,
                       isOpen ? ~face : otherFace);
        const int first = 4 * i;
        for (int corner = 0; corner < 4; corner++) {
            VertexBufferSetUV(buffer, first + corner, isOpen && corner >= 2 ? 0 : 1, 0);
        }
        VertexBufferSetTriangle(buffer, 2 * i, first, first + 2, first + 1);
        VertexBufferSetTriangle(buffer, 2 * i + 1, first, first + 3, first + 2);
    }
    // The faces, turned round.
    for (int i = 0; i < capCount; i++) {
        const int first = firstCap + 3 * i;
        for (int corner = 0; corner < 3; corner++) {
            buffer.sourceVertex[first + corner] = corners[i][corner];
            buffer.sourceFace[first + corner] = ~i;
            VertexBufferSetUV(buffer, first + corner, 1, 1);
        }
        VertexBufferSetTriangle(buffer, 2 * edgeCount + i, first, first + 2, first + 1);
    }
    FillFromSources(buffer, object);
    if (flags & bufferBones) {
        for (int i = 0; i < buffer.vertexCount; i++) {
            VertexBufferSetBones(buffer, i, object.vertices[buffer.sourceVertex[i]]);
        }
    }
    VertexBufferUnlock(buffer);
    VertexBufferUnlockIndices(buffer);
    FillKeys(buffer, object, corners);

    buffer.edgeTriangleCount = capCount > 0 ? 2 * edgeCount : 0;
    if (!(flags & bufferSourceMaps)) {
        buffer.sourceVertex = {};
        buffer.sourceFace = {};
    }
    return true;
}

void RefreshShadowVolumeFromObject(VertexBuffer& buffer, int key, const Object3D& object) {
    if (key == 0) {
        VertexBufferLock(buffer);
        FillFromSources(buffer, object);
        VertexBufferUnlock(buffer);
    } else {
        VertexBufferLockKey(buffer, key - 1);
        FillFromSources(buffer, object);
        VertexBufferUnlockKey(buffer);
    }
}

bool FillCreaseEdgeBuffer(VertexBuffer& buffer, const Object3D& object, int flags) {
    if (object.vertices.empty()) {
        return AllocateVolume(buffer, object, flags, 0, 0);
    }
    // Vertices at the same place are one, so that seams don't part faces.
    const PackedArray<FaceVertices> corners = DrawnCorners(object);
    WeldRules rules;
    rules.distanceSquared = TINY_EPSILON * TINY_EPSILON;
    rules.lastMatch = true;
    const std::vector<int> places = FindWeldTargets(CopyGeometry(object, corners), rules);
    PackedArray<FaceVertices> welded(corners.size());
    for (size_t i = 0; i < corners.size(); i++) {
        const auto [a, b, c] = corners[i];
        welded[i] = {places[a], places[b], places[c]};
    }
    std::vector<SharedEdge> edges = FindSharedEdges(welded, VertexCount(object));
    std::erase_if(edges, [&](const SharedEdge& edge) { return !IsCreaseEdge(object, edge); });

    const int edgeCount = static_cast<int>(edges.size());
    if (!AllocateVolume(buffer, object, flags, 4 * edgeCount, 2 * edgeCount)) {
        return false;
    }
    constexpr Vec2 maps[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    VertexBufferLock(buffer);
    VertexBufferCreateIndexResource(buffer);
    for (int i = 0; i < edgeCount; i++) {
        const auto [face, edge, otherFace] = edges[i];
        SetEdgeSources(buffer, i, corners[face][edge], corners[face][(edge + 1) % 3], face,
                       otherFace);
        const int first = 4 * i;
        for (int corner = 0; corner < 4; corner++) {
            VertexBufferSetUV(buffer, first + corner, maps[corner].x, maps[corner].y);
        }
        VertexBufferSetTriangle(buffer, 2 * i, first, first + 1, first + 2);
        VertexBufferSetTriangle(buffer, 2 * i + 1, first, first + 2, first + 3);
    }
    FillFromSources(buffer, object);
    VertexBufferUnlock(buffer);
    VertexBufferUnlockIndices(buffer);
    FillKeys(buffer, object, corners);
    return true;
}
