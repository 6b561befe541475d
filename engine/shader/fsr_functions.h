#pragma once

// FidelityFX Super Resolution 1.0 for pixel programs: enlarging a picture along its edges (EASU)
// and sharpening it (RCAS).
//
// An effect that calls fsrEASU defines FSRGatherRed, FSRGatherGreen and FSRGatherBlue, which read
// one channel of the four texels around a place; one that calls fsrRCAS defines FSRSample.

#include <string_view>
#include <vector>

#include "engine/shader/effect_state.h"

std::vector<std::string_view> FsrFunctionLines(FsrFunctions functions);
