#pragma once
// Moves, turns, scales and flips what the modes say is selected: bones, vertices, marked objects, a
// plant, a lamp or the current object. Arrows, menus, lines and drags all come here.
#include "engine/edit/core/edit.h"

// The keys that choose a variant. Lines have them as the words SHIFT, CTRL, ALT and RETURN.
struct TransformKeys {
    bool shift = false, ctrl = false, alt = false, enter = false;
};

// ---- By any amount. These write no journal line.

// Shift: the bone list if there is one; else half as far, and vertices softly. Ctrl: vertices move
// in the frames of their normals.
Outcome MoveSelection(Edit& edit, const Vec3& offset, const TransformKeys& keys);
// Shift: the bone list. Ctrl: marked objects turn each by itself. Enter: their turn goes into the
// vertices. Alt: an added object turns about the world's axes, not its own.
Outcome RotateSelection(Edit& edit, const Vec3& degrees, const TransformKeys& keys);
// Lengthens the extents, or a lamp's range, by the amounts. Shift: the bone list, or along the axes
// of the object's own box, or without its bones. Ctrl: selected parts spread. Enter: marked objects
// only move apart.
Outcome GrowSelection(Edit& edit, const Vec3& amounts, const TransformKeys& keys);

// ---- The arrows

enum class StepKind { Move, Rotate, Scale };

struct StepOptions {
    StepKind kind = StepKind::Move;
    int axis = 0;
    bool isPositive = true; // such a step moves and turns backwards, and makes larger
    bool isCoarse = false;
    TransformKeys keys = {};
    float length = 1; // by the usual way: less beside small objects. Lines say "TIMES 0.02"
};

// What steps move. Keys and the shape path stay through a replay, so these steps write no line.
enum class StepTarget { Selection, PathKeys, ShapePath };
struct StepMode { // a share of the workbench, which the editor sets for each edit
    StepTarget target = StepTarget::Selection;
};
Outcome ApplyStep(Edit& edit, const StepOptions& options);

// ---- Menus and their keywords

struct RotateOptions {
    int axis = 0;
    int degrees = 0;
    bool fromMenu = false; // else only the current object turns, by adding to its angles
    TransformKeys keys = {};
};
Outcome RotateByAngle(Edit& edit, const RotateOptions& options);

struct ScaleOptions {
    Vec3 factors = {1, 1, 1};
    // Else only the current object is scaled, as a whole. Shift: bones and positions stay. Ctrl:
    // selected parts spread, and the factors are lengths by which the extents grow.
    bool fromMenu = false;
    TransformKeys keys = {};
};
Outcome ScaleByFactors(Edit& edit, const ScaleOptions& options);

struct FlipOptions {
    int axis = 0;
    bool atSide = false; // at the side of its box where most vertices are, not at its origin
    bool withBones = true;
};
Outcome FlipObjects(Edit& edit, const FlipOptions& options);
