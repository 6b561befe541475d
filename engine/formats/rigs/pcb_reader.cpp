#include <algorithm>
#include <cmath>

#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/rigs/bone_tracks.h"
#include "engine/formats/rigs/pcb_files.h"
#include "engine/formats/rigs/pcb_skeleton.h"
#include "engine/io/deflate_decoder.h"
#include "engine/io/packing.h"
#include "platform/files/path_names.h"

namespace {

constexpr int longestList = 15; // of a vertex's weights or bones, and of a corner's maps

struct Topology {
    PolygonMesh mesh;
    std::vector<int> faceTags;
    std::vector<int> vertexBones; // places in the group
    std::vector<PcbBone> group;
};

struct PcbReading {
    ByteReader data;
    ModelResult result;
    // The scene's ids are places in its lists; these are the file's.
    std::map<int, int> textureOfId, materialOfId;
    std::vector<Mat4> mappings; // of each texture
    std::map<int, Topology> topologies;
    std::map<int, int> parentOfMesh, topologyOfNode;
    std::multimap<int, std::pair<Skeleton*, int>> bonesOfId;
    ModelBudget budget;
};

int Lookup(const std::map<int, int>& numbers, int id) {
    return numbers.contains(id) ? numbers.at(id) : -1;
}

// Empty: it is damaged.
std::vector<uint8_t> ReadPcbCompressedFile(std::span<const uint8_t> bytes) {
    constexpr size_t zlibHeaderSize = 2;
    ByteReader file = {bytes};
    const size_t size = file.Read<uint32_t>();
    const std::span<const uint8_t> packed = file.Take(file.Read<uint32_t>());
    if (packed.size() < zlibHeaderSize || size == 0 || !MayUnpackTo(packed.size(), size)) {
        return {};
    }
    std::vector<uint8_t> data(size);
    return Unpack(packed.subspan(zlibHeaderSize), data) == size ? data : std::vector<uint8_t>();
}

// Goes behind the marker: the one that follows at once, else the last one.
bool FindPcbChunk(ByteReader& data, std::string_view marker) {
    const std::string_view text = TextOfBytes(data.bytes);
    const size_t found =
        text.substr(data.position).starts_with(marker) ? data.position : text.rfind(marker);
    if (found != text.npos) {
        data.position = found + marker.size();
    }
    return found != text.npos;
}

// The fifth of six numbers.
int ReadId(ByteReader& data) {
    data.Take(16);
    const int id = data.Read<int32_t>();
    data.Take(4);
    return id;
}

void SkipRecords(ByteReader& data, int64_t count, size_t size) {
    data.Seek(data.Holds(count, size) ? static_cast<int64_t>(data.position + count * size) : -1);
}

void SkipProperties(ByteReader& data) {
    for (int lists = data.Read<int32_t>(); lists > 0 && !data.failed; lists--) {
        for (int count = data.Read<int32_t>(); count > 0 && !data.failed; count--) {
            data.Take(4);
            data.ReadText();
        }
    }
}

Mat4 ReadMatrix(ByteReader& data) {
    Mat4 matrix;
    std::ranges::generate(matrix.m, [&] { return data.Read<float>(); });
    return matrix;
}

Vec3 ReadPoint(ByteReader& data) {
    return Transformed(data.ReadVec3(), FileToSystem(FileAxes::ZUp));
}

// ---- Textures and materials

void ReadTexture(PcbReading& reading) {
    ByteReader& data = reading.data;
    ModelTexture& texture = ModelSceneNewTexture(reading.result.scene);
    texture.path = ModelName(data.ReadText());
    if (FileExtensionUpper(texture.path) != "PNG") {
        texture.path = WithExtension(texture.path, "PNG");
    }
    texture.id = reading.textureOfId[ReadId(data)] = static_cast<int>(reading.mappings.size());
    SkipProperties(data);
    texture.firstMode = data.Read<int32_t>();
    texture.secondMode = data.Read<int32_t>();
    data.Take(8);
    const Vec3 u = data.ReadVec3(), v = data.ReadVec3();
    reading.mappings.push_back({{u.x, u.y, 0, 0, v.x, v.y, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}});
    data.Take(24);
    if (data.Read<uint8_t>() != 0) {
        SkipRecords(data, int64_t{texture.firstMode} * texture.secondMode, 4);
    }
}

void ReadMaterial(PcbReading& reading) {
    constexpr size_t mapSettingsSize = 12 * (1 + 4 + 4), shadingSize = 87;
    ByteReader& data = reading.data;
    const int id = static_cast<int>(reading.result.scene.materials.size());
    ModelMaterial& material = ModelSceneNewMaterial(reading.result.scene);
    data.ReadText();
    material.id = reading.materialOfId[ReadId(data)] = id;
    SkipProperties(data);
    std::array<int, 12> maps;
    std::ranges::generate(maps, [&] { return Lookup(reading.textureOfId, ReadId(data)); });
    material.textureId = maps[1];
    material.secondTextureId = maps[2];
    material.reserved = maps[8];
    data.Take(mapSettingsSize);
    material.firstColour = data.ReadVec3();
    material.secondColour = data.ReadVec3();
    material.thirdColour = data.ReadVec3();
    data.Take(shadingSize);
    const int numberCount = data.Read<int32_t>(), byteCount = data.Read<int32_t>();
    SkipRecords(data, numberCount, 4);
    SkipRecords(data, byteCount, 1);
    data.failed |= id >= maximumModelMaterials;
}

// ---- Topologies

bool IsList(int count) {
    return count >= 1 && count <= longestList;
}

// A vertex follows its first bone alone, and without any that of the vertex before it.
void ReadVertex(PcbReading& reading, Topology& topology) {
    ByteReader& data = reading.data;
    topology.mesh.positions.push_back(data.ReadVec3());
    int bone = topology.vertexBones.empty() ? 0 : topology.vertexBones.back();
    const int weightCount = data.Read<int32_t>();
    SkipRecords(data, IsList(weightCount) ? weightCount : 0, 4);
    if (const int boneCount = data.Read<int32_t>(); IsList(weightCount) && IsList(boneCount)) {
        bone = data.Read<int32_t>();
        SkipRecords(data, boneCount - 1, 4);
        if (boneCount > 1) {
            AddRemark(reading.result, "Vertices follow only the first of their bones.");
        }
    }
    topology.vertexBones.push_back(bone);
}

void ReadFace(PcbReading& reading, Topology& topology) {
    constexpr size_t normalAndColourSize = 28;
    ByteReader& data = reading.data;
    PolygonMesh& mesh = topology.mesh;
    const int material = Lookup(reading.materialOfId, ReadId(data));
    const int texture = material < 0 ? -1 : reading.result.scene.materials[material].textureId;
    const int tag = data.Read<int32_t>();
    std::array<PolygonCorner, 3> corners;
    for (PolygonCorner& corner : corners) {
        corner.position = data.Read<int32_t>();
        data.Take(normalAndColourSize);
        if (const int mapCount = data.Read<int32_t>(); IsList(mapCount)) {
            const Vec2 given = data.ReadVec2();
            const Vec3 map = Transformed({given.x, given.y, 0},
                                         texture < 0 ? Mat4() : reading.mappings[texture]);
            corner.map = static_cast<int>(mesh.maps.size());
            mesh.maps.push_back(FlipMap({map.x, map.y}));
            SkipRecords(data, mapCount - 1, 8);
        }
    }
    if (std::ranges::any_of(corners, [&](const PolygonCorner& corner) {
            return static_cast<size_t>(corner.position) >= mesh.positions.size();
        })) {
        AddRemark(reading.result, "Faces that name missing vertices were left out.");
        return;
    }
    mesh.corners.insert(mesh.corners.end(), corners.begin(), corners.end());
    mesh.polygons.push_back({3, material});
    topology.faceTags.push_back(tag);
}

void ReadTopology(PcbReading& reading) {
    ByteReader& data = reading.data;
    data.ReadText();
    Topology& topology = reading.topologies[ReadId(data)] = {};
    const bool isSkinned = data.Read<uint8_t>() != 0;
    const int vertexCount = data.Read<int32_t>(), faceCount = data.Read<int32_t>();
    const int boneCount = data.Read<int32_t>();
    SkipRecords(data, data.Read<int32_t>(), 4);
    for (int i = 0; i < vertexCount && !data.failed; i++) {
        ReadVertex(reading, topology);
    }
    for (int i = 0; i < faceCount && !data.failed; i++) {
        ReadFace(reading, topology);
    }
    for (int i = 0; i < boneCount && !data.failed; i++) {
        const int id = ReadId(data);
        const Vec3 pivot = TranslationOf(ReadMatrix(data) * FileToSystem(FileAxes::ZUp));
        if (isSkinned) {
            topology.group.push_back({id, pivot});
        }
    }
}

// ---- Placed meshes

// Until the skeleton is known, a vertex's first bone is a place in the topology's group.
Object3D ObjectOfTopology(const Topology& topology) {
    PolygonObject built = BuildPolygonObject(topology.mesh).value();
    for (size_t i = 0; i < topology.faceTags.size(); i++) {
        built.object.faces[i].tag = topology.faceTags[i];
    }
    for (size_t i = 0; i < built.sources.size() && !topology.group.empty(); i++) {
        built.object.vertices[i].bones[0] =
            static_cast<uint16_t>(topology.vertexBones[built.sources[i]]);
    }
    return std::move(built.object);
}

void ReadPlacedMesh(PcbReading& reading) {
    ByteReader& data = reading.data;
    const std::string_view name = data.ReadText();
    const int id = ReadId(data), parent = ReadId(data);
    ReadId(data);
    data.Take(2);
    const Vec3 position = ReadPoint(data), angles = data.ReadVec3(), scale = data.ReadVec3();
    const Mat4 matrix = ReadMatrix(data);
    SkipProperties(data);
    data.Take(3);
    const auto topology = reading.topologies.find(ReadId(data));
    reading.parentOfMesh[id] = parent;
    if (topology == reading.topologies.end()) {
        return;
    }
    const PolygonMesh& mesh = topology->second.mesh;
    const int64_t poses = std::ssize(topology->second.group) * boneKeyCount;
    if (!reading.budget.Spend(poses +
                              std::max(std::ssize(mesh.positions), std::ssize(mesh.polygons)))) {
        data.Seek(-1);
        return;
    }
    reading.topologyOfNode[id] = topology->first;
    ModelNode& node =
        ModelSceneAddObject(reading.result.scene, id, name, ObjectOfTopology(topology->second),
                            matrix * FileToSystem(FileAxes::ZUp));
    node.parentId = parent;
    node.position = position;
    node.scale = scale;
    QuatFromEulerDegrees(node.rotation, angles.x, angles.y, angles.z);
    data.failed |= !std::isfinite(Vec3LengthSquared(position + angles)) ||
                   !std::ranges::all_of(node.object->vertices, [](const ObjectVertex& v) {
                       return std::isfinite(v.x + v.y + v.z);
                   });
}

void AddSkeleton(PcbReading& reading, ModelNode& node) {
    const std::vector<PcbBone>& group = reading.topologies[reading.topologyOfNode[node.id]].group;
    std::optional<PcbSkeleton> built = BuildPcbSkeleton(group, reading.parentOfMesh);
    if (!built) {
        if (!group.empty()) {
            AddRemark(reading.result, "The bones of \"" + node.name + "\" form no tree.");
        }
        return;
    }
    if (CountBones(built->skeleton) < std::ssize(group)) {
        AddRemark(reading.result, "The skeleton of \"" + node.name + "\" was reduced to " +
                                      std::to_string(CountBones(built->skeleton)) + " bones.");
    }
    for (ObjectVertex& vertex : node.object->vertices) {
        const size_t place = vertex.bones[0];
        BindVertex(vertex, {}, place < group.size() ? built->boneOfPlace[place] : 0);
    }
    GiveModelSkeleton(node, std::move(built->skeleton));
    node.boundByFile = true;
    for (const auto& [id, bone] : built->boneOfId) {
        reading.bonesOfId.emplace(id, std::pair(node.skeleton.get(), bone));
    }
}

// ---- Animation

// Each key starts with its time and ends with the shape of its curve.
void ReadAnimationPart(PcbReading& reading) {
    constexpr size_t positionTail = 44, rotationTail = 20, scaleKeySize = 76;
    ByteReader& data = reading.data;
    ModelNode* node = ModelSceneFindNode(reading.result.scene, ModelName(data.ReadText()));
    ReadId(data);
    const int boneId = ReadId(data);
    data.Take(12);
    const int positionCount = data.Read<int32_t>(), rotationCount = data.Read<int32_t>();
    const int scaleCount = data.Read<int32_t>();
    std::vector<ModelKey> frames;
    for (int i = 0; i < positionCount && !data.failed; i++) {
        data.Take(4);
        frames.push_back({i, {}, ReadPoint(data)});
        data.Take(positionTail);
    }
    BoneTrack track;
    for (int i = 0; i < rotationCount && !data.failed; i++) {
        data.Take(4);
        const float w = data.Read<float>();
        const Vec3 axis = data.ReadVec3();
        track.keys.push_back({{}, {w, axis.x, axis.y, axis.z}});
        data.Take(rotationTail);
    }
    SkipRecords(data, scaleCount, scaleKeySize);

    if (node != nullptr && frames.size() == track.keys.size()) {
        for (ModelKey& frame : frames) {
            frame.rotation = track.keys[frame.frame].rotation;
        }
        node->frames = std::move(frames);
    } else if (node != nullptr) {
        AddRemark(reading.result, "The frames of \"" + node->name +
                                      "\" were left out: it has not as many places as rotations.");
    }
    for (auto [bone, end] = reading.bonesOfId.equal_range(boneId); bone != end; ++bone) {
        track.bone = bone->second.second;
        if (std::string reason = StoreBoneTracks(*bone->second.first, {&track, 1}, 0, 0);
            !reason.empty()) {
            AddRemark(reading.result, std::move(reason));
        }
    }
}

void ReadChunk(PcbReading& reading, std::string_view marker, int count, void (*read)(PcbReading&)) {
    if (count > 0 && FindPcbChunk(reading.data, marker)) {
        for (int i = 0; i < count && !reading.data.failed; i++) {
            read(reading);
        }
    }
}

} // namespace

