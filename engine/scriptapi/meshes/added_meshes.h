#pragma once

// How the functions of this folder put meshes into the current scene and change them there. All
// that replace an object or show it need Gate::Device.

#include <memory>

#include "engine/scriptapi/arguments/object_shares.h"

struct Object3D;

constexpr int maximumScriptElements = 4'000'000; // vertices, and faces, of a mesh that scripts make

// Reports a table without room for so many.
[[nodiscard]] bool HasRoomForAdded(const ScriptCall& call, int count);
// It lasts until the game stops, and has no buffers yet. Its number; -1: reported.
int AppendAdded(const ScriptCall& call, std::unique_ptr<Object3D> mesh);
// A copy in the same place, whose lamps shine as those of this object do, and which collides and is
// drawn as it is. The copy of an instance is one, too.
int AppendDuplicate(const ScriptCall& call, int object);

// Makes the buffers and measures of the added objects from `first` to `last`.
void ShowAdded(const ScriptCall& call, int first, int last);

// A new shape in the place of the old one, whose body leaves its world.
void ReplaceAdded(const ScriptCall& call, int object, std::unique_ptr<Object3D> mesh);
// A mesh that was made of the old one, whose lamps, matrices and body go on with it.
void RebuildAdded(const ScriptCall& call, int object, std::unique_ptr<Object3D> mesh);

// Tags and marks of the faces, tags and key flags of the vertices.
void ClearSelections(Object3D& object);
