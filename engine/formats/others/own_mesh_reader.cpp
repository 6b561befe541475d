#include <algorithm>
#include <unordered_map>

#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/others/own_mesh_files.h"
#include "engine/io/memory_stream.h"
#include "engine/mesh/normals.h"

namespace {

constexpr size_t headerSize = 24;
constexpr size_t packedRecordSize = 16;
constexpr int maximumInfluences = 32;
constexpr int keysOnlyTurn = 1, keysOnlyMove = 2;
constexpr int plainTextureMode = 8;

bool FacesAreSound(const Object3D& object) {
    return std::all_of(object.faces.begin(), object.faces.end(), [&](const ObjectFace& face) {
        return std::min({face.n0, face.n1, face.n2}) >= 0 &&
               std::max({face.n0, face.n1, face.n2}) < VertexCount(object);
    });
}

// False: the file has no room for so many.
bool AllocateIfHeld(const ByteReader& file, Object3D& object, int vertexCount, size_t vertexSize,
                    int faceCount, size_t faceSize) {
    if (file.failed || vertexCount < 0 || faceCount < 0 ||
        vertexCount * vertexSize + faceCount * faceSize > file.Left()) {
        return false;
    }
    AllocateVerticesAndFaces(object, vertexCount, faceCount);
    for (ObjectVertex& vertex : object.vertices) {
        SetVertexColour(vertex, {1, 1, 1, 1});
    }
    return true;
}

void ReadCorners(ByteReader& file, ObjectFace& face) {
    for (int corner = 0; corner < 3; corner++) {
        Corner(face, corner) = file.Read<int32_t>();
    }
}

// ---- The generations of one object

ModelResult SceneOfObject(Object3D object) {
    if (!FacesAreSound(object)) {
        return RefuseModel(faceWithoutVertex);
    }
    ComputeVertexNormals(object);
    ModelResult result;
    const char* name = object.keys.empty() ? "OBJECT" : "MORPH";
    ModelSceneAddObject(result.scene, name, std::move(object));
    return result;
}

ModelResult LoadPlain(ByteReader file) {
    file.Seek(10);
    const int vertexCount = file.Read<int32_t>(), faceCount = file.Read<int32_t>();
    Object3D object;
    if (!AllocateIfHeld(file, object, vertexCount, 20, faceCount, 12)) {
        return RefuseModel(fileCutShort);
    }
    for (ObjectVertex& vertex : object.vertices) {
        SetPosition(vertex, file.ReadVec3());
        vertex.u = file.Read<float>();
        vertex.v = file.Read<float>();
    }
    for (ObjectFace& face : object.faces) {
        ReadCorners(file, face);
    }
    return SceneOfObject(std::move(object));
}

struct PackedVertex {
    int16_t x, y, z, unused[3];
    uint8_t u, v, spare[2];
};

Vec3 PositionOf(const PackedVertex& vertex) {
    return {vertex.x / 256.0f, -vertex.y / 256.0f, vertex.z / 256.0f};
}

ModelResult LoadPacked(ByteReader file) {
    file.Seek(4);
    const int vertexCount = file.Read<uint16_t>(), faceCount = file.Read<uint16_t>();
    Object3D object;
    if (!AllocateIfHeld(file, object, vertexCount, packedRecordSize, faceCount, packedRecordSize)) {
        return RefuseModel(fileCutShort);
    }
    for (ObjectVertex& vertex : object.vertices) {
        const auto packed = file.Read<PackedVertex>();
        SetPosition(vertex, PositionOf(packed));
        vertex.u = packed.u / 255.0f;
        vertex.v = packed.v / 255.0f;
    }
    for (ObjectFace& face : object.faces) {
        const auto words = file.Read<std::array<uint16_t, 8>>();
        SetFaceIndices(face, words[1], words[2], words[3]);
    }
    while (vertexCount > 0 && file.Holds(vertexCount, packedRecordSize)) {
        if (KeyCount(object) == maximumVertexKeys) {
            return RefuseModel("The file has more than " + std::to_string(maximumVertexKeys) +
                               " keys.");
        }
        VertexKey& key = object.keys.emplace_back();
        for (int i = 0; i < vertexCount; i++) {
            key.vertices.push_back({PositionOf(file.Read<PackedVertex>())});
        }
    }
    return SceneOfObject(std::move(object));
}

// ---- Chunks. What can't be is marked by the reader's `failed`.

struct ChunkFile : ByteReader {
    ModelScene scene;
    std::unordered_map<int, ModelNode*> nodes;
    const Mat4 toSystem = FileToSystem(FileAxes::YUp);