ModelResult ReadPcbFile(const ModelSource& source) {
    const std::vector<uint8_t> bytes = ReadPcbCompressedFile(source.bytes);
    PcbReading reading;
    reading.data = {bytes};
    if (!FindPcbChunk(reading.data, "MAINCHUNK")) {
        return RefuseModel("The file is no PCB file, or it is cut short.");
    }
    std::array<int, 16> counts;
    std::ranges::generate(counts, [&] { return reading.data.Read<int32_t>(); });
    ReadChunk(reading, "TEXMCHUNK", counts[4], ReadTexture);
    ReadChunk(reading, "MATLCHUNK", counts[5], ReadMaterial);
    ReadChunk(reading, "TOPOCHUNK", counts[6], ReadTopology);
    ReadChunk(reading, "MESHCHUNK", counts[15], ReadPlacedMesh);
    for (ModelNode& node : reading.result.scene.nodes) {
        AddSkeleton(reading, node);
    }
    ReadChunk(reading, "APRSCHUNK", counts[7], ReadAnimationPart);
    if (reading.budget.left < 0) {
        return RefuseModel(modelTooLarge);
    }
    if (reading.data.failed || reading.result.scene.nodes.empty()) {
        return RefuseModel(reading.data.failed ? "The PCB file is damaged."
                                               : "The PCB file holds no placed meshes.");
    }
    ModelSceneEvaluate(reading.result.scene);
    return std::move(reading.result);
}
