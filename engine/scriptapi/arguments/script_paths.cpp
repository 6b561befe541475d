#include "engine/scriptapi/arguments/script_paths.h"

#include "engine/game/run_settings.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"

namespace {

ScriptFile FileBelow(const ScriptCall& call, std::string_view name, const std::string& folder) {
    return name.empty() ? ScriptFile() : ScriptFileAt(call, name, ResolvePath(name, folder));
}

} // namespace

ScriptFile ScriptPath(const ScriptCall& call, int argument) {
    return ScriptPathOf(call, call.Text(argument));
}

ScriptFile ScriptPathOf(const ScriptCall& call, std::string_view name) {
    return FileBelow(call, name, WorkFolder(call.session->project));
}

ScriptFile ProjectFilePath(const ScriptCall& call, int argument) {
    return FileBelow(call, call.Text(argument), ProjectFolder(call.session->project));
}

ScriptFile LoadPath(const ScriptCall& call, int argument) {
    const std::string& folder = RunShare<LoadFolder>(call).loadFolder;
    return FileBelow(call, call.Text(argument),
                     folder.empty() ? ProjectFolder(call.session->project) : folder);
}

ScriptFile ScriptFileAt(const ScriptCall& call, std::string_view name, std::string path) {
    const PackedFile* packed = FindPackedFile(CurrentScene(call), name);
    const bool hasFolder = name.find_first_of("/\\") != std::string_view::npos;
    if (packed != nullptr && hasFolder && packed->path != ToUtf8(name) && FileExists(path)) {
        packed = nullptr; // the game may have written this one itself
    }
    return {packed, std::move(path)};
}

std::optional<std::vector<uint8_t>> ReadScriptBytes(const ScriptFile& file) {
    if (file.packed != nullptr) {
        return std::vector<uint8_t>(file.packed->data.begin(), file.packed->data.end());
    }
    return ReadWholeFile(file.path);
}

std::optional<std::vector<uint8_t>> FindFileBytes(const ScriptCall& call, int argument,
                                                  const ScriptFile& file) {
    std::optional<std::vector<uint8_t>> bytes = ReadScriptBytes(file);
    if (!bytes) {
        call.Fail("Error file " + std::string(call.Text(argument)) + " not found.");
    }
    return bytes;
}
