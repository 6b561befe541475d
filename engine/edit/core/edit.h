#pragma once

// What every operation on a scene gets. An operation is one function without windows, which menus,
// keywords, panels and scripts all call:
//
//     struct ScaleOptions {
//         float factor = 2;
//     };
//     Outcome ScaleObjects(Edit& edit, const ScaleOptions& options) {
//         JournalCommandFloat(edit, "SCALE MUL", options.factor);
//         return ChangeMeshes(edit, Targets(edit.scene),
//                             [&](Object3D& mesh) { ScaleMesh(mesh, options.factor); });
//     }
//
// It need not say what it changes, nor rebuild buffers: the editor compares the scene afterwards.

#include <optional>

#include "engine/edit/core/journal.h"
#include "engine/edit/core/outcome.h"
#include "engine/edit/core/targets.h"

struct JobControl;
struct Object3D;
struct SceneRecord;
struct Workbench; // workbench.h

struct Edit {
    SceneRecord& scene;
    Workbench& bench;
    OperationJournal* journal = nullptr; // null: nothing is written down
    std::vector<int> answers = {};       // buttons chosen for its questions so far, oldest first
};

// The button that answers the operation's next question. Nothing: return the Question now.
std::optional<int> TakeAnswer(Edit& edit);

// Runs the operation and its long work on this thread, and answers questions with their first
// button. The outcome is Done, Refused or Cancelled; only Done leaves lines in the journal.
Outcome RunToEnd(Edit& edit, const Operation& operation);

// Calls `next` when the outcome is Done, or when its long work has ended so.
Outcome Then(Edit& edit, Outcome outcome, const std::function<Outcome(Edit&, Outcome)>& next);

// ---- Operations on meshes. Each refuses when there are no objects, or only instances, and sets
// `changed`. Where vertices are moved and their keys are not, the keys follow (see CarryKeysAlong).

Outcome ChangeMeshes(Edit& edit, const std::vector<ObjectRef>& objects,
                     const std::function<void(Object3D&)>& change, std::string_view tip = {});

// Of what instances have, too: names, kinds and the like.
Outcome ChangeObjects(Edit& edit, const std::vector<ObjectRef>& objects,
                      const std::function<void(Object3D&)>& change, std::string_view tip = {});

// `build` gets a copy of each mesh, which it may spoil, and gives the one for its place (see
// ReplaceMesh); null: that object stays. Refused when all stay.
using MeshBuilder = std::function<std::unique_ptr<Object3D>(Object3D& copy)>;
Outcome RebuildMeshes(Edit& edit, const std::vector<ObjectRef>& objects, ShapeIs shape,
                      const MeshBuilder& build, std::string_view tip = {});

// The same as long work. `build` outlives the caller: capture by value.
using LongMeshBuilder = std::function<std::unique_ptr<Object3D>(Object3D& copy, JobControl&)>;
Outcome RebuildMeshesLater(Edit& edit, const std::vector<ObjectRef>& objects, ShapeIs shape,
                           const LongMeshBuilder& build, std::string_view caption);
