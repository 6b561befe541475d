#pragma once

// Real headsets, over the OpenXR runtime of this computer. The device must be one over OpenGL.

#include "platform/headset/headset.h"

// Null: there is no runtime, or it has no headset; the error says which.
std::unique_ptr<Headset> CreateOpenXrHeadset(const std::string& title, std::string& error);
