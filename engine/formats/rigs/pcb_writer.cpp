#include <limits>

#include "engine/formats/model/byte_writer.h"
#include "engine/formats/model/far_places.h"
#include "engine/formats/rigs/pcb_files.h"
#include "engine/io/packing.h"

namespace {

void WriteId(MemoryWriteStream& data, int id) {
    WriteInts(data, {-1, -1, -1, -1, id, -1});
}

void WriteCorner(MemoryWriteStream& data, const Object3D& object, int vertex) {
    WriteInt32(data, vertex);
    WriteVec3(data, {}); // its normal
    WriteVec3(data, {1, 1, 1});
    WriteFloat(data, 1); // its colour, with alpha
    WriteInt32(data, 1); // one map
    WriteVec2(data, FlipMap({object.vertices[vertex].u, object.vertices[vertex].v}));
}

void WriteTopology(MemoryWriteStream& data, const ModelNode& node, const Object3D& object, int id) {
    WriteString(data, node.object->name);
    WriteId(data, id);
    WriteU8(data, 0); // not skinned
    WriteInts(data, {VertexCount(object), FaceCount(object), 0, 0});
    for (const ObjectVertex& vertex : object.vertices) {
        WriteVec3(data, Position(vertex));
        WriteInts(data, {0, 0}); // no weights, no bones
    }
    for (const ObjectFace& face : object.faces) {
        WriteId(data, 0);    // its material
        WriteInt32(data, 0); // its tag
        for (const int vertex : FileCorners(face)) {
            WriteCorner(data, object, vertex);
        }
    }
}

// Without a parent or properties.
void WritePlacedMesh(MemoryWriteStream& data, const ModelNode& node, const Vec3& place, int id) {
    WriteString(data, node.object->name);
    for (const int each : {id, 0, 0}) {
        WriteId(data, each);
    }
    WriteInt16(data, 0);
    for (const Vec3& vector : {place, Vec3(), Vec3{1, 1, 1}}) {
        WriteVec3(data, vector);
    }
    for (const float number : Mat4().m) {
        WriteFloat(data, number);
    }
    WriteInt32(data, 0);
    WriteUInt24(data, 0);
    WriteId(data, id);
}

} // namespace

std::vector<uint8_t> ExportPcbFile(const ModelScene& scene) {
    const std::vector<const ModelNode*> nodes = NodesWithObjects(scene);
    const int count = static_cast<int>(nodes.size());
    MemoryWriteStream data;
    WriteBytes(data, BytesOfText("MAINCHUNK"));
    WriteInts(data, {0, 0, 0, 0, 0, 0, count, 0, 0, 0, 0, 0, 0, 0, 0, count});
    WriteBytes(data, BytesOfText("TOPOCHUNK"));
    std::vector<Vec3> places;
    for (int id = 0; id < count; id++) {
        const auto [object, place] = MeshForFile(scene, *nodes[id], FileAxes::ZUp);
        WriteTopology(data, *nodes[id], object, id);
        places.push_back(place);
    }
    WriteBytes(data, BytesOfText("MESHCHUNK"));
    for (int id = 0; id < count; id++) {
        WritePlacedMesh(data, *nodes[id], places[id], id);
    }
    if (data.bytes.size() > std::numeric_limits<int32_t>::max()) {
        return {};
    }

    std::vector<uint8_t> packed = {0x78, 0x9c}; // zlib's header
    AppendPacked(packed, data.bytes, PackEffort::Small);
    MemoryWriteStream file;
    WriteInt32(file, std::ssize(data.bytes));
    WriteInt32(file, std::ssize(packed));
    WriteBytes(file, packed);
    return std::move(file.bytes);
}
