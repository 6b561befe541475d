#pragma once

// The object that the sculpt tool works on: a new one, or a copy of a world object in the place
// where it stands.

#include <memory>

#include "engine/scene/scene_record.h"

constexpr int maximumSculptFaces = 20000; // to begin with

struct SculptTool {
    std::unique_ptr<Object3D> sculptObject; // null: the tool was never used
    int sculptSourceIndex = -1;             // world object that it was copied from; -1: none
    int sculptSourceStatus = 0;
    int sculptTexture = 0;
    Vec3 sculptSourcePosition;

    float sculptViewDistance = 5;
    Vec3 sculptViewRotation = {0, -30, 0}; // Euler degrees
    Vec3 sculptViewPan;
    int sculptStrokeState = 0;
    int sculptMode = 0; // as its tool-bar button shows it
};

// Starts with a copy of this world object, or with nothing for -1. False: it has too many faces or
// doesn't exist, and the tool stays as it was.
[[nodiscard]] bool StartSculptObject(SculptTool& tool, const SceneObjects& scene, int worldObject);
