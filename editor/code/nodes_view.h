#pragma once

// Shows over the editor of scripts which functions call which, as a tree that opens by clicks,
// beside the text of the chosen one and the effect files of all scripts.

#include <vector>

#include "editor/canvas/canvas.h"
#include "engine/text/call_graph.h"

struct EditorProgram;

// Where the editor of scripts goes when the view is left by Return. Lines count from 0.
struct NodesTarget {
    int source = shownScriptSource;
    int line = 0, column = 0;
};

// The tab's share.
struct NodesView {
    bool isOpen = false;
    CallGraph graph;
    std::vector<int> path; // functions from a root to the chosen one
    int pointed = -1;      // function whose node is under the pointer; -1: none
    int previewTop = 0;
    NodesTarget target;
};

// Chooses the function `name`, on a way through those that the user came from. The shown text comes
// first, then the other texts of the project and those of secondary scenes.
void OpenNodesView(EditorProgram& program, std::string_view name,
                   const std::vector<std::string>& cameFrom, const NodesTarget& target);
void CloseNodesView(EditorProgram& program);

void DrawNodesView(EditorProgram& program, Canvas& canvas, const PixelBox& box, TextStyle style);
