#include "engine/scene/projects/settings_blocks.h"

#include <algorithm>

#include "engine/io/finite_numbers.h"
#include "engine/mesh/measures.h"
#include "engine/render/lights.h"
#include "engine/scene/plants/vegetation_generator.h"
#include "engine/scene/vegetation_object.h"
#include "platform/basics/convert.h"

namespace {

// ---- Settings

constexpr int focusMark = 2034;

// Behind a mark that tells whether the value counts.
enum SettingMark : uint8_t { settingCounts = 0, staticFramesCount = 1, settingLeftOut = 0xFF };

// Old projects have one selection for all groups.
void SelectInAllGroups(SceneRecord& scene, int editedKind) {
    for (GroupSelection& selection : scene.groupSelections) {
        selection.object = scene.selectedObjectIndex[0];
        if (editedKind >= 0) {
            selection.isAdded = editedKind != 0;
        }
    }
}

// -1 for objects that the project doesn't have.
int ExistingObject(const SceneObjects& scene, int object, bool isAdded) {
    const bool exists = isAdded ? IsAddedObject(scene, object) : IsWorldObject(scene, object);
    return exists ? object : -1;
}

// How near the eye may have been when the project was saved: small objects are seen from anywhere,
// larger ones from outside.
float NearestStoredEye(const SceneObjects& scene, int object, bool isAdded) {
    constexpr float usualNearest = 1, smallRadius = 0.5f;
    if (ExistingObject(scene, object, isAdded) < 0) {
        return usualNearest;
    }
    const Object3D* shape = (isAdded ? scene.addedObjects : scene.worldObjects)[object].get();
    if (isAdded && IsAddedObject(scene, shape->impostorIndex)) {
        shape = scene.addedObjects[shape->impostorIndex].get();
    }
    const float radius = shape->radius > 0 ? shape->radius : ObjectRadius(*shape);
    return radius <= 0 ? usualNearest : radius < smallRadius ? 0 : std::min(radius, usualNearest);
}

// ---- View

Vec4 ReadColour(MemoryReadStream& stream) {
    const Vec3 colour = ReadFiniteVec3(stream);
    return {colour.x, colour.y, colour.z, ReadFinite(stream)};
}

void WriteColour(MemoryWriteStream& stream, const Vec4& colour) {
    WriteVec3(stream, {colour.x, colour.y, colour.z});
    WriteFloat(stream, colour.w);
}

// ---- Plants

using VegetalNumbers = std::array<int, 5>;

void ReadNumbers(MemoryReadStream& stream, VegetalNumbers& numbers) {
    for (int& number : numbers) {
        number = ReadInt32(stream);
    }
}

void WriteNumbers(MemoryWriteStream& stream, const VegetalNumbers& numbers) {
    for (const int number : numbers) {
        WriteInt32(stream, number);
    }
}

// False: it has more levels than there can be.
bool ReadPlant(MemoryReadStream& stream, int version, VegetationObject& plant) {
    VegetalParams& params = plant.params;
    params.depth = ReadInt32(stream);
    params.height = ReadFinite(stream);
    params.scale = ReadFinite(stream);
    params.strength = ReadFinite(stream);
    params.leaf = ReadFinite(stream);
    params.sizeLeaf = ReadFinite(stream);
    params.lod = TruncateToInt(ReadFinite(stream));
    params.distort = TruncateToInt(ReadFinite(stream));
    params.noding = ReadFinite(stream);
    params.size = ReadFinite(stream);
    params.leafLevel = params.depth;
    if (version >= 3) {
        params.leafLevel = TruncateToInt(ReadFinite(stream));
        for (float& value : params.further) {
            value = ReadFinite(stream);
        }
        params.twirl = ReadFinite(stream);
    }
    ReadNumbers(stream, params.textures);
    ReadNumbers(stream, params.bumpTextures);
    plant.position = ReadFiniteVec3(stream);
    plant.windMode = version >= 2 ? ReadInt32(stream) : 0;
    return params.depth >= 0 && params.depth < maximumVegetationLevels;
}

void WritePlant(MemoryWriteStream& stream, const VegetationObject& plant) {
    const VegetalParams& params = plant.params;
    WriteInt32(stream, params.depth);
    WriteFloat(stream, params.height);
    WriteFloat(stream, params.scale);
    WriteFloat(stream, params.strength);
    WriteFloat(stream, params.leaf);
    WriteFloat(stream, params.sizeLeaf);
    WriteFloat(stream, static_cast<float>(params.lod));
    WriteFloat(stream, static_cast<float>(params.distort));
    WriteFloat(stream, params.noding);
    WriteFloat(stream, params.size);
    WriteFloat(stream, static_cast<float>(params.leafLevel));
    for (const float value : params.further) {
        WriteFloat(stream, value);
    }
    WriteFloat(stream, params.twirl);
    WriteNumbers(stream, params.textures);
    WriteNumbers(stream, params.bumpTextures);
    WriteVec3(stream, plant.position);
    WriteInt32(stream, plant.windMode);
}

void PlaceTextureNumbers(VegetationObject& plant, const ProjectPlacement& placement) {
    VegetalParams& params = plant.params;
    for (VegetalNumbers* numbers : {&params.textures, &params.bumpTextures}) {
        for (int& texture : *numbers) {
            texture = PlacedTexture(texture, placement);
        }
    }
}

} // namespace

