#include "engine/mesh/own_normals.h"

#include <algorithm>
#include <cmath>

#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"

namespace {

constexpr int normalsMark = 2026; // in front of the list
constexpr int endOfList = -1;

// Normals that nobody has computed yet are none.
bool IsNormal(const Vec3& normal) {
    const float length = Vec3Length(normal);
    return std::isfinite(length) && length > 0;
}

template <class Vertex>
bool LookAlike(const std::vector<Vertex>& own, const std::vector<Vertex>& computed) {
    constexpr float leastSeenAngle = 0.01f;
    return std::ranges::equal(own, computed, [](const Vertex& a, const Vertex& b) {
        return !IsNormal(a.normal) || Vec3Length(a.normal - b.normal) < leastSeenAngle;
    });
}

} // namespace

bool HasOwnNormals(const Object3D& object) {
    if (!AllCornersExist(object)) {
        return false;
    }
    Object3D computed;
    computed.vertices = object.vertices;
    computed.faces = object.faces;
    computed.keys = object.keys;
    for (ObjectVertex& vertex : computed.vertices) {
        vertex.normal = {}; // clouds of points keep what they have
    }
    ComputeVertexNormals(computed);
    return !LookAlike(object.vertices, computed.vertices) ||
           !std::ranges::equal(object.keys, computed.keys,
                               [](const VertexKey& a, const VertexKey& b) {
                                   return LookAlike(a.vertices, b.vertices);
                               });
}

void ReadNormal(MemoryReadStream& stream, Vec3& normal) {
    const Vec3 stored = ReadVec3(stream);
    normal = IsNormal(stored) ? stored : normal;
}

void WriteNormalsOf(const Object3D& object, MemoryWriteStream& stream) {
    for (const ObjectVertex& vertex : object.vertices) {
        WriteVec3(stream, vertex.normal);
    }
    for (const VertexKey& key : object.keys) {
        for (const KeyVertex& vertex : key.vertices) {
            WriteVec3(stream, vertex.normal);
        }
    }
}

void ReadNormalsOf(Object3D& object, MemoryReadStream& stream) {
    constexpr size_t normalSize = 12;
    if (BytesLeft(stream) / normalSize < object.vertices.size() * (1 + object.keys.size())) {
        stream.failed = true;
        return;
    }
    for (ObjectVertex& vertex : object.vertices) {
        ReadNormal(stream, vertex.normal);
    }
    for (VertexKey& key : object.keys) {
        for (KeyVertex& vertex : key.vertices) {
            ReadNormal(stream, vertex.normal);
        }
    }
}

bool ReadOwnNormals(MemoryReadStream& stream, std::span<Object3D* const> objects) {
    const size_t start = stream.position;
    if (BytesLeft(stream) < sizeof(int32_t) || ReadInt32(stream) != normalsMark) {
        stream.position = start; // something else may follow
        return true;
    }
    for (int i = ReadInt32(stream); i != endOfList; i = ReadInt32(stream)) {
        if (stream.failed || i < 0 || i >= std::ssize(objects) || objects[i] == nullptr) {
            return false;
        }
        ReadNormalsOf(*objects[i], stream);
    }
    return !stream.failed;
}
