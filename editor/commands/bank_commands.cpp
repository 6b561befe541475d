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
#include "engine/scene/scene_record.h"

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
    {254, "Get Object 1 from Selected", Needs::Object | Needs::NoModule, UseBank<StoreIntoBank>, 0},
    {258, "Get Object 2 from Selected", Needs::Object | Needs::NoModule, UseBank<StoreIntoBank>, 1},
    {259, "Get Object 3 from Selected", Needs::Object | Needs::NoModule, UseBank<StoreIntoBank>, 2},
    {260, "Get Object 4 from Selected", Needs::Object | Needs::NoModule, UseBank<StoreIntoBank>, 3},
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

    {307, "Replace Object Bank 1", Needs::Object | Needs::NoModule, Replace<ReplaceHeight::Same>, 0,
     "replace with bank1"},
    {308, "Replace Object Bank 2", Needs::Object | Needs::NoModule, Replace<ReplaceHeight::Same>, 1,
     "replace with bank2"},
    {309, "Replace Object Bank 3", Needs::Object | Needs::NoModule, Replace<ReplaceHeight::Same>, 2,
     "replace with bank3"},
    {310, "Replace Object Bank 4", Needs::Object | Needs::NoModule, Replace<ReplaceHeight::Same>, 3,
     "replace with bank4"},
    {15580, "Replace by Replicate", Needs::Object, Replace<ReplaceHeight::Same>, replicate},
    {15715, "Replace by Replicate (Up)", Needs::Object, Replace<ReplaceHeight::Top>, replicate},
    {15716, "Replace by Replicate (Down)", Needs::Object, Replace<ReplaceHeight::Bottom>,
     replicate},
    {549, "Replace by Bounded Grid of Bank1",
     Needs::WorldObject | Needs::SingleSelection | Needs::NoModule | Does::ChangeObjects,
     ReplaceByBankGrid},

    {15696, "With Bank 1", ofOne | Needs::NoModule, ReplaceTaggedFaces, 0, "replace faces"},
    {15697, "With Bank 2", ofOne | Needs::NoModule, ReplaceTaggedFaces, 1, "replace faces"},
    {15698, "With Bank 3", ofOne | Needs::NoModule, ReplaceTaggedFaces, 2, "replace faces"},
    {15699, "With Bank 4", ofOne | Needs::NoModule, ReplaceTaggedFaces, 3, "replace faces"},
    {16200, "With Replicate", ofOne, ReplaceTaggedFaces, replicate},
    {16201, "With Bank 1", ofOne | Needs::NoModule, ReplaceGroups, 0, "replace faces"},
    {16202, "With Bank 2", ofOne | Needs::NoModule, ReplaceGroups, 1, "replace faces"},
    {16203, "With Bank 3", ofOne | Needs::NoModule, ReplaceGroups, 2, "replace faces"},
    {16204, "With Bank 4", ofOne | Needs::NoModule, ReplaceGroups, 3, "replace faces"},
    {16205, "With Replicate", ofOne | Needs::NoModule, ReplaceGroups, replicate, "replace faces"},
    {16206, "With Bank 1", ofOne | Needs::NoModule, ReplaceStrips, 0, "replace faces"},
    {16207, "With Bank 2", ofOne | Needs::NoModule, ReplaceStrips, 1, "replace faces"},
    {16208, "With Bank 3", ofOne | Needs::NoModule, ReplaceStrips, 2, "replace faces"},
    {16209, "With Bank 4", ofOne | Needs::NoModule, ReplaceStrips, 3, "replace faces"},
    {16210, "With Replicate", ofOne | Needs::NoModule, ReplaceStrips, replicate, "replace faces"},
    {16250, "With Bank 1", ofOne | Needs::NoModule, ReplaceTaggedQuads, 0, "replace quads"},
    {16251, "With Bank 2", ofOne | Needs::NoModule, ReplaceTaggedQuads, 1, "replace quads"},
    {16252, "With Bank 3", ofOne | Needs::NoModule, ReplaceTaggedQuads, 2, "replace quads"},
    {16253, "With Bank 4", ofOne | Needs::NoModule, ReplaceTaggedQuads, 3, "replace quads"},
    {16254, "With Replicate", ofOne | Needs::NoModule, ReplaceTaggedQuads, replicate,
     "replace quads"},
    {16388, "Replace Face Groups Inside By Replicate", ofOne | Needs::NoModule, Fill<false, false>,
     0, "replace inside"},
    {16389, "Replace Face Groups Inside By Replicate (Randomly)", ofOne | Needs::NoModule,
     Fill<false, true>, 0, "replace inside"},
    {16390, "Replace Face Groups Inside By Quads", ofOne | Needs::NoModule, Fill<true, false>, 0,
     "replace inside"},
    {16391, "Replace Face Groups Inside By Quads (Randomly)", ofOne | Needs::NoModule,
     Fill<true, true>, 0, "replace inside"},

    {15670, "By a Factor One", ofOne | Needs::NoModule | Does::ChangeObjects, Fit<true>, 1,
     "populate replicates"},
    {15671, "By a Factor Two", ofOne | Needs::NoModule | Does::ChangeObjects, Fit<true>, 2,
     "populate replicates"},
    {15672, "By a Factor Three", ofOne | Needs::NoModule | Does::ChangeObjects, Fit<true>, 3,
     "populate replicates"},
    {15673, "By a Factor One", ofOne | Needs::NoModule | Does::ChangeObjects, Fit<false>, 1,
     "populate replicates"},
    {15674, "By a Factor Two", ofOne | Needs::NoModule | Does::ChangeObjects, Fit<false>, 2,
     "populate replicates"},
    {15675, "By a Factor Three", ofOne | Needs::NoModule | Does::ChangeObjects, Fit<false>, 3,
     "populate replicates"},

    {504, "Add Bank 1 details", ofOne | Needs::NoModule, Carve, 0, "procedural mesh with bank1"},
    {505, "Add Bank 2 details", ofOne | Needs::NoModule, Carve, 1, "procedural mesh with bank2"},
    {506, "Add Bank 3 details", ofOne | Needs::NoModule, Carve, 2, "procedural mesh with bank3"},
    {507, "Add Bank 4 details", ofOne | Needs::NoModule, Carve, 3, "procedural mesh with bank4"},

    {15116, "Re-Center", ofOne | Needs::NoModule | Does::MoveObjects, Recenter, 0,
     "recenter to vertices"},
    {15693, "Re-Center with Position", ofOne | Needs::NoModule | Does::MoveObjects, Recenter, 1,
     "recenter to vertices"},
};

} // namespace

std::span<const Command> BankCommands() {
    return rows;
}
