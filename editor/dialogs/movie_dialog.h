#pragma once

// The dialog "Generate .MOVIE": a film of picture files, in the order of their names.

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

DialogFlow GenerateMovieDialog(EditorProgram& program, int id);

// Where films are kept for scripts to play.
std::string MovieFolder(const EditorProgram& program);
