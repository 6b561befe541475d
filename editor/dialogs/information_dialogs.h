#pragma once

// Small dialogs that tell the user something. Those that change the settings leave saving them to
// the caller, who waits for them:  co_await ShowAdvises(program); SaveEditorSettings(program);

#include <string>
#include <string_view>

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// Of the advices in the text, each of which follows a line with "[ADVISE]", the one with this
// number, counted from 0 and round again. For a negative number: what stands before the first.
std::string ReadAdvice(std::string_view advices, int number);

// Begins with the settings' advisesIndex. The answer says whether that has changed.
Awaited<bool> ShowAdvises(EditorProgram& program);

// That a newer version exists. True: the user has opened its page, and the program should end.
Awaited<bool> ShowUpdateNotice(EditorProgram& program);

DialogFlow ShowVersion();
// With the saying of this number, counted from 0 and round again.
DialogFlow ShowAbout(int saying);

// The comment that is saved with the project; one undo step with this id.
DialogFlow AskForComment(EditorProgram& program, int id);
