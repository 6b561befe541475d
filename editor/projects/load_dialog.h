#pragma once

// The dialog "Load OVQ".

#include "editor/dialog_kit/file_browser.h"

struct EditorProgram;

// Opens the chosen project, adds it to the open one, or takes its textures.
DialogFlow ShowLoadDialog(EditorProgram& program);

// Its thumbnail, its writer's text and its comment.
FilePreview PreviewProjectFile(const std::string& path, int longestSide);
