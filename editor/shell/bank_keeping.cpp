#include "editor/shell/bank_keeping.h"

#include <algorithm>
#include <array>
#include <utility>

#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/bank_files.h"
#include "engine/session/game_run.h"
#include "platform/basics/hash.h"

namespace {

// The program's share: what this editor has read or written last.
struct KeptBanks {
    std::array<const Object3D*, bankCount> objects = {}; // they are only compared
    std::array<uint64_t, bankCount> contents = {};
    bool hasPlayed = false; // new objects may stand where old ones did
};

uint64_t ContentsOf(const Object3D* mesh) {
    return mesh != nullptr ? HashBytes(BytesOfObjectBank(*mesh)) : 0;
}

} // namespace

void ReadBankFiles(EditorProgram& program) {
    KeptBanks& kept = program.shares.Get<KeptBanks>();
    for (int bank = 0; auto& mesh : CurrentSession(program).workbench->banks->bankObjects) {
        mesh = ReadStartBank(program.folders.data, program.folders.program, bank);
        kept.objects[bank] = mesh.get();
        kept.contents[bank++] = ContentsOf(mesh.get());
    }
}

void WriteBankFiles(EditorProgram& program) {
    KeptBanks& kept = program.shares.Get<KeptBanks>();
    const auto plays = [](const auto& tab) { return tab->session->game->gameRunActive; };
    if (std::ranges::any_of(program.tabs.tabs, plays)) {
        kept.hasPlayed = true;
        return;
    }
    const bool hasPlayed = std::exchange(kept.hasPlayed, false);
    for (int bank = 0; const auto& mesh : CurrentSession(program).workbench->banks->bankObjects) {
        const bool isNew = std::exchange(kept.objects[bank], mesh.get()) != mesh.get();
        if (isNew || hasPlayed) {
            const uint64_t contents = ContentsOf(mesh.get());
            const bool isChanged = std::exchange(kept.contents[bank], contents) != contents;
            if (mesh != nullptr && (isNew || isChanged) &&
                !WriteObjectBank(program.folders.data, bank, *mesh)) {
                ShowMessageText(program, "Bank " + std::to_string(bank + 1) +
                                             " could not be saved in " + program.folders.data);
            }
        }
        bank++;
    }
}
