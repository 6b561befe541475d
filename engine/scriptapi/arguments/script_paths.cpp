#include "engine/scriptapi/arguments/script_paths.h"

#include "engine/game/run_settings.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "platform/files/files.h"

namespace {

GameFile FileBelow(const ScriptCall& call, std::string_view name, const std::string& folder) {
    return name.empty() ? GameFile() : ScriptFileAt(call, name, ResolvePath(name, folder));
}

} // namespace

GameFile ScriptPath(const ScriptCall& call, int argument) {
    return ScriptPathOf(call, call.Text(argument));
}

GameFile ScriptPathOf(const ScriptCall& call, std::string_view name) {
    return FileBelow(call, name, WorkFolder(call.session->project));
}

GameFile ProjectFilePath(const ScriptCall& call, int argument) {
    return FileBelow(call, call.Text(argument), ProjectFolder(call.session->project));
}

GameFile LoadPath(const ScriptCall& call, int argument) {
    const std::string& folder = ThreadShare<LoadFolder>(call).loadFolder;
    return FileBelow(call, call.Text(argument),
                     folder.empty() ? ProjectFolder(call.session->project) : folder);
}

GameFile ScriptFileAt(const ScriptCall& call, std::string_view name, std::string path) {
    return FindGameFile(*call.session, CurrentScene(call), name, std::move(path));
}

std::optional<std::vector<uint8_t>> ReadScriptBytes(const GameFile& file) {
    if (file.packed != nullptr) {
        return std::vector<uint8_t>(file.packed->data.begin(), file.packed->data.end());
    }
    return ReadWholeFile(file.path);
}

std::optional<std::vector<uint8_t>> FindFileBytes(const ScriptCall& call, int argument,
                                                  const GameFile& file) {
    std::optional<std::vector<uint8_t>> bytes = ReadScriptBytes(file);
    if (!bytes) {
        call.Fail("Error file " + std::string(call.Text(argument)) + " not found.");
    }
    return bytes;
}

bool ReadScriptPicture(const GameFile& file, ImageBuffer& picture,
                       bool (*load)(std::string_view, ImageBuffer&, int)) {
    return file.packed != nullptr ? DecodeAnyPicture(file.packed->data, picture)
                                  : load(file.path, picture, 0);
}
