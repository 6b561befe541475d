#pragma once

// Shares that the functions of one subject set and those of another, or the frame, read.

#include <string>

#include "engine/math/vectors.h"
#include "engine/render/noise_picture.h"

// ---- Run shares

// What randomTextureUpdate makes the texture NOISE of.
struct RandomTexture {
    std::vector<uint8_t> randomTexturePixels = MakeNoisePicture();
};

struct TimeMachine {
    int timeMachineSwitch = 0; // not 0: the frame's picture is blended in by its inverse alpha
};

// Of petals, the particles that scripts draw.
struct ParticleScales {
    float particleRenderScale = 1; // of their whole picture; each new render target sets it to 1
    float petalsSizeScale = 1;
    float particleStepFar = -1; // beyond it from the eye they rest; not positive: nowhere
};

// Fills the view behind the scene, in the place of the usual background.
struct GameBackground {
    int backgroundTexture = -1; // of the device; -1: none
};

// ---- Thread shares

// Where relative names of pictures and sounds start: the work folder that the game began with,
// which chdir doesn't change. Empty: the project's folder.
struct LoadFolder {
    std::string loadFolder;
};

// The box in which newNurbs and modifyNurbs sample their surface.
struct NurbsBounds {
    Vec3 nurbsBoundsMin = {-4, -4, -4}, nurbsBoundsMax = {4, 4, 4};
};

struct QuadStates {
    bool quadStatesEnabled = true; // the functions that draw quads set their own render states
};

// Of the quads, ribbons and lines that scripts draw. setColorQuad and its relatives set it.
struct QuadColor {
    Vec4 quadColor = {1, 1, 1, 1};
};

// Mirrors that scripts have set up, as matrices behind the world matrix: one for their own effects,
// the other for objects that they draw with the built-in ones.
struct ReflectionMatrices {
    Mat4 scriptReflection, builtInReflection;
};

// For scenes that the game loads from now on; the others keep theirs.
struct NewSceneShadows {
    float shadowLengthSetting = 25; // how far shadow volumes reach beyond their objects
};
