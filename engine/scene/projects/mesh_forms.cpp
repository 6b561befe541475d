#include "engine/scene/projects/mesh_forms.h"

namespace {

bool ReadOneAfterTheOther(ProjectReader& reader, MemoryReadStream& stream, MeshForm form, int count,
                          std::string_view ofWhat,
                          const std::function<bool(int object, FieldReader& fields)>& read) {
    FieldReader fields = {stream, form};
    for (int i = 0; i < count; i++) {
        if (!read(i, fields) || stream.failed) {
            return RefuseProject(reader, "The project is damaged: number " + std::to_string(i) +
                                             " of its " + std::string(ofWhat) + " can't be read.");
        }
    }
    return true;
}

} // namespace

MeshForm MeshFormOf(const ProjectHeader& header) {
    if (header.packMode != 0) {
        return header.packMode == 4 ? MeshForm::Quantised32 : MeshForm::Quantised16;
    }
    return header.streamMode != 0 ? MeshForm::Stream : MeshForm::Raw;
}

bool AllocateStoredMesh(const FieldReader& fields, Object3D& object, int vertexCount,
                        int faceCount) {
    // Texture coordinates, and the corners and texture of a face: the least that is stored.
    constexpr uint64_t vertexSize = 8;
    constexpr uint64_t faceSize = 8;
    if (fields.stream.failed || vertexCount < 0 || faceCount < 0 ||
        vertexCount * vertexSize + faceCount * faceSize > BytesLeft(fields.stream)) {
        return false;
    }
    AllocateVerticesAndFaces(object, vertexCount, faceCount);
    return true;
}

bool AllocateStoredKeys(const FieldReader& fields, Object3D& object, int keyCount) {
    const uint64_t keySize = uint64_t{VertexCount(object) * 3U} * sizeof(uint16_t);
    if (keyCount < 0 || keyCount > maximumVertexKeys ||
        keyCount * keySize > BytesLeft(fields.stream)) {
        return false;
    }
    object.keys.resize(keyCount);
    for (VertexKey& key : object.keys) {
        key.vertices.resize(object.vertices.size());
    }
    return true;
}

bool KeysFitVertices(const Object3D& object) {
    return std::ranges::all_of(object.keys, [&](const VertexKey& key) {
        return key.vertices.size() == object.vertices.size();
    });
}

void TakeShapeOfFirstKey(Object3D& object) {
    for (size_t i = 0; !object.keys.empty() && i < object.vertices.size(); i++) {
        SetPosition(object.vertices[i], object.keys[0].vertices[i].position);
    }
}

bool ReadMeshes(ProjectReader& reader, bool blockForEach, std::string_view ofWhat,
                const std::function<void(int count)>& create,
                const std::function<bool(int object, FieldReader& fields)>& read) {
    constexpr size_t smallestObject = 8;
    const MeshForm form = MeshFormOf(reader.project.header);
    const bool inOneBlock = form != MeshForm::Raw && !blockForEach;
    MemoryReadStream block;
    if (inOneBlock && !ReadStoredBlock(reader, block)) {
        return false;
    }
    MemoryReadStream& stream = inOneBlock ? block : reader.file;
    const int count = inOneBlock && IsQuantised(form) ? ReadU16(stream) : ReadInt32(stream);
    if (!CheckStoredCount(reader, stream, count, smallestObject, maximumSceneObjects, ofWhat)) {
        return false;
    }
    create(count);
    if (inOneBlock || form == MeshForm::Raw) {
        return ReadOneAfterTheOther(reader, stream, form, count, ofWhat, read);
    }
    return ReadItemBlocks(reader, count, ofWhat, [&](int i, MemoryReadStream& itemBlock) {
        FieldReader fields = {itemBlock, form};
        return read(i, fields);
    });
}

bool WriteMeshes(ProjectWriter& writer, bool blockForEach, int count,
                 const std::function<bool(int object, FieldWriter& fields)>& write) {
    const MeshForm form = MeshFormOf(writer.header);
    if (blockForEach) {
        WriteInt32(writer.file, count);
        return WriteItemBlocks(writer, count, [&](int i, MemoryWriteStream& block) {
            FieldWriter fields = {block, form};
            return write(i, fields);
        });
    }
    MemoryWriteStream block;
    IsQuantised(form) ? WriteInt16(block, count) : WriteInt32(block, count);
    FieldWriter fields = {block, form};
    for (int i = 0; i < count; i++) {
        if (!write(i, fields)) {
            return FailSaving(writer, "Object " + std::to_string(i) +
                                          " can't be stored: it is too large or damaged.");
        }
    }
    return WriteStoredBlock(writer, block);
}
