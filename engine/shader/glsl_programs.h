#pragma once

// The complete GLSL texts of a pass, for effects that were compiled for OpenGL 3.3 or later, in a
// core or compatibility context. They give the values that the HLSL texts give.
//
// What a device finds in the linked program:
//   attributes  VertexPosition VertexPosition2 VertexNormal VertexNormal2 VertexColor
//               VertexSecondaryColor MultiTexCoord0 to MultiTexCoord3 IWeights
//   uniforms    the effect's constants, vectors and textures, each by its GlslUniformName.
//               Matrices go in row by row, untransposed.

#include <string>
#include <string_view>

#include "engine/shader/effect_state.h"
#include "engine/shader/shader_text.h"

ShaderText WriteGlslVertexProgram(const EffectCompilerState& state, int pass);
ShaderText WriteGlslFragmentProgram(const EffectCompilerState& state, int pass);

// Its own name, unless that means something else in GLSL.
std::string GlslUniformName(std::string_view name);
