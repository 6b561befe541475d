#pragma once

// The forms in which projects store meshes: world objects, their baked copies, and added objects.
//
// One list of fields serves reading and writing. It is a template that gets a FieldReader and an
// object, or a FieldWriter and a const object; these two know how wide a field is in each form:
//
//     template <class Fields, class Face>
//     void FaceFields(Fields& fields, Face& face) {
//         fields.Texture(face.nt);
//         fields.Byte(face.ref);
//     }

#include <algorithm>
#include <cmath>
#include <functional>
#include <string_view>

#include "engine/io/finite_numbers.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/scene/projects/project_writer.h"
#include "platform/basics/convert.h"
#include "platform/basics/utf8.h"

enum class MeshForm {
    Raw,         // floats in the file itself; no longer written
    Stream,      // floats in stored blocks
    Quantised16, // positions as 16-bit fractions of the mesh's box, in stored blocks
    Quantised32, // the same, with indices of 32 bits
};
MeshForm MeshFormOf(const ProjectHeader& header);

inline bool IsQuantised(MeshForm form) {
    return form == MeshForm::Quantised16 || form == MeshForm::Quantised32;
}

// Of the 128 bytes of a name, quantised forms store the first 64.
constexpr size_t storedNameSize = 128;
constexpr size_t quantisedNameSize = 64;

// ---- Fields

struct MeshBox {
    Vec3 low = {10000000, 10000000, 10000000};
    Vec3 high = {-10000000, -10000000, -10000000};
};

inline Vec3 Position(const KeyVertex& vertex) {
    return vertex.position;
}
inline void SetPosition(KeyVertex& vertex, const Vec3& position) {
    vertex.position = position;
}

struct FieldReader {
    MemoryReadStream& stream;
    MeshForm form;
    MeshBox box = {}; // of the positions that follow

    void Name(std::string& name) {
        name = ReadFixedText(stream, IsQuantised(form) ? quantisedNameSize : storedNameSize);
    }
    void Text(std::string& text) { text = ToUtf8(ReadString(stream)); }
    void Flag(bool& value) { value = ReadU8(stream) != 0; }
    void Byte(uint8_t& value) { value = ReadU8(stream); }
    void Int(int& value) { value = ReadInt32(stream); }
    // 16 bits if quantised, else 32.
    void Short(int& value) { value = IsQuantised(form) ? ReadU16(stream) : ReadInt32(stream); }
    void ByteOrInt(int& value) { value = IsQuantised(form) ? ReadU8(stream) : ReadInt32(stream); }
    // 16 bits only with Quantised16.
    void Index(int& value) {
        value = form == MeshForm::Quantised16 ? ReadU16(stream) : ReadInt32(stream);
    }
    void Texture(int16_t& value) {
        value =
            static_cast<int16_t>(form == MeshForm::Stream ? ReadInt32(stream) : ReadU16(stream));
    }
    void Float(float& value) { value = ReadFinite(stream); }
    void Vector(Vec3& value) { value = ReadFiniteVec3(stream); }
    void Unused(size_t bytes) {
        for (size_t i = 0; i < bytes; i++) {
            ReadU8(stream);
        }
    }

    // Before the positions of these vertices.
    template <class Vertices>
    void Box(Vertices&) {
        if (IsQuantised(form)) {
            box.low = ReadFiniteVec3(stream);
            box.high = ReadFiniteVec3(stream);
        }
    }
    template <class Vertex>
    void Position(Vertex& vertex) {
        if (!IsQuantised(form)) {
            const float x = ReadFinite(stream);
            const float y = ReadFinite(stream);
            SetPosition(vertex, {x, y, ReadFinite(stream)});
            return;
        }
        const float x = Coordinate(box.low.x, box.high.x);
        const float y = Coordinate(box.low.y, box.high.y);
        SetPosition(vertex, {x, y, Coordinate(box.low.z, box.high.z)});
    }

private:
    // In doubles both ends come back exactly: what is saved again stays the same.
    float Coordinate(double low, double high) {
        return static_cast<float>(low + ReadU16(stream) * (high - low) / 65535);
    }
};

struct FieldWriter {
    MemoryWriteStream& stream;
    MeshForm form;
    MeshBox box = {};

