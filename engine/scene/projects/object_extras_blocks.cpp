#include "engine/scene/projects/object_extras_blocks.h"

#include <algorithm>

#include "engine/animation/skeleton_storage.h"
#include "engine/io/finite_numbers.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/scene/projects/mesh_forms.h"
#include "engine/scene/updating/scene_update.h"

namespace {

// ---- Tag table

constexpr size_t tagTableSize = 8192;

size_t TagTableSize(int version) {
    switch (version) {
        case 1:
            return 1024;
        case 2:
            return 2048;
        case 3:
            return tagTableSize;
        default:
            return 0;
    }
}

// ---- Lights

constexpr int newestLights = 5;
constexpr int lightsWithoutRange = 1;
constexpr float usualRange = 12;
// What tells that a lamp throws no shadows: its switch, for which readers take any value but 0 as
// on, or if it is off, its class of shadow maps, which they bring down to the last one.
constexpr int onWithoutShadows = 2;
constexpr int classWithoutShadows = 16; // added

SceneLight ReadLight(MemoryReadStream& file, int version) {
    SceneLight light;
    light.fixed.position = ReadFiniteVec3(file);
    light.fixed.color = ReadFiniteVec3(file);
    light.fixed.attenuation = ReadFinite(file);
    light.fixed.range = ReadFinite(file);
    if (version == lightsWithoutRange) {
        light.fixed.range = usualRange;
    }
    const int active = version < 3 ? 1 : ReadInt32(file);
    light.fixed.active = active != 0;
    light.fixed.shadowSetting = active == onWithoutShadows ? 0 : 1;
    if (version >= 4) {
        light.interiorPenumbra = ReadFinite(file);
    }
    light.shadowMapClass = version >= 5 ? ReadInt32(file) : 1;
    if (active == 0 && light.shadowMapClass >= classWithoutShadows) {
        light.fixed.shadowSetting = 0;
        light.shadowMapClass -= classWithoutShadows;
    }
    return light;
}

// ---- Bones

// How skeletons are stored, by the version of their block.
constexpr int skeletonVersions[] = {0,    0,    1001, 1001, 1002,
                                    1003, 1003, 1004, 1005, skeletonVersion};

// Bones of a list don't pose the object, and belong to no tree.
bool ReadBoneList(ProjectReader& reader, Skeleton& bones, int count) {
    constexpr size_t smallestBone = 16;
    MemoryReadStream& file = reader.file;
    if (!CheckStoredCount(reader, file, count, smallestBone, maximumListedBones, "bones")) {
        return false;
    }
    for (int i = 0; i < count; i++) {
        InitBone(bones, -1, i);
    }
    for (Bone& bone : bones.bones) {
        bone.pivot = ReadFiniteVec3(file);
        const int childCount = ReadInt32(file);
        if (!CheckStoredCount(reader, file, childCount, 4, maximumBoneChildren, "child bones")) {
            return false;
        }
        for (int i = 0; i < childCount; i++) {
            const int child = ReadInt32(file);
            if (FindBoneById(bones, child) != nullptr) {
                AddChildBone(bone, child);
            }
        }
    }
    return true;
}

bool HasBones(const Skeleton* list) {
    return list != nullptr && !list->bones.empty();
}

// ---- Extras of world objects: each behind its number, in a stored block of its own, or all in
// one.

bool HasOwnBlocks(const ProjectHeader& header) {
    return header.worldObjectsVersion > 2;
}

bool ReadWorldExtras(ProjectReader& reader, std::string_view ofWhat, const ReadItem& read) {
    const int count = WorldObjectCount(*reader.project.scene);
    if (HasOwnBlocks(reader.project.header)) {
        return ReadNumberedBlocks(reader, count, ofWhat, read);
    }
    MemoryReadStream block;
    if (!ReadStoredBlock(reader, block)) {
        return false;
    }
    if (count == 0) {
        return true;
    }
    for (int i = ReadInt32(block); i >= 0; i = ReadInt32(block)) {
        if (i >= count || !read(i, block) || block.failed) {
            return RefuseProject(reader, "The project is damaged: number " + std::to_string(i) +
                                             " of its " + std::string(ofWhat) + " can't be read.");
        }
    }
    return !block.failed;
}

bool WriteWorldExtras(ProjectWriter& writer, std::span<const int> objects, const WriteItem& write) {
    if (HasOwnBlocks(writer.header)) {
        return WriteNumberedBlocks(writer, objects, write);
    }
    MemoryWriteStream block;
    for (const int i : objects) {
        WriteInt32(block, i);
        if (!write(i, block)) {
            return false;
        }
    }
    WriteInt32(block, -1);
    return WriteStoredBlock(writer, block);
}

// ---- Vertex keys

template <class Fields, class Object>
void KeyFields(Fields& fields, Object& object) {
    for (auto& key : object.keys) {
        for (auto& vertex : key.vertices) {
            fields.Position(vertex);
        }
    }
}

// The stored number of vertices is for other readers: the object has its own.
bool ReadKeys(MemoryReadStream& block, Object3D& object) {
    FieldReader fields = {block, MeshForm::Stream};
    int vertexCount = 0, keyCount = 0;
    fields.Int(vertexCount);
    fields.Int(keyCount);
    if (block.failed || !AllocateStoredKeys(fields, object, keyCount)) {
        return false;
    }
    KeyFields(fields, object);
    TakeShapeOfFirstKey(object);
    ComputeVertexNormals(object);
    object.radius = ObjectRadius(object);
    return true;
}

// ---- Levels of detail

template <class Fields, class Object>
void LodFields(Fields& fields, Object& lod, bool hasSecondTexture) {
    VertexFields(fields, lod);
    for (auto& face : lod.faces) {
        CornerFields(fields, face);
        fields.Texture(face.nt);
        if (hasSecondTexture) {
            fields.Texture(face.nt2);
        }
        fields.Byte(face.ref);
    }
}

bool ReadLod(MemoryReadStream& block, Object3D& lod) {
    FieldReader fields = {block, MeshForm::Stream};
    int vertexCount = 0, faceCount = 0;
    bool hasSecondTexture = false;
    fields.Int(vertexCount);
    fields.Int(faceCount);
    fields.Flag(hasSecondTexture);
    if (!AllocateStoredMesh(fields, lod, vertexCount, faceCount)) {
        return false;
    }
    LodFields(fields, lod, hasSecondTexture);
    if (block.failed || !AllCornersExist(lod)) {
        return false;
    }
    ComputeVertexNormals(lod);
    return true;
}

// ---- Bones of vertices

using VertexBones = WorldObjectState::VertexBones;

constexpr int numbersTimesFour = 1, numbersOfTwoBytes = 3; // of extrasVersion

bool ReadVertexBones(MemoryReadStream& block, int version, Object3D& object) {
    constexpr size_t vertexSize = 32;
    ReadInt32(block); // number of vertices, as with keys
    if (object.vertices.size() > BytesLeft(block) / vertexSize) {
        return false;
    }
    for (ObjectVertex& vertex : object.vertices) {
        for (uint16_t& bone : vertex.bones) {
            const int number = ReadInt32(block) & (version == numbersOfTwoBytes ? 0xFFFF : 255);
            bone = static_cast<uint16_t>(version == numbersTimesFour ? number / 4 : number);
        }
        for (float& weight : vertex.weights) {
            weight = ReadFinite(block);
        }
    }
    return true;
}

void WriteVertexBones(MemoryWriteStream& block, const VertexBones& vertex) {
    for (const uint16_t bone : vertex.bones) {
        WriteInt32(block, bone);
    }
    for (const float weight : vertex.weights) {
        WriteFloat(block, weight);
    }
}

} // namespace

