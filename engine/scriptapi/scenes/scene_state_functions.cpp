// The state of the current scene as a whole, and what its objects keep in memory.

#include "engine/game/fog_layers.h"
#include "engine/game/game_device.h"
#include "engine/game/glow_pass.h"
#include "engine/game/object_pack_jobs.h"
#include "engine/game/run_settings.h"
#include "engine/game/scene_services.h"
#include "engine/game/scene_switches.h"
#include "engine/game/script_callbacks.h"
#include "engine/game/secondary_loading.h"
#include "engine/game/secondary_scenes.h"
#include "engine/game/thread_shares.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/texture_loading.h"
#include "engine/scene/updating/still_buffers.h"
#include "engine/scriptapi/arguments/calculated_places.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/arguments/object_shares.h"

namespace {

template <ObjectFinder find, PackJob job>
int32_t RunPackJob(ScriptCall& call) {
    if (find(call, 0) != nullptr) {
        RunObjectPackJob(CurrentScene(call), call.Int(0), job);
    }
    return 0;
}

// ---- Fixed geometry

template <bool isAdded>
int32_t AddFixedObject(ScriptCall& call) {
    if (const Object3D* object = (isAdded ? FindAddedMesh : FindWorldMesh)(call, 0)) {
        const SceneRecord& scene = CurrentScene(call);
        const ObjectRef placed = {isAdded, call.Int(0)};
        const auto copy = (IsStoredInsideOut(scene, placed) ? DuplicateObjectFlipped
                                                            : DuplicateObject3D)(*object);
        const Mat4 placement = StandingPlacement(ObjectOf(scene, placed));
        TransformObjectByMatrices(*copy, placement, placement);
        MeshMergerAddObjectWorld(RunShare<FixedObjects>(call).fixedObjects, *copy);
    }
    return 0;
}

int32_t ResetFixedObjects(ScriptCall& call) {
    ClearMeshMerger(RunShare<FixedObjects>(call).fixedObjects);
    return 0;
}

// ---- Groups

template <ObjectFinder find>
int32_t GetGroup(ScriptCall& call) {
    const Object3D* object = find(call, 0);
    return object != nullptr ? object->sceneId : 0;
}

// Scripts count them from 1. Any number is kept, also the first and the last int.
int32_t GetCurrentGroup(ScriptCall& call) {
    return static_cast<int32_t>(int64_t{CurrentScene(call).currentGroup} + 1);
}

int32_t SetCurrentGroup(ScriptCall& call) {
    CurrentScene(call).currentGroup = static_cast<int>(int64_t{call.Int(0)} - 1);
    return 0;
}

// ---- Switches

int32_t ActivateLod(ScriptCall& call) {
    SetVertexBufferRedirect(DeviceOf(call), call.Int(0) != 0);
    return 0;
}

// Baked copies have the shape of before. Whatever else a script does to an object that it selects
// leaves it its light.
void DropLightOfReshaped(SceneRecord& scene) {
    for (auto& [id, mark] : SceneRunShare<SelectedShapes>(scene).marks) {
        const std::optional<ObjectRef> object = FindObjectById(scene, id);
        if (!object || object->added) {
            continue;
        }
        const Object3D& mesh = ObjectOf(scene, *object);
        if (mesh.changed.Stamp() == mark.stamp) {
            continue;
        }
        const uint64_t former = mark.hash;
        mark = MarkOfShape(mesh);
        if (mark.hash != former) {
            WorldObjectState& state = scene.worldStates[object->index];
            state.precalculated.reset();
            state.precalculatedBump.reset();
            state.vegetalShadowBuffer.reset();
            state.emittanceBuffer.reset();
        }
    }
}

int32_t CalculateAll(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const SceneLightsScope lights(*call.session, scene);
    DropLightOfReshaped(scene);
    UpdateDrawBuffers(scene);
    RebuildObjectBuffersAll(scene);
    return 0;
}

int32_t ToggleInteractions(ScriptCall& call) {
    RunShare<Interactions>(call).interactionsSwitch = call.Int(0);
    return 0;
}

int32_t ResetTags(ScriptCall& call) {
    for (AddedObjectState& state : CurrentScene(call).addedStates) {
        state.environment = AddedObjectState().environment;
    }
    return 0;
}

int32_t ResetSettings(ScriptCall& call) {
    DrawCallbacks& callbacks = RunShare<DrawCallbacks>(call);
    callbacks = {.singleEyeFunction = callbacks.singleEyeFunction};
    GlowSettings& glow = RunShare<GlowSettings>(call);
    glow.glowLevelOverride = glow.highlightLevelOverride = -1;
    RunShare<FogSettings>(call).fogMode = fogOff;
    RunShare<GameBackground>(call) = {};
    SceneRunShare<TextureTests>(CurrentScene(call)) = {};
    for (const auto reset : SessionShare<SettingsResets>(call).resets) {
        reset(*call.session);
    }
    return ResetTags(call);
}

// ---- Textures that come in while the game runs

int32_t SwitchDeferring(ScriptCall& call) {
    if (call.Int(0) == 0 || call.Int(0) == 1) {
        ThreadShare<SecondaryLoadOptions>(call).deferredLoading = call.Int(0) == 1;
    }
    return 0;
}

int32_t TakeDeferredTextures(ScriptCall& call) {
    const SceneTablesScope former(DeviceOf(call), {});
    UseSceneTables(*call.session, CurrentScene(call));
    return LoadDeferredTextures(CurrentScene(call));
}

int32_t TakeAllDeferredTextures(ScriptCall& call) {
    const SceneTablesScope former(DeviceOf(call), {});
    UseSceneTables(*call.session, *call.session->scenes->mainScene);
    return PollSceneLoading(*call.session);
}

// ---- The ground

// The highest floor among the world objects, from TEST_UP above the point to TEST_DOWN below it.
int32_t FindFloor(ScriptCall& call) {
    constexpr float reachBesideFace = 3;
    SceneRecord& scene = CurrentScene(call);
    UseCalculatedPlaces(*call.session, scene);
    ScriptNames& names = call.context.state.names;
    const Vec3 point = call.Vector(0);
    const Vec3 top = point - Vec3{0, NamedFloat(names, "TEST_UP"), 0};
    const Vec3 end = point + Vec3{0, NamedFloat(names, "TEST_DOWN"), 0};
    const FaceProbe probe = MakeFaceProbe(top, end);
    const TextureTests& tests = SceneRunShare<TextureTests>(scene);
    const auto isFloor = [&](int number, const Object3D& object, const ObjectFace& face) {
        const float up = IsStoredInsideOut(scene, {false, number}) ? 1 : -1;
        const std::array<Vec3, 3> corners = FaceCalcCorners(object, face);
        const Vec3 centre = (corners[0] + corners[1] + corners[2]) * (1.0f / 3);
        float radius = 0;
        for (const Vec3& corner : corners) {
            radius = std::max(radius, Vec3Length(corner - centre));
        }
        return IsTextureTested(tests, face.nt) && up * face.calcNormal.y > 0 &&
               std::abs(centre.y - point.y) <= radius + reachBesideFace;
    };

    int floor = -1;
    FaceMeeting highest;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const auto [left, right, ceiling, bottom, front, back] = scene.worldObjects[i]->calcBox;
        if (!(point.x > left && point.x < right && point.z > front && point.z < back &&
              point.y < bottom)) {
            continue;
        }
        const Object3D& object = ObjectOf(scene, {false, i});
        for (const FaceMeeting& meeting : FindFacesOnProbe(object, probe)) {
            if ((floor < 0 || meeting.distance < highest.distance) &&
                isFloor(i, object, object.faces[meeting.face])) {
                floor = i;
                highest = meeting;
            }
        }
    }
    if (floor >= 0) {
        const RayHit hit = {.face = highest.face,
                            .point = top + Vec3{0, highest.distance, 0},
                            .normal = scene.worldObjects[floor]->faces[highest.face].calcNormal,
                            .fraction = highest.distance / (end.y - top.y),
                            .distance = highest.distance};
        RememberHit(call, {false, floor}, hit);
        ThreadShare<CollisionResult>(call) = {
            .lastHitPoint = hit.point, .lastHitNormal = hit.normal, .lastHitFace = hit.face};
        ThreadShare<LastHit>(call) = {.lastHitWorldIndex = floor};
    }
    return floor;
}

