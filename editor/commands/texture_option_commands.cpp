// The menu "Options" of the texture under the pointer: its popups "Resize", "Set Alpha", "Bump" and
// "Texture", and its clipboard.

#include <cstdlib>

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/projects/modules.h"
#include "editor/state/chosen_texture.h"
#include "editor/state/requests.h"
#include "engine/edit/textures/texture_cleaning.h"
#include "engine/edit/textures/texture_filtering.h"
#include "engine/edit/textures/texture_shaping.h"

namespace {

// An operation on the chosen texture. Without one, nothing happens.
template <Outcome (*operation)(Edit&, int slot, const CommandCall&)>
void OnChosen(EditorProgram& program, const CommandCall& call) {
    if (const int slot = ChosenTexture(program); slot >= 0) {
        RunEdit(program, call.id, [slot, call](Edit& edit) { return operation(edit, slot, call); });
    }
}

// ---- Shapes and sizes

Outcome Flip(Edit& edit, int slot, const CommandCall& call) {
    return FlipTexture(edit, slot, call.level == 1);
}

Outcome Rotate(Edit& edit, int slot, const CommandCall&) {
    return RotateTexture(edit, slot);
}

constexpr int toHalf = -1, toThreeQuarters = -2, toFiveSixths = -3;

// The level is the longest side, or one of the above.
template <bool isBump>
Outcome Resize(Edit& edit, int slot, const CommandCall& call) {
    const int level = call.level;
    const TextureSize size = level == toHalf            ? TextureSize{0, 1, 2}
                             : level == toThreeQuarters ? TextureSize{0, 3, 4}
                             : level == toFiveSixths    ? TextureSize{0, 5, 6}
                                                        : TextureSize{level};
    const std::string name = level == toHalf            ? "HALF"
                             : level == toThreeQuarters ? "3/4"
                             : level == toFiveSixths    ? "5/6"
                                                        : std::to_string(level);
    return ResizeTextureSlot(edit, {slot, isBump}, size,
                             (isBump ? "CONVERT BUMP TO " : "CONVERT TO ") + name);
}

template <bool textures, bool bumps>
Outcome Upscale(Edit& edit, int slot, const CommandCall& call) {
    return UpscaleTextures(
        edit, {.slot = slot, .textures = textures, .bumps = bumps, .withDetail = call.keys.shift});
}

Outcome Repeat(Edit& edit, int slot, const CommandCall& call) {
    return RepeatTexture2x(edit, slot, call.level == 1);
}

Outcome MakeSeamless(Edit& edit, int slot, const CommandCall&) {
    return MakeTextureSeamless(edit, slot);
}

// ---- Filters

template <TexelFilter filter>
constexpr const char* tipOf = "SATURATE";
template <>
constexpr const char* tipOf<TexelFilter::WhiteAlpha> = "ALPHA WHITE";
template <>
constexpr const char* tipOf<TexelFilter::BlackAlpha> = "ALPHA BLACK";
template <>
constexpr const char* tipOf<TexelFilter::IntensityAlpha> = "ALPHA INTENSITY";
template <>
constexpr const char* tipOf<TexelFilter::ClearAlpha> = "NO ALPHA";
template <>
constexpr const char* tipOf<TexelFilter::FadeAlpha> = "3 QUARTS ALPHA";
template <>
constexpr const char* tipOf<TexelFilter::Lighter> = "LIGHTER";
template <>
constexpr const char* tipOf<TexelFilter::LighterSoft> = "LIGHTER SOFT";
template <>
constexpr const char* tipOf<TexelFilter::Darker> = "DARKER";
template <>
constexpr const char* tipOf<TexelFilter::DarkerSoft> = "DARKER SOFT";
template <>
constexpr const char* tipOf<TexelFilter::Polynomial> = "POLYNOMIAL";
template <>
constexpr const char* tipOf<TexelFilter::Organic> = "ORGANIC";

template <TexelFilter filter>
Outcome Filter(Edit& edit, int slot, const CommandCall&) {
    return FilterTexture(edit, slot, filter, tipOf<filter>);
}

// The level has a digit for each of red, green and blue, and its sign.
Outcome ShiftColour(Edit& edit, int slot, const CommandCall& call) {
    const int step = (call.level < 0 ? -8 : 8) * (call.keys.shift ? 3 : 1);
    const int digits = std::abs(call.level);
    return ShiftTextureColours(edit, slot,
                               {digits / 100 * step, digits / 10 % 10 * step, digits % 10 * step});
}

Outcome Contrast(Edit& edit, int slot, const CommandCall& call) {
    return ChangeTextureContrast(edit, slot, static_cast<float>(call.level) / 10);
}

Outcome Blur(Edit& edit, int slot, const CommandCall& call) {
    return BlurTexture(edit, slot, call.level);
}

Outcome Outline(Edit& edit, int slot, const CommandCall&) {
    return OutlineTexture(edit, slot);
}

Outcome ExtendAlphaOf(Edit& edit, int slot, const CommandCall& call) {
    return ExtendTextureAlpha(edit, slot, call.level);
}

// ---- Bump maps

template <BumpSource source>
Outcome Generate(Edit& edit, int slot, const CommandCall&) {
    return GenerateBumpMap(edit, slot, source);
}

Outcome Suppress(Edit& edit, int slot, const CommandCall&) {
    return SuppressBumpMap(edit, slot);
}

// The level is the new height in twelfths.
Outcome ScaleHeights(Edit& edit, int slot, const CommandCall& call) {
    return ChangeBumpHeights(
        edit, slot, [factor = call.level](int height) { return height * factor / 12; },
        call.level > 12 ? "BUMP X2" : "BUMP /2");
}

Outcome InvertHeights(Edit& edit, int slot, const CommandCall&) {
    return ChangeBumpHeights(
        edit, slot, [](int height) { return 255 - height; }, "BUMP INVERT");
}

Outcome Smooth(Edit& edit, int slot, const CommandCall& call) {
    return SmoothBumpMap(edit, slot, call.level == 1);
}

Outcome Noise(Edit& edit, int slot, const CommandCall& call) {
    return AddBumpNoise(edit, slot, call.keys.shift ? 27 : 7);
}

Outcome NoiseOnSlopes(Edit& edit, int slot, const CommandCall&) {
    return AddBumpNoise(edit, slot, 0);
}

// A module of that name edits the heights. Without it nothing happens.
void EditHeights(EditorProgram& program, const CommandCall&) {
    RefreshModules(program);
    const int module = FindModuleByName(*program.modules, "Bump Mapping");
    if (const int slot = ChosenTexture(program); slot >= 0 && module >= 0) {
        CurrentEditor(program).modes.currentTexture = slot; // the module asks for it
        LoadModuleByIndex(program, module);
    }
}

// ---- Copies

void Copy(EditorProgram& program, const CommandCall&) {
    if (const int slot = ChosenTexture(program); slot >= 0) {
        CopyTextureSlot(CurrentScene(program), slot, program.shares.Get<TextureClipboard>());
        ShowStatusText(program, "COPY");
    }
}

template <Outcome (*paste)(Edit&, int, const TextureClipboard&)>
void PasteCopied(EditorProgram& program, const CommandCall& call) {
    RunEdit(program, call.id,
            [slot = ChosenTexture(program), clipboard = program.shares.Get<TextureClipboard>()](
                Edit& edit) { return paste(edit, slot, clipboard); });
}

Outcome Duplicate(Edit& edit, int slot, const CommandCall&) {
    return DuplicateTexture(edit, slot);
}

Outcome MergeDuplicates(Edit& edit, int slot, const CommandCall&) {
    return MergeDuplicateTextures(edit, slot);
}

Outcome Undo(Edit& edit, int slot, const CommandCall&) {
    return UndoTextureChange(edit, slot);
}

constexpr Command rows[] = {
    {15757, "Flip Horizontal", Needs::Textures, OnChosen<Flip>, 0},
    {15758, "Flip Vertical", Needs::Textures, OnChosen<Flip>, 1},
    {15759, "Rotate", Needs::Textures, OnChosen<Rotate>},

    {16047, "Resize 8192px", Needs::Textures, OnChosen<Resize<false>>, 8192},
    {15789, "Resize 4096px", Needs::Textures, OnChosen<Resize<false>>, 4096},
    {16434, "Resize 3072px", Needs::Nothing, OnChosen<Resize<false>>, 3072},
    {15783, "Resize 2048px", Needs::Textures, OnChosen<Resize<false>>, 2048},
    {16468, "Resize 1536px", Needs::Nothing, OnChosen<Resize<false>>, 1536},
    {15782, "Resize 1024px", Needs::Textures, OnChosen<Resize<false>>, 1024},
    {16464, "Resize 768px", Needs::Textures, OnChosen<Resize<false>>, 768},
    {15781, "Resize 512px", Needs::Textures, OnChosen<Resize<false>>, 512},
    {15780, "Resize 256px", Needs::Textures, OnChosen<Resize<false>>, 256},
    {16264, "Resize /2", Needs::Textures, OnChosen<Resize<false>>, toHalf},
    {16499, "Resize 3/4", Needs::Nothing, OnChosen<Resize<false>>, toThreeQuarters},
    {16595, "Resize 5/6", Needs::Nothing, OnChosen<Resize<false>>, toFiveSixths},
    {16048, "Resize 8192px", Needs::Textures, OnChosen<Resize<true>>, 8192},
    {15790, "Resize 4096px", Needs::Textures, OnChosen<Resize<true>>, 4096},
    {16435, "Resize 3072px", Needs::Nothing, OnChosen<Resize<true>>, 3072},
    {15787, "Resize 2048px", Needs::Textures, OnChosen<Resize<true>>, 2048},
    {16469, "Resize 1536px", Needs::Nothing, OnChosen<Resize<true>>, 1536},
    {15786, "Resize 1024px", Needs::Textures, OnChosen<Resize<true>>, 1024},
    {16465, "Resize 768px", Needs::Textures, OnChosen<Resize<true>>, 768},
    {15785, "Resize 512px", Needs::Textures, OnChosen<Resize<true>>, 512},
    {15784, "Resize 256px", Needs::Textures, OnChosen<Resize<true>>, 256},
    {16265, "Resize /2", Needs::Textures, OnChosen<Resize<true>>, toHalf},
    {16500, "Resize 3/4", Needs::Nothing, OnChosen<Resize<true>>, toThreeQuarters},
    {16596, "Resize 5/6", Needs::Nothing, OnChosen<Resize<true>>, toFiveSixths},
    {16053, "Upscale 2x", Needs::Textures, OnChosen<Upscale<true, false>>},
    {16054, "Upscale 2x", Needs::Textures, OnChosen<Upscale<false, true>>},
    {16055, "Upscale Both 2x", Needs::Textures, OnChosen<Upscale<true, true>>},

    {15751, "White Alpha", Needs::Textures, OnChosen<Filter<TexelFilter::WhiteAlpha>>},
    {15752, "Black Alpha", Needs::Textures, OnChosen<Filter<TexelFilter::BlackAlpha>>},
    {16040, "Intensity Alpha", Needs::Textures, OnChosen<Filter<TexelFilter::IntensityAlpha>>},
    {15755, "Clear Alpha", Needs::Textures, OnChosen<Filter<TexelFilter::ClearAlpha>>},
    {16364, "3/4 Alpha More", Needs::Textures, OnChosen<Filter<TexelFilter::FadeAlpha>>},
    {16019, "Extend Alpha", Needs::Textures, OnChosen<ExtendAlphaOf>, 1},
    {16063, "Extend Alpha More", Needs::Textures, OnChosen<ExtendAlphaOf>, 4},

    {15754, "Edit", Needs::Textures, EditHeights},
    {15756, "Generate", Needs::Textures, OnChosen<Generate<BumpSource::Colours>>},
    {16427, "Generate (low)", Needs::Textures, OnChosen<Generate<BumpSource::LowColours>>},
    {16443, "Generate (edges)", Needs::Nothing, OnChosen<Generate<BumpSource::Edges>>},
    {15753, "Suppress", Needs::Textures, OnChosen<Suppress>},
    {16220, "Height x2", Needs::Textures, OnChosen<ScaleHeights>, 24},
    {16436, "Height /1.5", Needs::Nothing, OnChosen<ScaleHeights>, 8},
    {16221, "Height /2", Needs::Textures, OnChosen<ScaleHeights>, 6},
    {16437, "Height /3", Needs::Nothing, OnChosen<ScaleHeights>, 4},
    {16426, "Height /4", Needs::Textures, OnChosen<ScaleHeights>, 3},
    {16226, "Invert", Needs::Textures, OnChosen<InvertHeights>},
    {16222, "Smooth", Needs::Textures, OnChosen<Smooth>, 0},
    {16491, "Big Smooth", Needs::Nothing, OnChosen<Smooth>, 1},
    {16223, "Noise", Needs::Textures, OnChosen<Noise>},
    {16475, "Noise Mod", Needs::Nothing, OnChosen<NoiseOnSlopes>},

    {15760, "Lighter", Needs::Textures, OnChosen<Filter<TexelFilter::Lighter>>},
    {15778, "Lighter Soft", Needs::Textures, OnChosen<Filter<TexelFilter::LighterSoft>>},
    {15761, "Darker", Needs::Textures, OnChosen<Filter<TexelFilter::Darker>>},
    {15779, "Darker Soft", Needs::Textures, OnChosen<Filter<TexelFilter::DarkerSoft>>},
    {15864, "Saturation Less", Needs::Textures, OnChosen<Filter<TexelFilter::LessSaturation>>},
    {16573, "Saturation More", Needs::Nothing, OnChosen<Filter<TexelFilter::MoreSaturation>>},
    {16217, "Saturate Red", Needs::Textures, OnChosen<Filter<TexelFilter::SaturateRed>>},
    {16218, "Saturate Green", Needs::Textures, OnChosen<Filter<TexelFilter::SaturateGreen>>},
    {16219, "Saturate Blue", Needs::Textures, OnChosen<Filter<TexelFilter::SaturateBlue>>},
    {25100, "Add Red", Needs::Nothing, OnChosen<ShiftColour>, 100},
    {25101, "Add Green", Needs::Nothing, OnChosen<ShiftColour>, 10},
    {25102, "Add Blue", Needs::Nothing, OnChosen<ShiftColour>, 1},
    {25103, "Add Yellow", Needs::Nothing, OnChosen<ShiftColour>, 110},
    {25104, "Add Cyan", Needs::Nothing, OnChosen<ShiftColour>, 11},
    {25105, "Add Magenta", Needs::Nothing, OnChosen<ShiftColour>, 101},
    {25110, "Sub Red", Needs::Nothing, OnChosen<ShiftColour>, -100},
    {25111, "Sub Green", Needs::Nothing, OnChosen<ShiftColour>, -10},
    {25112, "Sub Blue", Needs::Nothing, OnChosen<ShiftColour>, -1},
    {25113, "Sub Yellow", Needs::Nothing, OnChosen<ShiftColour>, -110},
    {25114, "Sub Cyan", Needs::Nothing, OnChosen<ShiftColour>, -11},
    {25115, "Sub Magenta", Needs::Nothing, OnChosen<ShiftColour>, -101},
    {16224, "Less Contrast", Needs::Textures, OnChosen<Contrast>, 8},
    {16225, "More Contrast", Needs::Textures, OnChosen<Contrast>, 12},
    {16574, "Polynomial", Needs::Nothing, OnChosen<Filter<TexelFilter::Polynomial>>},
    {16575, "Organic", Needs::Nothing, OnChosen<Filter<TexelFilter::Organic>>},
    {16592, "Outline", Needs::Nothing, OnChosen<Outline>},
    {16473, "Repeat x2", Needs::Nothing, OnChosen<Repeat>, 0},
    {16474, "Repeat x2 (flip)", Needs::Nothing, OnChosen<Repeat>, 1},
    {16565, "Bluring", Needs::Nothing, OnChosen<Blur>, 2},
    {16566, "Bluring (x2)", Needs::Nothing, OnChosen<Blur>, 4},
    {15788, "Raccordable", Needs::Textures, OnChosen<MakeSeamless>},

    {15776, "Copy", Needs::Textures, Copy},
    {15777, "Paste", Needs::Textures, PasteCopied<PasteTexture>},
    {15849, "Paste Alpha", Needs::Textures, PasteCopied<PasteTextureAlpha>},
    {16088, "Duplicate", Needs::Textures, OnChosen<Duplicate>},
    {15889, "Delete Duplicates", Needs::Textures, OnChosen<MergeDuplicates>},
    {16087, "Undo", Needs::Textures, OnChosen<Undo>},
};

} // namespace

std::span<const Command> TextureOptionCommands() {
    return rows;
}
