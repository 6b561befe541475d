// Opening files, and moving variables, lines, words and blocks through them.

#include "engine/game/run_shares.h"
#include "engine/script/gate.h"
#include "engine/script/parallel.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/files/file_handles.h"
#include "platform/basics/utf8.h"

namespace {

// Scripts hold the numbers: WRITE and READ.
constexpr int openForWriting = 1, openForReading = 2;

std::optional<SharedBytes> FindBytes(const ScriptCall& call, const GameFile& file) {
    const bool isCountable = file.packed != nullptr || FileSize(file.path).value_or(0) <= INT32_MAX;
    std::optional<SharedBytes> bytes = isCountable ? ReadGameFile(file) : std::nullopt;
    if (!bytes) {
        call.Fail("Error file \"" + file.path + "\"does not exist.");
    }
    return bytes;
}

// An error or a stop since the last call has ended a function, which may have left files half
// written.
void MarkHalfWritten(ScriptState& scripts, ScriptFiles& files) {
    if (scripts.hasBrokenRun.exchange(false)) {
        for (const auto& file : files.scriptFileTable) {
            if (file != nullptr) {
                file->isHalfWritten = !file->isLog;
            }
        }
    }
}

template <FileFinder find>
int32_t Open(ScriptCall& call) {
    FileOrMemoryStream file;
    if (call.Int(1) == openForWriting) {
        file.path = find(call).path;
        file.writing = std::make_unique<FileWriter>(file.path, Durability::Scratch);
        if (file.writing->Failed()) {
            return -1;
        }
        file.writer = MarkOfWriter(call.context);
    } else if (auto bytes =
                   call.Int(1) == openForReading ? FindBytes(call, find(call)) : std::nullopt) {
        file.reading.data = *bytes;
    } else {
        return -1;
    }
    ScriptFiles& files = RunShare<ScriptFiles>(call);
    MarkHalfWritten(call.context.state, files); // not this one
    auto& table = files.scriptFileTable;
    const auto place = std::find(table.begin(), table.end(), nullptr);
    const auto number = static_cast<int32_t>(place - table.begin());
    if (number == maximumScriptFiles) {
        return -1;
    }
    file.isBelowOlder = place != table.end();
    if (!file.isBelowOlder) {
        table.emplace_back();
    }
    table[number] = std::make_unique<FileOrMemoryStream>(std::move(file));
    return number;
}

// One of nine that no file has, neither the user's nor of an earlier stop. Empty: there is none.
std::string FreeNameOfOld(const std::string& path) {
    for (int i = 1; i <= 9; i++) {
        std::string name = path + ".old" + (i > 1 ? std::to_string(i) : "");
        if (!FileExists(name)) {
            return name;
        }
    }
    return {};
}

// Before the file replaces its old version.
void KeepIfHalfReplaced(const ScriptState& scripts, ScriptFiles& files,
                        const FileOrMemoryStream& file) {
    if (!file.isHalfWritten) {
        files.halfReplaced.erase(file.path);
    } else if (file.writing != nullptr && files.halfReplaced.insert(file.path).second &&
               FileExists(file.path)) {
        const std::string old = FreeNameOfOld(file.path);
        PrintScriptDebug(scripts, KeepFileAs(file.path, old)
                                      ? file.path + " may be half written. What it was is in " + old
                                      : file.path + " may be half written.");
    }
}

int32_t Close(ScriptCall& call) {
    FileOrMemoryStream* file = FindFile(call);
    if (file == nullptr) {
        return -1;
    }
    ScriptFiles& files = RunShare<ScriptFiles>(call);
    MarkHalfWritten(call.context.state, files);
    KeepIfHalfReplaced(call.context.state, files, *file);
    const bool isSaved = FinishFile(*file);
    auto& table = files.scriptFileTable;
    if (file->isBelowOlder || HasScriptThreads(call.context.state)) {
        table[call.Int(0)] = nullptr;
    } else {
        table.erase(table.begin() + call.Int(0));
    }
    while (!table.empty() && table.back() == nullptr) {
        table.pop_back();
    }
    return isSaved ? 0 : -1;
}

int32_t GetSize(ScriptCall& call) {
    const FileOrMemoryStream* file = FindFile(call);
    return file != nullptr ? static_cast<int32_t>(file->reading.data.size()) : -1;
}

int32_t ReadWholeText(ScriptCall& call) {
    const std::optional<SharedBytes> bytes = FindBytes(call, FileInWorkFolder(call));
    if (!bytes) {
        return -1;
    }
    CopyAtMost(NamedText(call, 1), *bytes);
    return static_cast<int32_t>(bytes->size());
}

// ---- What is done with an open file and the variable that the second argument names

template <void (*work)(const ScriptCall&, FileOrMemoryStream&)>
int32_t WithFile(ScriptCall& call) {
    FileOrMemoryStream* file = FindFile(call);
    if (file == nullptr) {
        return -1;
    }
    work(call, *file);
    return 0;
}

bool NamesText(const ScriptCall& call) {
    return NamedVariable(call, 1).kind == ScriptKind::String;
}

std::span<uint8_t> TextBytes(const ScriptCall& call, size_t most = SIZE_MAX) {
    const std::span<uint8_t> bytes = NamesText(call) ? NamedBytes(call, 1) : std::span<uint8_t>();
    return bytes.first(std::min(most, bytes.size()));
}

void Seek(const ScriptCall& call, FileOrMemoryStream& file) {
    if (call.Int(1) < 0) {
        return;
    }
    file.reading.position = std::min(ByteCount(call.Int(1)), file.reading.data.size());
    if (file.writing != nullptr) {
        file.writing->Seek(call.Int(1));
    }
}

// Lines and words may come from other programs, which write UTF-8.
template <std::string_view (*read)(FileOrMemoryStream&)>
void ReadOuterText(const ScriptCall& call, FileOrMemoryStream& file) {
    if (NamesText(call)) {
        PutText(NamedText(call, 1), ToScriptText(WithoutUtf8Mark(read(file))));
    }
}

template <uint8_t... ending>
void WriteText(const ScriptCall& call, FileOrMemoryStream& file) {
    if (NamesText(call)) {
        const std::span<uint8_t> bytes = TextBytes(call);
        WriteToFile(file, {bytes.begin(), std::ranges::find(bytes, 0)});
        WriteToFile(file, std::array{ending...});
    }
}

void ReadVariable(const ScriptCall& call, FileOrMemoryStream& file) {
    NamesText(call) ? PutText(NamedText(call, 1), ScriptFileReadString(file))
                    : FileOrMemoryRead(file, NamedBytes(call, 1));
}

void WriteVariable(const ScriptCall& call, FileOrMemoryStream& file) {
    NamesText(call) ? WriteText<0>(call, file) : WriteToFile(file, NamedBytes(call, 1));
}

// What doesn't fit into the string is passed over, so that the rest of the file stays in step.
void ReadBlock(const ScriptCall& call, FileOrMemoryStream& file) {
    if (NamesText(call)) {
        const size_t size = std::min(ByteCount(call.Int(2)), BytesLeft(file.reading));
        const size_t end = file.reading.position + size;
        FileOrMemoryRead(file, TextBytes(call, size));
        file.reading.position = end;
    }
}

void WriteBlock(const ScriptCall& call, FileOrMemoryStream& file) {
    WriteToFile(file, TextBytes(call, ByteCount(call.Int(2))));
}

// What OPEN leaves open is a log, which no later error leaves half written.
void MarkLogs(Session& session) {
    ScriptFiles& files = RunShare<ScriptFiles>(session);
    MarkHalfWritten(*session.script, files);
    for (const auto& file : files.scriptFileTable) {
        if (file != nullptr) {
            file->isLog = !file->isHalfWritten && file->writer == nullptr;
        }
    }
}

// They replace the old ones as soon as the game's share ends.
void KeepHalfReplacedFiles(Session& session) {
    ScriptFiles& files = RunShare<ScriptFiles>(session);
    MarkHalfWritten(*session.script, files);
    for (const auto& file : files.scriptFileTable) {
        if (file != nullptr) {
            KeepIfHalfReplaced(*session.script, files, *file);
        }
    }
}

constexpr ScriptHandler handlers[] = {
    {"fileOpen", Open<FileInWorkFolder>},
    {"fileOpenPath", Open<FileAtPath>},
    {"fileOpenTemporary", Open<FileInTemporaryFolder>},
    {"fileClose", Close},
    {"fileSize", GetSize},
    {"fileReadText", ReadWholeText},
    {"fileSeek", WithFile<Seek>},
    {"fileRead", WithFile<ReadVariable>},
    {"fileWrite", WithFile<WriteVariable>},
    {"fileGetS", WithFile<ReadOuterText<ScriptFileGets>>},
    {"fileScan", WithFile<ReadOuterText<ScriptFileScan>>},
    {"filePutS", WithFile<WriteText<'\r', '\n'>>},
    {"blockRead", WithFile<ReadBlock>},
    {"blockWrite", WithFile<WriteBlock>},
};

} // namespace

void BindFilesFileFunctions(Session& session) {
    AddGameHook(session, GameMoment::Opened, MarkLogs);
    AddGameHook(session, GameMoment::Stop, KeepHalfReplacedFiles);
    BindHandlers(session, handlers);
}
