#include "engine/scene/projects/load_steps.h"

#include <algorithm>

#include "engine/scene/baking/light_origin.h"
#include "engine/scene/baking/lit_buffers.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/device_lamps.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_loading.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/scene/updating/still_buffers.h"

namespace {

void Announce(const ProjectPlacement& placement, std::string_view text, float fraction) {
    if (placement.options.progress) {
        placement.options.progress(text, fraction);
    }
}

void CompileEffects(SceneRecord& scene, const ProjectPlacement& placement) {
    if (scene.device != nullptr && (placement.options.flags & keepEffectSet) == 0) {
        CompileSceneEffects(scene);
    }
}

// Those before the first new one stay as they are.
void ShowTextures(SceneRecord& scene, const Project& project, const ProjectPlacement& placement) {
    const unsigned flags = placement.options.flags;
    if (placement.options.objectsOnly || (flags & withoutTextures) != 0 ||
        project.header.texturesVersion == 0) {
        return;
    }
    if ((flags & decodeTexturesLater) != 0 && project.header.rawTextures == 0) {
        DeferTextures(scene, flags, placement.textures);
        return;
    }
    DecodeAllSlots(scene, flags, placement.textures);
    for (int i = placement.textures; i < textureSlotCount; i++) {
        ShowDecodedSlot(scene, i, flags);
    }
}

// Colours, reflection planes and the light tiles of figures, which copies don't have from their
// file.
void CompleteBakedCopies(SceneRecord& scene) {
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        Object3D& object = *scene.worldObjects[i];
        WorldObjectState& state = scene.worldStates[i];
        for (Object3D* copy : {state.precalculated.get(), state.precalculatedBump.get()}) {
            if (copy != nullptr) {
                copy->planes = object.planes;
                copy->planeCount = object.planeCount;
                for (ObjectVertex& vertex : copy->vertices) {
                    SetVertexColour(vertex, {1, 1, 1, scene.precalcVertexValue});
                }
            }
        }
        if (scene.worldSkeletons[i] == nullptr) {
            continue;
        }
        for (Object3D* mesh : {&object, state.precalculated.get(), state.precalculatedBump.get()}) {
            if (mesh != nullptr) {
                for (ObjectFace& face : mesh->faces) {
                    face.index = face.index2 = 0;
                }
            }
        }
    }
}

// Objects that came or changed after the light was baked are stored without tiles. Lamps light them
// when they are drawn.
void DropUnlitCopies(SceneRecord& scene) {
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        WorldObjectState& state = scene.worldStates[i];
        if (state.precalculated != nullptr && state.smoothing == 0 && IsLitWorldObject(scene, i) &&
            std::ranges::all_of(state.precalculated->faces,
                                [](const ObjectFace& face) { return face.index2 == 0; })) {
            state.precalculated.reset();
            state.precalculatedBump.reset();
        }
    }
}

// What the light of the project was computed from; 0: not what is there now. Opening may change the
// setting that keeps plants out of it. Older projects don't tell whether they had it then.
uint64_t HashStoredOrigin(SceneRecord& scene, const ProjectHeader& header) {
    if (header.lightAge == lightOutdated) {
        return 0;
    }
    const ScopedValue plants(scene.vegetalSunShadows,
                             header.lightAge == lightUpToDate ? header.treeShadows : 0);
    return HashLightOrigin(scene);
}

void ShowBakedLight(SceneRecord& scene, const Project& project, const ProjectPlacement& placement) {
    const LightToBake missing = FindLightToBake(project);
    scene.superRender = true;
    scene.selectedObjectIndex[0] = std::max(scene.selectedObjectIndex[0], 0);
    DropUnlitCopies(scene);
    if (missing != LightToBake::None) {
        RestoreLightmaps(scene, missing == LightToBake::All);
    }
    scene.litFrom = missing == LightToBake::All ? HashLightOrigin(scene)
                                                : HashStoredOrigin(scene, project.header);
    Announce(placement, "bump map void...", 0.8f);
    CreateMissingBumpMaps(scene);

    Announce(placement, "vertex buffer creations...", 0.9f);
    CompleteBakedCopies(scene);
    std::vector<int> lit;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (IsLitWorldObject(scene, i)) {
            lit.push_back(i);
        }
    }
    BuildSmoothedDrawBuffers(scene, lit);
    UpdateDrawBuffers(scene);
}

} // namespace

void FinishLoadedProject(SceneRecord& scene, const Project& project,
                         const ProjectPlacement& placement) {
    std::optional<DeviceLampsScope> lamps;
    if (scene.device != nullptr && scene.isSecondaryScene) {
        lamps.emplace(*scene.device, scene);
    }
    Announce(placement, "post...", 0.65f);
    // The light of the scene isn't that of the objects which join it.
    scene.superRender = scene.superRender && !placement.options.merge;

    Announce(placement, "compile needed shaders...", 0.7f);
    CompileEffects(scene, placement);

    Announce(placement, "ligthing and shadows...", 0.75f);
    ShowTextures(scene, project, placement);

    Announce(placement, "bounds, links...", 0.7f);
    UpdateSceneMeasures(scene);
    if (placement.bakedLight) {
        ShowBakedLight(scene, project, placement);
    }

    Announce(placement, "settings...", 1);
    for (int i = placement.worldObjects; i < WorldObjectCount(scene); i++) {
        scene.worldStates[i].visible = true;
    }
    for (int i = placement.addedObjects; i < AddedObjectCount(scene); i++) {
        scene.addedStates[i].visible = true;
    }
    scene.sceneLoaded = true;
}
