#include "engine/formats/others/md_files.h"

#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/normals.h"

namespace {

constexpr size_t frameNameSize = 16, pathSize = 64;
constexpr size_t md2FrameHeadSize = 40, md2VertexSize = 4;
constexpr size_t md3FrameSize = 56, md3VertexSize = 8, md3SurfaceHeadSize = 108;
constexpr float md3Unit = 1 / 64.0f;
constexpr int md3MaximumSurfaces = 256;

struct Md2Header {
    int32_t version, skinWidth, skinHeight, frameSize;
    int32_t skinCount, vertexCount, mapCount, triangleCount, commandCount, frameCount;
    int32_t skinsOffset, mapsOffset, trianglesOffset, framesOffset, commandsOffset, endOffset;
};

struct Md3Header {
    int32_t flags, frameCount, tagCount, surfaceCount, skinCount;
    int32_t framesOffset, tagsOffset, surfacesOffset, endOffset;
};

// Its offsets count from its own start.
struct Md3Surface {
    int32_t flags, frameCount, shaderCount, vertexCount, triangleCount;
    int32_t trianglesOffset, shadersOffset, mapsOffset, verticesOffset, endOffset;
};

// The records at this offset. A file that doesn't have them is marked as failed, and gives none.
ByteReader Table(ByteReader& file, int64_t offset, int64_t count, size_t size) {
    file.Seek(offset);
    if (!file.Holds(count, size)) {
        file.Seek(-1);
    }
    return {file.Take(file.failed ? 0 : count * size)};
}

ModelResult Finish(ModelResult result, Object3D object, float scale) {
    const Mat4 toSystem = FileToSystem(FileAxes::ZUp, scale);
    for (VertexKey& key : object.keys) {
        for (KeyVertex& vertex : key.vertices) {
            vertex.position = Transformed(vertex.position, toSystem);
        }
    }
    for (int i = 0; i < VertexCount(object); i++) {
        SetPosition(object.vertices[i], object.keys[0].vertices[i].position);
        SetVertexColour(object.vertices[i], {1, 1, 1, 1});
    }
    ComputeVertexNormals(object);
    const std::string name = object.name;
    ModelSceneAddObject(result.scene, name, std::move(object));
    return result;
}

std::optional<std::string> FaultOfFrames(int frameCount) {
    if (frameCount >= 1 && frameCount <= maximumVertexKeys) {
        return std::nullopt;
    }
    return "The file has " + std::to_string(frameCount) + " frames; an object takes 1 to " +
           std::to_string(maximumVertexKeys) + ".";
}

void ReadMd2Frames(ByteReader frames, const Md2Header& header,
                   const std::vector<TexCoordVertex>& vertices, Object3D& object) {
    for (int i = 0; i < header.frameCount; i++) {
        ByteReader frame = {frames.Take(header.frameSize)};
        const Vec3 scale = frame.ReadVec3(), translation = frame.ReadVec3();
        VertexKey& key = object.keys.emplace_back();
        key.name = ModelName(frame.ReadText(frameNameSize));
        for (const TexCoordVertex& vertex : vertices) {
            const uint8_t* stored = &frame.bytes[md2FrameHeadSize + vertex.source * md2VertexSize];
            const Vec3 scaled = {stored[0] * scale.x, stored[1] * scale.y, stored[2] * scale.z};
            key.vertices.push_back({scaled + translation});
        }
    }
}

// Returns why it can't be read, or null.
const char* ReadMd3Surface(ByteReader& file, int64_t start, const Md3Surface& surface,
                           Object3D& object, ModelScene& scene) {
    const int64_t keyVertices = int64_t{surface.vertexCount} * KeyCount(object);
    ByteReader triangles = Table(file, start + surface.trianglesOffset, surface.triangleCount, 12);
    ByteReader maps = Table(file, start + surface.mapsOffset, surface.vertexCount, sizeof(Vec2));
    ByteReader positions = Table(file, start + surface.verticesOffset, keyVertices, md3VertexSize);
    ByteReader shader =
        Table(file, start + surface.shadersOffset, surface.shaderCount > 0, pathSize);
    if (file.failed) {
        return fileCutShort;
    }
    const int first = VertexCount(object);
    if (keyVertices + int64_t{first} * KeyCount(object) > maximumModelElements) {
        return modelTooLarge;
    }
    const std::string_view picture = shader.ReadText(pathSize);
    const int material = picture.empty() ? 0 : static_cast<int>(scene.textures.size());
    if (!picture.empty()) {
        ModelSceneAddTexture(scene, material, picture);
    }
    for (int i = 0; i < surface.triangleCount; i++) {
        ObjectFace& face = object.faces.emplace_back();
        face.nt = static_cast<int16_t>(material);
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = triangles.Read<int32_t>();
            if (vertex < 0 || vertex >= surface.vertexCount) {
                return faceWithoutVertex;
            }
            Corner(face, corner) = first + vertex;
        }
    }
    for (int i = 0; i < surface.vertexCount; i++) {
        ObjectVertex& vertex = object.vertices.emplace_back();
        vertex.u = maps.Read<float>();
        vertex.v = maps.Read<float>();
    }
    const auto coordinate = [&] { return positions.Read<int16_t>() * md3Unit; };
    for (VertexKey& key : object.keys) {
        for (int i = 0; i < surface.vertexCount; i++) {
            key.vertices.push_back({{coordinate(), coordinate(), coordinate()}});
            positions.Read<int16_t>(); // the normal
        }
    }
    return nullptr;
}

} // namespace

