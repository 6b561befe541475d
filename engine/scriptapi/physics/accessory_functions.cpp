// Objects that are worn by figures, and bones that swing by themselves.

#include "engine/game/bones_physics_settings.h"
#include "engine/runtime/physics/accessories.h"
#include "engine/runtime/physics/skeleton_physics.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scriptapi/arguments/bone_arguments.h"
#include "engine/scriptapi/physics/all_scenes.h"

namespace {

// ---- Accessories. They have a copy of their figure's bones, which follows them once a frame.

// A run share of each scene: the figure that each accessory is worn by.
struct WornAccessories {
    std::map<ObjectId, ObjectId> figures;
};

Skeleton* SkeletonById(const SceneRecord& scene, ObjectId id) {
    const auto object = FindObjectById(scene, id);
    return object && !object->added ? scene.worldSkeletons[object->index].get() : nullptr;
}

void PoseAccessories(Session& session) {
    ForEachScene(session, [](SceneRecord& scene) {
        for (const auto& [worn, wearer] : SceneRunShare<WornAccessories>(scene).figures) {
            Skeleton* accessory = SkeletonById(scene, worn);
            const Skeleton* figure = SkeletonById(scene, wearer);
            if (accessory != nullptr && figure != nullptr) {
                *accessory = *figure;
            }
        }
    });
}

bool HaveBones(const ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    return CheckWorldObject(call, 0, scene) && CheckWorldObject(call, 1, scene) &&
           FindSkeleton(call, 0) != nullptr && FindSkeleton(call, 1) != nullptr;
}

int32_t ShowBound(const ScriptCall& call, bool isBound) {
    SceneRecord& scene = CurrentScene(call);
    const int accessory = call.Int(0);
    if (isBound) {
        SceneRunShare<WornAccessories>(scene).figures[scene.worldStates[accessory].id] =
            scene.worldStates[call.Int(1)].id;
        FreeWorldVertexBuffers(scene, accessory);
        CreateWorldVertexBuffer(scene, accessory);
    }
    return 0;
}

int32_t BindingError(const ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    return IsWorldObject(scene, call.Int(0)) && IsWorldObject(scene, call.Int(1)) ? -1 : 0;
}

template <bool allVertices, bool bothSides, bool isPlaced>
int32_t BindToNearest(ScriptCall& call) {
    if (!HaveBones(call)) {
        return BindingError(call);
    }
    ObjectPlace place;
    if (isPlaced) {
        place = {call.Vector(2), call.Vector(3)};
    }
    return ShowBound(call, BindPropToBonesTree(CurrentScene(call), call.Int(0), call.Int(1),
                                               {.allVertices = allVertices,
                                                .bothSides = bothSides,
                                                .place = isPlaced ? &place : nullptr}));
}

template <bool isPlaced>
int32_t BindToBone(ScriptCall& call) {
    if (!HaveBones(call)) {
        return BindingError(call);
    }
    ObjectPlace place;
    if (isPlaced) {
        place = {call.Vector(2), call.Vector(3)};
    }
    return ShowBound(call, BindPropToBone(CurrentScene(call), call.Int(0), call.Int(1),
                                          call.Int(isPlaced ? 4 : 2), isPlaced ? &place : nullptr));
}

// ---- Swinging bones

int32_t Swing(const ScriptCall& call, SkeletonStep step) {
    Skeleton* skeleton = FindSkeleton(call, 0);
    const int key = call.Int(1), stateKey = call.Int(2);
    if (skeleton == nullptr) {
        return IsWorldObject(CurrentScene(call), call.Int(0)) ? -1 : 0;
    }
    if (!IsBoneKey(key) || !IsBoneKey(stateKey)) {
        return call.Fail(invalidParameter);
    }
    step.move = call.Vector(3);
    step.time = call.Float(4);
    step.rootFree = RunShare<BonesPhysicsSettings>(call).bonesTreeRootFree;
    SolveBonesTreePhysics(*skeleton, key, stateKey, step);
    return 0;
}

template <SkeletonBase base>
int32_t SwingSimply(ScriptCall& call) {
    return Swing(call, {.base = static_cast<int>(base)});
}

int32_t SwingFully(ScriptCall& call) {
    return Swing(call, {.base = call.Int(5),
                        .momentum = call.Float(6),
                        .velocity = call.Float(7),
                        .gravity = call.Vector(8)});
}

constexpr ScriptHandler handlers[] = {
    {"createPropBonesTree", BindToNearest<false, false, false>, Gate::Device},
    {"createPropFullBonesTree", BindToNearest<true, false, false>, Gate::Device},
    {"createPropBonesTreeNoNorm", BindToNearest<false, true, false>, Gate::Device},
    {"createPropFullBonesTreeNoNorm", BindToNearest<true, true, false>, Gate::Device},
    {"createPropPlacedBonesTree", BindToNearest<false, false, true>, Gate::Device},
    {"createPropPlacedFullBonesTree", BindToNearest<true, false, true>, Gate::Device},
    {"createPropPlacedBonesTreeNoNorm", BindToNearest<false, true, true>, Gate::Device},
    {"createPropPlacedFullBonesTreeNoNorm", BindToNearest<true, true, true>, Gate::Device},
    {"createPropNodeBonesTree", BindToBone<false>, Gate::Device},
    {"createPropPlacedNodeBonesTree", BindToBone<true>, Gate::Device},

    {"calcPhysicFullBonesTree", SwingFully},
    {"calcPhysicBonesTree", SwingSimply<SkeletonBase::Upright>},
    {"calcPhysicBaseBonesTree", SwingSimply<SkeletonBase::AsPosed>},
};

} // namespace

void BindPhysicsAccessoryFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::AfterLoop, PoseAccessories);
}
