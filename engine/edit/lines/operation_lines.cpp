#include "engine/edit/lines/operation_lines.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/transforming.h"
#include "engine/scene/link_points.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/updating/scene_update.h"
#include "platform/basics/text_numbers.h"

namespace {

// The operations that a line "UNDO" behind them takes back, by their first word or two.
constexpr std::string_view removablePhrases[] = {
    "BOOLEAN ADD",     "BOOLEAN SUB", "OPTIMIZE",       "MERGE",  "MERGEADDED", "INVNORMALS",
    "CENTERED",        "TESSELATE",   "TESSELATEROUND", "LINEAR", "DUPLICATE",  "FACES DEL",
    "FACES TESSELATE", "ROT X",       "ROT Y",          "ROT Z",  "SCALE MUL",  "DELETE",
    "APPLY",           "TPOSX",       "TNEGX",          "TPOSY",  "TNEGY",      "TPOSZ",
    "TNEGZ",           "RPOSX",       "RNEGX",          "RPOSY",  "RNEGY",      "RPOSZ",
    "RNEGZ",           "SPOSX",       "SNEGX",          "SPOSY",  "SNEGY",      "SPOSZ",
    "SNEGZ",           "ATTR"};

std::string StripLineControls(std::string_view line) {
    std::string stripped(line);
    std::erase_if(stripped, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
    return stripped;
}

bool BeginsWithPhrase(std::string_view line, std::string_view phrase) {
    return line.starts_with(phrase) && (line.size() == phrase.size() || line[phrase.size()] == ' ');
}

// The row with the longest phrase that the line begins with; null: there is none.
const Keyword* FindKeyword(std::string_view line) {
    const Keyword* found = nullptr;
    for (const Keyword& keyword : AllKeywords()) {
        if (BeginsWithPhrase(line, keyword.phrase)) {
            found = &keyword; // a longer phrase is sorted behind its beginning
        }
    }
    return found;
}

// Tells how a line with this first word goes on, if any does.
Outcome RefuseUnknownLine(const std::string& firstWord) {
    std::string phrases;
    for (const Keyword& keyword : AllKeywords()) {
        if (BeginsWithPhrase(keyword.phrase, firstWord)) {
            phrases += (phrases.empty() ? "" : ", ") + std::string(keyword.phrase);
        }
    }
    return Refused(phrases.empty() ? "There is no operation \"" + firstWord + "\"."
                                   : "The line must begin with one of: " + phrases + ".");
}

// The line stands in the journal already: what its operation would write there is left out.
Outcome RunUnwritten(Edit& edit, const Operation& operation) {
    OperationJournal* journal = std::exchange(edit.journal, nullptr);
    Outcome outcome = operation(edit);
    edit.journal = journal;
    if (outcome.kind == OutcomeKind::Later) {
        outcome.work.place = [place = std::move(outcome.work.place)](Edit& later) {
            return RunUnwritten(later, place);
        };
    }
    return outcome;
}

// What a line draws by chance begins at its number "SEED". One that has none gets it here, so that
// a replay draws the same. Numbers before it that are missing stay open.
void AddSeed(Edit& edit, const Keyword& keyword, std::vector<std::string>& words,
             std::string& line) {
    const std::vector<std::string> arguments = SplitCommandWords(keyword.arguments);
    const auto place = std::ranges::find(arguments, "SEED") - arguments.begin();
    const auto isNumber = [](const std::string& word) { return ParseInt(word, -2) != -2; };
    const auto end = std::ranges::find_if_not(words, isNumber);
    if (place == std::ssize(arguments) || end - words.begin() > place) {
        return;
    }
    std::vector<std::string> missing(place - (end - words.begin()), "-1");
    missing.push_back(std::to_string(NextRandom(edit.bench.random)));
    words.insert(end, missing.begin(), missing.end());
    line = keyword.phrase;
    for (const std::string& word : words) {
        line += " " + word;
    }
}

// Steps that move path keys or the shape path aren't done again by a replay, which keeps both.
bool IsForReplay(const Edit& edit, const Keyword& keyword) {
    constexpr size_t stepLength = 5; // TPOSX
    const std::string_view direction = keyword.phrase.substr(1, 3);
    const bool isStep =
        keyword.phrase.size() == stepLength && (direction == "POS" || direction == "NEG");
    // Nor does one make plants.
    const bool isForPlant = edit.scene.vegetalEditMode && !edit.scene.lightEditMode &&
                            (isStep || keyword.phrase == "DELETE" || keyword.phrase == "SELECTED");
    return !isForPlant &&
           (!isStep || edit.bench.shares.Get<StepMode>().target == StepTarget::Selection);
}

bool IsRemovable(std::string_view line) {
    const std::string stripped = StripLineControls(line);
    return std::ranges::any_of(removablePhrases, [&](std::string_view phrase) {
        return BeginsWithPhrase(stripped, phrase);
    });
}

} // namespace

Outcome ExecuteOperationCommand(Edit& edit, std::string_view line) {
    std::string stripped = StripLineControls(line);
    std::vector<std::string> words = SplitCommandWords(stripped);
    const Keyword* keyword = FindKeyword(stripped);
    if (keyword == nullptr) {
        return RefuseUnknownLine(words.front());
    }
    words.erase(words.begin(), words.begin() + 1 + std::ranges::count(keyword->phrase, ' '));
    AddSeed(edit, *keyword, words, stripped);
    const KeywordCall call = {std::move(words), keyword->level};
    if (IsForReplay(edit, *keyword)) {
        JournalLine(edit, stripped);
    }
    return RunUnwritten(edit, [&](Edit& unwritten) { return keyword->run(unwritten, call); });
}

bool NamesOperation(std::string_view line) {
    return FindKeyword(StripLineControls(line)) != nullptr;
}

std::vector<std::string> RunOperationLines(Edit& edit, std::span<const std::string> lines) {
    const ScopedValue style(edit.bench.primitiveStyle, 0); // the user's own comes back
    const ScopedValue steps(edit.bench.shares.Get<StepMode>().target, StepTarget::Selection);
    std::vector<std::string> refusals;
    for (const std::string& line : lines) {
        edit.answers.clear();
        const LinkPoints linkPoints = NoteLinkPoints(edit.scene);
        Outcome outcome =
            RunToEnd(edit, [&](Edit& one) { return ExecuteOperationCommand(one, line); });
        KeepLinkPoints(edit.scene, linkPoints);
        if (outcome.kind == OutcomeKind::Refused) {
            refusals.push_back(line + ": " + outcome.message);
        }
        UpdateSceneMeasures(edit.scene); // as when the user gives one command after the other
    }
    return refusals;
}

Outcome ReplayOperationJournal(Edit& edit) {
    constexpr size_t shownRefusals = 10;
    if (edit.journal == nullptr || edit.journal->empty()) {
        return NothingToDo();
    }
    OperationJournal lines = *edit.journal;
    CompactOperationJournal(lines);

    SceneRecord& scene = edit.scene;
    const SceneSelection selection = scene; // before its objects go
    // No line would bring textures or data files back.
    ClearSceneObjects(scene, {.textures = false, .packedFiles = false});
    static_cast<SceneSelection&>(scene) = {};
    edit.bench.fullBooleanOption = false;
    // So that the user's choice stands again after the last line that toggles it.
    edit.bench.ghostOption ^= std::ranges::count(lines, "GHOST") % 2 == 1;
    // Lines that add points to the path have done so for the user already.
    const auto path =
        std::tuple(edit.bench.shapePath, edit.bench.shapePathSelection, edit.bench.shapeBackup);
    Edit unwritten = {scene, edit.bench};
    const std::vector<std::string> refusals = RunOperationLines(unwritten, lines);
    scene.faceSelectMode = scene.vertexSelectMode = scene.lightEditMode = scene.superRender = false;
    scene.currentGroup = selection.currentGroup;
    scene.groupSelections = selection.groupSelections;
    std::tie(edit.bench.shapePath, edit.bench.shapePathSelection, edit.bench.shapeBackup) = path;

    if (refusals.empty()) {
        return Done();
    }
    std::string report = std::to_string(refusals.size()) + " of " + std::to_string(lines.size()) +
                         " lines could not be done again. \"Undo\" brings the scene back.\n";
    for (size_t i = 0; i < std::min(refusals.size(), shownRefusals); i++) {
        report += "\n" + refusals[i];
    }
    return DoneWithMessage(report);
}

std::vector<std::string> SplitCommandWords(std::string_view line) {
    std::vector<std::string> words(1);
    int depth = 0;
    for (const char c : StripLineControls(line)) {
        if (c == ' ' && depth <= 0) {
            words.emplace_back();
            depth = 0;
        } else {
            words.back() += c;
            depth += c == '(' ? 1 : c == ')' ? -1 : 0;
        }
    }
    if (words.size() > 1 && words.back().empty()) {
        words.pop_back();
    }
    for (std::string& word : words) {
        word = UnescapeJournalText(word);
    }
    return words;
}

void CompactOperationJournal(OperationJournal& journal) {
    OperationJournal kept;
    for (size_t i = 0; i < journal.size(); i++) {
        if (i + 1 < journal.size() && journal[i + 1] == "UNDO" && IsRemovable(journal[i])) {
            i++;
        } else {
            kept.push_back(std::move(journal[i]));
        }
    }
    journal = std::move(kept);
}
