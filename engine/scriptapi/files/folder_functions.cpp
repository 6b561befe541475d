// The work folder, the names of files, and files as wholes.

#include "engine/game/run_settings.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/files/file_handles.h"
#include "platform/basics/utf8.h"

namespace {

// ---- Folders. Scripts get their paths as the system spells them, in UTF-8.

int32_t ChangeWorkFolder(ScriptCall& call) {
    if (std::string folder = ScriptPath(call, 0).path; !folder.empty()) {
        call.session->project.workFolder = std::move(folder);
    }
    return 0;
}

int32_t ChangeAllFolders(ScriptCall& call) {
    ChangeWorkFolder(call);
    ThreadShare<LoadFolder>(call).loadFolder = call.session->project.workFolder;
    return 0;
}

int32_t MakeFolderInWorkFolder(ScriptCall& call) {
    return MakeFolder(FileInWorkFolder(call).path) ? 0 : -1;
}

int32_t GetWorkFolder(ScriptCall& call) {
    call.SetText(0, ToScriptText(WorkFolder(call.session->project)));
    return 0;
}

int32_t GetProgramFolder(ScriptCall& call) {
    call.SetText(0, ToScriptText(call.session->folders.program));
    return 0;
}

int32_t ChooseTemporaryFolder(ScriptCall& call) {
    const std::string folder = ResolvePath(JoinPath(call.session->folders.data, call.Text(0)));
    RunShare<ScriptFiles>(call).scriptTemporaryFolder = folder;
    return MakeFolder(folder) ? 0 : -1;
}

// A share of the session.
struct SwapFolder {
    std::optional<TemporaryFolder> swapFolder;
};

int32_t GetTemporaryFileName(ScriptCall& call) {
    std::optional<TemporaryFolder>& folder = SessionShare<SwapFolder>(call).swapFolder;
    if (!folder) {
        folder.emplace(call.session->folders.cache);
    }
    call.SetText(0, ToScriptText(folder->Path() + "/" + ToUtf8(call.Text(1))));
    return 0;
}

int32_t ListFiles(ScriptCall& call) {
    const ScriptKind kind = NamedVariable(call, 1).kind;
    if (kind == ScriptKind::None) {
        return call.Fail("Error in scan format variables.");
    }
    const std::span<char> names = NamedText(call, 1);
    const size_t size = ByteCount(call.Int(2));
    size_t count = 0;
    for (const FolderEntry& entry :
         ListFolder(WorkFolder(call.session->project)).value_or(std::vector<FolderEntry>())) {
        if (!entry.isFolder && FileExtensionUpper(entry.name) == call.Text(0) && size > 0 &&
            count * size < names.size()) {
            const std::span<char> room = names.subspan(count++ * size);
            PutText(room.first(std::min(size, room.size())), ToScriptText(entry.name));
        }
    }
    return static_cast<int32_t>(count);
}

// ---- Names

size_t StartOfFilePart(std::string_view path) {
    return path.rfind('/') + 1; // 0 without a slash
}

int32_t AddExtension(ScriptCall& call) {
    const std::string name(call.Text(0));
    if (name.find('.', StartOfFilePart(name)) == std::string::npos) {
        call.SetText(0, name + "." + std::string(call.Text(1)));
    }
    return 0;
}

int32_t KeepFilePart(ScriptCall& call) {
    call.SetText(0, call.Text(0).substr(StartOfFilePart(call.Text(0))));
    return 0;
}

template <bool givesFolder>
int32_t SplitPath(ScriptCall& call) {
    std::string path(call.Text(0));
    std::ranges::replace(path, '\\', '/');
    const size_t start = StartOfFilePart(path);
    call.SetText(1,
                 givesFolder ? path.substr(0, std::max<size_t>(start, 1) - 1) : path.substr(start));
    return 0;
}

// ---- Files

// Files of the system tell no size or that of a page, whatever they hold.
int64_t LengthOnDisk(const std::string& path) {
    constexpr int64_t page = 4096;
    const int64_t told = FileSize(path).value_or(-1);
    const auto bytes = told == 0 || told == page ? ReadWholeFile(path) : std::nullopt;
    return bytes ? std::ssize(*bytes) : told;
}

template <FileFinder find>
int32_t GetLength(ScriptCall& call) {
    const GameFile file = find(call);
    const int64_t length =
        file.packed != nullptr ? std::ssize(file.packed->data) : LengthOnDisk(file.path);
    return static_cast<int32_t>(std::min<int64_t>(length, INT32_MAX));
}

GameFile FileOnDisk(const ScriptCall& call) {
    return {.path = ScriptPath(call, 0).path};
}

int32_t IsFile(ScriptCall& call) {
    return GameFileExists(FileAtPath(call));
}

int32_t CopyTo(const ScriptCall& call, const std::string& target) {
    const GameFile source = FileAtPath(call);
    const bool isCopied = source.packed != nullptr ? SaveWholeFile(target, source.packed->data)
                                                   : CopyFileTo(source.path, target);
    if (isCopied) {
        MarkAsWrittenByGame(target);
    }
    return isCopied ? 0 : -1;
}

int32_t Copy(ScriptCall& call) {
    return CopyTo(call, ScriptPath(call, 1).path);
}

int32_t CopyIntoWorkFolder(ScriptCall& call) {
    return CopyTo(
        call, JoinPath(WorkFolder(call.session->project), FileNameOfPath(FileAtPath(call).path)));
}

int32_t PackFile(ScriptCall& call) {
    const std::string path = FileAtPath(call).path;
    const std::string name = StoredPathOf({ToUtf8(call.Text(0)), {}});
    if (FindPackedFile(CurrentScene(call), name) != nullptr) {
        return FileExists(path) ? 0 : -1;
    }
    const std::optional<SharedBytes> bytes = ReadFileToPack(path);
    if (!bytes) {
        return -1;
    }
    std::vector<PackedFile>& files = CurrentScene(call).packedFiles;
    NoteFileBeside(files.emplace_back(PackedFile{name, *bytes}),
                   ProjectFolder(call.session->project));
    call.session->project.hasChanges = true;
    return 1;
}

constexpr ScriptHandler handlers[] = {
    {"chdir", ChangeWorkFolder},
    {"setCurrentPath", ChangeAllFolders},
    {"mkdir", MakeFolderInWorkFolder},
    {"getdir", GetWorkFolder},
    {"getBrackfenDir", GetProgramFolder},
    {"fileTemporary", ChooseTemporaryFolder},
    {"temporaryFilename", GetTemporaryFileName},
    {"listdirString", ListFiles},
    {"filenameExtension", AddExtension, Gate::Free},
    {"filenameRelative", KeepFilePart, Gate::Free},
    // Games rely on these two doing the opposite of what their names say.
    {"getDirectoryFromPath", SplitPath<false>, Gate::Free},
    {"getFileFromPath", SplitPath<true>, Gate::Free},
    {"fileExists", GetLength<FileInWorkFolder>},
    {"fullPathFileExist", GetLength<FileOnDisk>},
    {"temporaryFileExists", GetLength<FileInTemporaryFolder>},
    {"isAFile", IsFile},
    {"copyFile", Copy},
    {"importFile", CopyIntoWorkFolder},
    {"insideAddFile", PackFile},
};

} // namespace

void BindFilesFolderFunctions(Session& session) {
    BindHandlers(session, handlers);
    KeepForEachThread(
        session,
        [](Session & its) -> auto& { return RunShare<ScriptFiles>(its).scriptTemporaryFolder; });
}
