#pragma once

// The project that ships with Brackfen: an island with a small game, made by the program itself.

#include <string>

#include "engine/scene/projects/project.h"

// Nothing: an operation was refused; the error says which.
std::optional<Project> MakeIslandProject(std::string script, std::string& error);
