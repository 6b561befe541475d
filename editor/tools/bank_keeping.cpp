#include "editor/tools/bank_keeping.h"

#include <array>
#include <chrono>
#include <utility>

#include "editor/dialog_kit/known_files.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/bank_files.h"
#include "engine/edit/textures/stock_textures.h"
#include "engine/mesh/shape_hash.h"
#include "engine/session/game_run.h"
#include "platform/files/files.h"

namespace {

using Clock = std::chrono::steady_clock;

// The program's share: what this editor has read or written last.
struct KeptBanks {
    std::array<const Object3D*, bankCount> objects = {}; // they are only compared
    std::array<uint64_t, bankCount> shapes = {};
    std::array<bool, bankCount> failed = {}; // they aren't in their files yet
    std::array<KnownFile, bankCount> files = {};
    Clock::time_point nextTry = {};
    bool hasPlayed = false; // new objects may stand where old ones did
};

// Another editor may have stored an object there since. False: it can't be kept.
bool KeepBankOfOthers(EditorProgram& program, KnownFile& file, int bank) {
    if (!HasChangedSince(file) || FileSize(file.path) == 0) { // it was emptied
        return true;
    }
    const std::string folder =
        KeepReplacedFile(file.path, FolderOfReplaced(program.folders.backups));
    if (!folder.empty()) {
        file = KnowFile(file.path); // one copy is enough, however often the bank is tried again
        ShowMessageText(program, "Another editor had stored an object in bank " +
                                     std::to_string(bank + 1) + ". Its file is now in the folder " +
                                     folder);
    }
    return !folder.empty();
}

} // namespace

void ReadBankFiles(EditorProgram& program) {
    Workbench& bench = *CurrentSession(program).workbench;
    KeptBanks& kept = program.shares.Get<KeptBanks>();
    for (int bank = 0; auto& mesh : bench.banks->bankObjects) {
        kept.files[bank] = KnowFile(BankPath(program.folders.data, bank));
        std::map<int, StockTexture> textures;
        mesh = ReadStartBank(program.folders.data, program.folders.program, bank, textures);
        if (mesh != nullptr) {
            TakeTexturesOfStock(bench, *mesh, textures);
            kept.shapes[bank] = HashShape(*mesh);
        }
        kept.objects[bank++] = mesh.get();
    }
    FindStockTextures(CurrentScene(program), bench);
}

void WriteBankFiles(EditorProgram& program, bool isEnding) {
    Workbench& bench = *CurrentSession(program).workbench;
    KeptBanks& kept = program.shares.Get<KeptBanks>();
    if (CurrentSession(program).game->gameRunActive) { // those of hidden tabs rest without it
        kept.hasPlayed = true;
        return;
    }
    const bool hasPlayed = std::exchange(kept.hasPlayed, false);
    const bool triesAgain = isEnding || Clock::now() >= kept.nextTry;
    for (int bank = 0; bank < bankCount; bank++) {
        Object3D* mesh = bench.banks->bankObjects[bank].get();
        const bool isNew = std::exchange(kept.objects[bank], mesh) != mesh;
        const bool isLate = kept.failed[bank] && triesAgain;
        if (mesh == nullptr || (!isNew && !hasPlayed && !isLate)) {
            continue;
        }
        const uint64_t shape = HashShape(*mesh);
        const bool isChanged = std::exchange(kept.shapes[bank], shape) != shape;
        if (!isNew && !isChanged && !isLate) {
            continue;
        }
        const std::map<int, StockTexture> textures =
            TexturesOfStock(CurrentScene(program), bench, *mesh);
        kept.failed[bank] = !KeepBankOfOthers(program, kept.files[bank], bank) ||
                            !WriteObjectBank(program.folders.data, bank, *mesh, &textures);
        if (!kept.failed[bank]) {
            kept.files[bank] = KnowFile(BankPath(program.folders.data, bank));
            continue;
        }
        kept.nextTry = Clock::now() + std::chrono::seconds(5);
        if (isNew || isChanged) {
            ShowMessageText(program, "Bank " + std::to_string(bank + 1) +
                                         " could not be saved in " + program.folders.data);
        }
    }
}

bool EmptyBankFiles(EditorProgram& program) {
    KeptBanks& kept = program.shares.Get<KeptBanks>();
    bool areEmpty = true;
    for (int bank = 0; bank < bankCount; bank++) {
        if (KeepBankOfOthers(program, kept.files[bank], bank) &&
            EmptyBankFile(program.folders.data, bank)) {
            kept.files[bank] = KnowFile(BankPath(program.folders.data, bank));
        } else {
            areEmpty = false;
        }
    }
    return areEmpty;
}
