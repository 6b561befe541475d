#include "engine/mesh/object_storage.h"

#include <algorithm>
#include <bit>
#include <cassert>

#include "engine/io/finite_numbers.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/transforms.h"
#include "platform/basics/utf8.h"

namespace {

constexpr int storedVersion = 1001;
constexpr size_t storedNameSize = 128; // with its zero

// Bytes of everything behind the header.
uint64_t GeometrySize(uint64_t vertexCount, uint64_t faceCount, uint64_t keyCount) {
    return vertexCount * (64 + keyCount * 24) + faceCount * 84;
}

// The names of the keys with a zero between them; then, behind another, the object's tags.
std::string StoredText(const Object3D& object) {
    std::string text;
    for (size_t i = 0; i < object.keys.size(); i++) {
        text += i > 0 ? std::string(1, '\0') : "";
        text += object.keys[i].name.c_str();
    }
    if (!object.objectText.empty()) {
        text += object.keys.empty() ? "" : std::string(1, '\0');
        text += object.objectText.c_str();
    }
    const bool onlyZeros = text.find_first_not_of('\0') == std::string::npos;
    return onlyZeros ? std::string() : text;
}

void ApplyStoredText(Object3D& object, std::string_view text) {
    const auto takeNext = [&text] {
        const std::string_view next = text.substr(0, text.find('\0'));
        text.remove_prefix(std::min(next.size() + 1, text.size()));
        return std::string(next);
    };
    for (VertexKey& key : object.keys) {
        key.name = takeNext();
    }
    object.objectText = takeNext();
}

void WriteHeader(const Object3D& object, MemoryWriteStream& stream) {
    WriteInt32(stream, storedVersion);
    WriteInt32(stream, VertexCount(object));
    WriteInt32(stream, FaceCount(object));
    WriteInt32(stream, KeyCount(object));
    WriteInt32(stream, 0); // two work arrays that objects no longer have
    WriteInt32(stream, 0);
    WriteVec3(stream, StandingPosition(object));
    WriteVec3(stream, StandingRotation(object));
    WriteInt32(stream, object.envMapped);
    std::array<uint8_t, storedNameSize> name = {};
    std::ranges::copy(CutUtf8(object.name, storedNameSize - 1), name.begin());
    WriteBytes(stream, name);
    WriteInt32(stream, object.planeCount);
    for (const Vec4& plane : object.planes) {
        WriteVec3(stream, {plane.x, plane.y, plane.z});
        WriteFloat(stream, plane.w);
    }
    for (const auto* slots : {&object.lightSlots, &object.secondLightSlots}) {
        for (const int slot : *slots) {
            WriteInt32(stream, slot);
        }
    }
    WriteFloat(stream, object.radius);
    WriteInt32(stream, object.status);
    WriteInt32(stream, object.status2);
    WriteInt32(stream, object.status3);
    WriteInt32(stream, object.worldIndex);
    WriteInt32(stream, object.saveFlag);
    const std::string text = StoredText(object);
    WriteInt32(stream, text.empty() ? -1 : static_cast<int64_t>(text.size()));
    stream.bytes.insert(stream.bytes.end(), text.begin(), text.end());
}

void WriteVertex(const ObjectVertex& vertex, MemoryWriteStream& stream) {
    WriteVec3(stream, Position(vertex));
    WriteVec2(stream, {vertex.u, vertex.v});
    WriteVec3(stream, vertex.normal);
    WriteInt32(stream, vertex.positionKey);
    for (const uint16_t bone : vertex.bones) {
        WriteInt16(stream, bone);
    }
    for (const float weight : vertex.weights) {
        WriteFloat(stream, weight);
    }
    WriteInt16(stream, vertex.tag);
    WriteInt16(stream, vertex.keyFlag);
}

void WriteFace(const ObjectFace& face, MemoryWriteStream& stream) {
    WriteInt32(stream, face.n0);
    WriteInt32(stream, face.n1);
    WriteInt32(stream, face.n2);
    WriteVec3(stream, face.normal);
    WriteVec3(stream, face.centre);
    WriteFloat(stream, face.faceRadius);
    for (const Vec2& map : face.map) {
        WriteVec2(stream, map);
    }
    WriteInt16(stream, face.tag);
    WriteInt16(stream, face.mark);
    WriteInt16(stream, face.nt);
    WriteInt16(stream, face.nt2);
    WriteInt32(stream, face.index);
    WriteInt32(stream, face.index2);
    WriteInt16(stream, face.ref);
    WriteInt16(stream, face.state);
}

// Reads the header and gives the object its vertices, faces and keys. False: it is damaged.
bool ReadHeader(Object3D& object, MemoryReadStream& stream) {
    if (ReadInt32(stream) != storedVersion) {
        return false;
    }
    const int vertexCount = ReadInt32(stream);
    const int faceCount = ReadInt32(stream);
    const int keyCount = ReadInt32(stream);
    ReadInt32(stream);
    ReadInt32(stream);
    const Vec3 position = ReadFiniteVec3(stream);
    object.x = position.x;
    object.y = position.y;
    object.z = position.z;
    const Vec3 rotation = ReadFiniteVec3(stream);
    object.rx = rotation.x;
    object.ry = rotation.y;
    object.rz = rotation.z;
    object.envMapped = ReadInt32(stream) != 0;
    std::array<uint8_t, storedNameSize> name;
    ReadBytes(stream, name);
    object.name.assign(name.begin(), std::find(name.begin(), name.end(), 0));
    object.planeCount = ReadInt32(stream);
    for (Vec4& plane : object.planes) {
        const Vec3 normal = ReadFiniteVec3(stream);
        plane = {normal.x, normal.y, normal.z, ReadFinite(stream)};
    }
    for (auto* slots : {&object.lightSlots, &object.secondLightSlots}) {
        for (int& slot : *slots) {
            slot = ReadInt32(stream);
        }
    }
    object.radius = ReadFinite(stream);
    object.status = ReadInt32(stream);
    object.status2 = ReadInt32(stream);
    object.status3 = ReadInt32(stream);
    object.worldIndex = ReadInt32(stream);
    object.saveFlag = ReadInt32(stream);
    const int textLength = ReadInt32(stream);
    const std::vector<uint8_t> text =
        ReadBytesAlloc(stream, static_cast<size_t>(std::max(textLength, 0)));

    if (stream.failed || vertexCount < 0 || faceCount < 0 || keyCount < 0 ||
        keyCount > maximumVertexKeys || object.planeCount < 0 ||
        object.planeCount > maximumObjectPlanes) {
        return false;
    }
    if (GeometrySize(vertexCount, faceCount, keyCount) > BytesLeft(stream)) {
        return false;
    }
    AllocateVerticesAndFaces(object, vertexCount, faceCount);
    object.keys.resize(keyCount);
    ApplyStoredText(object, {reinterpret_cast<const char*>(text.data()), text.size()});
    return true;
}

void ReadVertex(ObjectVertex& vertex, MemoryReadStream& stream) {
    SetPosition(vertex, ReadFiniteVec3(stream));
    vertex.u = ReadFinite(stream);
    vertex.v = ReadFinite(stream);
    vertex.normal = ReadFiniteVec3(stream);
    vertex.positionKey = ReadInt32(stream);
    for (uint16_t& bone : vertex.bones) {
        bone = ReadU16(stream);
    }
    for (float& weight : vertex.weights) {
        weight = ReadFinite(stream);
    }
    vertex.tag = ReadU16(stream);
    vertex.keyFlag = ReadU16(stream);
}

void ReadFace(ObjectFace& face, MemoryReadStream& stream) {
    face.n0 = ReadInt32(stream);
    face.n1 = ReadInt32(stream);
    face.n2 = ReadInt32(stream);
    face.normal = ReadFiniteVec3(stream);
    face.centre = ReadFiniteVec3(stream);
    face.faceRadius = ReadFinite(stream);
    for (Vec2& map : face.map) {
        map = ReadFiniteVec2(stream);
    }
    face.tag = ReadU16(stream);
    face.mark = static_cast<int16_t>(ReadU16(stream));
    face.nt = static_cast<int16_t>(ReadU16(stream));
    face.nt2 = static_cast<int16_t>(ReadU16(stream));
    face.index = ReadInt32(stream);
    face.index2 = ReadInt32(stream);
    face.ref = static_cast<uint8_t>(ReadU16(stream));
    face.state = static_cast<uint8_t>(ReadU16(stream));
}

} // namespace

