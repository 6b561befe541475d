#pragma once

// An effect source, read section by section. It doesn't depend on what the effect is translated to.

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/shader/effect_code.h"
#include "engine/shader/effect_state.h"

// What a technique asks of the hardware.
enum TechniqueBits {
    techniqueDot3 = 0x1,
    techniqueMultitexture = 0x2,
    techniqueShaders = 0x4,
    techniqueModel2 = 0x8,
    techniqueModel3 = 0x10
};

struct PassSource {
    std::map<int, std::vector<Statement>> vertexSections; // by the VertexBits that they write
    std::optional<std::vector<Statement>> shader;
    std::vector<FunctionSource> functions; // of the vertex program
    std::vector<FunctionSource> pixelFunctions;
    RenderStateBlock renderStates;
};

struct TechniqueSource {
    int bits = 0;
    std::vector<PassSource> passes;
};

struct EffectSource {
    std::string text; // what all code points into
    CodeReading reading;
    std::vector<TechniqueSource> techniques;
    std::vector<FunctionSource> macros;
};

// Fills the empty source, and the state with what the effect declares. False: the state's error
// says why.
[[nodiscard]] bool ReadEffectSource(std::string_view text, EffectSource& source,
                                    EffectCompilerState& state);
