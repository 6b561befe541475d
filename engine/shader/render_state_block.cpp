#include "engine/shader/render_state_block.h"

#include <algorithm>
#include <iterator>

#include "platform/basics/text_numbers.h"

namespace {

struct StateKeyword {
    std::string_view keyword;
    int slot;
    int count = 0; // of a row such as MIP[0] to MIP[15]; 0: stands alone
};

constexpr StateKeyword stateKeywords[] = {
    {"MAG", slotMag0, 16},
    {"MIN", slotMin0, 16},
    {"MIP", slotMip0, 16},
    {"ADDRESSU", slotAddressU0, 16},
    {"ADDRESSV", slotAddressV0, 16},
    {"COLOROP", slotColorOp0, 4},
    {"COLORARG1", slotColorArg1_0, 4},
    {"COLORARG2", slotColorArg2_0, 4},
    {"ALPHAOP", slotAlphaOp0, 4},
    {"ALPHAARG1", slotAlphaArg1_0, 4},
    {"ALPHAARG2", slotAlphaArg2_0, 4},
    {"TEXTURECOORDINATE", slotTextureCoordinate0, 4},
    {"BLEND", slotBlend},
    {"SRCBLEND", slotSrcBlend},
    {"DSTBLEND", slotDstBlend},
    {"RENDERTARGET", slotRenderTarget},
    {"STENCIL", slotStencil},
    {"SHADEMODE", slotShadeMode},
    {"CULL", slotCull},
    {"ZBUFFER", slotZBuffer},
    {"ZBUFFERWRITE", slotZBufferWrite},
    {"ZBIAS", slotZBias},
    {"ZFUNC", slotZFunc},
    {"ALPHATEST", slotAlphaTest},
    {"ALPHAREF", slotAlphaRef},
    {"ALPHAFUNC", slotAlphaFunc},
    {"DITHER", slotDither},
};

struct StateWord {
    std::string_view word;
    int value;
};

constexpr StateWord stateWords[] = {
    {"UNDEFINED", stateNotSet},
    {"MODULATE", stateModulate},
    {"ADD", stateAdd},
    {"DOT3", stateDot3},
    {"DISABLE", stateDisable},
    {"ADDSIGNED", stateAddSigned},
    {"MODULATE2X", stateModulate2x},
    {"SUBTRACT", stateSubtract},
    {"TRUE", stateTrue},
    {"FALSE", stateFalse},
    {"TEXTURE", stateTexture},
    {"DIFFUSE", stateDiffuse},
    {"SPECULAR", stateSpecular},
    {"CURRENT", stateCurrent},
    {"NONE", stateNone},
    {"CW", stateCw},
    {"CCW", stateCcw},
    {"ZERO", stateZero},
    {"ONE", stateOne},
    {"SRCALPHA", stateSrcAlpha},
    {"INVSRCALPHA", stateInvSrcAlpha},
    {"SRCCOLOR", stateSrcColor},
    {"INVSRCCOLOR", stateInvSrcColor},
    {"DSTALPHA", stateDstAlpha},
    {"INVDSTALPHA", stateInvDstAlpha},
    {"DSTCOLOR", stateDstColor},
    {"INVDSTCOLOR", stateInvDstColor},
    {"TEXCOO0", stateTexCoo0},
    {"TEXCOO1", stateTexCoo1},
    {"TEXCOO2", stateTexCoo2},
    {"STENCIL", stateStencil},
    {"RENDER", stateRender},
    {"BOTH", stateBoth},
    {"STENCIL_NOZTEST", stateStencilNoZTest},
    {"ZBUFFER", stateZBuffer},
    {"INCREMENT", stateIncrement},
    {"DECREMENT", stateDecrement},
    {"SET_ONE", stateSetOne},
    {"EQUAL_ZERO", stateEqualZero},
    {"EQUAL_ONE", stateEqualOne},
    {"ALWAYS", stateAlways},
    {"NOT_ONE", stateNotOne},
    {"NOT_ZERO", stateNotZero},
    {"LEQUAL_ONE", stateLessEqualOne},
    {"GEQUAL_ONE", stateGreaterEqualOne},
    {"SMOOTH", stateSmooth},
    {"FLAT", stateFlat},
    {"OFFSET_0", stateOffset0},
    {"OFFSET_1", stateOffset1},
    {"OFFSET_2", stateOffset2},
    {"OFFSET_3", stateOffset3},
    {"OFFSET_4", stateOffset4},
    {"OFFSET_5", stateOffset5},
    {"OFFSET_6", stateOffset6},
    {"OFFSET_7", stateOffset7},
    {"NEVER", stateNever},
    {"LESS", stateLess},
    {"EQUAL", stateEqual},
    {"LEQUAL", stateLessEqual},
    {"GREATER", stateGreater},
    {"NOTEQUAL", stateNotEqual},
    {"GEQUAL", stateGreaterEqual},
    {"SELECTARG1", stateSelectArg1},
    {"SELECTARG2", stateSelectArg2},
    {"LINEAR", stateLinear},
    {"BUMPENVMAPPING", stateBumpEnvMapping},
    {"CLAMP", stateClamp},
    {"REPEAT", stateRepeat},
    {"ADDSIGNED2X", stateAddSigned2x},
    {"TEXCOO3", stateTexCoo3},
    {"POINT", statePoint},
    {"BOTHZ", stateBothZ},
    {"TWOSIDED", stateTwoSided},
};

// '1' to '9' and 'A' to 'F'; anything else counts as 0.
int HexDigit(std::string_view word, size_t index) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    const size_t value = index < word.size() ? digits.find(word[index]) : 0;
    return value == std::string_view::npos ? 0 : static_cast<int>(value);
}

} // namespace

int RenderStateSlotOf(std::string_view keyword) {
    const size_t bracket = keyword.find('[');
    const auto found =
        std::ranges::find(stateKeywords, keyword.substr(0, bracket), &StateKeyword::keyword);
    if (found == std::end(stateKeywords) || (found->count > 0) != (bracket != keyword.npos)) {
        return -1;
    }
    if (found->count == 0) {
        return found->slot;
    }
    const int index = IndexInBrackets(keyword);
    return index >= 0 && index < found->count ? found->slot + index : -1;
}

int ParseRenderStateValue(std::string_view word) {
    const auto found = std::ranges::find(stateWords, word, &StateWord::word);
    if (found != std::end(stateWords)) {
        return found->value;
    }
    if (word.starts_with("0X")) {
        return 16 * HexDigit(word, 2) + HexDigit(word, 3);
    }
    if (word.empty() || word.find_first_not_of("0123456789.") != word.npos) {
        return -1;
    }
    return ParseInt(word, -1);
}

int IndexInBrackets(std::string_view word) {
    const size_t bracket = word.find('[');
    if (bracket == word.npos || word.back() != ']') {
        return -1;
    }
    const std::string_view digits = word.substr(bracket + 1, word.size() - bracket - 2);
    if (digits.empty() || digits.size() > 6 ||
        digits.find_first_not_of("0123456789") != digits.npos) {
        return -1;
    }
    return ParseInt(digits);
}
