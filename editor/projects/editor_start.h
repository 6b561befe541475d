#pragma once

// The start of the editor, between its window and the first frame: the render device with its
// targets, and all that the program draws with, whatever projects are open.

#include <string>

#include "editor/state/editor_program.h"

// Makes the first tab unless it is there. Folders and driver come from the program and the device's
// options. False: device.error says why nothing can be drawn.
[[nodiscard]] bool InitEditor(EditorProgram& program, int width, int height);

// What a new tab starts with, once it is shown: the program's textures and fonts, which are made
// only once, and a white first texture for objects that have none.
void LoadEditorFonts(EditorProgram& program);

// The picture of the surroundings is drawn on other threads; then it is shown.
void StartEnvironment(EditorProgram& program);

// After a failed start: a page that says what may help, opened with the desktop.
void ShowTroubleshooting(const EditorProgram& program);
std::string TroubleshootingPage(std::string_view adapter);
