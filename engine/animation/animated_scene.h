#pragma once

// What a scene lends to the operations on its keyframe track: its objects, and how they take part.
//
// Values of single objects may be left out, from the end of their list or all: those objects are
// animated, and have no skeleton and no body.

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/animation/camera_key.h"
#include "engine/animation/object_links.h"
#include "engine/animation/skeleton.h"

struct Object3D;
struct Prop;

constexpr uint8_t animatedWithoutRotation = 111; // of addedAnimated: moved, but not turned

// Two vertex keys that an added object is to be shown between.
struct AddedMorph {
    int object = 0;
    int key1 = 0, key2 = 0;
    float t = 0;
};

struct AnimatedScene {
    std::span<const std::unique_ptr<Object3D>> worldObjects, addedObjects;
    std::span<const std::unique_ptr<Skeleton>> worldSkeletons; // or null
    std::span<const uint8_t> worldAnimated, addedAnimated;     // 0: the keys don't move the object
    std::span<Prop* const> addedProps; // the physics body that moves the object, or null
    std::span<const ObjectLink> addedLinks;

    CameraKey camera; // operations that move it leave its new place here
    bool cameraAnimationOption = false;
    bool animationDisabled = false; // playing goes on, but moves nothing
    bool gameRunActive = false;     // objects are neither stored in keys nor put where keys say

    // Added to all places between two keys.
    Vec3 globalAnimationOffset, globalAnimationRotation;

    // Playing adds what the scene has to show, unless a script chose the object's morph.
    std::vector<AddedMorph> morphs;
};
