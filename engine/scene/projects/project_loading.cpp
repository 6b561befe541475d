#include "engine/scene/projects/project_loading.h"

#include <algorithm>
#include <cassert>
#include <map>
#include <set>

#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/baked_light_blocks.h"
#include "engine/scene/projects/closing_blocks.h"
#include "engine/scene/projects/keyframe_block.h"
#include "engine/scene/projects/load_steps.h"
#include "engine/scene/projects/object_extras_blocks.h"
#include "engine/scene/projects/opening_blocks.h"
#include "engine/scene/projects/settings_blocks.h"
#include "engine/scene/projects/texture_blocks.h"
#include "engine/scene/scene_claims.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_use.h"

namespace {

bool HasTextures(const Project& project) {
    return project.header.texturesVersion != 0;
}

bool HaveSamePicture(const SceneTextureSlot& a, const SceneTextureSlot& b) {
    return a.used && b.used && HasStoredCopy(a) && a.opacity == b.opacity &&
           a.glowMode == b.glowMode && a.glowParam == b.glowParam && a.jp2Data == b.jp2Data &&
           a.encodedData == b.encodedData;
}

// Levels often share their textures, mostly under the same numbers. One that was saved without them
// is used with those of the scene.
std::vector<int> FindSharedTextures(const SceneRecord& scene, const Project& project) {
    std::vector<int> shared(textureSlotCount, -1);
    for (int i = 0; i < textureSlotCount; i++) {
        const SceneTextureSlot& texture = project.scene->textureSlots[i];
        const auto isIt = [&](const SceneTextureSlot& own) {
            return HaveSamePicture(own, texture);
        };
        if (HasTextures(project) ? isIt(scene.textureSlots[i]) : scene.textureSlots[i].used) {
            shared[i] = i;
        } else if (const auto found = std::ranges::find_if(scene.textureSlots, isIt);
                   found != scene.textureSlots.end()) {
            shared[i] = static_cast<int>(found - scene.textureSlots.begin());
        }
    }
    return shared;
}

std::vector<std::string_view> FindLeftInFile(Project& project, const ProjectPlacement& placement) {
    std::vector<std::string_view> left;
    SceneRecord& scene = *project.scene;
    const TextureFlags shown = FindShownTextures(scene);
    for (int i = 0; i < textureSlotCount; i++) {
        if (left.empty() && shown[i] && !FindPlacedTexture(i, placement)) {
            left.emplace_back("textures");
        }
    }
    if (std::ranges::any_of(scene.scripts, [](const auto& text) { return !text.empty(); })) {
        left.emplace_back("scripts");
    }
    if (!scene.packedFiles.empty()) {
        left.emplace_back("packed files");
    }
    return left;
}

ProjectPlacement PlacementIn(const SceneRecord& scene, Project& project,
                             const ProjectLoadOptions& options) {
    ProjectPlacement placement;
    placement.options = options;
    if (options.merge) {
        placement.worldObjects = WorldObjectCount(scene);
        placement.addedObjects = AddedObjectCount(scene);
        if (options.objectsOnly || !HasTextures(project)) {
            placement.sharedTextures = FindSharedTextures(scene, project);
        } else {
            placement.textures = FindFreeSlots(scene, EndOfUsedSlots(*project.scene));
        }
        placement.lights = scene.lightCount;
        placement.vegetals = static_cast<int>(scene.vegetals.size());
        placement.leftInFile = FindLeftInFile(project, placement);
    }
    placement.bakedLight = !options.merge && HasBakedLight(project);
    return placement;
}

// Empty: all of the project fits.
std::string MissingRoom(const Project& project, const ProjectPlacement& placement) {
    const SceneRecord& scene = *project.scene;
    const bool withTextures = !placement.options.objectsOnly;
    struct Table {
        int before;
        int more;
        int limit;
        const char* name;
    };
    for (const Table& table : {
             Table{placement.worldObjects, WorldObjectCount(scene), maximumSceneObjects,
                   "world objects"},
             Table{placement.addedObjects, AddedObjectCount(scene), maximumSceneObjects,
                   "added objects"},
             Table{placement.textures, withTextures ? EndOfUsedSlots(scene) : 0, textureSlotCount,
                   "textures"},
             Table{placement.lights, scene.lightCount, maximumSceneLights, "lights"},
             Table{placement.vegetals, static_cast<int>(scene.vegetals.size()), maximumVegetals,
                   "plants"},
         }) {
        if (table.more > 0 && table.before + table.more > table.limit) {
            return "The project has " + std::to_string(table.more) + " " + table.name +
                   ", and there is room for " + std::to_string(table.limit - table.before) + ".";
        }
    }
    return {};
}

// ---- Numbers

void ShiftTexture(int16_t& texture, const ProjectPlacement& placement) {
    texture = static_cast<int16_t>(PlacedTexture(texture, placement));
}

void ShiftTextures(Object3D* object, const ProjectPlacement& placement) {
    for (; object != nullptr; object = object->lod.get()) {
        for (ObjectFace& face : object->faces) {
            ShiftTexture(face.nt, placement);
            ShiftTexture(face.nt2, placement);
        }
    }
}

bool HasEnvironmentMaps(const Object3D& object, const ProjectPlacement& placement) {
    return std::ranges::all_of(object.faces, [&](const ObjectFace& face) {
        return FindPlacedTexture(face.nt2, placement).has_value();
    });
}

void ShiftNumbers(SceneRecord& scene, const ProjectPlacement& placement) {
    ShiftObjectNumbers(scene, placement.worldObjects, placement.addedObjects);
    if (!placement.options.merge) {
        return; // textures keep their numbers
    }
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *table) {
            object->envMapped &= HasEnvironmentMaps(*object, placement);
            ShiftTextures(object.get(), placement);
            RenumberLampTextures(object->objectText, [&](int& texture) {
                texture = FindPlacedTexture(texture, placement).value_or(int{noTexture});
            });
        }
    }
    for (WorldObjectState& state : scene.worldStates) {
        if (state.envMappingFactor > 0) {
            const std::optional<int> placed = FindPlacedTexture(state.secondTexture, placement);
            state.secondTexture = placed.value_or(0);
            state.envMappingFactor = placed ? state.envMappingFactor : 0;
        }
        ShiftTextures(state.precalculated.get(), placement);
    }
}

