#pragma once

// The editor's share of the session: what belongs to one open project. A subsystem of the editor
// declares its part as a struct of its own, which becomes a field here.

#include <string>
#include <vector>

#include "editor/shell/colour_presets.h"
#include "editor/shell/effect_files.h"
#include "editor/shell/script_errors.h"
#include "editor/viewport/object_view.h"
#include "editor/viewport/sculpt_object.h"

struct EditorProgram;

struct EditorState {
    EditorProgram* program = nullptr; // that the session belongs to; for script handlers
    ObjectView view;
    ScriptErrors scriptErrors;
    SceneColours colours;
    SculptTool sculpt;
    EffectEditor effects;

    std::vector<std::string> operationJournal; // lines
    std::string infoStatusText;                // what the last long operation has to say
};
