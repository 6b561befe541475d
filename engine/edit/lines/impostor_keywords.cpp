// Keywords of objects that are made out of others.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/shaping/break_down.h"
#include "engine/edit/shaping/impostor_textures.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int usualIterations = 3, usualPictureSize = 512;

Outcome BreakSelected(Edit& edit, const KeywordCall& call) {
    const bool takesRooms = call.Has(menuWord) && edit.scene.multiSelectMode;
    return BreakObjects(edit, {call.Int(0, usualIterations), false, takesRooms});
}

template <bool raises>
Outcome BreakOne(Edit& edit, const KeywordCall& call) {
    return BreakDownObject(edit, call.Int(0, -1),
                           {call.Int(1, usualIterations), raises, call.Has(menuWord)});
}

Outcome BreakOnSurface(Edit& edit, const KeywordCall& call) {
    return BreakObjectPatch(edit, call.Int(0, -1), call.Int(1, -1), {call.Int(2, usualIterations)});
}

template <bool isStar>
Outcome TexturedImpostor(Edit& edit, const KeywordCall& call) {
    return CreateImpostorTexture(edit, {isStar, call.Int(0, usualPictureSize), call.Has("SHIFT")});
}

constexpr Keyword rows[] = {
    {"BROKEN", BreakSelected},
    {"BROKE", BreakOne<false>},
    {"BROKEDOWN", BreakOne<true>, 0, "NUM ITER"},
    {"BROKEPATCH", BreakOnSurface},
    {"IMPOSTOR TEXTURE", TexturedImpostor<false>},
    {"ETOILE TEXTURE", TexturedImpostor<true>},
};

} // namespace

std::span<const Keyword> ImpostorKeywords() {
    return rows;
}
