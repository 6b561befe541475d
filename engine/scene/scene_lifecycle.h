#pragma once

// Emptying scenes. A new scene is a new SceneRecord, and releasing one is its end; but the main
// scene lives as long as the program and is emptied before each load.
//
// Its textures and baked light go, too, and are looked for in the tables that the device draws from
// at the moment: make those of the scene the current ones first.

struct SceneClones;
struct SceneRecord;
struct SceneShading;

// What goes.
struct ClearOptions {
    bool worldObjects = true;
    bool addedObjects = true;
    bool lights = true;
    bool vegetals = true;
    bool textures = true; // and bump maps
    bool packedFiles = true;
};

// Makes room for another project. The view, daylight, render settings, options, effects, project
// scripts and the camera's keys stay. Textures that are being decoded are cancelled first.
void EmptyScene(SceneRecord& scene, const ClearOptions& options = {});

// The part of it that lets go of objects and what belongs to them. Clones of those objects become
// free ones.
void ClearSceneObjects(SceneRecord& scene, const ClearOptions& options = {});

// Free the slots of the effects that scripts loaded; the first one keeps their names. Objects that
// were given such an effect hold on to it.
void FreeSceneEffectSlots(SceneShading& scene);
void ClearSceneEffectTable(SceneShading& scene);

// All clones go, with their bodies and poses.
void ResetObjectDrawSlots(SceneClones& scene);