// Instances find their source by its name. So where one of the two scenes has a source whose name
// is in both, the object that comes gets a free one.
void GiveSourcesFreeNames(const SceneRecord& scene, SceneRecord& read) {
    std::set<std::string> taken, ofSources, ofRead;
    for (const SceneRecord* each : {&scene, static_cast<const SceneRecord*>(&read)}) {
        for (const auto& object : each->addedObjects) {
            taken.insert(object->name);
            ofSources.insert(SourceNameInText(object->objectText));
        }
    }
    for (const auto& object : read.addedObjects) {
        ofRead.insert(object->name);
    }
    std::map<std::string, std::string> newNames;
    for (const auto& object : scene.addedObjects) {
        if (!object->name.empty() && ofSources.contains(object->name) &&
            ofRead.contains(object->name)) {
            std::string& name = newNames[object->name];
            for (int i = 2; name.empty() || taken.contains(name); i++) {
                name = object->name + " " + std::to_string(i);
            }
            taken.insert(name);
        }
    }
    for (const auto& object : read.addedObjects) {
        if (const auto found = newNames.find(object->name); found != newNames.end()) {
            object->name = found->second;
        }
        const auto source = newNames.find(SourceNameInText(object->objectText));
        if (source != newNames.end()) {
            WriteSourceTag(object->objectText, "IMPOSTORNAME \"" + source->second + "\"");
        }
    }
}

// ---- The scene

// A project without textures of its own uses those of the scene: they are loaded first, from a
// bank.
void MakeRoom(SceneRecord& scene, const Project& project, const ProjectLoadOptions& options) {
    // The device's lights belong to another scene then, and stay.
    scene.isSecondaryScene |= (options.flags & loadSecondaryScene) != 0;
    EmptyScene(scene, {.textures = !options.objectsOnly && project.header.texturesVersion != 0});
    scene.drawMethodStatic = scene.drawMethodDynamic = -1;
    scene.placementRotation = scene.placementTranslation = {};
    scene.placementMatrix = {};
    if ((options.flags & keepSceneColours) == 0) {
        scene.ambient = {0.3f, 0.3f, 0.3f, 1};
    }
}

void PlaceHeader(SceneRecord& scene, const Project& project, const ProjectPlacement& placement) {
    const ProjectHeader& header = project.header;
    const unsigned flags = placement.options.flags;
    if (!placement.options.merge) {
        scene.header = project.scene->header;
        TakeHeaderSettings(scene, header);
    }
    if ((flags & forceFullShadowMaps) != 0) {
        scene.shadersMethod.fill(2);
    }
    if ((flags & loadReliefMaps) != 0) {
        scene.bumpMode = 1;
    }
    scene.isSecondaryScene |= (flags & loadSecondaryScene) != 0;
}

