#pragma once

// What the functions on the camera share.

#include "engine/scriptapi/arguments/scene_arguments.h"

// Products of the device's matrices. A run share: scripts ask for them by matricesLoad, and
// functions that settle the camera renew them.
struct DerivedMatrices {
    Mat4 worldView, worldViewProjection, worldToScreen;
    Mat4 viewProjection, viewToScreen;
};

// A run share: what setProjection makes a projection for.
struct ProjectionSize {
    int projectionWidth = 0, projectionHeight = 0; // 0: none was set
};

void LoadDerivedMatrices(Session& session);

// Settles the camera of the current scene by all rules, and gives the device its view.
void ApplyCameraSettings(const ScriptCall& call);
