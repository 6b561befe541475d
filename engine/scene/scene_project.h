#pragma once

// What a scene holds beside its objects, lights and view: what its project file stores with it,
// what the editor has selected, plants, and what a running game adds.

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/animation/camera_key.h"
#include "engine/animation/keyframe_track.h"
#include "engine/image/texture_slots.h"
#include "platform/basics/share.h"

struct Object3D;
struct ScriptFunction;
struct TextureLoading;   // texture decoding in the background, which ends with this record
struct VegetationObject; // a plant's form
struct VertexBuffer;

constexpr int maximumVegetals = 8192;
constexpr int noTexture = 1023;

// Textures of the device that belong to texture slot n, beside n itself and glowTextureOffset.
constexpr int normalMapOffset = 448;
constexpr int horizonMapOffset = 1120;
constexpr int displaceMapOffset = 2496;
constexpr int prelitTextureOffset = 2944;

// ---- Textures. The slots are those of SceneTextures.

// Of a texture slot and the bump slot of the same number.
struct TextureSlotExtra {
    int textureAlphaOverride = 100; // alpha of all pixels while alphaOverride is on; negative: own
    unsigned textureDetailsRequest = 0; // detailsMode for the next load
    unsigned bumpDetailsRequest = 0;
    bool slotDecoded = false;
    // Written by scripts, and shown with the next frame.
    bool pixelsChanged = false;
    bool heightsChanged = false;
};

constexpr int keepAllPixels = 1;
constexpr int keepTexturesOnly = 555; // heights are let go after loading

struct SceneTextureExtras {
    std::vector<TextureSlotExtra> slotExtras = std::vector<TextureSlotExtra>(textureSlotCount);
    std::vector<SceneTextureSlot> textureSlotUndo, bumpSlotUndo; // empty, or textureSlotCount
    int keepTexturePixels = 0; // 0: pixels are let go after loading; else see above
    bool alphaOverride = false;
    bool bumpMapping = true; // off: height maps are never shown
    // Null: nothing is being decoded. Letting go of it cancels the jobs and waits for them. They
    // work on copies: slots may change meanwhile.
    std::shared_ptr<TextureLoading> textureLoading;
};

// ---- Plants

struct Vegetal {
    std::shared_ptr<VegetationObject> displayed; // form, place and box
    std::shared_ptr<VegetationObject> traced;    // form that rays meet
    int shadowSize = 0;                          // side of its shadow map; 0: none
    std::vector<uint8_t> shadowCoverage;         // the map, kept for reloads of textures
};

// ---- Files stored in the project

// The copy outside the project that the user edits.
struct ExtractedCopy {
    std::string path;  // empty: there is none
    SharedBytes bytes; // as it was last written or read; else it was edited since
};

struct PackedFile {
    std::string path; // as the project names it
    SharedBytes data;
    ExtractedCopy extracted = {};
    bool fromAnyFolder = false; // only its name is known: it is found under any folder
    // See NoteFileBeside. None: the project was saved by an earlier version.
    std::optional<uint32_t> checksumBeside = {};
};

// ---- Shares

// What the editor had selected when a group was current.
struct GroupSelection {
    int object = 0; // -1: none
    bool isAdded = false;
    bool operator==(const GroupSelection&) const = default;
};

// The settings that undo keeps.
struct KeptProject {
    bool projectVersion4 = true; // older projects have plants without smooth trunks
    std::string description;     // up to 4,095 characters are stored
    std::array<int, 16> scriptParameters = {};

    int animationPathKind = 0; // of key positions that are read and written as text

    // Stored for the editor.
    // Navigation markers that are shown while the group of this number is current: the sum of 1, 2,
    // 4 and 8 for the objects' sceneId 0 to 3.
    std::array<int, 4> partitionCells = {15, 15, 15, 15};
    std::array<int, 2> metaballSettings = {7, 25}; // divisions and value
    int staticFrames = 0;                          // 1: frames aren't interpolated
    int runFlags = 0;
    int bumpFromTexture = 0; // 1: heights come from the next texture
    // The colour of new lights, as the bits of four floats; all 0: the usual one.
    std::array<uint32_t, 4> viewValues = {};

    // As stored: "MULTI" of lamps, which the session's DrawingState has while the project is shown.
    float multiFactor = 0.00125f;
    float shadowPenumbra = 10;
    int multiMode = 0;

    bool operator==(const KeptProject&) const = default;
};

struct SceneProject : KeptProject {
    // Kept, too.
    std::array<std::string, 4> scripts;
    std::vector<uint8_t> thumbnailPng;
    std::vector<PackedFile> packedFiles;
    KeyframeTrack keyframeTrack;

    bool sceneLoaded = false;             // else objects and clones are not drawn
    std::array<uint8_t, 360> header = {}; // of the project's file
    std::string legacyBuffer; // journal of operations that older projects hold; not stored again
    // As stored: the session's workbench has it while the project is shown. None: the usual one.
    std::optional<std::vector<Vec3>> shapePath;
};

struct BoneMarker {
    Vec3 start, end;
    int bone = 0;
    int child = -1;   // bone that the marker runs to; -1: it is a point
    float weight = 1; // number of the bone's children
};

// What is selected, and how. Undo brings it back, but it is no change of the project.
struct SceneSelection {
    // Object and target object, of the kind that is being edited; -1: none.
    std::array<int, 2> selectedObjectIndex = {-1, -1};
    bool editTargetAdded = false; // added objects are edited, not world objects
    bool faceSelectMode = false;
    bool vertexSelectMode = false;
    bool multiSelectMode = false; // operations take the objects that are `selected`
    bool vegetalEditMode = false; // the current object is a plant
    bool bonesEditMode = false;   // arrows and drags move the bones of the current world object
    bool lightEditMode = false;   // they move the selected light
    int selectedLightIndex = -1;
    int toolMode = 0;

    int currentGroup = 0; // of new objects, too; scripts may set any number
    std::array<GroupSelection, 4> groupSelections;

    bool operator==(const SceneSelection&) const = default;
};

struct SceneEditing : SceneSelection {
    OrbitAngles orbitAngles = {0, -512, 500000};
    Vec3 cameraFocusOffset; // of what the eye looks at from the current object
    std::array<int, 2> viewOptions = {};

    std::vector<BoneMarker> boneMarkers;
    float boneMarkerSize = 0.3f;
};

struct SceneRun {
    std::vector<Vegetal> vegetals;
    std::unique_ptr<Object3D> voxelObject;
    std::shared_ptr<VertexBuffer> voxelBuffer;
    ShareSet runShares; // what packages keep for this scene while a game runs
};
