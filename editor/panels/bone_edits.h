#pragma once

// How the buttons of "Bones Edit" and "Bones and Props" change the current world object: they get
// its mesh and bones, and what the panels have chosen when they were pressed. Each is one undo
// step.

#include <functional>

#include "editor/state/editor_program.h"
#include "engine/animation/key_edits.h"
#include "engine/edit/core/edit.h"

struct Object3D;

struct BonePress {
    int level = 0;         // of the button
    int node = -1;         // of the tree; -1: none
    int previousNode = -1; // the one picked before it, which Shift poses, too
    int temporaryNode = -1;
    int key = 0;
    KeySpan miniplay;
    int degrees = 0, frames = 0, tenths = 0; // "Ang", "Frms" and "x10"
    bool space = false, leftAlt = false, leftCtrl = false, leftShift = false, rightShift = false;
};
BonePress ReadBonePress(EditorProgram& program, int level);
// Some buttons take the key at "End", too; not the first one behind all that moves.
KeySpan MiniplayWithEnd(const Skeleton& tree, const BonePress& press);

struct FigureEdit {
    Edit& edit;
    ObjectRef object;
    Object3D& mesh;
    std::unique_ptr<Skeleton>&tree, &nodes; // null: it has none. Nodes go with the last of them.
    const BonePress& press;
};

// What becomes of the button while several objects are selected.
enum class WithSeveral {
    Nothing,
    Refused, // a message says that there is nothing to do
    Works    // on the current one
};

// Added objects have no bones: while they are edited nothing happens, or it is refused.
void ChangeFigure(EditorProgram& program, int level,
                  const std::function<Outcome(const FigureEdit& figure)>& change,
                  WithSeveral withSeveral = WithSeveral::Nothing);

// ---- Handlers of buttons

using FigureChange = Outcome (*)(const FigureEdit& figure);
template <FigureChange change, WithSeveral withSeveral = WithSeveral::Nothing>
void OnFigure(EditorProgram& program, int level) {
    ChangeFigure(program, level, change, withSeveral);
}

// Nothing happens without temporary nodes.
template <FigureChange change, WithSeveral withSeveral = WithSeveral::Nothing>
void OnNodes(EditorProgram& program, int level) {
    ChangeFigure(
        program, level,
        [](const FigureEdit& figure) {
            return figure.nodes != nullptr ? change(figure) : Cancelled();
        },
        withSeveral);
}

// Nothing happens without a tree; the keys or the pose may change, but no bone.
using TreeChange = Outcome (*)(Skeleton& tree, const BonePress& press);
template <TreeChange change, WithSeveral withSeveral = WithSeveral::Nothing>
void OnTree(EditorProgram& program, int level) {
    ChangeFigure(
        program, level,
        [](const FigureEdit& figure) {
            return figure.tree != nullptr ? change(*figure.tree, figure.press) : Cancelled();
        },
        withSeveral);
}
// The same with a node of the tree.
template <TreeChange change, WithSeveral withSeveral = WithSeveral::Nothing>
void OnNode(EditorProgram& program, int level) {
    ChangeFigure(
        program, level,
        [](const FigureEdit& figure) {
            return figure.tree != nullptr &&
                           FindBoneById(*figure.tree, figure.press.node) != nullptr
                       ? change(*figure.tree, figure.press)
                       : Cancelled();
        },
        withSeveral);
}

// ---- Which node the panels work on: one of the tree, and one of the temporary nodes

void StepNode(EditorProgram& program, int step);
// 1: to the child that has most children itself; -1: to the parent.
void FollowNodes(EditorProgram& program, int way);
