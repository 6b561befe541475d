#include "engine/render/shadow_volumes.h"

#include <algorithm>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/weld.h"
#include "engine/render/object_buffers.h"
#include "platform/basics/free_memory.h"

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

// Whether there are borders, also where vertices at one place count as one.
bool IsOpenSurface(const Object3D& object, std::span<const FaceVertices> corners,
                   std::span<const SharedEdge> edges) {
    const auto isBorder = [](const SharedEdge& edge) { return edge.otherFace < 0; };
    if (std::ranges::none_of(edges, isBorder)) {
        return false;
    }
    constexpr float samePlace = 1e-4f;
    const std::vector<int> targets =
        FindWeldTargets(object, {.distanceSquared = samePlace * samePlace, .inAllKeys = true});
    std::vector<FaceVertices> merged(corners.begin(), corners.end());
    for (FaceVertices& face : merged) {
        for (int& corner : face) {
            corner = targets[corner];
        }
    }
    return std::ranges::any_of(FindSharedEdges(merged, VertexCount(object)), isBorder);
}

// An edge's four vertices run along one face and back along the other.
void SetEdgeSources(VertexBuffer& buffer, int edge, int a, int b, int face, int otherFace) {
    const int vertices[] = {a, b, b, a};
    const int faces[] = {face, face, otherFace, otherFace};
    std::copy_n(vertices, 4, buffer.sourceVertex.begin() + 4 * edge);
    std::copy_n(faces, 4, buffer.sourceFace.begin() + 4 * edge);
}

// Effects take the length of a boned face's normal for the distance of its plane from the origin,
// which is added to this. See volume.txt.
constexpr float longNormal = 2048;

Vec3 NormalWithDistance(const Object3D& object, const ObjectFace& face, const Vec3& normal) {
    const bool hasCorner = face.n0 >= 0 && face.n0 < VertexCount(object);
    const Vec3 corner = hasCorner ? Position(object.vertices[face.n0]) : Vec3();
    return normal * std::max(longNormal + Vec3Dot(corner, normal), 1.0f);
}

// The bone that moves most of the face takes the place of the vertex's fourth, without weight.
ObjectVertex BindToFace(const Object3D& object, const FaceVertices& corners, ObjectVertex vertex) {
    std::array<std::pair<int, float>, 12> shares;
    size_t count = 0;
    for (const int corner : corners) {
        const ObjectVertex& other = object.vertices[corner];
        for (int slot = 0; slot < 4; slot++) {
            const auto end = shares.begin() + static_cast<ptrdiff_t>(count);
            const auto share = std::find_if(
                shares.begin(), end,
                [&](const std::pair<int, float>& each) { return each.first == other.bones[slot]; });
            if (share == end) {
                shares[count++] = {other.bones[slot], other.weights[slot]};
            } else {
                share->second += other.weights[slot];
            }
        }
    }
    const auto main =
        std::max_element(shares.begin(), shares.begin() + static_cast<ptrdiff_t>(count),
                         [](const auto& a, const auto& b) { return a.second < b.second; });

    // The least of the four gives way to the others.
    const size_t least = std::ranges::min_element(vertex.weights) - vertex.weights.begin();
    std::swap(vertex.weights[least], vertex.weights[3]);
    std::swap(vertex.bones[least], vertex.bones[3]);
    const float rest = vertex.weights[0] + vertex.weights[1] + vertex.weights[2];
    const float scale = rest > 0 ? (rest + vertex.weights[3]) / rest : 1;
    for (int slot = 0; slot < 3; slot++) {
        vertex.weights[slot] *= scale;
    }
    vertex.weights[3] = 0;
    vertex.bones[3] = static_cast<uint16_t>(main->first);
    return vertex;
}

