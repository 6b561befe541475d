#pragma once

// The command "Artist Mesh": the next line that the user draws over the 3D view becomes a world
// object, by a script that he can choose.

#include <string>
#include <vector>

#include "editor/tools/mouse_tools.h"

void ArmArtistMesh(EditorProgram& program);
bool IsDrawingArtistMesh(const MousePass& pass);
PassGoes DrawArtistMesh(MousePass& pass);

// The scripts that ship with the program, and those in the user's folder "Scripts".
std::vector<std::string> FindGeneratorScripts(const EditorProgram& program);
const std::string& GeneratorScriptName(EditorProgram& program);
// The errors; without any it is the current one from now on.
std::vector<std::string> LoadGeneratorScript(EditorProgram& program, const std::string& name);
