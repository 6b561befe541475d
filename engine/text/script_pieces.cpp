#include "engine/text/script_pieces.h"

#include <algorithm>

#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr std::string_view pieceMark = "==== ", partMark = "---- ";

std::string* StartPart(ScriptTemplate& parts, std::string_view name) {
    struct Part {
        std::string_view name;
        std::optional<std::string> ScriptTemplate::*text;
    };
    constexpr Part known[] = {
        {"cursor", &ScriptTemplate::cursorText},     {"inline", &ScriptTemplate::cursorText},
        {"OPEN", &ScriptTemplate::openText},         {"LOOP", &ScriptTemplate::loopText},
        {"CLOSE", &ScriptTemplate::closeText},       {"functions", &ScriptTemplate::functionsText},
        {"declarations", &ScriptTemplate::initText},
    };
    const auto* found = std::ranges::find(known, name, &Part::name);
    return found == std::end(known) ? nullptr : &(parts.*found->text).emplace();
}

} // namespace

std::vector<ScriptPiece> ParseScriptPieces(std::string_view text) {
    std::vector<ScriptPiece> pieces;
    std::string* part = nullptr; // of the last piece; null: the lines belong to none
    bool isInline = false;
    while (!text.empty()) {
        const size_t length = std::min(text.find('\n'), text.size());
        const std::string_view line = text.substr(0, length);
        text.remove_prefix(std::min(length + 1, text.size()));
        if (line.starts_with(pieceMark)) {
            const std::string_view name = line.substr(pieceMark.size());
            const size_t sign = name.find(" = ");
            pieces.push_back({std::string(name.substr(0, sign))});
            if (sign != name.npos) {
                pieces.back().sectionName = name.substr(sign + 3);
            }
            part = nullptr;
        } else if (line.starts_with(partMark) && !pieces.empty()) {
            const std::string_view name = line.substr(partMark.size());
            part = StartPart(pieces.back().parts, name);
            isInline = name == "inline";
        } else if (part != nullptr) {
            part->append(line).append(isInline ? "" : "\n");
        }
    }
    return pieces;
}

std::vector<ScriptPiece> ReadScriptPieces(std::string_view programFolder) {
    const std::string folder = JoinPath(programFolder, "script-pieces");
    std::vector<ScriptPiece> pieces;
    for (const FolderEntry& entry : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
        const std::string text = ReadTextFile(JoinPath(folder, entry.name)).value_or("");
        std::ranges::move(ParseScriptPieces(text), std::back_inserter(pieces));
    }
    return pieces;
}

std::optional<ScriptPiece> ReadScriptPiece(std::string_view programFolder, std::string_view name) {
    std::vector<ScriptPiece> pieces = ReadScriptPieces(programFolder);
    const auto found = std::ranges::find(pieces, name, &ScriptPiece::name);
    return found == pieces.end() ? std::nullopt : std::optional(std::move(*found));
}

std::optional<std::string> ReadScriptTemplate(std::string_view programFolder,
                                              std::string_view name) {
    return ReadTextFile(JoinPath(programFolder, "script-templates/" + std::string(name) + ".txt"));
}
