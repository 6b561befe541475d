#pragma once

// Edits by the buttons of the bone panels. Each is one undo step on the current world object, and
// does nothing in a multiple selection.

#include <functional>

#include "editor/history/run_edit.h"
#include "engine/animation/skeleton.h"
#include "engine/mesh/object3d.h"

using MeshEdit = std::function<Outcome(Edit&, Object3D&)>;
using BoneEdit = std::function<Outcome(Edit&, Object3D&, Skeleton&)>;

void EditWorldMesh(EditorProgram& program, MeshEdit edit);
// Its temporary nodes. A set that loses its last one goes.
void EditNodes(EditorProgram& program, BoneEdit edit);
// Its tree. The message is shown if it has none.
void EditTree(EditorProgram& program, BoneEdit edit, std::string_view noTreeMessage = {});

constexpr std::string_view selectPartsMessage = "You must select faces or vertices.";

// ---- Which node the panels work on: one of the tree, and one of the temporary nodes

void StepNode(EditorProgram& program, int step);
// To the child that has most children itself, or to the parent.
void FollowNodes(EditorProgram& program, bool down);
