// Keywords that give faces a texture.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/textures/texture_assignment.h"

namespace {

template <TextureTarget target>
Outcome SetTexture(Edit& edit, const KeywordCall& call) {
    return ApplyTextureToSelection(
        edit, {.texture = call.Int(0, -1),
               .target = call.Has("ALL") ? TextureTarget::AllWorldObjects : target,
               .environment = call.level == 1 || call.Has("ENV"),
               .fromMenu = call.Has(menuWord)});
}

constexpr Keyword rows[] = {
    {"TEXTURE", SetTexture<TextureTarget::Objects>, 0},
    {"TEXTUREENV", SetTexture<TextureTarget::Objects>, 1},
    {"FACES TEXTURE", SetTexture<TextureTarget::Faces>},
    {"FACES TEXTURE GROUND", SetTexture<TextureTarget::GroundFaces>},
};

} // namespace

std::span<const Keyword> TextureAssignmentKeywords() {
    return rows;
}
