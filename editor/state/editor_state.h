#pragma once

// The editor's share of the session: what belongs to one open project.

#include <string>
#include <vector>

#include "editor/state/colour_presets.h"
#include "editor/state/editor_modes.h"
#include "editor/state/script_errors.h"
#include "platform/basics/share.h"

struct EditorProgram;
struct EffectEditor; // editor/projects

struct EditorState {
    EditorProgram* program = nullptr; // that the session belongs to; for script handlers
    EditorModes modes;
    ViewOptions viewOptions;
    EditorCamera camera;
    AnimationPlayState animationPlayState = animationStopped;

    ScriptErrors scriptErrors;
    SceneColours colours;
    Share<EffectEditor> effects;

    std::vector<std::string> operationJournal; // lines
    std::string infoStatusText;                // what the last long operation has to say

    ShareSet shares; // of single tools, panels and dialogs; see editor_program.h
};