    void Name(std::string_view name) {
        if (IsQuantised(form)) {
            // A name may fill the field: then there is no zero behind it.
            WriteFixedText(stream, name, quantisedNameSize + 1);
            stream.bytes.pop_back();
        } else {
            WriteFixedText(stream, name, storedNameSize);
        }
    }
    void Text(std::string_view text) { WriteString(stream, text); }
    void Flag(bool value) { WriteU8(stream, value); }
    void Byte(uint8_t value) { WriteU8(stream, value); }
    void Int(int value) { WriteInt32(stream, value); }
    void Short(int value) {
        IsQuantised(form) ? WriteInt16(stream, value) : WriteInt32(stream, value);
    }
    void ByteOrInt(int value) {
        IsQuantised(form) ? WriteU8(stream, value) : WriteInt32(stream, value);
    }
    void Index(int value) {
        form == MeshForm::Quantised16 ? WriteInt16(stream, value) : WriteInt32(stream, value);
    }
    void Texture(int16_t value) {
        form == MeshForm::Stream ? WriteInt32(stream, value) : WriteInt16(stream, value);
    }
    void Float(float value) { WriteFloat(stream, value); }
    void Vector(const Vec3& value) { WriteVec3(stream, value); }
    void Unused(size_t bytes) { stream.bytes.resize(stream.bytes.size() + bytes); }

    template <class Vertices>
    void Box(const Vertices& vertices) {
        using ::Position;
        if (!IsQuantised(form)) {
            return;
        }
        box = {};
        for (const auto& vertex : vertices) {
            const Vec3 position = Position(vertex);
            Include(position.x, box.low.x, box.high.x);
            Include(position.y, box.low.y, box.high.y);
            Include(position.z, box.low.z, box.high.z);
        }
        WriteVec3(stream, box.low);
        WriteVec3(stream, box.high);
    }
    template <class Vertex>
    void Position(const Vertex& vertex) {
        const Vec3 position = ::Position(vertex);
        if (!IsQuantised(form)) {
            WriteVec3(stream, position);
            return;
        }
        Coordinate(position.x, box.low.x, box.high.x);
        Coordinate(position.y, box.low.y, box.high.y);
        Coordinate(position.z, box.low.z, box.high.z);
    }

private:
    // Without coordinates that are no numbers: they would take all others with them.
    static void Include(float value, float& low, float& high) {
        if (std::isfinite(value)) {
            low = std::min(low, value);
            high = std::max(high, value);
        }
    }
    // Rounded; 0 on a flat axis.
    void Coordinate(double value, double low, double high) {
        WriteInt16(stream, TruncateToRange((value - low) / (high - low) * 65535 + 0.5, 0, 65535));
    }
};

// Positions and texture coordinates.
template <class Fields, class Object>
void VertexFields(Fields& fields, Object& object) {
    fields.Box(object.vertices);
    for (auto& vertex : object.vertices) {
        fields.Position(vertex);
        fields.Float(vertex.u);
        fields.Float(vertex.v);
    }
}

template <class Fields, class Face>
void CornerFields(Fields& fields, Face& face) {
    fields.Index(face.n0);
    fields.Index(face.n1);
    fields.Index(face.n2);
}

// Of a world object, or of its baked copy, which has numbers of lightmaps. The tag follows.
template <class Fields, class Face>
void WorldFaceFields(Fields& fields, Face& face, bool hasLightmaps) {
    CornerFields(fields, face);
    fields.Texture(face.nt);
    if (fields.form == MeshForm::Raw) {
        fields.Texture(face.nt2);
    }
    if (hasLightmaps) {
        fields.Int(face.index);
        fields.Int(face.index2);
    }
    fields.Byte(face.ref);
    fields.Byte(face.cell);
    if (!IsQuantised(fields.form)) {
        fields.Unused(2);
    }
}

// Gives the object its vertices and faces. False: there can't be so many in the rest of the stream.
[[nodiscard]] bool AllocateStoredMesh(const FieldReader& fields, Object3D& object, int vertexCount,
                                      int faceCount);

// Gives an object with vertices this many keys. False: there can't be so many in the rest.
[[nodiscard]] bool AllocateStoredKeys(const FieldReader& fields, Object3D& object, int keyCount);
// Before they are written.
[[nodiscard]] bool KeysFitVertices(const Object3D& object);
// If the object has keys.
void TakeShapeOfFirstKey(Object3D& object);

// ---- Blocks of objects: each in a stored block of its own, or all in one. In the raw form they
// lie in the file itself.

// create(count) makes the objects. read(object, fields) works on its own object alone, and returns
// false if it is damaged.
[[nodiscard]] bool ReadMeshes(ProjectReader& reader, bool blockForEach, std::string_view ofWhat,
                              const std::function<void(int count)>& create,
                              const std::function<bool(int object, FieldReader& fields)>& read);
[[nodiscard]] bool WriteMeshes(ProjectWriter& writer, bool blockForEach, int count,
                               const std::function<bool(int object, FieldWriter& fields)>& write);