bool ReadSettings(ProjectReader& reader) {
    const int version = reader.project.header.settingsVersion;
    SceneRecord& scene = *reader.project.scene;
    StoredSettings& stored = reader.project.storedSettings;
    MemoryReadStream& file = reader.file;
    scene.projectVersion4 = version == 4;
    if (version == 0) {
        return true;
    }
    for (int& object : scene.selectedObjectIndex) {
        object = ReadInt32(file);
    }
    scene.superRender = ReadInt32(file) != 0;
    scene.toolMode = ReadInt32(file);
    scene.faceSelectMode = ReadInt32(file) != 0;
    stored.yaw = ReadU8(file) != settingLeftOut;
    scene.orbitAngles.yaw = ReadInt32(file);
    stored.pitch = ReadU8(file) != settingLeftOut;
    scene.orbitAngles.pitch = ReadInt32(file);
    stored.distance = ReadU8(file) != settingLeftOut;
    scene.orbitAngles.distance = ReadFinite(file);
    stored.staticFrames = ReadU8(file) == staticFramesCount;
    scene.staticFrames = ReadInt32(file);
    const int editedKind = ReadInt32(file);
    scene.editTargetAdded = editedKind > 0;
    for (GroupSelection& selection : scene.groupSelections) {
        selection.object = ReadInt32(file);
    }
    for (GroupSelection& selection : scene.groupSelections) {
        selection.isAdded = ReadU8(file) != 0;
    }
    if (version == 1) {
        SelectInAllGroups(scene, editedKind);
    } else {
        for (int& cells : scene.partitionCells) {
            cells = ReadInt32(file);
        }
        scene.currentGroup = ReadInt32(file);
    }
    if (version >= 3) {
        for (int& setting : scene.metaballSettings) {
            setting = ReadInt32(file);
        }
    }
    return true;
}

