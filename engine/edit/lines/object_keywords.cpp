// Keywords that create, copy, delete, link and select objects and lamps.

#include <algorithm>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/objects/deletion.h"
#include "engine/edit/objects/duplication.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/objects/membership.h"
#include "engine/edit/objects/merging.h"
#include "engine/edit/objects/object_selection.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/clouds.h"

namespace {

// The place of the word behind this one; 0: the line doesn't have it.
int IndexBehind(const KeywordCall& call, std::string_view word) {
    const auto found = std::ranges::find(call.words, word);
    return found != call.words.end() ? static_cast<int>(found - call.words.begin()) + 1 : 0;
}

// The call with its sizes alone: without the place, the name or the settings behind them.
KeywordCall SizesOf(const KeywordCall& call) {
    constexpr std::string_view followers[] = {"AT", "NAMED", "DETAIL"};
    KeywordCall sizes = call;
    sizes.words.erase(std::ranges::find_first_of(sizes.words, followers), sizes.words.end());
    return sizes;
}

template <Primitive kind>
Outcome Add(Edit& edit, const KeywordCall& call) {
    // Lines of the menu say by themselves whether they bevel.
    const bool fromMenu = call.Has(menuWord);
    const bool isStyled = !fromMenu && edit.bench.primitiveStyle == 1;
    PrimitiveOptions options = {
        .kind = kind, .bevelled = isStyled || call.Has("BEVEL"), .fromMenu = fromMenu};
    const KeywordCall sizes = SizesOf(call);
    for (int i = 0; i < std::ssize(options.numbers); i++) {
        options.numbers[i] = sizes.Float(i);
    }
    if (const int index = IndexBehind(call, "AT")) {
        options.position = call.Point(index);
    }
    if (const int index = IndexBehind(call, "NAMED")) {
        options.name = FromOneWord(call.Word(index));
    }
    return CreatePrimitive(edit, options);
}

Outcome SetStyle(Edit& edit, const KeywordCall& call) {
    edit.bench.primitiveStyle = call.level;
    return Done();
}

// Numbers count from 0; the one behind the last lamp makes a new one.
Outcome AddLight(Edit& edit, const KeywordCall& call) {
    constexpr float usualAttenuation = 0.4f, usualRange = 12;
    SceneRecord& scene = edit.scene;
    const KeywordCall numbers = SizesOf(call).Numbers();
    const int number = std::min(numbers.Int(0), scene.lightCount);
    if (number < 0 || number >= maximumSceneLights) {
        return Refused(badParametersMessage);
    }
    SceneLight& light = scene.lights[number];
    light.fixed = {.position = numbers.Point(1),
                   .color = numbers.Point(4),
                   .attenuation = numbers.Float(7, usualAttenuation),
                   .range = numbers.Float(8, usualRange),
                   .active = true};
    const float usualPenumbra = KeptLight().interiorPenumbra;
    light.interiorPenumbra = call.Word(12) == "FO" ? call.Float(13, usualPenumbra) : usualPenumbra;
    const int detail = IndexBehind(call, "DETAIL");
    light.shadowMapClass = detail > 0 ? std::clamp(call.Int(detail), 0, 2) : 0;
    light.fixed.shadowSetting = call.Has("NOSHADOW") ? 0 : 1;
    scene.lightCount = std::max(scene.lightCount, number + 1);
    return Done();
}

Outcome SelectLight(Edit& edit, const KeywordCall& call) {
    edit.scene.selectedLightIndex = IsSceneLight(edit.scene, call.Int(0)) ? call.Int(0) : -1;
    return Done();
}

Outcome CreateTag(Edit& edit, const KeywordCall& call) {
    return CreateTagObject(edit, call.Point(0), call.Has(menuWord));
}

Outcome Delete(Edit& edit, const KeywordCall& call) {
    return DeleteSelection(edit,
                           {.fromMenu = call.Has(menuWord), .withTextures = call.Has("TEXTURES")});
}

Outcome Duplicate(Edit& edit, const KeywordCall& call) {
    return DuplicateObjects(edit, {.stays = call.Has("STAY"),
                                   .length = call.Has("TIMES") ? call.Numbers().Float(0, 1) : 1,
                                   .comesNear = call.Has(menuWord)});
}

Outcome AddClouds(Edit& edit, const KeywordCall& call) {
    const int index = IndexBehind(call, "AT");
    const CloudOptions usual;
    const KeywordCall numbers = SizesOf(call).Numbers();
    return CreateClouds(edit,
                        {.width = numbers.Int(0, usual.width),
                         .height = numbers.Int(1, usual.height),
                         .low = numbers.Int(2, usual.low),
                         .high = numbers.Int(3, usual.high),
                         .seed = numbers.Int(4, usual.seed),
                         .isRepeatable = numbers.Int(5, usual.isRepeatable) != 0,
                         .isFramed = numbers.Int(6, usual.isFramed) != 0},
                        index > 0 ? std::optional(call.Point(index)) : std::nullopt);
}

Outcome Convert(Edit& edit, const KeywordCall& call) {
    return ConvertToAdded(edit, call.level == 1, call.Has(menuWord));
}

Outcome Invert(Edit& edit, const KeywordCall& call) {
    return InvertSelection(edit, call.Has(menuWord));
}

Outcome Link(Edit& edit, const KeywordCall& call) {
    const KeywordCall numbers = call.Numbers();
    return LinkAddedObjects(edit, {numbers.Int(0), numbers.Int(1), numbers.Point(2)});
}

Outcome Unlink(Edit& edit, const KeywordCall& call) {
    const KeywordCall numbers = call.Numbers();
    return UnlinkAddedObjects(edit, numbers.Int(0), numbers.Int(1));
}

// The level is the number of its arguments.
template <Criterion criterion>
Outcome Select(Edit& edit, const KeywordCall& call) {
    return SelectObjects(edit, {.criterion = criterion,
                                .text = FromOneWord(call.Word(0)),
                                .texture = call.Int(0),
                                .fromMenu = call.Word(call.level) == menuWord});
}

Outcome ToggleMark(Edit& edit, const KeywordCall& call) {
    return ToggleObjectMark(edit, call.Int(0, -1));
}

Outcome SelectNumber(Edit& edit, const KeywordCall& call) {
    return SelectObjectByNumber(edit, call.Int(0, edit.scene.selectedObjectIndex[0]));
}

constexpr Keyword rows[] = {
    {"ADD CUBE", Add<Primitive::Cube>},
    {"ADD CYLINDER", Add<Primitive::Cylinder>},
    {"ADD TUNNEL", Add<Primitive::Tunnel>},
    {"ADD STAIRS1", Add<Primitive::Stairs>},
    {"ADD STAIRS2", Add<Primitive::TurningStairs>},
    {"ADD SPHERE", Add<Primitive::Sphere>},
    {"ADD GRID", Add<Primitive::Grid>},
    {"ADD PRISM", Add<Primitive::Prism>},
    {"ADD ARC", Add<Primitive::Arc>},
    {"ADD SPHERETRI", Add<Primitive::SphereTriangle>},
    {"ADD ENVIRO", Add<Primitive::Enviro>},
    {"ADD HALFPIPE", Add<Primitive::HalfPipe>},
    {"ADD CONE", Add<Primitive::Cone>},
    {"ADD TORUS", Add<Primitive::Torus>},
    {"ADD OBJ1", Add<Primitive::Bank1>},
    {"ADD OBJ2", Add<Primitive::Bank2>},
    {"ADD OBJ3", Add<Primitive::Bank3>},
    {"ADD OBJ4", Add<Primitive::Bank4>},
    {"CLOUDS", AddClouds},
    {"STYLE1", SetStyle, 0},
    {"STYLE2", SetStyle, 1},
    {"ADDLIGHT", AddLight},
    {"SELECTLIGHT", SelectLight},
    {"CREATETAG", CreateTag},

    {"DELETE", Delete},
    {"DUPLICATE", Duplicate},
    {"CONVERT TO WORLD", ConvertToWorld},
    {"CONVERT_TO_WORLD", ConvertToWorld},
    {"CONVERT TO ADDED", Convert, 0},
    {"CONVERT_TO_ADDED", Convert, 0},
    {"CONVERT TO ADDED FIRST", Convert, 1},
    {"CONVERT_TO_ADDED_FIRST", Convert, 1},
    {"MERGE", MergeWorldObjects},
    {"MERGEADDED", MergeAddedObjects},
    {"TAGS RESET", OnCurrent<ResetAllTags>},
    {"CLEAR TAG ALL", ClearAllTags},
    {"LINK", Link},
    {"UNLINK", Unlink},

    {"TOGGLE ADDED", ToggleEditedTable},
    {"TOGGLE SELECTION", ToggleMultiSelection},
    {"ALLWORLD", Select<Criterion::AllWorld>},
    {"SELECTBYNAMES", Select<Criterion::WorldByName>, 1},
    {"SELECTBYTEXTURE", Select<Criterion::WorldByTexture>, 1, "NT"},
    {"SELECTEXTERIOR", Select<Criterion::WorldExterior>},
    {"ALLINTERIOR", Select<Criterion::WorldInterior>},
    {"ALLADDED", Select<Criterion::AllAdded>},
    {"SELECTADDEDBYNAMES", Select<Criterion::AddedByName>, 1},
    {"SELECTADDEDSTRICT", Select<Criterion::AddedByStrictName>, 1},
    {"SELECTADDEDBYTEXTURE", Select<Criterion::AddedByTexture>, 1},
    {"SELECTADDEDBYSCRIPT", Select<Criterion::AddedByScript>, 1},
    {"SELECTADDEDBYSCRIPTLESS", Select<Criterion::AddedByScriptLess>, 1},
    {"SELECTADDEDWITHOUTSCRIPT", Select<Criterion::AddedWithoutScript>},
    {"SELECTADDEDBASE", SelectBaseFromImpostor},
    {"INVSELECTION", Invert},
    {"SELECTED", SelectNumber},
    {"WOS", ToggleMark},
    {"XCHG", ExchangeObjects},
};

} // namespace

std::span<const Keyword> ObjectKeywords() {
    return rows;
}