ModelResult ReadMd2(const ModelSource& source, float scale) {
    ByteReader file = {source.bytes};
    if (file.ReadText(4) != "IDP2") {
        return RefuseModel("This is no MD2 file.");
    }
    const auto header = file.Read<Md2Header>();
    const bool framesFit = header.vertexCount >= 0 && header.frameSize > 0 &&
                           static_cast<size_t>(header.frameSize) >=
                               md2FrameHeadSize + header.vertexCount * md2VertexSize;
    if (!framesFit) {
        return RefuseModel(fileCutShort);
    }
    ByteReader maps = Table(file, header.mapsOffset, header.mapCount, 4);
    ByteReader stored = Table(file, header.trianglesOffset, header.triangleCount, 12);
    ByteReader skin = Table(file, header.skinsOffset, header.skinCount > 0, pathSize);
    const ByteReader frames = Table(file, header.framesOffset, header.frameCount, header.frameSize);
    if (const auto fault = file.failed ? fileCutShort : FaultOfFrames(header.frameCount)) {
        return RefuseModel(*fault);
    }

    std::vector<TexCoordTriangle> triangles(header.triangleCount);
    const auto number = [&] { return int{stored.Read<uint16_t>()}; };
    for (TexCoordTriangle& triangle : triangles) {
        triangle = {{number(), number(), number()}, {number(), number(), number()}};
    }
    const auto vertices = SplitVerticesByTexCoord(header.vertexCount, triangles);
    if (!vertices) {
        return RefuseModel(faceWithoutVertex);
    }
    if (std::ssize(*vertices) * header.frameCount > maximumModelElements) {
        return RefuseModel(modelTooLarge);
    }
    Object3D object;
    for (const TexCoordVertex& split : *vertices) {
        // A coordinate that isn't there reads as 0.
        maps.Seek(int64_t{split.texCoord} * 4);
        ObjectVertex& vertex = object.vertices.emplace_back();
        vertex.u = maps.Read<int16_t>() / static_cast<float>(std::max(header.skinWidth, 1));
        vertex.v = maps.Read<int16_t>() / static_cast<float>(std::max(header.skinHeight, 1));
    }
    for (const TexCoordTriangle& triangle : triangles) {
        const auto [a, b, c] = triangle.vertices;
        SetFaceIndices(object.faces.emplace_back(), a, b, c);
    }
    CopyVertexMapsToFaces(object);
    ReadMd2Frames(frames, header, *vertices, object);
    ModelResult result;
    if (const std::string_view picture = skin.ReadText(pathSize); !picture.empty()) {
        ModelSceneAddTexture(result.scene, 0, picture);
    }
    return Finish(std::move(result), std::move(object), scale);
}

ModelResult ReadMd3(const ModelSource& source, float scale) {
    ByteReader file = {source.bytes};
    if (file.ReadText(4) != "IDP3") {
        return RefuseModel("This is no MD3 file.");
    }
    file.Take(sizeof(int32_t) + pathSize); // its version and name
    const auto header = file.Read<Md3Header>();
    ByteReader frames = Table(file, header.framesOffset, header.frameCount, md3FrameSize);
    if (const auto fault = file.failed || header.surfaceCount > md3MaximumSurfaces
                               ? fileCutShort
                               : FaultOfFrames(header.frameCount)) {
        return RefuseModel(*fault);
    }
    Object3D object;
    object.keys.resize(header.frameCount);
    for (VertexKey& key : object.keys) {
        frames.Take(md3FrameSize - frameNameSize);
        key.name = ModelName(frames.ReadText(frameNameSize));
    }
    ModelResult result;
    int64_t start = header.surfacesOffset;
    for (int i = 0; i < header.surfaceCount; i++) {
        ByteReader head = Table(file, start, 1, md3SurfaceHeadSize);
        head.Take(md3SurfaceHeadSize - sizeof(Md3Surface));
        const auto surface = head.Read<Md3Surface>();
        if (const char* fault = surface.endOffset <= 0
                                    ? fileCutShort
                                    : ReadMd3Surface(file, start, surface, object, result.scene)) {
            return RefuseModel(fault);
        }
        start += surface.endOffset;
    }
    return Finish(std::move(result), std::move(object), scale);
}
