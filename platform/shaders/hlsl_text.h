#pragma once

// Makes HLSL text ready for glslang, which differs from the compiler that shaders are written for.
// Every change to the text happens here. None adds a line, so that messages keep theirs.
//
//   float4 r0;   starts at 0, and so do structures and statics
//   discard      lets the rest run: what is sampled later needs this pixel, too, to find the mip
//                level of its neighbours
//   f(vector)    becomes f(float(vector)) where f takes a single number
//
// Text on which glslang would crash is refused.

#include <string>

#include "platform/shaders/hlsl.h"

struct PreparedHlsl {
    std::string text;
    std::string message; // not empty: refused
};

PreparedHlsl PrepareHlsl(const HlslSource& source);
