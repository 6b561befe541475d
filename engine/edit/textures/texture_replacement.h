#pragma once

// Another set of pictures for a project's textures.

#include "engine/edit/core/edit.h"

// Each texture and bump map gets the picture that the slot of its number has in this project file,
// if it has one. Its opacity and glow stay.
Outcome ReplaceTextures(Edit& edit, const std::string& projectPath);
