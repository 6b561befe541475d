#pragma once

// Textures that a script computes for the whole surface of an object.

#include <string>

#include "engine/edit/core/edit.h"

struct ProceduralTexture {
    std::string script; // see engine/runtime/formulas/texture_script.h
    int size = 2048;    // pixels along the diagonal of the object's box
};

// The current object gets a new map of flat parts, and a new texture and bump map with what the
// script says of each of their points.
Outcome ApplyTextureScript(Edit& edit, const ProceduralTexture& options);

// Empty: the script can run. Else what is wrong with it, for the user.
std::string FaultOfTextureScript(const std::string& script);