bool WriteObject3D(const Object3D& object, MemoryWriteStream& stream) {
    if (object.swapped) {
        const auto copy = CopyWholeObject(object);
        return EnsureObjectLoaded(*copy) && WriteObject3D(*copy, stream);
    }
    assert(IsSoundMesh(object)); // or nothing could read it again
    WriteHeader(object, stream);
    ReserveBytes(stream, GeometrySize(VertexCount(object), FaceCount(object), KeyCount(object)));
    for (const ObjectVertex& vertex : object.vertices) {
        WriteVertex(vertex, stream);
    }
    for (const ObjectFace& face : object.faces) {
        WriteFace(face, stream);
    }
    for (const VertexKey& key : object.keys) {
        for (const KeyVertex& vertex : key.vertices) {
            WriteVec3(stream, vertex.position);
            WriteVec3(stream, vertex.normal);
        }
    }
    return true;
}

bool ReadObject3D(Object3D& object, MemoryReadStream& stream) {
    Object3D read;
    if (!ReadHeader(read, stream)) {
        return false;
    }
    for (ObjectVertex& vertex : read.vertices) {
        ReadVertex(vertex, stream);
    }
    const auto isVertex = [&read](int number) { return number >= 0 && number < VertexCount(read); };
    for (ObjectFace& face : read.faces) {
        ReadFace(face, stream);
        if (!isVertex(face.n0) || !isVertex(face.n1) || !isVertex(face.n2)) {
            return false;
        }
    }
    for (VertexKey& key : read.keys) {
        key.vertices.resize(read.vertices.size());
        for (KeyVertex& vertex : key.vertices) {
            vertex.position = ReadFiniteVec3(stream);
            vertex.normal = ReadFiniteVec3(stream);
        }
    }
    ComputeVertexNormals(read);
    object = std::move(read);
    return true;
}