bool ReadTagTable(ProjectReader& reader) {
    const std::vector<uint8_t> table =
        ReadBytesAlloc(reader.file, TagTableSize(reader.project.header.miscVersion));
    std::vector<AddedObjectState>& states = reader.project.scene->addedStates;
    for (size_t i = 0; i < std::min(table.size(), states.size()); i++) {
        states[i].scriptTag = table[i];
    }
    return !reader.file.failed;
}

bool WriteTagTable(ProjectWriter& writer) {
    if (writer.header.miscVersion == 0) {
        return true;
    }
    std::vector<uint8_t> table(tagTableSize, AddedObjectState().scriptTag);
    for (int i = 0; i < AddedObjectCount(writer.scene); i++) {
        table[i] = writer.scene.addedStates[i].scriptTag;
    }
    WriteBytes(writer.file, table);
    return true;
}

bool ReadLights(ProjectReader& reader) {
    if (reader.project.header.lightsVersion == 0) {
        return true;
    }
    // Unknown ones have the fields of the third.
    const int stored = reader.project.header.lightsVersion;
    const int version = stored > newestLights ? 3 : stored;
    const size_t size = 32 + 4 * std::max(version - 2, 0);
    SceneRecord& scene = *reader.project.scene;
    const int count = ReadInt32(reader.file);
    if (!CheckStoredCount(reader, reader.file, count, size, maximumSceneLights, "lights")) {
        return false;
    }
    for (int i = 0; i < count; i++) {
        scene.lights[i] = ReadLight(reader.file, version);
    }
    scene.lightCount = count;
    return true;
}

