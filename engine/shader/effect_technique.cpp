#include "engine/shader/effect_technique.h"

#include "engine/shader/arb_programs.h"
#include "engine/shader/direct3d_assembly.h"
#include "engine/shader/glsl_programs.h"
#include "engine/shader/hlsl_programs.h"
#include "engine/shader/metal_programs.h"

ShaderText WriteEffectTechnique(const EffectCompilerState& state, int pass) {
    switch (state.target) {
        case EffectTarget::Hlsl:
        case EffectTarget::Direct3D9:
            return WriteHlslEffect(state);
        case EffectTarget::Metal:
            return WriteMetalEffect(state);
        case EffectTarget::Glsl:
            return WriteGlslVertexProgram(state, pass);
        case EffectTarget::Direct3D9Assembly:
            return WriteDirect3DAssembly(state);
        case EffectTarget::ArbAssembly:
            return WriteArbVertexProgram(state, pass);
        case EffectTarget::Emulator:
            break;
    }
    return {};
}