void PlaceObjects(SceneRecord& scene, SceneRecord& read, const ProjectPlacement& placement) {
    for (int i = 0; i < WorldObjectCount(read); i++) {
        const int object = AddWorldObject(scene, std::move(read.worldObjects[i]),
                                          std::move(read.worldSkeletons[i]));
        scene.worldStates[object] = std::move(read.worldStates[i]);
        if (!placement.bakedLight) {
            scene.worldStates[object].precalculated.reset();
            scene.worldStates[object].precalculatedBump.reset();
        }
    }
    for (int i = 0; i < AddedObjectCount(read); i++) {
        const int object = AddAddedObject(scene, std::move(read.addedObjects[i]));
        scene.addedStates[object] = std::move(read.addedStates[i]);
    }
    read.worldObjects.clear();
    read.addedObjects.clear();
}

ProjectLoadResult Place(SceneRecord& scene, std::optional<Project> project, std::string error,
                        const ProjectLoadOptions& options) {
    ProjectLoadResult result = {.error = std::move(error)};
    ProjectPlacement placement;
    if (project && PlaceProject(scene, std::move(*project), options, placement, result.error)) {
        result.placement = placement;
    }
    return result;
}

} // namespace

// Numbers beside those of the slots name built-in textures, which all scenes share.
std::optional<int> FindPlacedTexture(int texture, const ProjectPlacement& placement) {
    if (!placement.options.merge || !IsTextureSlot(texture)) {
        return texture;
    }
    if (placement.options.objectsOnly && (placement.options.flags & keepTextureNumbers) != 0) {
        return texture;
    }
    if (!placement.sharedTextures.empty()) {
        const int shared = placement.sharedTextures[texture];
        return shared >= 0 ? std::optional(shared) : std::nullopt;
    }
    const int placed = texture + placement.textures;
    return placed < textureSlotCount ? placed : noTexture;
}

int PlacedTexture(int texture, const ProjectPlacement& placement) {
    return FindPlacedTexture(texture, placement).value_or(0);
}

ProjectLoadResult LoadProjectFile(SceneRecord& scene, std::string_view path,
                                  const ProjectLoadOptions& options) {
    std::string error;
    std::optional<Project> project = ReadProjectFile(path, ReadOptionsOf(options), error);
    return Place(scene, std::move(project), std::move(error), options);
}

ProjectLoadResult LoadProject(SceneRecord& scene, std::vector<uint8_t> bytes,
                              const ProjectLoadOptions& options) {
    std::string error;
    std::optional<Project> project = ReadProject(std::move(bytes), ReadOptionsOf(options), error);
    return Place(scene, std::move(project), std::move(error), options);
}

ProjectReadOptions ReadOptionsOf(const ProjectLoadOptions& options) {
    // A merge of objects alone compares them with those of the scene.
    const bool needsTextures = options.merge || !options.objectsOnly;
    return {.withTextures = (options.flags & withoutTextures) == 0 && needsTextures,
            .stopBehindTextures = (options.flags & stopLoadBehindTextures) != 0,
            .progress = options.progress,
            .control = options.control};
}

bool PlaceProject(SceneRecord& scene, Project project, const ProjectLoadOptions& options,
                  ProjectPlacement& placement, std::string& error) {
    placement = PlacementIn(scene, project, options);
    error = MissingRoom(project, placement);
    if (!error.empty()) {
        return false;
    }
    ShiftNumbers(*project.scene, placement);
    if (options.merge) {
        GiveSourcesFreeNames(scene, *project.scene);
    } else {
        MakeRoom(scene, project, options);
    }
    PlaceHeader(scene, project, placement);
    PlaceTexts(scene, project, placement);
    PlaceSettings(scene, project, placement);
    PlaceView(scene, project, placement);
    PlaceVegetals(scene, project, placement);
    // The keyframes of both scenes belong to the objects that each has before it.
    PlaceKeyframes(scene, project, placement);
    PlaceObjects(scene, *project.scene, placement);
    PlaceLinks(scene, project, placement);
    PlaceLights(scene, project, placement);
    PlaceTextures(scene, project, placement);
    PlaceLightmaps(scene, project, placement);
    PlacePackedFiles(scene, project, placement);
    FinishLoadedProject(scene, project, placement);
    assert(CheckScene(scene));
    return true;
}