constexpr ScriptHandler handlers[] = {
    {"AddedAwake", RunPackJob<FindAddedObject, PackJob::AwakeAdded>},
    {"AddedSleep", RunPackJob<FindAddedObject, PackJob::SleepAdded>},
    {"AddedPack", RunPackJob<FindAddedObject, PackJob::PackAdded>},
    {"WorldAwake", RunPackJob<FindWorldObject, PackJob::AwakeWorld>},
    {"WorldSleep", RunPackJob<FindWorldObject, PackJob::SleepWorld>},
    {"WorldPack", RunPackJob<FindWorldObject, PackJob::PackWorld>},
    {"addFixedObject", AddFixedObject<false>},
    {"addFixedObjectAdded", AddFixedObject<true>},
    {"resetFixedObjects", ResetFixedObjects},
    {"sceneIdWorld", GetGroup<FindWorldObject>},
    {"sceneIdAdded", GetGroup<FindAddedObject>},
    {"getSceneID", GetCurrentGroup},
    {"setSceneID", SetCurrentGroup},
    {"activateLOD", ActivateLod, Gate::Device},
    {"calculateAll", CalculateAll, Gate::Device},
    {"toggleInteractions", ToggleInteractions},
    {"resetSettings", ResetSettings},
    {"resetTags", ResetTags},
    {"sceneLoadActivateDeferring", SwitchDeferring},
    {"sceneDeferring", TakeDeferredTextures, Gate::Device},
    {"fullSceneDeferring", TakeAllDeferredTextures, Gate::Device},
    {"heightWorlds", FindFloor},
};

} // namespace

void BindScenesSceneStateFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::BeforeLoop, UpdateCalculatedPlaces);
}
