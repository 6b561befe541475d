// Keywords that take objects from model files into the scene and the banks. They come in sequences:
//
//     IMPORT3D OPEN (models/chair.obj)      LOADBANK (2) OPEN (stone.3d)
//     IMPORT3D SET TEXTURES                 LOADBANK TOP
//     IMPORT3D GET (seat)                   LOADBANK GET (stone)
//     IMPORT3D CLOSE                        LOADBANK CLOSE

#include "engine/edit/core/workbench.h"
#include "engine/edit/files/bank_import.h"
#include "engine/edit/files/model_placing.h"
#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/bank_objects.h"
#include "platform/basics/text_numbers.h"
#include "platform/files/files.h"

namespace {

// The workbench's share: what a sequence keeps from line to line.
struct OpenedModel {
    std::string path;
    std::shared_ptr<ModelImport> model; // null: no sequence is open
    ModelImportOptions options = {
        .style = ImportStyle::Fetched, .importTextures = false, .shareOldSlots = true};
    int bank = 0;
    BankOrigin origin = BankOrigin::Centroid;
};

OpenedModel& Opened(Edit& edit) {
    return edit.bench.shares.Get<OpenedModel>();
}

Outcome NoOpenModel() {
    return Refused("No model file is open: the sequence must begin with OPEN.");
}

struct NameAndNumber {
    std::string name;
    int number = -1; // -1: none stands behind the name
};

// The name runs to the line's last parenthesis, so it may hold any of its own.
NameAndNumber ReadName(const KeywordCall& call, int firstWord) {
    std::string text;
    for (int i = firstWord; i < std::ssize(call.words); i++) {
        text += call.words[i] + " ";
    }
    const size_t close = text.rfind(')');
    if (!text.starts_with('(') || close == std::string::npos) {
        return {std::string(call.Word(firstWord))};
    }
    return {text.substr(1, close - 1), ParseInt(text.substr(close + 1), -1)};
}

Outcome ReadOpenedFile(Edit& edit) {
    OpenedModel& opened = Opened(edit);
    opened.model = nullptr;
    return Later(
        "Import...", ModelImport(),
        [path = opened.path, options = ReadingOptions(edit.bench, opened.options)](
            ModelImport& model, JobControl&) { model = ReadModelOrProject(path, options); },
        [](Edit& later, ModelImport& model) {
            if (!model.error.empty()) {
                return Refused(model.error);
            }
            Opened(later).model = std::make_shared<ModelImport>(std::move(model));
            return Done();
        });
}

Outcome Open(Edit& edit, std::string_view name, int bank, BankOrigin origin) {
    Opened(edit) = {
        .path = ResolvePath(name, edit.bench.projectFolder), .bank = bank, .origin = origin};
    return ReadOpenedFile(edit);
}

// Behind the name of IMPORTBANK's file may stand its bank.
Outcome OpenModel(Edit& edit, const KeywordCall& call) {
    const NameAndNumber file = ReadName(call, 0);
    const int bank = file.number >= 0 ? file.number : edit.bench.banks->bankChoice;
    return Open(edit, file.name, bank, BankOrigin::OfModel);
}

Outcome OpenForBank(Edit& edit, const KeywordCall& call) {
    if (call.Word(1) != "OPEN") {
        return Done();
    }
    return Open(edit, ReadName(call, 2).name, ParseInt(call.Name(0)), BankOrigin::Centroid);
}

template <bool ModelImportOptions::*option>
Outcome SetOption(Edit& edit) {
    Opened(edit).options.*option = true;
    return Done();
}

template <ImportStyle style>
Outcome SetStyle(Edit& edit) {
    Opened(edit).options.style = style;
    return Done();
}

Outcome SetPlace(Edit& edit, const KeywordCall& call) {
    Opened(edit).options.place = call.Point(0);
    return Done();
}

Outcome SetMatching(Edit& edit) {
    Opened(edit).options.nameMatching = true;
    return Opened(edit).model == nullptr ? NoOpenModel() : ReadOpenedFile(edit);
}

Outcome SetTop(Edit& edit) {
    Opened(edit).origin = BankOrigin::Top;
    return Done();
}

Outcome SelectName(Edit& edit, const KeywordCall& call) {
    if (Opened(edit).model == nullptr) {
        return NoOpenModel();
    }
    std::vector<ImportName>& names = Opened(edit).model->names;
    const NameAndNumber wanted = ReadName(call, 0);
    const auto first = names.begin() + std::clamp<ptrdiff_t>(wanted.number, 0, std::ssize(names));
    const auto found = std::ranges::find(first, names.end(), wanted.name, &ImportName::text);
    if (found == names.end()) {
        return Refused("The model has no object \"" + wanted.name + "\".");
    }
    found->selected = true;
    return Done();
}

// Else the names are collected, and imported together at the sequence's end.
bool FetchesAtOnce(const ModelImportOptions& options) {
    return options.style == ImportStyle::Fetched && !options.importMergeAll;
}

Outcome GetNode(Edit& edit, const KeywordCall& call) {
    const OpenedModel& opened = Opened(edit);
    if (opened.model == nullptr || !FetchesAtOnce(opened.options)) {
        return SelectName(edit, call);
    }
    SelectImportNames(*opened.model, {});
    const Outcome selected = SelectName(edit, call);
    if (!IsDone(selected)) {
        return selected;
    }
    // Cancelled work goes on for a while: the model is the sequence's again only after it.
    const std::shared_ptr<ModelImport> model = std::exchange(Opened(edit).model, nullptr);
    return Then(edit, Import3DWithTextures(edit, opened.path, model, opened.options),
                [model](Edit& later, Outcome outcome) {
                    SelectImportNames(*model, {});
                    Opened(later).model = model;
                    return outcome;
                });
}

Outcome CloseImport(Edit& edit) {
    const OpenedModel opened = std::exchange(Opened(edit), {});
    if (opened.model == nullptr) {
        return NoOpenModel();
    }
    return FetchesAtOnce(opened.options)
               ? Done()
               : Import3DWithTextures(edit, opened.path, opened.model, opened.options);
}

Outcome CloseBank(Edit& edit) {
    const OpenedModel opened = std::exchange(Opened(edit), {});
    if (opened.model == nullptr) {
        return NoOpenModel();
    }
    return ImportBankObjects(edit, opened.path, *opened.model, opened.bank, opened.origin);
}

Outcome GetBank(Edit& edit, const KeywordCall& call) {
    return StoreIntoBank(edit, call.Int(0));
}

constexpr Keyword rows[] = {
    {"IMPORT3D OPEN", OpenModel},
    {"IMPORT3D SET MERGE", SetOption<&ModelImportOptions::importMergeAll>},
    {"IMPORT3D SET TO", SetOption<&ModelImportOptions::importToAdded>, 0, "ADDED"},
    {"IMPORT3D SET TEXTURES", SetOption<&ModelImportOptions::importTextures>},
    {"IMPORT3D SET INDICES", SetOption<&ModelImportOptions::importPreserveIndices>},
    {"IMPORT3D SET MATCHING", SetMatching},
    {"IMPORT3D SET PLACE", SetPlace, 0, "X Y Z"},
    {"IMPORT3D SET CHOSEN", SetStyle<ImportStyle::Chosen>},
    {"IMPORT3D SET DROPPED", SetStyle<ImportStyle::Dropped>},
    {"IMPORT3D GET", GetNode},
    {"IMPORT3D CLOSE", CloseImport},
    {"IMPORTBANK OPEN", OpenModel, 0, "(FILE) BANK"},
    {"IMPORTBANK GET", SelectName, 0, "(NAME)"},
    {"IMPORTBANK CLOSE", CloseBank},
    {"LOADBANK", OpenForBank}, // also "LOADBANK TEX", which has no effect
    {"LOADBANK TOP", SetTop},
    {"LOADBANK GET", SelectName},
    {"LOADBANK CLOSE", CloseBank},
    {"GETBANK", GetBank},
};

} // namespace

std::span<const Keyword> ModelKeywords() {
    return rows;
}
