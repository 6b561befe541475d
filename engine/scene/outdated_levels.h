#pragma once

// Levels of detail go when they no longer show what their objects do from near: after an edit that
// gave an object another shape, mapping or texture, and left its level alone.
//
//     LevelLooks looks;
//     NoteDetailLevels(scene, looks);
//     ... the edit, which sets `changed` ...
//     DropOutdatedLevels(scene, looks);

#include <memory>
#include <unordered_map>

#include "engine/scene/object_ref.h"

struct LevelLook; // outdated_levels.cpp
struct SceneObjects;

using LevelLooks = std::unordered_map<ObjectId, std::shared_ptr<const LevelLook>>;

// Looks only at objects that have changed since these looks were noted.
void NoteDetailLevels(const SceneObjects& scene, LevelLooks& looks);
// Returns how many went.
int DropOutdatedLevels(SceneObjects& scene, LevelLooks& looks);
