// Keywords that put the objects of the banks into the place of others.

#include "engine/edit/banks/replacing_faces.h"
#include "engine/edit/banks/replacing_objects.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/keyword.h"

namespace {

Outcome Replace(Edit& edit, const KeywordCall& call) {
    return ReplaceObjects(edit, static_cast<Stock>(call.level));
}

// In the place of each selected part.
template <GroupFit fit>
Outcome PutReplicates(Edit& edit, const KeywordCall&) {
    return ReplaceFaceGroups(edit, Stock::Replicate, {.fit = fit});
}

Outcome GetLod(Edit& edit, const KeywordCall& call) {
    return StoreLodIntoBank(edit, call.Int(0));
}

// A number that is missing stays as it was last.
Outcome Carve(Edit& edit, const KeywordCall& call) {
    const ReliefOptions last = edit.bench.shares.Get<LastRelief>().options;
    return CarveBankDetails(edit, call.level,
                            {.keepsMapping = call.Int(0, last.keepsMapping ? 1 : 0) == 1,
                             .scale = call.Int(1, last.scale),
                             .grid = call.Int(2, last.grid),
                             .decal = call.Int(3, last.decal)});
}

constexpr Keyword rows[] = {
    {"REPLACE1", Replace, 0},
    {"REPLACE2", Replace, 1},
    {"REPLACE3", Replace, 2},
    {"REPLACE4", Replace, 3},
    {"INSIDE REPLICATE ORIENTED", PutReplicates<GroupFit::Box>},
    {"INSIDE REPLICATE", PutReplicates<GroupFit::MapStrip>},
    {"GETBANKLOD", GetLod, 0, "BANK"},
    {"PROCEDURALBANK1", OnCurrent<Carve>, 0},
    {"PROCEDURALBANK2", OnCurrent<Carve>, 1},
    {"PROCEDURALBANK3", OnCurrent<Carve>, 2},
    {"PROCEDURALBANK4", OnCurrent<Carve>, 3},
};

} // namespace

std::span<const Keyword> BankKeywords() {
    return rows;
}