// Positions and normals, by the buffer's source maps. The object may have shrunk since they were
// made.
void FillFromSources(VertexBuffer& buffer, const Object3D& object) {
    const int count =
        static_cast<int>(std::min(buffer.sourceVertex.size(), buffer.sourceFace.size()));
    const bool hasBones = (buffer.flags & bufferBones) != 0;
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const int vertex = buffer.sourceVertex[i];
            const bool isOtherSide = buffer.sourceFace[i] < 0;
            const int face = isOtherSide ? ~buffer.sourceFace[i] : buffer.sourceFace[i];
            if (vertex < VertexCount(object) && face < FaceCount(object)) {
                Vec3 normal = object.faces[face].normal;
                normal = isOtherSide ? -normal : normal;
                VertexBufferSetPosition(buffer, i, Position(object.vertices[vertex]));
                VertexBufferSetNormal(
                    buffer, i,
                    hasBones ? NormalWithDistance(object, object.faces[face], normal) : normal);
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

} // namespace

bool FillShadowVolumeBuffer(VertexBuffer& buffer, const Object3D& object, int flags) {
    if (object.vertices.empty() || object.faces.empty()) {
        return true;
    }
    const PackedArray<FaceVertices> corners = DrawnCorners(object);
    const std::vector<SharedEdge> edges = FindSharedEdges(corners, VertexCount(object));
    // An open surface gets a back, and so becomes a closed one. Figures keep what their bones bend.
    const bool hasBack =
        !(flags & (bufferEdgesOnly | bufferBones)) && IsOpenSurface(object, corners, edges);
    const auto borders = static_cast<int>(std::ranges::count(edges, -1, &SharedEdge::otherFace));
    const int frontEdges = static_cast<int>(edges.size());
    const int edgeCount = hasBack ? 2 * frontEdges - borders : frontEdges;
    const int frontCaps = flags & bufferEdgesOnly ? 0 : FaceCount(object);
    const int capCount = hasBack ? 2 * frontCaps : frontCaps;
    const int firstCap = 4 * edgeCount;
    const float kind = hasBack ? openSurface : 0;
    if (!AllocateVolume(buffer, object, flags, firstCap + 3 * capCount, 2 * edgeCount + capCount)) {
        return false;
    }

    VertexBufferLock(buffer);
    VertexBufferCreateIndexResource(buffer);
    int backEdge = frontEdges;
    for (int i = 0; i < frontEdges; i++) {
        const auto [face, edge, otherFace] = edges[i];
        const bool isOpen = otherFace < 0;
        const int from = corners[face][edge], to = corners[face][(edge + 1) % 3];
        SetEdgeSources(buffer, i, from, to, face, isOpen ? ~face : otherFace);
        if (hasBack && !isOpen) {
            SetEdgeSources(buffer, backEdge++, to, from, ~face, ~otherFace);
        }
        for (int corner = 0; corner < 4; corner++) {
            const bool stays = isOpen && !hasBack && corner >= 2;
            VertexBufferSetUV(buffer, 4 * i + corner, stays ? 0 : 1, kind);
        }
    }
    for (int i = 4 * frontEdges; i < firstCap; i++) {
        VertexBufferSetUV(buffer, i, 1, kind);
    }
    for (int i = 0; i < edgeCount; i++) {
        const int first = 4 * i;
        VertexBufferSetTriangle(buffer, 2 * i, first, first + 2, first + 1);
        VertexBufferSetTriangle(buffer, 2 * i + 1, first, first + 3, first + 2);
    }
    // The faces, turned round, and those of the back.
    for (int i = 0; i < capCount; i++) {
        const int first = firstCap + 3 * i;
        const bool isBack = i >= frontCaps;
        const int face = isBack ? i - frontCaps : i;
        for (int corner = 0; corner < 3; corner++) {
            buffer.sourceVertex[first + corner] = corners[face][corner];
            buffer.sourceFace[first + corner] = isBack ? face : ~face;
            VertexBufferSetUV(buffer, first + corner, 1, kind + 1);
        }
        VertexBufferSetTriangle(buffer, 2 * edgeCount + i, first, first + (isBack ? 1 : 2),
                                first + (isBack ? 2 : 1));
    }
    FillFromSources(buffer, object);
    if (flags & bufferBones) {
        for (int i = 0; i < buffer.vertexCount; i++) {
            const int source = buffer.sourceFace[i];
            VertexBufferSetBones(buffer, i,
                                 BindToFace(object, corners[source < 0 ? ~source : source],
                                            object.vertices[buffer.sourceVertex[i]]));
        }
    }
    VertexBufferUnlock(buffer);
    VertexBufferUnlockIndices(buffer);
    FillKeys(buffer, object, corners);

    buffer.edgeTriangleCount = capCount > 0 ? 2 * edgeCount : 0;
    if (!(flags & bufferSourceMaps)) {
        FreeMemory(buffer.sourceVertex);
        FreeMemory(buffer.sourceFace);
    }
    return true;
}
