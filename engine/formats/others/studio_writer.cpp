#include <algorithm>

#include "engine/formats/model/byte_writer.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/others/studio_files.h"

namespace {

constexpr size_t largestCount = 0xFFFF;
constexpr size_t nameLength = 6;
constexpr int allEdgesShown = 0xFFFF;

// As much of an object as one mesh holds.
struct MeshPiece {
    std::vector<int> vertices;
    std::vector<std::array<int, 3>> faces; // of places in `vertices`
};

std::vector<MeshPiece> SplitObject(const Object3D& object) {
    std::vector<MeshPiece> pieces(1);
    std::vector<int> places(object.vertices.size(), -1);
    const auto place = [&](int vertex) {
        if (places[vertex] < 0) {
            places[vertex] = static_cast<int>(pieces.back().vertices.size());
            pieces.back().vertices.push_back(vertex);
        }
        return places[vertex];
    };
    const bool fits = std::max(object.vertices.size(), object.faces.size()) <= largestCount;
    for (int vertex = 0; fits && vertex < VertexCount(object); vertex++) {
        place(vertex);
    }
    for (const ObjectFace& face : object.faces) {
        const MeshPiece& last = pieces.back();
        if (!fits && std::max(last.vertices.size() + 3, last.faces.size() + 1) > largestCount) {
            for (const int vertex : last.vertices) {
                places[vertex] = -1;
            }
            pieces.emplace_back();
        }
        const auto [a, b, c] = FileCorners(face);
        pieces.back().faces.push_back({place(a), place(b), place(c)});
    }
    return pieces;
}

template <typename Item, typename WriteItem>
void WriteList(MemoryWriteStream& stream, StudioChunk id, const std::vector<Item>& items,
               WriteItem writeItem) {
    WriteChunk(stream, id, [&] {
        WriteInt16(stream, static_cast<int>(items.size()));
        std::for_each(items.begin(), items.end(), writeItem);
    });
}

void WriteMesh(MemoryWriteStream& stream, const Object3D& object, const MeshPiece& piece) {
    WriteList(stream, StudioChunk::VertexList, piece.vertices,
              [&](int i) { WriteVec3(stream, Position(object.vertices[i])); });
    WriteList(stream, StudioChunk::Mapping, piece.vertices, [&](int i) {
        WriteVec2(stream, FlipMap({object.vertices[i].u, object.vertices[i].v}));
    });
    WriteList(stream, StudioChunk::FaceList, piece.faces, [&](const std::array<int, 3>& face) {
        for (const int word : {face[0], face[1], face[2], allEdgesShown}) {
            WriteInt16(stream, word);
        }
    });
    WriteChunk(stream, StudioChunk::LocalAxes, [&] {
        for (const Vec3& row : {Vec3{1, 0, 0}, Vec3{0, 1, 0}, Vec3{0, 0, 1}, Vec3()}) {
            WriteVec3(stream, row);
        }
    });
}

void WriteObjects(MemoryWriteStream& stream, const ModelScene& scene) {
    int number = 0;
    for (const ModelNode* node : NodesWithObjects(scene)) {
        const Object3D object = TransformedModelObject(
            ShownMesh(scene, *node), ModelNodePlacement(*node) * SystemToFile(FileAxes::ZUp));
        for (const MeshPiece& piece : SplitObject(object)) {
            WriteChunk(stream, StudioChunk::Object, [&] {
                const std::string digits = std::to_string(number++);
                WriteString(
                    stream,
                    std::string(nameLength - std::min(nameLength, digits.size()), 'X') + digits);
                WriteChunk(stream, StudioChunk::TriangleMesh,
                           [&] { WriteMesh(stream, object, piece); });
            });
        }
    }
}

} // namespace

std::vector<uint8_t> Write3dsFile(const ModelScene& scene) {
    MemoryWriteStream stream;
    WriteChunk(stream, StudioChunk::Main, [&] {
        WriteChunk(stream, StudioChunk::Editor, [&] { WriteObjects(stream, scene); });
    });
    WriteChunk(stream, StudioChunk::End, [] {});
    return std::move(stream.bytes);
}
