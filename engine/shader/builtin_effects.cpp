#include "engine/shader/builtin_effects.h"

#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr BuiltinEffect builtinEffects[] = {
    {"DIFFUSE", true},
    {"DIFFUSEAT", true},
    {"DIFFUSEMDL", true},
    {"DIFFUSEATMDL", true},
    {"DIFFUSEONLY", true},
    {"QUADS", true},
    {"QUADSBLEND", true},
    {"QUADS", true},
    {"QUADSAT", true},
    {"QUAD2", true},
    {"QUADBLUR", true},
    {"QUADBUMP", true},
    {"QUADSPEC", true},
    {"QUADGLOW", true},
    {"QUADGLOW2", true},
    {"MULTI00", false},
    {"MULTI00AT", false},
    {"MULTI01", false},
    {"MULTI01AT", false},
    {"MULTI10", false},
    {"MULTI10AT", false},
    {"MULTI11", false},
    {"MULTI11AT", false},
    {"TNL MORPH", false},
    {"TNL SPECULAR MORPH", false},
    {"TNL MORPH AT", false},
    {"TNL SPECULAR MORPH AT", false},
    {"TNL", false},
    {"TNL ALPHA", false},
    {"TNL SPECULAR", false},
    {"TNL SPECULAR_ALPHA", false},
    {"STENCIL SIMPLE", false},
    {"STENCIL ALTERNATIVE", false},
    {"STENCIL SIMPLE MORPH", false},
    {"STENCIL ALTERNATIVE MORPH", false},
    {"ENVMAP 1", false},
    {"ENVMAP 1 MORPH", false},
    {"ENVMAP 2", false},
    {"ENVMAP 2 MORPH", false},
    {"BUMP MAPPING", false},
    {"BUMP MAPPING STENCIL", false},
    {"BUMP MAPPING ANIMATED", false},
    {"BUMP MAPPING DISPLACE", false},
    {"BUMP MAPPING DISPLACE STENCIL", false},
    {"POINT CLOUDS", true},
};

} // namespace

std::span<const BuiltinEffect> BuiltinEffects() {
    return builtinEffects;
}

std::optional<std::string> LoadBuiltinEffect(std::string_view programFolder,
                                             std::string_view name) {
    return ReadTextFile(JoinPath(JoinPath(programFolder, "effects"), std::string(name) + ".txt"));
}
