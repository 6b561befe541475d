#pragma once

// Scenes that scripts load into a running program, and draw inside another scene.

#include <memory>
#include <vector>

#include "engine/scene/scene_record.h"

struct ScriptProgram;  // engine/script
struct TextureManager; // engine/render

constexpr int maximumSecondaryScenes = 8192;

// What duplicates of a scene have for themselves.
struct SecondarySceneView {
    Vec3 placementRotation;
    Vec3 placementTranslation;
    Mat4 placementMatrix;
    std::vector<Clone> clones;
    bool hasClones = false; // clones were stored
};

struct SecondaryScene {
    int slot = -1;       // in Scenes::secondaryScenes
    int sourceSlot = -1; // secondary scene that this one is a duplicate of; -1: none
    int findIndex = -1;  // number that the editor finds it by

    std::string path;                   // of its project file; absolute
    std::shared_ptr<SceneRecord> scene; // duplicates share it
    std::shared_ptr<ScriptProgram> program;
    // Its own tables, which the device draws from while the scene is drawn.
    std::shared_ptr<TextureManager> textureTable, lightmapTable;

    Vec3 position;
    Vec3 rotation; // Euler degrees
    Mat4 baseMatrix;
    // Of all its objects, in the scene that it is drawn in, since the last frame.
    std::vector<ObjectFrame> placedAdded, placedWorld;

    bool savedViewValid = false; // the scene has duplicates: each one keeps its clones below
    SecondarySceneView savedView;

    bool sharedTextures = false; // belong to another scene, too
    bool sharedObjects = false;
    bool fromText = false;
    bool lightsOn = false; // the lamps that its objects carry light the scene that it is drawn in
    bool fixedLightsOn = false; // so do the scene's own lamps
    bool forceDynamicLights = false;
    bool drawAfter = false; // after the others, and after the script's preShaderAfterTime
};

// The session's share.
struct Scenes {
    std::unique_ptr<SceneRecord> mainScene = std::make_unique<SceneRecord>();
    std::unique_ptr<SceneRecord> replaceScene; // while objects are taken from another project
    // By slot, up to maximumSecondaryScenes; null: the slot is free.
    std::vector<std::unique_ptr<SecondaryScene>> secondaryScenes;
    SecondaryScene* currentModuleScene = nullptr; // of the running module, or null

    // One of the above: what scripts and draws work on, and whose textures scripts mean.
    SceneRecord* currentScene = mainScene.get();
    SceneRecord* textureScene = mainScene.get();
};

// In the first free slot, without a scene yet; null: there is none.
SecondaryScene* AddSecondaryScene(Scenes& scenes);
// For numbers from scripts; null: there is none.
SecondaryScene* FindSecondaryScene(const Scenes& scenes, int slot);

// The scene in a slot. Null: there is none.
SceneRecord* FindSceneById(const Scenes& scenes, int number);

// Ends it, and takes it out of the scenes that draw it. Scripts that work on it work on the main
// scene then.
void RemoveSecondaryScene(Scenes& scenes, int slot);

// The scene draws the other one inside itself. Registering twice draws it twice.
void RegisterSecondaryScene(SceneDrawing& scene, SecondaryScene& secondary);
void UnregisterSecondaryScene(SceneDrawing& scene, const SecondaryScene& secondary);

// The scenes that take over the effects and settings of this one, since they are drawn inside it:
// each record once. A scene that is drawn inside another has none.
std::vector<SceneRecord*> FollowingScenes(const SceneDrawing& scene);

// Around each draw of a secondary scene: its record gets the placement and clones of this one of
// the duplicates, and what changed is stored afterwards.
void ApplySecondarySceneView(SecondaryScene& secondary);
void StoreSecondarySceneView(SecondaryScene& secondary);
