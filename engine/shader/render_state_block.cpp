#include "engine/shader/render_state_block.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "platform/basics/text_numbers.h"

namespace {

struct StateKeyword {
    std::string_view keyword;
    int slot;
    int count;                   // of a row such as MIP[0] to MIP[15]; 0: stands alone
    std::string_view effectName; // in a Direct3D 9 effect file; empty: it has none
};

constexpr StateKeyword stateKeywords[] = {
    {"MAG", slotMag0, 16, "MagFilter"},
    {"MIN", slotMin0, 16, "MinFilter"},
    {"MIP", slotMip0, 16, "MipFilter"},
    {"ADDRESSU", slotAddressU0, 16, "AddressU"},
    {"ADDRESSV", slotAddressV0, 16, "AddressV"},
    {"COLOROP", slotColorOp0, 4, "ColorOp"},
    {"COLORARG1", slotColorArg1_0, 4, "ColorArg1"},
    {"COLORARG2", slotColorArg2_0, 4, "ColorArg2"},
    {"ALPHAOP", slotAlphaOp0, 4, "AlphaOp"},
    {"ALPHAARG1", slotAlphaArg1_0, 4, "AlphaArg1"},
    {"ALPHAARG2", slotAlphaArg2_0, 4, "AlphaArg2"},
    {"TEXTURECOORDINATE", slotTextureCoordinate0, 4, "TexCoordIndex"},
    {"BLEND", slotBlend, 0, "AlphaBlendEnable"},
    {"SRCBLEND", slotSrcBlend, 0, "SrcBlend"},
    {"DSTBLEND", slotDstBlend, 0, "DestBlend"},
    {"RENDERTARGET", slotRenderTarget, 0, ""},
    {"STENCIL", slotStencil, 0, ""},
    {"SHADEMODE", slotShadeMode, 0, "ShadeMode"},
    {"CULL", slotCull, 0, "CullMode"},
    {"ZBUFFER", slotZBuffer, 0, "ZEnable"},
    {"ZBUFFERWRITE", slotZBufferWrite, 0, "ZWriteEnable"},
    {"ZBIAS", slotZBias, 0, "Zbias"},
    {"ZFUNC", slotZFunc, 0, "ZFunc"},
    {"ALPHATEST", slotAlphaTest, 0, "AlphaTestEnable"},
    {"ALPHAREF", slotAlphaRef, 0, "AlphaRef"},
    {"ALPHAFUNC", slotAlphaFunc, 0, "AlphaFunc"},
    {"DITHER", slotDither, 0, "DitherEnable"},
};

struct StateWord {
    std::string_view word;
    int value;
    std::string_view effectWord; // in a Direct3D 9 effect file
};

constexpr StateWord stateWords[] = {
    {"UNDEFINED", stateNotSet, ""},
    {"MODULATE", stateModulate, "Modulate"},
    {"ADD", stateAdd, "Add"},
    {"DOT3", stateDot3, "DotProduct3"},
    {"DISABLE", stateDisable, "Disable"},
    {"ADDSIGNED", stateAddSigned, "AddSigned"},
    {"MODULATE2X", stateModulate2x, "Modulate2x"},
    {"SUBTRACT", stateSubtract, "Subtract"},
    {"TRUE", stateTrue, "True"},
    {"FALSE", stateFalse, "False"},
    {"TEXTURE", stateTexture, "Texture"},
    {"DIFFUSE", stateDiffuse, "Diffuse"},
    {"SPECULAR", stateSpecular, "Specular"},
    {"CURRENT", stateCurrent, "Current"},
    {"NONE", stateNone, "None"},
    {"CW", stateCw, "Cw"},
    {"CCW", stateCcw, "Ccw"},
    {"ZERO", stateZero, "Zero"},
    {"ONE", stateOne, "One"},
    {"SRCALPHA", stateSrcAlpha, "SrcAlpha"},
    {"INVSRCALPHA", stateInvSrcAlpha, "InvSrcAlpha"},
    {"SRCCOLOR", stateSrcColor, "SrcColor"},
    {"INVSRCCOLOR", stateInvSrcColor, "InvSrcColor"},
    {"DSTALPHA", stateDstAlpha, "DestAlpha"},
    {"INVDSTALPHA", stateInvDstAlpha, "InvDestAlpha"},
    {"DSTCOLOR", stateDstColor, "DestColor"},
    {"INVDSTCOLOR", stateInvDstColor, "invDestColor"},
    {"TEXCOO0", stateTexCoo0, "0"},
    {"TEXCOO1", stateTexCoo1, "1"},
    {"TEXCOO2", stateTexCoo2, "2"},
    {"STENCIL", stateStencil, ""},
    {"RENDER", stateRender, ""},
    {"BOTH", stateBoth, ""},
    {"STENCIL_NOZTEST", stateStencilNoZTest, ""},
    {"ZBUFFER", stateZBuffer, ""},
    {"INCREMENT", stateIncrement, ""},
    {"DECREMENT", stateDecrement, ""},
    {"SET_ONE", stateSetOne, ""},
    {"EQUAL_ZERO", stateEqualZero, ""},
    {"EQUAL_ONE", stateEqualOne, ""},
    {"ALWAYS", stateAlways, "Always"},
    {"NOT_ONE", stateNotOne, ""},
    {"NOT_ZERO", stateNotZero, ""},
    {"LEQUAL_ONE", stateLessEqualOne, ""},
    {"GEQUAL_ONE", stateGreaterEqualOne, ""},
    {"SMOOTH", stateSmooth, "Gouraud"},
    {"FLAT", stateFlat, "Flat"},
    {"OFFSET_0", stateOffset0, "0"},
    {"OFFSET_1", stateOffset1, "1"},
    {"OFFSET_2", stateOffset2, "2"},
    {"OFFSET_3", stateOffset3, "3"},
    {"OFFSET_4", stateOffset4, "4"},
    {"OFFSET_5", stateOffset5, "5"},
    {"OFFSET_6", stateOffset6, "6"},
    {"OFFSET_7", stateOffset7, "7"},
    {"NEVER", stateNever, "Never"},
    {"LESS", stateLess, "Less"},
    {"EQUAL", stateEqual, "Equal"},
    {"LEQUAL", stateLessEqual, "LessEqual"},
    {"GREATER", stateGreater, "Greater"},
    {"NOTEQUAL", stateNotEqual, "NotEqual"},
    {"GEQUAL", stateGreaterEqual, "GreaterEqual"},
    {"SELECTARG1", stateSelectArg1, "SelectArg1"},
    {"SELECTARG2", stateSelectArg2, "SelectArg2"},
    {"LINEAR", stateLinear, "Linear"},
    {"BUMPENVMAPPING", stateBumpEnvMapping, "BumpEnvMap"},
    {"CLAMP", stateClamp, "Clamp"},
    {"REPEAT", stateRepeat, "Wrap"},
    {"ADDSIGNED2X", stateAddSigned2x, "AddSigned2x"},
    {"TEXCOO3", stateTexCoo3, "3"},
    {"POINT", statePoint, "Point"},
    {"BOTHZ", stateBothZ, ""},
    {"TWOSIDED", stateTwoSided, ""},
};

// What one state stands for in an effect file, a line each.
struct StateRecipe {
    int value;
    std::string_view lines;
};

constexpr StateRecipe stencilRecipes[] = {
    {stateIncrement,
     "StencilRef = 0x1;\nStencilMask = 0xffffffff;\nStencilWriteMask = 0xffffffff;\n"
     "StencilPass = Incr;\n"},
    {stateDecrement,
     "StencilRef = 0x1;\nStencilMask = 0xffffffff;\nStencilWriteMask = 0xffffffff;\n"
     "StencilPass = Decr;\n"},
    {stateSetOne,
     "StencilRef = 0x1;\nStencilMask = 0xffffffff;\nStencilWriteMask = 0xffffffff;\n"
     "StencilPass = Replace;\n"},
    {stateEqualZero, "StencilRef = 0x0;\nStencilFunc = Equal;\nStencilPass = Replace;\n"},
    {stateEqualOne, "StencilRef = 0x1;\nStencilFunc = Equal;\nStencilPass = Replace;\n"},
    {stateAlways, "StencilRef = 0x1;\nStencilFunc = Always;\nStencilPass = Replace;\n"},
    {stateNotOne, "StencilRef = 0x1;\nStencilFunc = NotEqual;\nStencilPass = Replace;\n"},
    {stateNotZero, "StencilRef = 0x0;\nStencilFunc = NotEqual;\nStencilPass = Replace;\n"},
    {stateLessEqualOne, "StencilRef = 0x1;\nStencilFunc = LessEqual;\nStencilPass = Replace;\n"},
    {stateGreaterEqualOne,
     "StencilRef = 0x1;\nStencilFunc = GreaterEqual;\nStencilPass = Replace;\n"},
};

constexpr StateRecipe targetRecipes[] = {
    {stateStencil,
     "AlphaBlendEnable = True;\nSrcBlend = Zero;\nDestBlend = One;\nStencilFunc = Always;\n"
     "StencilZFail = Keep;\nStencilFail = Keep;\nStencilEnable = True;\nShadeMode = Flat;\n"},
    {stateRender, "StencilEnable = False;\nShadeMode = Gouraud;\n"},
    {stateBoth,
     "StencilEnable = True;\nStencilZFail = Keep;\nStencilFail = Keep;\nShadeMode = Gouraud;\n"},
    {stateStencilNoZTest,
     "AlphaBlendEnable = True;\nSrcBlend = Zero;\nDestBlend = One;\nStencilFunc = Always;\n"
     "StencilZFail = Replace;\nStencilFail = Keep;\nStencilEnable = True;\nShadeMode = Flat;\n"},
    {stateZBuffer,
     "AlphaBlendEnable = True;\nSrcBlend = Zero;\nDestBlend = One;\nZWriteEnable = True;\n"},
    {stateBothZ,
     "StencilEnable = True;\nStencilZFail = Keep;\nStencilFail = Keep;\nShadeMode = Gouraud;\n"},
    {stateTwoSided,
     "AlphaBlendEnable = True;\nSrcBlend = Zero;\nDestBlend = One;\nStencilEnable = True;\n"
     "ShadeMode = Flat;\nStencilRef = 0x1;\nStencilMask = 0xffffffff;\n"
     "StencilWriteMask = 0xffffffff;\nTwoSidedStencilMode = True;\nStencilPass = Incr;\n"
     "StencilZFail = Keep;\nStencilFunc = Always;\nStencilFail = Keep;\nCcw_StencilPass = Decr;\n"
     "Ccw_StencilZFail = Keep;\nCcw_StencilFunc = Always;\nCcw_StencilFail = Keep;\n"
     "CullMode = None;\n"},
};

void AddRecipe(std::vector<std::string>& lines, std::span<const StateRecipe> recipes, int value) {
    const auto found = std::ranges::find(recipes, value, &StateRecipe::value);
    if (found == recipes.end()) {
        return;
    }
    for (std::string_view rest = found->lines; !rest.empty();) {
        lines.emplace_back(rest.substr(0, rest.find('\n')));
        rest.remove_prefix(lines.back().size() + 1);
    }
}

// "MagFilter[2]"; empty: the slot has none.
std::string EffectNameOf(int slot, bool hasShadingLanguage) {
    constexpr int samplingRows[] = {slotMag0, slotMin0, slotMip0, slotTextureCoordinate0};
    for (const StateKeyword& row : stateKeywords) {
        if (slot < row.slot || slot >= row.slot + std::max(row.count, 1)) {
            continue;
        }
        const bool isSampling = std::ranges::find(samplingRows, row.slot) != std::end(samplingRows);
        return (isSampling && hasShadingLanguage) || row.effectName.empty() ? ""
               : row.count == 0
                   ? std::string(row.effectName)
                   : std::string(row.effectName) + "[" + std::to_string(slot - row.slot) + "]";
    }
    return {};
}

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

std::vector<std::string> PassStateLines(const RenderStateBlock& states, bool hasShadingLanguage) {
    constexpr std::string_view hexDigits = "0123456789ABCDEF";
    std::vector<std::string> lines;
    for (int i = 0; i < renderStateTextures && !hasShadingLanguage; i++) {
        if (!states.textures[i].empty()) {
            lines.push_back("Texture[" + std::to_string(i) + "] = <" + states.textures[i] + ">;");
        }
    }
    for (int slot = 0; slot < renderStateSlots; slot++) {
        const int value = states.slots[slot];
        const std::string name = EffectNameOf(slot, hasShadingLanguage);
        const auto word = std::ranges::find(stateWords, value, &StateWord::value);
        if (value == stateNotSet || name.empty()) {
            continue;
        }
        if (value < 256) {
            lines.push_back(name + " = 0x" + hexDigits[value / 16] + hexDigits[value % 16] + ";");
        } else if (word != std::end(stateWords)) {
            lines.push_back(name + " = " + std::string(word->effectWord) + ";");
        }
    }
    AddRecipe(lines, stencilRecipes, states.slots[slotStencil]);
    AddRecipe(lines, targetRecipes, states.slots[slotRenderTarget]);
    return lines;
}
