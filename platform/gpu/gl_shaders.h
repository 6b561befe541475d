#pragma once

// SPIR-V as text for OpenGL's compiler.

#include <cstdint>
#include <span>
#include <string>

// Constants come from the uniform buffer of the stage's number (0 vertex, 1 pixel), and textures
// from gpuTextureCount units for each stage. Empty: the words can't be translated; error says why.
std::string TranslateToGlsl(std::span<const uint32_t> spirv, std::string& error);
