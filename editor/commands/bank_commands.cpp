// The popups "Bank & Replicates", "Replace", "Replace Faces", "Replace Quads" and "Procedural
// Mesh", and others that put stored objects into the place of something.

#include "editor/commands/command.h"
#include "editor/dialogs/bank_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "editor/state/requests.h"
#include "editor/tools/stock_strips.h"
#include "engine/edit/banks/replacing_faces.h"
#include "engine/edit/banks/replacing_objects.h"
#include "engine/edit/banks/replicate_fitting.h"
#include "engine/edit/objects/pivots.h"

namespace {

// ---- The banks and the replicate. The level is the bank.

template <Outcome (*operation)(Edit&, int)>
Outcome UseBank(Edit& edit, const CommandCall& call) {
    return operation(edit, call.level);
}

void ShowBanks(EditorProgram& program, const CommandCall&) {
    ShowStockStrip(program, StockStrip::Banks);
}

void ShowReplicates(EditorProgram& program, const CommandCall&) {
    ShowStockStrip(program, StockStrip::Replicates);
}

void ToggleBankBrowser(EditorProgram& program, const CommandCall&) {
    bool& isOpen = CurrentEditor(program).modes.bankBrowserOpen;
    isOpen = !isOpen;
}

// ---- Objects and faces. The level is the Stock.

Stock StockOf(const CommandCall& call) {
    return static_cast<Stock>(call.level);
}

template <ReplaceHeight height>
Outcome Replace(Edit& edit, const CommandCall& call) {
    return ReplaceObjects(edit, StockOf(call), height);
}

Outcome ReplaceTaggedFaces(Edit& edit, const CommandCall& call) {
    return ReplaceFaces(edit, StockOf(call), call.keys.shift);
}

Outcome ReplaceGroups(Edit& edit, const CommandCall& call) {
    return ReplaceFaceGroups(edit, StockOf(call), {.asOne = call.keys.shift});
}

Outcome ReplaceStrips(Edit& edit, const CommandCall& call) {
    return ReplaceFaceGroups(edit, StockOf(call), {.fit = GroupFit::MapStrip});
}

Outcome ReplaceTaggedQuads(Edit& edit, const CommandCall& call) {
    return ReplaceQuads(edit, StockOf(call), call.keys.shift);
}

template <bool byQuads, bool randomSize>
Outcome Fill(Edit& edit, const CommandCall& call) {
    return FillFaceGroups(edit, {byQuads, randomSize, call.keys.shift});
}

template <bool keepsSizes>
Outcome Fit(Edit& edit, const CommandCall& call) {
    return FitReplicates(edit, {call.level, keepsSizes});
}

void Carve(EditorProgram& program, const CommandCall& call) {
    if (FindStock(CurrentEdit(program), StockOf(call)) != nullptr) {
        ProceduralMeshDialog(program, call.id, call.level);
    } else {
        ShowMessageText(program, bankNotSetMessage);
    }
}

Outcome Recenter(Edit& edit, const CommandCall& call) {
    return edit.scene.vertexSelectMode ? RecenterOnVertices(edit, call.level == 1)
                                       : NoVerticesSelected();
}

constexpr unsigned ofOne = Needs::Object | Needs::SingleSelection;
constexpr int replicate = static_cast<int>(Stock::Replicate);

constexpr Command rows[] = {
    {254, "Get Object 1 from Selected", Needs::Object, UseBank<StoreIntoBank>, 0},
    {258, "Get Object 2 from Selected", Needs::Object, UseBank<StoreIntoBank>, 1},
    {259, "Get Object 3 from Selected", Needs::Object, UseBank<StoreIntoBank>, 2},
    {260, "Get Object 4 from Selected", Needs::Object, UseBank<StoreIntoBank>, 3},
    {15600, "Get Object 1 from Replicate", Needs::Nothing, UseBank<StoreReplicateIntoBank>, 0},
    {15601, "Get Object 2 from Replicate", Needs::Nothing, UseBank<StoreReplicateIntoBank>, 1},
    {15602, "Get Object 3 from Replicate", Needs::Nothing, UseBank<StoreReplicateIntoBank>, 2},
    {15603, "Get Object 4 from Replicate", Needs::Nothing, UseBank<StoreReplicateIntoBank>, 3},
    {15878, "Get Object 1 from L.O.D.", Needs::AddedObject, UseBank<StoreLodIntoBank>, 0},
    {15879, "Get Object 2 from L.O.D.", Needs::AddedObject, UseBank<StoreLodIntoBank>, 1},
    {15880, "Get Object 3 from L.O.D.", Needs::AddedObject, UseBank<StoreLodIntoBank>, 2},
    {15881, "Get Object 4 from L.O.D.", Needs::AddedObject, UseBank<StoreLodIntoBank>, 3},
    {15610, "Set Object 1 to Replicate", Needs::Nothing, UseBank<SetBankToReplicate>, 0},
    {15611, "Set Object 2 to Replicate", Needs::Nothing, UseBank<SetBankToReplicate>, 1},
    {15612, "Set Object 3 to Replicate", Needs::Nothing, UseBank<SetBankToReplicate>, 2},
    {15613, "Set Object 4 to Replicate", Needs::Nothing, UseBank<SetBankToReplicate>, 3},
    {15845, "View Replicates", Needs::Nothing, ShowReplicates},
    {15846, "View Bank Objects", Needs::Nothing, ShowBanks},
    {CommandId::BankBrowser, "Bank Browser", Needs::Nothing, ToggleBankBrowser},

    {307, "Replace Object Bank 1", Needs::Object, Replace<ReplaceHeight::Same>, 0},
    {308, "Replace Object Bank 2", Needs::Object, Replace<ReplaceHeight::Same>, 1},
    {309, "Replace Object Bank 3", Needs::Object, Replace<ReplaceHeight::Same>, 2},
    {310, "Replace Object Bank 4", Needs::Object, Replace<ReplaceHeight::Same>, 3},
    {15580, "Replace by Replicate", Needs::Object, Replace<ReplaceHeight::Same>, replicate},
    {15715, "Replace by Replicate (Up)", Needs::Object, Replace<ReplaceHeight::Top>, replicate},
    {15716, "Replace by Replicate (Down)", Needs::Object, Replace<ReplaceHeight::Bottom>,
     replicate},
    {549, "Replace by Bounded Grid of Bank1", Needs::WorldObject | Needs::SingleSelection,
     ReplaceByBankGrid},

    {15696, "With Bank 1", ofOne, ReplaceTaggedFaces, 0},
    {15697, "With Bank 2", ofOne, ReplaceTaggedFaces, 1},
    {15698, "With Bank 3", ofOne, ReplaceTaggedFaces, 2},
    {15699, "With Bank 4", ofOne, ReplaceTaggedFaces, 3},
    {16200, "With Replicate", ofOne, ReplaceTaggedFaces, replicate},
    {16201, "With Bank 1", ofOne, ReplaceGroups, 0},
    {16202, "With Bank 2", ofOne, ReplaceGroups, 1},
    {16203, "With Bank 3", ofOne, ReplaceGroups, 2},
    {16204, "With Bank 4", ofOne, ReplaceGroups, 3},
    {16205, "With Replicate", ofOne, ReplaceGroups, replicate},
    {16206, "With Bank 1", ofOne, ReplaceStrips, 0},
    {16207, "With Bank 2", ofOne, ReplaceStrips, 1},
    {16208, "With Bank 3", ofOne, ReplaceStrips, 2},
    {16209, "With Bank 4", ofOne, ReplaceStrips, 3},
    {16210, "With Replicate", ofOne, ReplaceStrips, replicate},
    {16250, "With Bank 1", ofOne, ReplaceTaggedQuads, 0},
    {16251, "With Bank 2", ofOne, ReplaceTaggedQuads, 1},
    {16252, "With Bank 3", ofOne, ReplaceTaggedQuads, 2},
    {16253, "With Bank 4", ofOne, ReplaceTaggedQuads, 3},
    {16254, "With Replicate", ofOne, ReplaceTaggedQuads, replicate},
    {16388, "Replace Face Groups Inside By Replicate", ofOne, Fill<false, false>},
    {16389, "Replace Face Groups Inside By Replicate (Randomly)", ofOne, Fill<false, true>},
    {16390, "Replace Face Groups Inside By Quads", ofOne, Fill<true, false>},
    {16391, "Replace Face Groups Inside By Quads (Randomly)", ofOne, Fill<true, true>},

    {15670, "By a Factor One", ofOne, Fit<true>, 1},
    {15671, "By a Factor Two", ofOne, Fit<true>, 2},
    {15672, "By a Factor Three", ofOne, Fit<true>, 3},
    {15673, "By a Factor One", ofOne, Fit<false>, 1},
    {15674, "By a Factor Two", ofOne, Fit<false>, 2},
    {15675, "By a Factor Three", ofOne, Fit<false>, 3},

    {504, "Add Bank 1 details", ofOne, Carve, 0},
    {505, "Add Bank 2 details", ofOne, Carve, 1},
    {506, "Add Bank 3 details", ofOne, Carve, 2},
    {507, "Add Bank 4 details", ofOne, Carve, 3},

    {15116, "Re-Center", ofOne, Recenter, 0},
    {15693, "Re-Center with Position", ofOne, Recenter, 1},
};

} // namespace

std::span<const Command> BankCommands() {
    return rows;
}
