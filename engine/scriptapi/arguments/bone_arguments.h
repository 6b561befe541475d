#pragma once

// What the functions on the bones of world objects, of clones and of draws share.

#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

constexpr std::string_view notABonesTree = "Error not a bones tree.";

// Null: the world object has none, or doesn't exist, which is reported.
inline Skeleton* SkeletonOfObject(const ScriptCall& call, int object) {
    const SceneRecord& scene = CurrentScene(call);
    if (!IsWorldObject(scene, object)) {
        call.Fail(noSuchWorldObject);
        return nullptr;
    }
    return scene.worldSkeletons[object].get();
}

// ---- A vector of a bone's pose, and the call's last argument

using BoneAccess = void (*)(const ScriptCall&, BonePose&);

template <Vec3 BonePose::*field>
void GetPoseVector(const ScriptCall& call, BonePose& pose) {
    call.SetVector(call.count - 1, pose.*field);
}
template <Vec3 BonePose::*field>
void SetPoseVector(const ScriptCall& call, BonePose& pose) {
    pose.*field = call.Vector(call.count - 1);
}
template <Vec3 BonePose::*field>
void AddPoseVector(const ScriptCall& call, BonePose& pose) {
    pose.*field += call.Vector(call.count - 1);
}

constexpr BoneAccess getEulers = GetPoseVector<&BonePose::euler>;
constexpr BoneAccess setEulers = SetPoseVector<&BonePose::euler>;
constexpr BoneAccess addEulers = AddPoseVector<&BonePose::euler>;
constexpr BoneAccess getTranslation = GetPoseVector<&BonePose::translation>;
constexpr BoneAccess setTranslation = SetPoseVector<&BonePose::translation>;
constexpr BoneAccess addTranslation = AddPoseVector<&BonePose::translation>;
