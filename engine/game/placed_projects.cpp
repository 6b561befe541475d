#include "engine/game/placed_projects.h"

#include <array>

#include "engine/animation/keyframe_playback.h"
#include "engine/game/edited_scene.h"
#include "engine/game/game_files.h"
#include "engine/game/project_scripts.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/face_tags.h"
#include "engine/render/render_device.h"
#include "engine/scene/object_tables.h"

#include "engine/scene/baking/emittance.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/baking/vegetal_shadows.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/light_shadows.h"
#include "engine/scene/object_names.h"
#include "engine/scene/projects/baked_light_blocks.h"
#include "engine/scene/projects/project_loading.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_run.h"
#include "engine/session/lightning.h"
#include "platform/jobs/jobs.h"

namespace {

// What the editor's tools left in the objects before they were saved.
void ClearToolMarks(SceneRecord& scene) {
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        ParallelFor(static_cast<int>(table->size()), 1, [&](int i, int) {
            for (ObjectFace& face : (*table)[i]->faces) {
                face.tag = face.mark = 0;
            }
            for (ObjectVertex& vertex : (*table)[i]->vertices) {
                vertex.tag = vertex.keyFlag = 0;
            }
        });
    }
}

void SanitizeObjectNames(SceneRecord& scene) {
    for (const auto& object : scene.worldObjects) {
        SanitizeWorldObjectName(object->name);
    }
    for (const auto& object : scene.addedObjects) {
        SanitizeAddedObjectName(object->name);
    }
}

// The numbers of the objects that use textures which the scene doesn't have; empty: there are none.
std::string ObjectsWithoutTextures(const SceneRecord& scene,
                                   const std::vector<std::unique_ptr<Object3D>>& objects) {
    std::array<bool, textureSlotCount> isMissing;
    for (int i = 0; i < textureSlotCount; i++) {
        isMissing[i] = scene.device != nullptr && !TextureExists(*scene.device, i);
    }
    std::vector<uint8_t> usesMissing(objects.size());
    ParallelFor(static_cast<int>(objects.size()), 1, [&](int i, int) {
        usesMissing[i] = std::ranges::any_of(objects[i]->faces, [&](const ObjectFace& face) {
            return IsTextureSlot(face.nt) && isMissing[face.nt];
        });
    });
    std::string numbers;
    for (size_t i = 0; i < objects.size(); i++) {
        if (usesMissing[i]) {
            numbers += " " + std::to_string(i);
        }
    }
    return numbers;
}

} // namespace

void SettlePlacedObjects(SceneRecord& scene) {
    ClearToolMarks(scene);
    SanitizeObjectNames(scene);
}

void ResetPlayStateAfterLoad(Session& session) {
    SceneRecord& scene = *session.scenes->mainScene;
    StoreAnimationStartPositions(scene.keyframeTrack, AnimatedSceneOf(scene));
    ResetSceneRunState(scene);
    ResetObjectDrawSlots(scene);
    session.lightning.Reset();
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *table) {
            object->shadowed = true;
        }
    }
    LinkNavigationMarkers(scene);
}

std::string MissingTextures(const SceneRecord& scene) {
    const std::string world = ObjectsWithoutTextures(scene, scene.worldObjects);
    const std::string added = ObjectsWithoutTextures(scene, scene.addedObjects);
    return world.empty() && added.empty()
               ? ""
               : "(!!!) ERROR TEXTURES World:" + world + " - Added:" + added;
}

bool NeedsBaking(const SceneRecord& scene, const ProjectPlacement& placement) {
    return scene.superRender && !placement.bakedLight && !placement.options.merge &&
           !(scene.worldObjects.empty() && scene.addedObjects.empty());
}

void BuildSceneShadows(SceneRecord& scene,
                       const std::function<void(std::string_view text, int position)>& progress) {
    constexpr float rangeFactor = 0.5f;
    progress("BSP day light processing...", 900);
    BuildWorldBspForScene(scene);
    progress("BSP light processing...", 900);
    ParallelFor(scene.lightCount, 1,
                [&](int light, int) { BuildLightBsp(scene, light, rangeFactor); });
    progress("exterior shadow maps processing...", 950);
    RenderVegetalShadowMaps(scene);
    ComputeEmittanceLighting(scene);
}

