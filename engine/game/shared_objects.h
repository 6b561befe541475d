#pragma once

// A secondary scene that works on the objects of another scene. A scene owns its objects, so it
// gets twins of them. What is done to one of a pair is done to the other when another scene gets
// its turn: moves, names, meshes, bones and buffers.

#include <memory>

struct SceneRecord;
struct Scenes;

// The scene has no objects yet.
void ShareSceneObjects(SceneRecord& scene, const std::shared_ptr<SceneRecord>& owner);

// Of each pair, the one that has changed since the last call changes the other. It does nothing in
// other scenes.
void MatchSharedObjects(SceneRecord& scene);
void MatchAllSharedObjects(const Scenes& scenes);