    int Int() { return Read<int32_t>(); }
    Vec3 Point() { return Transformed(ReadVec3(), toSystem); }
    Quat Rotation() {
        const Vec3 axis = Point();
        Quat rotation = {Read<float>(), axis.x, axis.y, axis.z};
        return QuatNormalize(rotation) > 0 ? rotation : Quat();
    }
    ModelNode& Node() {
        const int id = Int();
        ModelNode*& node = nodes[id];
        return *(node = node != nullptr ? node : &ModelNodeAppend(scene, id));
    }
    void Skip(size_t words) { Take(words * sizeof(int32_t)); }
};

// The id, and all that stands behind it.
ModelNode& ReadModelNodeTransform(ChunkFile& file, int flags) {
    ModelNode& node = file.Node();
    node.flags = flags;
    node.name = ModelName(file.ReadText());
    node.parentId = file.Int();
    node.position = file.Point();
    node.rotation = file.Rotation();
    node.scale = file.ReadVec3();
    node.pivotPosition = file.Point();
    node.pivotRotation = file.Rotation();
    node.pivotScale = file.ReadVec3();
    return node;
}

void ReadInfluences(ChunkFile& file, ModelNode& node) {
    node.influences.assign(node.object->vertices.size(), {});
    for (ModelVertexWeights& influences : node.influences) {
        const int count = file.Int();
        if (file.failed || count < 0 || count > maximumInfluences) {
            return file.Seek(-1);
        }
        influences.resize(count);
        for (ModelInfluence& influence : influences) {
            influence.offset = file.Point();
        }
        for (ModelInfluence& influence : influences) {
            influence.nodeId = file.Int();
            file.Skip(1);
            influence.weight = file.Read<float>();
        }
    }
    file.Skip(2 * static_cast<size_t>(std::max(file.Int(), 0)));
}

void ReadMesh(ChunkFile& file) {
    ModelNode& node = ReadModelNodeTransform(file, file.Int());
    const int vertexCount = (node.flags & modelNodeWithoutGeometry) != 0 ? -1 : file.Int();
    if (vertexCount < 0) {
        return;
    }
    Object3D& object = *(node.object = std::make_unique<Object3D>());
    object.name = node.name;
    if (!AllocateIfHeld(file, object, vertexCount, 20, file.Int(), 20)) {
        return file.Seek(-1);
    }
    for (ObjectVertex& vertex : object.vertices) {
        SetPosition(vertex, file.Point());
        const Vec2 map = FlipMap(file.ReadVec2());
        vertex.u = map.x;
        vertex.v = map.y;
    }
    for (ObjectFace& face : object.faces) {
        ReadCorners(file, face);
        file.Skip(1); // a tag
        face.nt = static_cast<int16_t>(file.Int());
    }
    if ((node.flags & modelNodeSkinned) != 0 && file.Int() >= 0) {
        ReadInfluences(file, node);
    }
}

Vec3 ReadPackedPosition(ChunkFile& file, const Vec3& low, const Vec3& high) {
    const int word = file.Int();
    const auto axis = [word](int place, float from, float to) {
        const int steps = word >> (place * packedKeyBits) & packedKeyMaximum;
        return from + static_cast<float>(steps) * (to - from) / packedKeyMaximum;
    };
    return {axis(2, low.x, high.x), axis(1, low.y, high.y), axis(0, low.z, high.z)};
}

void ReadVertexKeys(ChunkFile& file, std::string_view tag, ModelNode& node, int keyCount) {
    const int namesLength = file.Int(), vertexCount = file.Int();
    std::string_view names = TextOfBytes(file.Take(tag == "ANIM" ? 0 : std::max(namesLength, 0)));
    const bool packed = tag == "ANI2";
    const Vec3 low = packed ? file.ReadVec3() : Vec3(), high = packed ? file.ReadVec3() : Vec3();
    if (!node.object || vertexCount != VertexCount(*node.object) || keyCount < 0 ||
        keyCount > maximumVertexKeys ||
        !file.Holds(int64_t{keyCount} * vertexCount, packed ? sizeof(int32_t) : sizeof(Vec3))) {
        return file.Seek(-1);
    }
    node.object->keys.assign(keyCount, {});
    for (VertexKey& key : node.object->keys) {
        key.name = ModelName(names);
        names.remove_prefix(std::min(std::min(names.find('\0'), names.size()) + 1, names.size()));
        key.vertices.resize(vertexCount);
        for (KeyVertex& vertex : key.vertices) {
            vertex.position = packed
                                  ? Transformed(ReadPackedPosition(file, low, high), file.toSystem)
                                  : file.Point();
        }
    }
}

// Rotations and positions may come in chunks of their own.
void ReadNodeKeys(ChunkFile& file, ModelNode& node, int count, int flags) {
    std::unordered_map<int, size_t> places;
    for (size_t i = 0; i < node.keys.size(); i++) {
        places[node.keys[i].frame] = i;
    }
    for (int i = 0; i < count && !file.failed; i++) {
        const int frame = file.Int();
        if (places.try_emplace(frame, node.keys.size()).second) {
            node.keys.push_back({frame});
        }
        ModelKey& key = node.keys[places[frame]];
        if ((flags & keysOnlyTurn) == 0) {
            key.position = file.Point();
        }
        if ((flags & keysOnlyTurn) != 0 || (flags & keysOnlyMove) == 0) {
            key.rotation = file.Rotation();
        }
    }
}

void ReadKeys(ChunkFile& file, std::string_view tag) {
    ModelNode& node = file.Node();
    const int count = file.Int();
    file.Skip(1);
    const int flags = file.Int();
    if ((flags & chunkHasVertexKeys) != 0) {
        ReadVertexKeys(file, tag, node, count);
    } else if (tag == "ANIM") {
        ReadNodeKeys(file, node, count, flags);
    }
}

void ReadTexture(ChunkFile& file, bool withMapping) {
    ModelTexture& texture = ModelSceneNewTexture(file.scene);
    texture.id = file.Int();
    texture.path = ModelName(file.ReadText());
    texture.firstMode = withMapping ? file.Int() : plainTextureMode;
    texture.secondMode = withMapping ? file.Int() : plainTextureMode;
    if (withMapping) {
        texture.rectangle = file.Read<Vec4>();
        texture.mapping = file.Read<Mat4>();
    }
}

// Chunks have no lengths: what is not known is passed over word by word.
void ReadChunk(ChunkFile& file, std::string_view tag) {
    if (tag == "MESH") {
        ReadMesh(file);
    } else if (tag == "ANIM" || tag == "ANI2" || tag == "ANI3") {
        ReadKeys(file, tag);
    } else if (tag == "TEX_" || tag == "TE2_") {
        ReadTexture(file, tag == "TE2_");
    } else if (tag == "MAT_") {
        static_assert(sizeof(ModelMaterial) == 52);
        ModelSceneNewMaterial(file.scene) = file.Read<ModelMaterial>();
    } else if (tag == "CAM_") {
        const int flags = file.Int();
        file.Skip(2);
        ReadModelNodeTransform(file, flags);
        file.Skip(3);
    } else if (tag == "LIGH") {
        constexpr int hasTarget = 0x40;
        file.Skip((ReadModelNodeTransform(file, file.Int()).flags & hasTarget) != 0 ? 6 : 5);
    } else if (tag == "INFO") {
        file.Skip(3);
    } else if (tag == "HDR_") {
        file.Take(headerSize);
    }
}

// A block is packed unless its two lengths are the same.
std::optional<std::vector<uint8_t>> JoinStoredBlocks(std::span<const uint8_t> rest) {
    std::vector<uint8_t> joined;
    for (int i = 0; i < 2; i++) {
        ByteReader lengths = {rest};
        MemoryReadStream block;
        block.compressedFlag = lengths.Read<uint32_t>() != lengths.Read<uint32_t>();
        const size_t size = MemoryReadStreamFromBlock(block, rest);
        if (size == 0) {
            return std::nullopt;
        }
        joined.insert(joined.end(), block.data.begin(), block.data.end());
        rest = rest.subspan(size);
    }
    return joined;
}

ModelResult Load3Dv11(ByteReader header) {
    header.Seek(3);
    if (header.ReadText(6) != "3Dv1.1") {
        return RefuseModel("This is none of Brackfen's own mesh files.");
    }
    header.Take(4 + headerSize);
    const auto bytes = JoinStoredBlocks(header.Take(header.Left()));
    if (!bytes) {
        return RefuseModel(fileCutShort);
    }
    ChunkFile file = {{*bytes}};
    for (std::string_view tag; file.Left() > 0 && (tag = file.ReadText(4)) != "ENDF";) {
        ReadChunk(file, tag);
    }
    if (file.failed) {
        return RefuseModel(fileCutShort);
    }
    for (ModelNode& node : file.scene.nodes) {
        if (node.object && !FacesAreSound(*node.object)) {
            return RefuseModel(faceWithoutVertex);
        }
        if (node.object) {
            ComputeVertexNormals(*node.object);
        }
    }
    ModelResult result = {std::move(file.scene)};
    if (std::ranges::any_of(result.scene.nodes,
                            [](const ModelNode& node) { return node.keys.size() > 1; })) {
        AddRemark(result, "The animation of whole objects is not read.");
    }
    return result;
}

} // namespace

ModelResult Load3Dv10(const ModelSource& source) {
    const std::string_view start = TextOfBytes(source.bytes);
    if (start.starts_with("3Dv1.0")) {
        return LoadPlain({source.bytes});
    }
    return start.starts_with("B!") ? LoadPacked({source.bytes}) : Load3Dv11({source.bytes});
}