bool WriteLights(ProjectWriter& writer) {
    if (writer.header.lightsVersion == 0) {
        return true;
    }
    WriteInt32(writer.file, writer.scene.lightCount);
    for (int i = 0; i < writer.scene.lightCount; i++) {
        const SceneLight& light = writer.scene.lights[i];
        WriteVec3(writer.file, light.fixed.position);
        WriteVec3(writer.file, light.fixed.color);
        WriteFloat(writer.file, light.fixed.attenuation);
        WriteFloat(writer.file, light.fixed.range);
        const bool hasShadows = light.fixed.shadowSetting != 0;
        WriteInt32(writer.file, !light.fixed.active ? 0 : hasShadows ? 1 : onWithoutShadows);
        WriteFloat(writer.file, light.interiorPenumbra);
        WriteInt32(writer.file, light.shadowMapClass +
                                    (light.fixed.active || hasShadows ? 0 : classWithoutShadows));
    }
    return true;
}

bool ReadSkeletons(ProjectReader& reader) {
    const int version = reader.project.header.skeletonsVersion;
    if (version == 0) {
        return true;
    }
    SceneRecord& scene = *reader.project.scene;
    MemoryReadStream& file = reader.file;
    for (int i = ReadInt32(file); i >= 0; i = ReadInt32(file)) {
        const int factor = version >= 6 ? ReadInt32(file) : 0;
        const int secondTexture = version >= 6 ? ReadInt32(file) : 0;
        auto skeleton = std::make_unique<Skeleton>();
        ByteSource source = MakeMemorySource(std::span(file.data).subspan(file.position));
        if (file.failed || !ReadSkeleton(*skeleton, source, skeletonVersions[version])) {
            return RefuseProject(reader, "The project is damaged: the skeleton of world object " +
                                             std::to_string(i) + " can't be read.");
        }
        file.position = file.data.size() - BytesLeft(source);
        if (IsWorldObject(scene, i)) {
            scene.worldSkeletons[i] = std::move(skeleton);
            scene.worldStates[i].envMappingFactor = std::clamp(factor, 0, 255);
            scene.worldStates[i].secondTexture = IsTextureSlot(secondTexture) ? secondTexture : 0;
        }
    }
    return !file.failed;
}

bool WriteSkeletons(ProjectWriter& writer) {
    if (writer.header.skeletonsVersion == 0) {
        return true;
    }
    for (int i = 0; i < WorldObjectCount(writer.scene); i++) {
        const Skeleton* skeleton = SkeletonToStore(writer.scene, i);
        // Large ones are among the objects' fields.
        if (skeleton == nullptr || !CanStoreSkeleton(*skeleton)) {
            continue;
        }
        WriteInt32(writer.file, i);
        WriteInt32(writer.file, writer.scene.worldStates[i].envMappingFactor);
        WriteInt32(writer.file, writer.scene.worldStates[i].secondTexture);
        if (!WriteSkeleton(*skeleton, writer.file)) {
            return false;
        }
        FlushToDisk(writer);
    }
    WriteInt32(writer.file, -1);
    return true;
}

bool ReadBoneLists(ProjectReader& reader) {
    if (reader.project.header.boneLinksVersion == 0) {
        return true;
    }
    SceneRecord& scene = *reader.project.scene;
    for (int i = ReadInt32(reader.file); i >= 0; i = ReadInt32(reader.file)) {
        // The upper half of the number means nothing.
        const int count = static_cast<int16_t>(ReadInt32(reader.file));
        if (reader.file.failed) {
            return false;
        }
        if (count < 1) {
            continue;
        }
        auto bones = std::make_unique<Skeleton>();
        if (!ReadBoneList(reader, *bones, count)) {
            return false;
        }
        if (IsWorldObject(scene, i)) {
            scene.worldStates[i].boneList = std::move(bones);
        }
    }
    return !reader.file.failed;
}

