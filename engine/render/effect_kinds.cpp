#include "engine/render/effect_kinds.h"

ShaderKind FindShaderKind(std::string_view source, const FirstMistake& firstMistake) {
    if (source.find("[VERTEXFORMAT]") != source.npos) {
        return shaderOwnFormat;
    }
    ShaderKind nearest = shaderOwnFormat;
    int lastLine = -1;
    for (const ShaderKind kind : {shaderNormal, shaderQuads, shaderTree, shaderMorph}) {
        const std::optional<int> line = firstMistake(kind);
        if (!line) {
            return kind;
        }
        if (*line > lastLine) {
            nearest = kind;
            lastLine = *line;
        }
    }
    return nearest;
}
