#pragma once

// What the 3D view of a tab keeps from frame to frame, and what tools and panels ask it to show.

#include <optional>
#include <string>
#include <vector>

#include "editor/state/editor_program.h"
#include "editor/viewport/picking.h"

// A looped play of the current world object's bone keys.
struct BonePreview {
    bool bonePreviewActive = false;
    int bonePreviewFirstKey = 0, bonePreviewLastKey = 0;
    float bonePreviewTime = 0; // keys
};

struct ViewportState : BonePreview {
    float markerPulsePhase = 0; // 60ths of a second
    float playProgress = 0;     // 0 to 100, again and again; the play mark grows with it
    float viewportPhase = 0;    // 0 to 2; dashes crawl with it

    ObjectRef pulsingObject = {false, -1};
    Picked hover; // what the pointer is on; its textures stay when it is on nothing

    // Set by tools.
    bool infoTextRequest = false;       // the next draw shows the label of the current object
    std::optional<Vec3> dragStart;      // of the current object; until a drag ends, objects only
                                        // change their places, and their boxes stay there
    bool toolDragActive = false;        // a tool or the camera is dragged: nothing is hovered
    std::vector<int> facePickList;      // vertices of the current object; ~v: of the second one
    std::optional<int> faceHoverVertex; // the same
    int currentBoneId = -1;             // that the bone panels work on; -1: none
    int selectedBoneId = -1;            // of the skeleton, in the bone display; -1: none
    int previousBoneId = -1;            // the one that was selected before it
    std::vector<Vec2> shapeStroke;      // pixels of a shape that is being drawn by hand
    std::string viewMessageText;        // at the bottom of the view
    float viewMessageTimer = 0;         // 60ths of a second that it is still shown for

    bool isCapturing = false;         // set by the frame: pictures go into a film, without texts
    bool selectionGlowAllowed = true; // off while the view is drawn into the glow's target
};

inline ViewportState& ViewOf(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<ViewportState>();
}

bool IsGameShown(EditorProgram& program);
