#pragma once

// What the mouse and the arrows do in a tab, and what its view shows. Those modes that say what is
// selected belong to the scene, where operations see them: editTargetAdded, faceSelectMode,
// vertexSelectMode, multiSelectMode, vegetalEditMode, bonesEditMode, lightEditMode (SceneEditing).

#include "engine/math/vectors.h"

struct SceneEditing;

// They end with the project that they work on.
struct ToolModes {
    // Tools of the tool bar.
    int bendAxis = 0, stretchAxis = 0; // 0: off; 1 to 3: x, y, z
    bool faceCreationMode = false;
    bool shapeSelectMode = false;
    bool pathSelectMode = false;
    bool poseVegetalMode = false; // clicks place plants
    bool poseAddedMode = false;   // clicks place the replicate
    bool sprayMode = false;       // paints textures
    bool mapperEditMode = false;
    bool brushingMode = false;
    bool sculptMode = false;

    // Tools that menus, keys and panels start.
    bool freeRotationMode = false; // until the next click
    bool gizmoDragActive = false;
    bool tagMappingMode = false;
    int alphaPaintSelectState = -1; // -1: off; else that lasso has the mouse
    int artistMeshMode = 0;         // 0 off, 1 armed, 2 a stroke is being drawn

    // Values of the tools that commands and panels set.
    int shapeEditState = -1;   // 1: the arrows move the shape path
    int poseVegetalIndex = -1; // plant that clicks place
    int bonesKey = 0;          // that the current skeleton shows
};

struct EditorModes : ToolModes {
    // Chosen in the panels.
    int placingMode = 0;
    bool continuousFaceSelection = false;
    bool createStatusSuppressed = false; // the next new object shows no tip, and may be made while
                                         // added objects are edited
    int currentTexture = -1;             // slot last picked in the strip; -1: none

    // What lies over the 3D view.
    bool codeEditorOpen = false, shaderEditorShown = false;
    bool codeEditorFocus = false; // one of them has the keys and the mouse
    bool commandLineOpen = false;
    bool worldTreeShown = false;
    bool actionListShown = false;
    bool bankBrowserOpen = false;
    bool bankObjectsBrowserOpen = false, replicatesBrowserOpen = false;
    bool textureGalleryShown = false;
};

// One of the modes that exclude each other is on: lights, plants, multiple selection, bending,
// stretching, spraying, the mapper.
bool MultiSelectLatch(const EditorModes& modes, const SceneEditing& scene);
constexpr std::string_view otherModeMessage = "SWITCH THE OTHER MODE OFF FIRST";

enum class HeightCut { None, Above, Behind };

struct ViewOptions {
    bool drawEmptyObjects = true, drawPlainObjects = true;
    bool drawCullFaces = false;
    bool wireframeMode = false;
    bool detailsOverlay = false; // edges over the baked light
    bool hideImpostors = false;
    bool guidesVisible = true; // grid, paths of keys, rings
    bool informationsOn = true;
    int pointCloudRadius = 100;
    int frameDelayMilliseconds = 0;

    // Objects beyond a height of the reference object aren't drawn.
    HeightCut heightCut = HeightCut::None;
    float heightCutValue = 0;
    int heightCutObject = -1;
    bool heightCutAdded = false;
};

// The eye of the 3D view. Its angles and distance are the scene's orbitAngles.
struct EditorCamera {
    Vec3 cameraEye, cameraTarget;
    Mat4 frameCameraMatrix; // the view matrix of this frame
    Vec3 cameraFocusOffset; // of the target from the current object; new objects go there, too
    float zoomSpeed = 0;
};

// Of the keyframe track. Panels and scripts know these numbers.
enum AnimationPlayState : int {
    animationStopped = 0,
    animationPlaying = 1,
    animationStopAsked = 666,
    animationKeysMoved = 888,   // objects have moved away from their keys
    animationKeysOutdated = 999 // objects have come or gone
};
