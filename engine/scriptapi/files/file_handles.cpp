#include "engine/scriptapi/files/file_handles.h"

#include "engine/scene/packed_files.h"

namespace {

std::string_view TextLeft(const MemoryReadStream& stream) {
    return {reinterpret_cast<const char*>(stream.data.data()) + stream.position, BytesLeft(stream)};
}

std::string_view ReadUntil(MemoryReadStream& stream, std::string_view separators) {
    const std::string_view left = TextLeft(stream);
    const size_t end = left.find_first_of(separators);
    stream.position += std::min(left.find_first_not_of(separators, end), left.size());
    return left.substr(0, end);
}

} // namespace

ScriptFiles::~ScriptFiles() {
    for (const auto& file : scriptFileTable) {
        if (file != nullptr) {
            FinishFile(*file); // no script is left that could be told of failures
        }
    }
}

FileOrMemoryStream* FindFile(const ScriptCall& call) {
    const auto* place = ElementAt(call, 0, RunShare<ScriptFiles>(call).scriptFileTable);
    if (place == nullptr || *place == nullptr) {
        call.Fail("Problem accessing file.");
        return nullptr;
    }
    return place->get();
}

bool FinishFile(FileOrMemoryStream& file) {
    if (file.writing == nullptr) {
        return true;
    }
    const bool isSaved = file.writing->Commit();
    if (isSaved) {
        MarkAsWrittenByGame(file.path);
    }
    return isSaved;
}

void WriteToFile(FileOrMemoryStream& file, std::span<const uint8_t> bytes) {
    if (file.writing != nullptr && !bytes.empty()) {
        file.writing->Write(bytes.data(), bytes.size());
    }
}

void FileOrMemoryRead(FileOrMemoryStream& file, std::span<uint8_t> target) {
    file.reading.position += CopyAtMost(target, TextLeft(file.reading));
}

std::string_view ScriptFileGets(FileOrMemoryStream& file) {
    return ReadUntil(file.reading, "\r\n");
}

std::string_view ScriptFileScan(FileOrMemoryStream& file) {
    return ReadUntil(file.reading, " \t\r\n");
}

std::string_view ScriptFileReadString(FileOrMemoryStream& file) {
    const std::string_view left = TextLeft(file.reading), text = left.substr(0, left.find('\0'));
    file.reading.position += std::min(text.size() + 1, left.size());
    return text;
}

void PutText(std::span<char> room, std::string_view text) {
    if (!room.empty()) {
        room[CopyAtMost(room, text, room.size() - 1)] = 0;
    }
}

GameFile FileAtPath(const ScriptCall& call) {
    return ScriptPath(call, 0);
}

GameFile FileInWorkFolder(const ScriptCall& call) {
    // Games write "/levels/first" for a file of the work folder. A path is a whole one only if the
    // work folder lacks its folder.
    const std::string_view name = call.Text(0);
    if (name.find_first_of("/\\") == 0) {
        GameFile inside = ScriptPathOf(call, name.substr(1));
        if (FolderExists(FolderOfPath(inside.path))) {
            return inside;
        }
    }
    return ScriptPath(call, 0);
}

GameFile FileInTemporaryFolder(const ScriptCall& call) {
    const std::string& folder = RunShare<ScriptFiles>(call).scriptTemporaryFolder;
    const std::string_view name = call.Text(0);
    return folder.empty() ? FileInWorkFolder(call)
                          : ScriptFileAt(call, name, ResolvePath(JoinPath(folder, name)));
}
