#pragma once

// A secondary scene that works on the objects of another scene. A scene owns its objects, so it
// gets twins of them, which draw from the same buffers and follow each other's moves.

#include <memory>

struct SceneRecord;

// The scene has no objects yet.
void ShareSceneObjects(SceneRecord& scene, const std::shared_ptr<SceneRecord>& owner);

// Of each pair, the one that has moved since the last call takes the other along. It does nothing
// in other scenes.
void MatchSharedObjects(SceneRecord& scene);