void ResetRenderSettings(SceneRecord& scene) {
    constexpr int sunShadowsOfPlants = 18; // of SetSceneOption
    scene.shadowsInLightmaps = false;
    SetSceneOption(scene, sunShadowsOfPlants);
    ResetEffectDetails(scene);
}

bool PlaceProjectAnew(SceneRecord& scene, Project project, const ProjectLoadOptions& options,
                      ProjectPlacement& placement, std::string& error) {
    const bool shadowsInLightmaps = scene.shadowsInLightmaps;
    const int vegetalSunShadows = scene.vegetalSunShadows;
    const SceneReflections reflections = scene;
    ResetRenderSettings(scene);
    // Who opens it bakes such light beside the window, as that of projects without any.
    if (FindLightToBake(project) == LightToBake::All) {
        scene.shadowsInLightmaps = AreShadowsInLightmaps(*project.scene);
        ForgetBakedLight(project);
        project.scene->superRender = true;
    }
    if (PlaceProject(scene, std::move(project), options, placement, error)) {
        return true;
    }
    scene.shadowsInLightmaps = shadowsInLightmaps;
    scene.vegetalSunShadows = vegetalSunShadows;
    static_cast<SceneReflections&>(scene) = reflections;
    return false;
}

void RemoveSecondaryScenes(Scenes& scenes) {
    for (int i = static_cast<int>(scenes.secondaryScenes.size()) - 1; i >= 0; i--) {
        RemoveSecondaryScene(scenes, i);
    }
}

void TakeProjectFile(Session& session, std::string_view path) {
    const SceneRecord& scene = *session.scenes->mainScene;
    const auto describes = [&](std::string_view word) {
        return scene.description.find(word) != std::string::npos;
    };
    session.project = {.path = std::string(path),
                       .previousName = ProjectName(session.project),
                       .isBase = true,
                       .splitViewPadMode = describes("SPLITPAD"),
                       .specialPadMode = describes("SPECIALPAD")};
    SessionShare<PlayedLevels>(session) = {};
    session.game->options.cameraAnimation = MovesCamera(scene.keyframeTrack);
    session.drawing->multiConstant.x = scene.multiFactor;
    session.drawing->multiConstant.y = scene.shadowPenumbra;
    FreeProjectScripts(session);
    CompileProjectScript(session, compileAllScripts);
}

bool OpenGameProject(Session& session, std::string_view path, std::string& error, bool isNext) {
    SceneRecord& scene = *session.scenes->mainScene;
    const PackedFile* packed =
        isNext ? FindGameFile(session, scene, path, std::string(path)).packed : nullptr;
    std::optional<Project> project =
        packed != nullptr ? ReadProject(packed->data, {}, error) : ReadProjectFile(path, {}, error);
    if (!project) {
        return false;
    }
    isNext ? KeepPackedFiles(session) : ForgetPackedFiles(session);
    const unsigned flags = isNext && scene.shadersMethod[0] == 1 ? forceFullShadowMaps : 0u;
    ProjectPlacement placement;
    if (!PlaceProjectAnew(scene, std::move(*project), {.flags = flags}, placement, error)) {
        return false;
    }
    if (!isNext) {
        RemoveSecondaryScenes(*session.scenes);
    }
    if (NeedsBaking(scene, placement)) {
        if (std::optional<BakedWorld> baked = BakeWorld(scene)) {
            ShowBakedWorld(scene, *baked);
        } else {
            scene.superRender = false;
        }
    } else if (!placement.bakedLight) {
        scene.superRender = false;
    }
    SettlePlacedObjects(scene);
    if (placement.bakedLight) {
        BuildSceneShadows(scene, [](std::string_view, int) {});
    }
    const std::string workFolder = isNext ? WorkFolder(session.project) : "";
    TakeProjectFile(session, path);
    session.project.workFolder = workFolder;
    session.project.isBase = !isNext;
    scene.superRender = scene.superRender && MissingTextures(scene).empty();
    ResetPlayStateAfterLoad(session);
    HideMarkers(scene);
    PrepareSceneView(scene);
    ReleaseLoadData(scene);
    return true;
}
