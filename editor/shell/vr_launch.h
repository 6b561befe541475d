#pragma once

// Plays the shown project in a headset: the button for it, and the player that it starts.

#include <string>

struct EditorProgram;
struct ReferencedFiles;

// At the view's lower right corner, while a project that was made for headsets is shown with its
// baked light. Draw it with the full viewport.
void DrawVrLaunchButton(EditorProgram& program);

// Writes the project and player.conf into the player's folder, to which the files that its scripts
// name are copied, too. False: the error says what could not be written.
[[nodiscard]] bool WriteVrProject(EditorProgram& program, const ReferencedFiles& beside,
                                  const std::string& folder, std::string& error);
