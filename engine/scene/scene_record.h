#pragma once

// A scene: one loaded project in memory. Nearly all of the engine works on this record.
//
// It is put together from shares, one for each subject, whose headers tell what the fields mean. A
// function takes the share that it works on, or the whole record if it needs several; callers write
// `scene.zfar` either way. A new field goes into the share of its subject, and if it is about a
// single object, clone, light, plant or texture, into the record of that.
//
//     SceneRecord scene; // fresh: the defaults stand in the shares
//     const int room = AddWorldObject(scene, std::move(mesh)); // object_tables.h
//     DeleteWorldObject(scene, room);
//     EmptyScene(scene); // scene_lifecycle.h
//
// Shares and records have a base named Kept... with the fields that undo compares and brings back
// (snapshots/scene_snapshot.h). The rest belongs to the view or the running game, or is calculated:
// none of that may be trusted after an edit, until UpdateScene (updating/scene_update.h) has run.
//
// A scene owns what it holds, but not its render device, nor the secondary scenes registered with
// it. One thread works on it; others get copies, or what the fields' comments allow.

#include <vector>

#include "engine/animation/animated_scene.h"
#include "engine/image/texture_slots.h"
#include "engine/scene/clone.h"
#include "engine/scene/scene_drawing.h"
#include "engine/scene/scene_lighting.h"
#include "engine/scene/scene_links.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_project.h"

struct SceneClones {
    std::vector<Clone> clones; // up to maximumClones; free ones among them have no source
};

struct SceneRecord : SceneObjects,
                     SceneClones,
                     SceneLinks,
                     SceneLighting,
                     SceneView,
                     SceneShading,
                     SceneDrawing,
                     SceneShadows,
                     SceneReflections,
                     SceneTextures,
                     SceneTextureExtras,
                     SceneProject,
                     SceneEditing,
                     SceneRun {
    SceneRecord(); // these two are large: every file that has a scene would compile them
    ~SceneRecord();
    SceneRecord(const SceneRecord&) = delete;
    SceneRecord& operator=(const SceneRecord&) = delete;
};

// What the scene lends to the operations on its keyframe track, until objects come or go. The
// caller adds what the editor or the game has to say, and takes the camera from it.
AnimatedScene AnimatedSceneOf(const SceneRecord& scene);
