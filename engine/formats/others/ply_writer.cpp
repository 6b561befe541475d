#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/others/ply_files.h"
#include "engine/io/memory_stream.h"
#include "platform/basics/convert.h"

namespace {

TextWriter StartHeader(const Object3D& object) {
    TextWriter header;
    header << "ply\nformat binary_little_endian 1.0\ncomment Written by Brackfen\n"
           << "element vertex " << VertexCount(object)
           << "\nproperty float x\nproperty float y\nproperty float z\n";
    return header;
}

void WriteFaces(MemoryWriteStream& stream, const Object3D& object) {
    for (const ObjectFace& face : object.faces) {
        WriteU8(stream, 3);
        for (const int corner : FileCorners(face)) {
            WriteInt32(stream, corner);
        }
    }
}

std::vector<uint8_t> WriteMesh(const Object3D& object, const Mat4& toFile) {
    TextWriter header = StartHeader(object);
    header << "element face " << FaceCount(object) << "\nproperty list uchar int vertex_indices\n"
           << "element multi_texture_vertex " << VertexCount(object)
           << "\nproperty float u\nproperty float v\n"
           << "element multi_texture_face " << FaceCount(object)
           << "\nproperty list uchar int texture_vertex_indices\nend_header\n";
    MemoryWriteStream stream = {std::move(header.bytes)};
    for (const ObjectVertex& vertex : object.vertices) {
        WriteVec3(stream, Transformed(Position(vertex), toFile));
    }
    WriteFaces(stream, object);
    for (const ObjectVertex& vertex : object.vertices) {
        WriteVec2(stream, {vertex.u, vertex.v});
    }
    WriteFaces(stream, object);
    return std::move(stream.bytes);
}

std::vector<uint8_t> WriteCloud(const Object3D& object, const Mat4& toFile) {
    TextWriter header = StartHeader(object);
    header << "property float nx\nproperty float ny\nproperty float nz\n"
           << "property uchar red\nproperty uchar green\nproperty uchar blue\n"
           << "element face 0\nend_header\n";
    MemoryWriteStream stream = {std::move(header.bytes)};
    for (const ObjectVertex& vertex : object.vertices) {
        WriteVec3(stream, Transformed(Position(vertex), toFile));
        WriteVec3(stream, Transformed(vertex.normal, toFile));
        const Vec4 colour = VertexColour(vertex);
        for (const float channel : {colour.x, colour.y, colour.z}) {
            WriteU8(stream, TruncateToRange(channel * 255 + 0.5f, 0, 255));
        }
    }
    return std::move(stream.bytes);
}

} // namespace

std::vector<uint8_t> WritePlyFile(const Object3D& object, PlyForm form) {
    const Mat4 toFile = SystemToFile(FileAxes::YUp);
    return form == PlyForm::Mesh && !object.faces.empty() ? WriteMesh(object, toFile)
                                                          : WriteCloud(object, toFile);
}
