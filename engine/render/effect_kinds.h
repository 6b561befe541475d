#pragma once

// Finds out how scripts have to load an effect, for editors that don't know the script.

#include <functional>
#include <optional>
#include <string_view>

#include "engine/render/effect_sources.h"

// Gets the line of the first mistake that a source of this kind has, counted from 0, or -1 for a
// mistake without a line. None: it is sound.
using FirstMistake = std::function<std::optional<int>(ShaderKind)>;

// The kind that makes the source sound, or else the one that most of it fits.
ShaderKind FindShaderKind(std::string_view source, const FirstMistake& firstMistake);
