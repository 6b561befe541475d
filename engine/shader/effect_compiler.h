#pragma once

// Effect sources into shader programs. A small one:
//
//   [VERTEXFORMAT] XYZ TEX0
//   [DEFINES] TEXTURE Tex; MATRIX PROJ;
//   [TECHNIQUE] Model3 [PASS0]
//   [POSITION] oPos = iPos *4 PROJ;          the vertex program, section by section
//   [MAPPING0] oTexture0.xy = iTexture0.xy;
//   [SHADER] Out = sample(0,Tex0);           the pixel program
//   [RENDER_STATE] Texture[0] Tex
//   [END]
//
// How it is used:
//   EffectCompilerState state;
//   if (!CompileEffectSource(state, source, editorEffectFlags)) {
//       show(FormatEffectParseError(state));
//   }
//   for each of state.passes: WriteHlslVertexShader(state, pass), WriteHlslPixelShader(state, pass)
// or, with playerEffectFlags, WriteGlslVertexProgram and WriteGlslFragmentProgram.

#include <cstdint>
#include <string_view>

#include "engine/shader/effect_state.h"

// What the text is for, and what the hardware can do.
enum EffectFlags : uint32_t {
    effectOpenGl = 0x1,
    effectDirect3D = 0x2,
    effectMultitexture = 0x800,
    effectDot3 = 0x1000,
    effectShaders = 0x2000,
    effectEmulator = 0x4000,
    effectModel2 = 0x40000,
    effectHighLevel10 = 0x80000, // shading language for every technique, shader model 4
    effectHighLevel = 0x800000,  // the same, shader model 5
    effectMetal = 0x1000000
};

constexpr uint32_t editorEffectFlags = effectHighLevel | effectModel2 | effectShaders | effectDot3 |
                                       effectMultitexture | effectDirect3D;
constexpr uint32_t playerEffectFlags =
    effectHighLevel | effectModel2 | effectShaders | effectDot3 | effectMultitexture | effectOpenGl;

// Empties the state for a compile. The mode tells how vertices are animated: 0 or less not at all,
// 1 by morphing, 2 by two bones.
void ResetEffectCompilerState(EffectCompilerState& state, int vertexAnimMode);

// Compiles the first technique that the hardware can run. Without any there are no passes, which is
// no error. False: the state's error says why.
[[nodiscard]] bool CompileEffectSource(EffectCompilerState& state, std::string_view source,
                                       uint32_t flags);