bool WriteSettings(ProjectWriter& writer) {
    if (writer.header.settingsVersion == 0) {
        return true;
    }
    const SceneRecord& scene = writer.scene;
    MemoryWriteStream& file = writer.file;
    for (const int object : scene.selectedObjectIndex) {
        WriteInt32(file, object);
    }
    WriteInt32(file, scene.superRender);
    WriteInt32(file, scene.toolMode);
    WriteInt32(file, scene.faceSelectMode);
    WriteU8(file, settingCounts);
    WriteInt32(file, scene.orbitAngles.yaw);
    WriteU8(file, settingCounts);
    WriteInt32(file, scene.orbitAngles.pitch);
    WriteU8(file, settingCounts);
    WriteFloat(file, scene.orbitAngles.distance);
    WriteU8(file, staticFramesCount);
    WriteInt32(file, scene.staticFrames);
    WriteInt32(file, scene.editTargetAdded);
    for (const GroupSelection& selection : scene.groupSelections) {
        WriteInt32(file, selection.object);
    }
    for (const GroupSelection& selection : scene.groupSelections) {
        WriteU8(file, selection.isAdded);
    }
    for (const int cells : scene.partitionCells) {
        WriteInt32(file, cells);
    }
    WriteInt32(file, scene.currentGroup);
    for (const int setting : scene.metaballSettings) {
        WriteInt32(file, setting);
    }
    return true;
}

bool ReadFocus(ProjectReader& reader) {
    MemoryReadStream& file = reader.file;
    if (TakeMark(file, focusMark)) {
        reader.project.scene->cameraFocusOffset = ReadFiniteVec3(file);
    }
    return true;
}

bool WriteFocus(ProjectWriter& writer) {
    const Vec3& offset = writer.scene.cameraFocusOffset;
    if (writer.header.worldObjectsVersion != 0 && offset != Vec3()) {
        WriteInt32(writer.file, focusMark);
        WriteVec3(writer.file, offset);
    }
    return true;
}

bool ReadView(ProjectReader& reader) {
    const int version = reader.project.header.viewVersion;
    if (version == 0) {
        return true;
    }
    SceneRecord& scene = *reader.project.scene;
    MemoryReadStream& file = reader.file;
    scene.ambient = ReadColour(file);
    scene.ambient2 = version == 1 ? scene.ambient : ReadColour(file);
    const Vec4 lightColour = ReadColour(file);
    scene.lightColor = {lightColour.x, lightColour.y, lightColour.z};
    for (uint32_t& value : scene.viewValues) {
        value = static_cast<uint32_t>(ReadInt32(file));
    }
    scene.lightDirection = ReadFiniteVec3(file);
    if (version >= 3) {
        scene.multiFactor = ReadFinite(file);
        scene.shadowPenumbra = ReadFinite(file);
        scene.multiMode = ReadInt32(file);
    }
    return true;
}

bool WriteView(ProjectWriter& writer) {
    if (writer.header.viewVersion == 0) {
        return true;
    }
    const SceneRecord& scene = writer.scene;
    MemoryWriteStream& file = writer.file;
    WriteColour(file, scene.ambient);
    WriteColour(file, scene.ambient2);
    WriteColour(file, {scene.lightColor.x, scene.lightColor.y, scene.lightColor.z, 1});
    for (const uint32_t value : scene.viewValues) {
        WriteInt32(file, value);
    }
    WriteVec3(file, scene.lightDirection);
    WriteFloat(file, scene.multiFactor);
    WriteFloat(file, scene.shadowPenumbra);
    WriteInt32(file, scene.multiMode);
    return true;
}

bool ReadVegetals(ProjectReader& reader) {
    constexpr size_t smallestPlant = 92;
    const int version = reader.project.header.vegetalsVersion;
    if (version == 0) {
        return true;
    }
    MemoryReadStream block;
    if (!ReadStoredBlock(reader, block)) {
        return false;
    }
    const int count = ReadInt32(block);
    if (!CheckStoredCount(reader, block, count, smallestPlant, maximumVegetals, "plants")) {
        return false;
    }
    SceneRecord& scene = *reader.project.scene;
    for (int i = 0; i < count; i++) {
        auto displayed = std::make_shared<VegetationObject>();
        displayed->metaballTrunk = scene.projectVersion4;
        if (!ReadPlant(block, version, *displayed)) {
            return false;
        }
        auto traced = std::make_shared<VegetationObject>(*displayed);
        scene.vegetals.push_back({std::move(displayed), std::move(traced)});
    }
    return !block.failed;
}

