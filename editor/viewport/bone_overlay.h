#pragma once

// Bones in the 3D view, over their object: joints, the links between them, and their names while
// the right Alt key is held.

#include <memory>

#include "engine/math/vectors.h"

struct EditorProgram;
struct Object3D;

// What ends with the project that it works on.
struct BoneEditing {
    bool paintWeightsMode = false; // strokes in the view paint weights

    // The next click on a temporary node links it with the selected one, or ends their link.
    bool createLinkPending = false;
    bool linkEditPending = false;

    // Of a ground that figures are put on, in the world: its height where it was asked for last,
    // which is its lowest point at first, and its faces.
    float virtualGroundHeight = 0;
    Vec3 virtualGroundProbe;                             // the middle of what was pulled to it last
    std::shared_ptr<const Object3D> virtualGroundObject; // null: there is none
};

// A tab's share: what the bone panels have set up for the view and its tools. Which bones are
// selected is in ViewportState.
struct BoneTools : BoneEditing {
    bool drawBonesAndJoints = true;
    bool cameraOnBonesBounds = false; // the camera follows when another key is shown
    enum LinkEdit { Delete, Reduce, MergeSon } linkEditMode = Delete; // what linkEditPending does
};

enum class BoneDisplay { Full, Secondary }; // of the current object; of the second one
void DrawBonesOverlay(EditorProgram& program, int worldObject, BoneDisplay display);
void DrawTemporaryNodes(EditorProgram& program, int worldObject);

// Of the current world object, in the device's view; -1: none.
int NodeUnderPointer(EditorProgram& program);
