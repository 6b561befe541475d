#pragma once

// The project that ships with Brackfen, with objects and pictures made by the program itself.

#include <string>

#include "engine/scene/projects/project.h"

// A carousel in a room. The script moves the first eight added objects.
Project MakeSampleProject(std::string script);