bool WriteVegetals(ProjectWriter& writer) {
    if (writer.header.vegetalsVersion == 0) {
        return true;
    }
    MemoryWriteStream block;
    WriteInt32(block, static_cast<int64_t>(writer.scene.vegetals.size()));
    for (const Vegetal& plant : writer.scene.vegetals) {
        WritePlant(block, *plant.displayed);
    }
    return WriteStoredBlock(writer, block);
}

void PlaceSettings(SceneRecord& scene, Project& project, const ProjectPlacement& placement) {
    if (placement.options.merge) {
        return;
    }
    const SceneRecord& read = *project.scene;
    const StoredSettings& stored = project.storedSettings;
    scene.projectVersion4 = read.projectVersion4;
    scene.partitionCells = read.partitionCells;
    scene.currentGroup = read.currentGroup;
    scene.cameraFocusOffset = read.cameraFocusOffset;
    if (project.header.settingsVersion == 0) {
        return;
    }
    scene.editTargetAdded = read.editTargetAdded && AddedObjectCount(read) > 0;
    for (size_t i = 0; i < scene.selectedObjectIndex.size(); i++) {
        scene.selectedObjectIndex[i] =
            ExistingObject(read, read.selectedObjectIndex[i], scene.editTargetAdded);
    }
    scene.superRender = read.superRender;
    scene.toolMode = read.toolMode;
    scene.faceSelectMode = read.faceSelectMode;

    OrbitAngles& orbit = scene.orbitAngles;
    orbit.yaw = stored.yaw ? read.orbitAngles.yaw : orbit.yaw;
    orbit.pitch = stored.pitch ? read.orbitAngles.pitch : orbit.pitch;
    orbit.distance = stored.distance ? read.orbitAngles.distance : orbit.distance;
    const float nearest =
        NearestStoredEye(read, scene.selectedObjectIndex[0], scene.editTargetAdded);
    orbit.distance = orbit.distance >= nearest ? orbit.distance : 5;
    scene.staticFrames = stored.staticFrames ? read.staticFrames : scene.staticFrames;

    scene.groupSelections = read.groupSelections;
    for (GroupSelection& selection : scene.groupSelections) {
        selection.object = ExistingObject(read, selection.object, selection.isAdded);
    }
    scene.metaballSettings = read.metaballSettings;
}

void PlaceView(SceneRecord& scene, Project& project, const ProjectPlacement& placement) {
    if (placement.options.merge) {
        return;
    }
    const SceneRecord& read = *project.scene;
    const bool withColours = (placement.options.flags & keepSceneColours) == 0;
    if (project.header.viewVersion != 0) {
        if (withColours) {
            scene.ambient = read.ambient;
            scene.ambient2 = read.ambient2;
            scene.lightColor = read.lightColor;
        }
        if ((placement.options.flags & keepLightDirection) == 0) {
            scene.lightDirection = read.lightDirection;
        }
        scene.viewValues = read.viewValues;
        scene.multiFactor = read.multiFactor;
        scene.shadowPenumbra = read.shadowPenumbra;
        scene.multiMode = read.multiMode;
    }
    if (project.storedSettings.pointCloudSize) {
        scene.pointCloudSize = read.pointCloudSize;
    }
    if (withColours && scene.device != nullptr) {
        SetAmbientColor(*scene.device, scene.ambient.x, scene.ambient.y, scene.ambient.z);
    }
}

void PlaceVegetals(SceneRecord& scene, Project& project, const ProjectPlacement& placement) {
    if ((placement.options.flags & loadSecondaryScene) != 0) {
        return;
    }
    for (Vegetal& plant : project.scene->vegetals) {
        PlaceTextureNumbers(*plant.displayed, placement);
        PlaceTextureNumbers(*plant.traced, placement);
        scene.vegetals.push_back(std::move(plant));
    }
    GrowVegetals(scene, placement.vegetals);
    project.scene->vegetals.clear();
}
