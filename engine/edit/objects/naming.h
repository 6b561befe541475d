#pragma once
// The names of objects and bones, and the objects' numbers in their tables.

#include "engine/edit/core/edit.h"

struct SceneRecord;

constexpr size_t maximumObjectName = 127;

// Instances go on following their source, and those that have its old name in theirs follow it
// there, too: "TreeIMP".
void RenameObject(SceneRecord& scene, ObjectRef object, std::string_view name);

// Of an added object that texts can name.
bool HasOwnName(const SceneRecord& scene, int object);
// The line in an instance's text. Objects with equal names are told apart by their numbers.
std::string SourceLine(const SceneRecord& scene, int source);

// After added objects came that may have the name of a source.
void KeepSourcesOfInstances(SceneRecord& scene);

struct NameOptions {
    std::string name;
    // Else all world objects get the name, or the marked objects of the edited table. From the menu
    // all added objects get it while these are edited; marked ones are counted when several marked
    // instances belong to them, which are named after their source.
    bool fromMenu = false;
};
Outcome NameObjects(Edit& edit, const NameOptions& options);

// All objects are called after their numbers: "WO 0", "WOA 0".
Outcome NameObjectsByNumber(Edit& edit);

// Of the current world object.
Outcome SetBoneName(Edit& edit, int boneId, std::string_view name);

// The current object takes this place in its table. Those in between move by one.
Outcome MoveCurrentToIndex(Edit& edit, int index);
