#pragma once

// A small project for tests and benchmarks.

#include <string>

#include "engine/scene/projects/project.h"

// A room with a lamp, a pole, and eight things around it: the first added objects.
Project MakeCarouselProject(std::string script);
