#pragma once

// What edits change beside the scene. Undo steps and gestures take it, and put it back.

#include <optional>
#include <vector>

#include "editor/state/editor_modes.h"
#include "engine/edit/objects/path_keys.h"
#include "engine/edit/textures/texture_numbers.h"
#include "engine/math/vectors.h"

struct EditorProgram;

// Nothing in a field: it stays as it is.
struct BesideScene {
    std::optional<std::vector<Vec3>> shapePath;
    std::optional<std::vector<uint8_t>> selectedShapePoints;
    std::optional<PathKeySelection> selectedPathKeys;
    std::optional<Vec3> focusOffset; // of the view; commands that put something there set it back
    std::optional<AnimationPlayState> animation;
    std::optional<TextureNumbers> bankTextures; // see BankTexturesBack
};

// All but the textures of the banks, whose numbers are known when a step ends.
BesideScene TakeBesideScene(EditorProgram& program);
// Only what differs from `left`, the state that the edit has made.
void PutBack(EditorProgram& program, const BesideScene& before, const BesideScene& left = {});
