// Keywords that generate worlds: copies of objects, grass, fur, and what takes the place of plants.

#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/keyword.h"
#include "engine/edit/worlds/grass.h"
#include "engine/edit/worlds/object_generators.h"
#include "engine/edit/worlds/replaced_plants.h"
#include "engine/edit/worlds/scattered_copies.h"

namespace {

// ---- Copies of a bank's or the current object. A number that is missing stays as it was last.

int BankOf(Edit& edit, const KeywordCall& call, int word) {
    int& bank = edit.bench.banks->bankChoice;
    return bank = call.Int(word, bank);
}

Outcome Grid(Edit& edit, const KeywordCall& call) {
    const ObjectGridOptions usual;
    const KeywordCall numbers = call.Numbers();
    return GenerateGrid(edit, {.x = numbers.Int(0, usual.x),
                               .y = numbers.Int(1, usual.y),
                               .z = numbers.Int(2, usual.z),
                               .percent = numbers.Int(3, usual.percent),
                               .bank = BankOf(edit, numbers, 4)});
}

Outcome Populated(Edit& edit, const KeywordCall& call) {
    PopulatedOptions& last = edit.bench.shares.Get<LastGenerators>().populated;
    last = {.scale = call.Int(0, last.scale),
            .count = call.Int(1, last.count),
            .density = call.Int(2, last.density),
            .seed = call.Int(3, last.seed),
            .bank = BankOf(edit, call, 4)};
    return GeneratePopulated(edit, last);
}

Outcome Fractal(Edit& edit, const KeywordCall& call) {
    FractalOptions& last = edit.bench.shares.Get<LastGenerators>().fractal;
    last = {.depth = call.Int(0, last.depth),
            .branches = call.Int(1, last.branches),
            .percent = call.Int(2, last.percent),
            .seed = call.Int(3, last.seed),
            .isWide = call.Int(4, 0) == 1,
            .bank = BankOf(edit, call, 5)};
    return GenerateFractal(edit, last);
}

Outcome Shaped(Edit& edit, const KeywordCall& call) {
    const ShapedOptions usual;
    return GenerateShaped(edit, {.bank = BankOf(edit, call, 0),
                                 .percent = call.Int(1, usual.percent),
                                 .orientation = call.Int(2, 0)});
}

// ---- What covers a ground. The level is 1 if little stands under objects.

Outcome Grass(Edit& edit, const KeywordCall& call) {
    const GrassOptions usual;
    return GenerateGrassBlades(edit, {.texture = call.Int(0, usual.texture),
                                      .widthPercent = call.Int(1, usual.widthPercent),
                                      .heightPercent = call.Int(2, usual.heightPercent),
                                      .density = call.Int(3, usual.density),
                                      .partition = call.Int(4, usual.partition),
                                      .sideX = call.Int(5, 1) != 0,
                                      .sideZ = call.Int(6, 1) != 0,
                                      .force = call.Int(7, usual.force),
                                      .isThinUnderObjects = call.level == 1});
}

template <CopyStance stance>
Outcome Scatter(Edit& edit, const KeywordCall& call) {
    const ScatterBankOptions usual;
    return ScatterBankObject(edit, {.bank = call.Int(0, -1),
                                    .stance = stance,
                                    .density = call.Int(3, usual.density),
                                    .partition = call.Int(4, usual.partition),
                                    .force = call.Int(5, usual.force),
                                    .isThinUnderObjects = call.level == 1,
                                    .standsOnBase = call.Has("GROUNDBASE"),
                                    .sizePercent = {call.Int(1, 100), call.Int(2, 100)}});
}

Outcome Fur(Edit& edit, const KeywordCall& call) {
    const FurOptions usual;
    return GenerateOrientedFur(edit,
                               {.direction = call.Point(0),
                                .texture = call.Int(3, usual.texture),
                                .percent = {call.Int(4, 100), call.Int(5, 100)},
                                .density = call.Int(6, usual.density),
                                .size = {call.Int(7, usual.size[0]), call.Int(8, usual.size[1])},
                                .hasFourAxes = call.level == 4});
}

Outcome ReplacePlants(Edit& edit, const KeywordCall& call) {
    return ReplaceVegetals(edit, call.level == 1);
}

constexpr Keyword rows[] = {
    {"GRID", Grid},
    {"POPULATED", Populated},
    {"FRACTAL", Fractal},
    {"SHAPED", Shaped},

    {"IMPOSTORS", Grass, 1},
    {"IMPOSTORSNOUNDER", Grass, 0},
    {"IMPOSTORS BANK", Scatter<CopyStance::AlongGround>, 1},
    {"IMPOSTORSNOUNDER BANK", Scatter<CopyStance::AlongGround>, 0},
    {"VERTICALIMPOSTORS BANK", Scatter<CopyStance::Upright>, 1},
    {"VERTICALIMPOSTORSNOUNDER BANK", Scatter<CopyStance::Upright>, 0},
    {"VERTICALSINGLEIMPOSTORS BANK", Scatter<CopyStance::Instances>, 1},
    {"VERTICALSINGLEIMPOSTORSNOUNDER BANK", Scatter<CopyStance::Instances>, 0},
    {"PLUME", Fur, 1},
    {"PLUME4", Fur, 4},

    {"REPLACE VEGETALS", ReplacePlants, 0},
    {"REPLACE VEGETALS AS ADDED", ReplacePlants, 1},
    {"REPLACE LIGHTS", ReplaceLights},
};

} // namespace

std::span<const Keyword> WorldKeywords() {
    return rows;
}
