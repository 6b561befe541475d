// The keyframe animation: its switches, its keys, and placing things between two of them.

#include "engine/animation/keyframe_playback.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/game/game_camera.h"
#include "engine/game/game_playing.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/morphs.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/object_fields.h"
#include "engine/scriptapi/bones/tree_handlers.h"
#include "platform/basics/convert.h"

namespace {

// A run share: added to the places that scripts interpolate, until the animation's next step.
struct AnimationOffsets {
    Vec3 globalAnimationOffset, globalAnimationRotation;
};

void ForgetOffsets(Session& session) {
    RunShare<AnimationOffsets>(session) = {};
}

SceneRecord& MainScene(const ScriptCall& call) {
    return *call.session->scenes->mainScene;
}

template <bool added>
constexpr ObjectFinder findObject = added ? FindAddedObject : FindWorldObject;

// ---- Switches

int32_t SetSpeed(ScriptCall& call) {
    MainScene(call).keyframeTrack.animationSpeed = TruncateToInt(call.Float(0));
    return 0;
}

int32_t GetLastKey(ScriptCall& call) {
    return AnimationKeyCount(MainScene(call).keyframeTrack);
}

int32_t Activate(ScriptCall& call) {
    SceneRunShare<AnimationSwitch>(CurrentScene(call)).keyframeAnimationOff = call.Int(0) == 0;
    return 0;
}

template <Vec3 AnimationOffsets::*offset>
int32_t SetOffset(ScriptCall& call) {
    RunShare<AnimationOffsets>(call).*offset = VectorFrom(call, 0);
    return 0;
}

template <bool added>
int32_t ToggleObject(ScriptCall& call) {
    if (findObject<added>(call, 0) != nullptr) {
        SceneRecord& scene = CurrentScene(call);
        (added ? scene.addedAnimated : scene.worldAnimated)[call.Int(0)] =
            static_cast<uint8_t>(call.Int(1));
    }
    return 0;
}

int32_t ToggleRotation(ScriptCall& call) {
    if (FindAddedObject(call, 0) != nullptr && call.Int(1) == 0) {
        uint8_t& animated = CurrentScene(call).addedAnimated[call.Int(0)];
        animated = animated != 0 ? animatedWithoutRotation : 0;
    }
    return 0;
}

// ---- Keys

bool CheckKey(const ScriptCall& call, int argument, const KeyframeTrack& track) {
    return CheckIndex(call, argument, std::ssize(track.cameraKeys));
}

// Nothing moves from a key that a script has written to the next one.
void HoldKey(const ScriptCall& call) {
    if (uint8_t* flag = ElementAt(call, 0, MainScene(call).keyframeTrack.staticKeyFlags)) {
        *flag = 1;
    }
}

// Calls use(key). The object's number must also be one of the current scene.
template <bool added, class Use>
int32_t UseObjectKey(const ScriptCall& call, SceneRecord& scene, int objectArgument,
                     int keyArgument, Use use) {
    if (findObject<added>(call, objectArgument) == nullptr) {
        return 0;
    }
    KeyframeTrack& track = scene.keyframeTrack;
    if (!CheckKey(call, keyArgument, track)) {
        return -1;
    }
    FollowObjects(track, AnimatedSceneOf(scene));
    const auto useIn = [&](auto& objects) {
        auto* key = FindObjectKey(objects, call.Int(objectArgument), call.Int(keyArgument));
        if (key == nullptr) {
            return call.Fail(added ? noSuchAddedObject : noSuchWorldObject, 0);
        }
        use(*key);
        return 0;
    };
    if constexpr (added) {
        return useIn(track.addedObjects);
    } else {
        return useIn(track.worldObjects);
    }
}

template <bool added, Vec3 ObjectPlace::*field>
int32_t SetPlace(ScriptCall& call) {
    return UseObjectKey<added>(call, MainScene(call), 1, 0, [&](ObjectPlace& key) {
        key.*field = VectorFrom(call, 2);
        HoldKey(call);
    });
}

template <bool added, auto field>
int32_t SetPoseKey(ScriptCall& call) {
    return UseObjectKey<added>(call, MainScene(call), 1, 0, [&](auto& key) {
        key.*field = static_cast<float>(call.Int(2));
        HoldKey(call);
    });
}

template <bool added, Vec3 ObjectPlace::*field>
int32_t GetPlace(ScriptCall& call) {
    return UseObjectKey<added>(call, MainScene(call), 1, 0,
                               [&](const ObjectPlace& key) { call.SetVector(2, key.*field); });
}

template <bool added, Vec3 ObjectPlace::*field>
int32_t GetPlaceInCurrentScene(ScriptCall& call) {
    return UseObjectKey<added>(call, CurrentScene(call), 0, 1,
                               [&](const ObjectPlace& key) { call.SetVector(2, key.*field); });
}

int32_t GetWholeRotation(ScriptCall& call) {
    return UseObjectKey<true>(call, CurrentScene(call), 0, 1, [&](const AddedObjectKey& key) {
        call.SetVector(2, QuaternionToEulerDegrees(key.rotation, key.orientation));
    });
}

template <void (*use)(const ScriptCall&, CameraKey&)>
int32_t OfCameraKey(ScriptCall& call) {
    CameraKey* key = FindElement(call, 0, MainScene(call).keyframeTrack.cameraKeys);
    if (key == nullptr) {
        return -1;
    }
    use(call, *key);
    return 0;
}

void SetEye(const ScriptCall& call, CameraKey& key) {
    key.eye = VectorFrom(call, 1);
    key.decal = {};
    HoldKey(call);
}

void SetTarget(const ScriptCall& call, CameraKey& key) {
    key.target = VectorFrom(call, 1);
    key.decal = {};
    HoldKey(call);
}

void SetZoom(const ScriptCall& call, CameraKey& key) {
    key.zoom = call.Float(1);
    key.decal = {};
    HoldKey(call);
}

void GetEye(const ScriptCall& call, CameraKey& key) {
    call.SetVector(1, key.eye);
}

void GetTarget(const ScriptCall& call, CameraKey& key) {
    call.SetVector(1, key.target);
}

// ---- Between two keys. Keys that don't exist leave all as it is.

template <bool added>
int32_t InterpolateObject(ScriptCall& call) {
    if (findObject<added>(call, 0) == nullptr) {
        return 0;
    }
    SceneRecord& scene = CurrentScene(call);
    AnimatedScene animated = AnimatedSceneOf(scene);
    animated.globalAnimationOffset = RunShare<AnimationOffsets>(call).globalAnimationOffset;
    animated.globalAnimationRotation = RunShare<AnimationOffsets>(call).globalAnimationRotation;
    (added ? InterpolateAddedObjectKeys : InterpolateWorldObjectKeys)(
        animated, scene.keyframeTrack, call.Int(0), call.Int(1), call.Int(2), call.Float(3));
    ShowAnimatedMorphs(scene, animated.morphs);
    return 0;
}

int32_t InterpolateCamera(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const KeyframeTrack& track = scene.keyframeTrack;
    if (!IsAnimationKey(track, call.Int(0)) || !IsAnimationKey(track, call.Int(1))) {
        return 0;
    }
    AnimatedScene animated = AnimatedSceneOf(scene);
    InterpolateCameraKeys(animated, track, call.Int(0), call.Int(1), call.Float(2));
    ShowGameCamera(scene, {.eye = animated.camera.eye,
                           .target = animated.camera.target,
                           .view = GameCameraOf(scene).view});
    RunShare<CameraRules>(call).animated = animated.camera;
    return 0;
}

// ---- Where the animation has put an object

Vec3 MatrixPosition(const Object3D& object) {
    return TranslationOf(object.placementMatrix);
}

Vec3 MatrixRotation(const Object3D& object) {
    return EulersOfMatrix(object.placementMatrix);
}

Vec3 OwnRotation(const Object3D& object) {
    return FieldsOf(object).rotation;
}

template <bool added, Vec3 (*read)(const Object3D&)>
int32_t ReadObject(ScriptCall& call) {
    if (const Object3D* object = findObject<added>(call, 0)) {
        call.SetVector(call.count - 1, read(*object));
    }
    return 0;
}

int32_t GetAddedMatrix(ScriptCall& call) {
    if (const Object3D* object = FindAddedObject(call, 0)) {
        call.SetMatrix(1, object->placementMatrix);
    }
    return 0;
}

constexpr bool world = false, added = true;
constexpr auto position = &ObjectPlace::position, rotation = &ObjectPlace::rotation;

constexpr ScriptHandler handlers[] = {
    {"setAnimSpeed", SetSpeed},
    {"getAnimNb", GetLastKey},
    {"activateAnimation", Activate},
    {"globalAnimationCoo", SetOffset<&AnimationOffsets::globalAnimationOffset>},
    {"globalAnimationRot", SetOffset<&AnimationOffsets::globalAnimationRotation>},
    {"toggleWorldAnim", ToggleObject<world>},
    {"toggleAddedAnim", ToggleObject<added>},
    {"toggleAddedAnimRotation", ToggleRotation},

    {"setAnimPositions", SetPlace<world, position>},
    {"setAnimRotations", SetPlace<world, rotation>},
    {"setAnimPositionsAdded", SetPlace<added, position>},
    {"setAnimRotationsAdded", SetPlace<added, rotation>},
    {"setAnimBonesKey", SetPoseKey<world, &WorldObjectKey::bonesKey>},
    {"setAnimMorphKey", SetPoseKey<added, &AddedObjectKey::morphKey>},
    {"setAnimCamera", OfCameraKey<SetEye>},
    {"setAnimZoom", OfCameraKey<SetZoom>},
    {"getAnimCamera", OfCameraKey<GetEye>},
    {"setAnimTarget", OfCameraKey<SetTarget>},
    {"getAnimTarget", OfCameraKey<GetTarget>},
    {"getAnimPositions", GetPlace<world, position>},
    {"getAnimRotations", GetPlace<world, rotation>},
    {"getAnimPositionsAdded", GetPlace<added, position>},
    {"getAnimRotationsAdded", GetPlace<added, rotation>},
    {"positionAnimWorldObject", GetPlaceInCurrentScene<world, position>},
    {"rotationAnimWorldObject", GetPlaceInCurrentScene<world, rotation>},
    {"positionAnimWorldObjectAdded", GetPlaceInCurrentScene<added, position>},
    {"rotationAnimWorldObjectAdded", GetPlaceInCurrentScene<added, rotation>},
    {"orientationAnimWorldObjectAdded", GetWholeRotation},

    {"interpolationAnimWorldObject", InterpolateObject<world>},
    {"interpolationAnimWorldObjectAdded", InterpolateObject<added>},
    {"interpolationAnimCamera", InterpolateCamera},

    {"positionMatrixAnimWorldObject", ReadObject<world, MatrixPosition>},
    {"positionMatrixAnimWorldObjectAdded", ReadObject<added, MatrixPosition>},
    {"orientationMatrixAnimWorldObject", ReadObject<world, MatrixRotation>},
    {"orientationMatrixAnimWorldObjectAdded", ReadObject<added, MatrixRotation>},
    {"getPositionAnimAdded", ReadObject<added, StandingPosition>},
    {"getRotationAnimAdded", ReadObject<added, OwnRotation>},
    {"getMatrixAnimAdded", GetAddedMatrix},
};

} // namespace

void BindBonesKeyframeFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::BeforeLoop, ForgetOffsets);
}