bool WriteBoneLists(ProjectWriter& writer) {
    if (writer.header.boneLinksVersion == 0) {
        return true;
    }
    MemoryWriteStream& file = writer.file;
    for (int i = 0; i < WorldObjectCount(writer.scene); i++) {
        const Skeleton* bones = writer.scene.worldStates[i].boneList.get();
        if (!HasBones(bones) || CountBones(*bones) > maximumListedBones) {
            continue;
        }
        WriteInt32(file, i);
        WriteInt32(file, CountBones(*bones));
        for (const Bone& bone : bones->bones) {
            WriteVec3(file, bone.pivot);
            WriteInt32(file, static_cast<int>(bone.children.size()));
            for (const int child : bone.children) {
                WriteInt32(file, child);
            }
        }
    }
    WriteInt32(file, -1);
    return true;
}

bool ReadVertexKeys(ProjectReader& reader) {
    const auto read = [&](int i, MemoryReadStream& block) {
        return ReadKeys(block, *reader.project.scene->worldObjects[i]);
    };
    return reader.project.header.vertexKeysPresent == 0 ||
           ReadWorldExtras(reader, "vertex keys", read);
}

bool WriteVertexKeys(ProjectWriter& writer) {
    if (writer.header.vertexKeysPresent == 0) {
        return true;
    }
    const SceneRecord& scene = writer.scene;
    std::vector<int> objects;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (!scene.worldObjects[i]->keys.empty()) {
            objects.push_back(i);
        }
    }
    return WriteWorldExtras(writer, objects, [&](int i, MemoryWriteStream& block) {
        const Object3D& object = *scene.worldObjects[i];
        WriteInt32(block, VertexCount(object));
        WriteInt32(block, KeyCount(object));
        FieldWriter fields = {block, MeshForm::Stream};
        KeyFields(fields, object);
        return KeysFitVertices(object);
    });
}

bool ReadLodObjects(ProjectReader& reader) {
    if (reader.project.header.lodObjectsPresent != 1) {
        return true;
    }
    SceneRecord& scene = *reader.project.scene;
    const auto read = [&](int i, MemoryReadStream& block) {
        auto lod = std::make_unique<Object3D>();
        const bool isSound = ReadLod(block, *lod);
        scene.addedObjects[i]->lod = std::move(lod);
        return isSound;
    };
    return ReadNumberedBlocks(reader, AddedObjectCount(scene), "levels of detail", read);
}

bool WriteLodObjects(ProjectWriter& writer) {
    if (writer.header.lodObjectsPresent == 0) {
        return true;
    }
    const SceneRecord& scene = writer.scene;
    std::vector<int> objects;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (scene.addedObjects[i]->lod != nullptr) {
            objects.push_back(i);
        }
    }
    return WriteNumberedBlocks(writer, objects, [&](int i, MemoryWriteStream& block) {
        const Object3D& object = *scene.addedObjects[i];
        const Object3D& lod = *object.lod;
        WriteInt32(block, VertexCount(lod));
        WriteInt32(block, FaceCount(lod));
        WriteU8(block, object.envMapped);
        FieldWriter fields = {block, MeshForm::Stream};
        LodFields(fields, lod, object.envMapped);
        return true;
    });
}

bool ReadBoneWeights(ProjectReader& reader) {
    const int version = reader.project.header.extrasVersion;
    const auto read = [&](int i, MemoryReadStream& block) {
        return ReadVertexBones(block, version, *reader.project.scene->worldObjects[i]);
    };
    return version == 0 || ReadWorldExtras(reader, "vertex bones", read);
}

bool WriteBoneWeights(ProjectWriter& writer) {
    if (writer.header.extrasVersion == 0) {
        return true;
    }
    const SceneRecord& scene = writer.scene;
    std::vector<int> objects;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (SkeletonToStore(scene, i) != nullptr || HasBones(scene.worldStates[i].boneList.get())) {
            objects.push_back(i);
        }
    }
    return WriteWorldExtras(writer, objects, [&](int i, MemoryWriteStream& block) {
        const int count = VertexCount(*scene.worldObjects[i]);
        WriteInt32(block, count);
        for (int v = 0; v < count; v++) {
            WriteVertexBones(block, BonesToStore(scene, i, v));
        }
        return true;
    });
}

void PlaceLights(SceneRecord& scene, Project& project, const ProjectPlacement& placement) {
    if ((placement.options.flags & loadPreview) != 0) {
        return;
    }
    SceneRecord& read = *project.scene;
    std::move(read.lights.begin(), read.lights.begin() + read.lightCount,
              scene.lights.begin() + placement.lights);
    scene.lightCount = placement.lights + read.lightCount;
    ShowSceneLights(scene);
}
