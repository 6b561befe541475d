#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/others/ply_files.h"
#include "engine/io/memory_stream.h"
#include "platform/basics/convert.h"

namespace {

bool IsFar(const FileMesh& mesh) {
    constexpr double farForFloats = 10000;
    return FarPlaceOf(ExactSum(mesh.place, {}), farForFloats) != Vec3();
}

TextWriter StartHeader(const FileMesh& mesh) {
    TextWriter header;
    header << "ply\nformat binary_little_endian 1.0\ncomment Written by Brackfen\n"
           << "element vertex " << VertexCount(mesh.object) << '\n';
    for (const char axis : {'x', 'y', 'z'}) {
        header << "property " << (IsFar(mesh) ? "double " : "float ") << axis << '\n';
    }
    return header;
}

void WritePoint(MemoryWriteStream& stream, const FileMesh& mesh, const ObjectVertex& vertex) {
    const ExactPoint point = mesh.PointOf(vertex);
    if (IsFar(mesh)) {
        const auto bytes = std::bit_cast<std::array<uint8_t, sizeof(point)>>(point);
        WriteBytes(stream, bytes);
        return;
    }
    for (const double number : point) {
        WriteFloat(stream, static_cast<float>(number));
    }
}

void WriteFaces(MemoryWriteStream& stream, const Object3D& object) {
    for (const ObjectFace& face : object.faces) {
        WriteU8(stream, 3);
        for (const int corner : FileCorners(face)) {
            WriteInt32(stream, corner);
        }
    }
}

std::vector<uint8_t> WriteMesh(const FileMesh& mesh) {
    const Object3D& object = mesh.object;
    TextWriter header = StartHeader(mesh);
    header << "element face " << FaceCount(object) << "\nproperty list uchar int vertex_indices\n"
           << "element multi_texture_vertex " << VertexCount(object)
           << "\nproperty float u\nproperty float v\n"
           << "element multi_texture_face " << FaceCount(object)
           << "\nproperty list uchar int texture_vertex_indices\nend_header\n";
    MemoryWriteStream stream = {std::move(header.bytes)};
    for (const ObjectVertex& vertex : object.vertices) {
        WritePoint(stream, mesh, vertex);
    }
    WriteFaces(stream, object);
    for (const ObjectVertex& vertex : object.vertices) {
        WriteVec2(stream, {vertex.u, vertex.v});
    }
    WriteFaces(stream, object);
    return std::move(stream.bytes);
}

std::vector<uint8_t> WriteCloud(const FileMesh& mesh) {
    TextWriter header = StartHeader(mesh);
    header << "property float nx\nproperty float ny\nproperty float nz\n"
           << "property uchar red\nproperty uchar green\nproperty uchar blue\n"
           << "element face 0\nend_header\n";
    MemoryWriteStream stream = {std::move(header.bytes)};
    for (const ObjectVertex& vertex : mesh.object.vertices) {
        WritePoint(stream, mesh, vertex);
        WriteVec3(stream, vertex.normal);
        const Vec4 colour = VertexColour(vertex);
        for (const float channel : {colour.x, colour.y, colour.z}) {
            WriteU8(stream, TruncateToRange(channel * 255 + 0.5f, 0, 255));
        }
    }
    return std::move(stream.bytes);
}

} // namespace

std::vector<uint8_t> WritePlyFile(const Object3D& object, PlyForm form) {
    const FileMesh mesh = MeshForFile(object, FileAxes::YUp);
    return form == PlyForm::Mesh && !object.faces.empty() ? WriteMesh(mesh) : WriteCloud(mesh);
}
