#include <algorithm>

#include "engine/formats/model/byte_writer.h"
#include "engine/formats/model/far_places.h"
#include "engine/formats/others/own_mesh_files.h"
#include "platform/basics/convert.h"

namespace {

constexpr float boxMargin = 0.005f; // of the size of the box around the keys

void WriteChunkStart(MemoryWriteStream& stream, std::string_view tag,
                     std::initializer_list<int64_t> values) {
    WriteBytes(stream, BytesOfText(tag));
    WriteInts(stream, values);
}

// The position, a rotation of none and a scale of 1.
void WritePlace(MemoryWriteStream& stream, const Vec3& position) {
    WriteVec3(stream, position);
    for (const int value : {0, 0, 0, 1, 1, 1, 1}) {
        WriteFloat(stream, static_cast<float>(value));
    }
}

void WriteMesh(MemoryWriteStream& stream, const ModelNode& node, const Object3D& object,
               const Vec3& position) {
    WriteChunkStart(stream, "MESH",
                    {node.flags & ~(modelNodeSkinned | modelNodeWithoutGeometry), node.id});
    WriteString(stream, node.name);
    WriteInt32(stream, -1);
    WritePlace(stream, position);
    WritePlace(stream, {});
    WriteInts(stream, {VertexCount(object), FaceCount(object)});
    for (const ObjectVertex& vertex : object.vertices) {
        WriteVec3(stream, Position(vertex));
        WriteVec2(stream, FlipMap({vertex.u, vertex.v}));
    }
    for (const ObjectFace& face : object.faces) {
        WriteInts(stream, {face.n0, face.n1, face.n2, 0, face.nt});
    }
}

std::pair<Vec3, Vec3> BoxOfKeys(const Object3D& object) {
    Vec3 low = object.keys[0].vertices[0].position, high = low;
    for (const VertexKey& key : object.keys) {
        for (const KeyVertex& vertex : key.vertices) {
            const auto [x, y, z] = vertex.position;
            low = {std::min(low.x, x), std::min(low.y, y), std::min(low.z, z)};
            high = {std::max(high.x, x), std::max(high.y, y), std::max(high.z, z)};
        }
    }
    const Vec3 margin = (high - low) * boxMargin;
    return {low - margin, high + margin};
}

// An axis on which all keys are flat gives 0.
int Steps(float value, float low, float high) {
    return TruncateToRange((value - low) / (high - low) * packedKeyMaximum, 0, packedKeyMaximum);
}

void WriteKeys(MemoryWriteStream& stream, int id, const Object3D& object) {
    std::string names;
    for (const VertexKey& key : object.keys) {
        names += key.name + '\0';
    }
    names.pop_back();
    WriteChunkStart(
        stream, "ANI2",
        {id, KeyCount(object), 0, chunkHasVertexKeys, std::ssize(names), VertexCount(object)});
    WriteBytes(stream, BytesOfText(names));
    const auto [low, high] = BoxOfKeys(object);
    WriteVec3(stream, low);
    WriteVec3(stream, high);
    for (const VertexKey& key : object.keys) {
        for (const KeyVertex& vertex : key.vertices) {
            const auto [x, y, z] = vertex.position;
            WriteInt32(stream, Steps(x, low.x, high.x) << 2 * packedKeyBits |
                                   Steps(y, low.y, high.y) << packedKeyBits |
                                   Steps(z, low.z, high.z));
        }
    }
}

MemoryWriteStream WriteChunks(const ModelScene& scene, int flags) {
    MemoryWriteStream chunks, keys;
    const bool withMeshes = (flags & meshFileWithoutMeshes) == 0;
    for (const ModelNode* node : NodesWithObjects(scene)) {
        const auto [object, place] = MeshForFile(scene, *node, FileAxes::YUp);
        if (withMeshes) {
            WriteMesh(chunks, *node, object, place);
        }
        if ((flags & meshFileWithoutKeys) == 0 && !object.keys.empty() &&
            !object.vertices.empty()) {
            WriteKeys(keys, node->id, object);
        }
    }
    WriteBytes(chunks, keys.bytes);
    if (withMeshes) {
        for (const ModelTexture& texture : scene.textures) {
            WriteChunkStart(chunks, "TEX_", {texture.id});
            WriteString(chunks, texture.path);
        }
        for (const ModelMaterial& material : scene.materials) {
            WriteChunkStart(chunks, "MAT_", {});
            WriteBytes(chunks, std::bit_cast<std::array<uint8_t, sizeof(material)>>(material));
        }
    }
    return chunks;
}

} // namespace

std::vector<uint8_t> Write3Dv11(const ModelScene& scene, int flags) {
    MemoryWriteStream chunks = WriteChunks(scene, flags);
    chunks.compressFlag = (flags & meshFileCompressed) != 0;
    MemoryWriteStreamCompress(chunks);
    // The reader tells a packed block by its length.
    chunks.compressFlag = MemoryWriteStreamData(chunks).size() < chunks.bytes.size();

    MemoryWriteStream file;
    WriteChunkStart(file, "XXX3Dv1.1HDR_",
                    {std::ssize(NodesWithObjects(scene)), 0, 0, 0, std::ssize(scene.materials),
                     std::ssize(scene.textures)});
    if (!AppendStoredBlock(file.bytes, chunks)) {
        return {};
    }
    WriteInts(file, {0, 0});
    return std::move(file.bytes);
}
