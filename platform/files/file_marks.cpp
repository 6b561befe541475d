#include "platform/files/file_marks.h"

#include <sys/xattr.h>

#include <array>
#include <string>

#include "platform/basics/hash.h"
#include "platform/files/file_streams.h"
#include "platform/files/files.h"
#include "platform/files/growing_files.h"
#include "platform/files/path_names.h"

namespace {

std::string NameOfMark(std::string_view mark) {
    return "user.brackfen." + std::string(mark);
}

// "1700000000000000000 12": when the contents were last changed, and their size. Programs that
// write into the file that is there leave its mark, but change these.
std::string StateOf(const std::string& path) {
    return std::to_string(FileChangeTime(path).value_or(0)) + " " +
           std::to_string(FileSize(path).value_or(0));
}

std::string PathOfList(const std::string& path, std::string_view mark) {
    return JoinPath(FolderOfPath(path), ".brackfen-" + std::string(mark));
}

// No value: it can't be read.
std::optional<uint64_t> HashOfFile(const std::string& path) {
    // Games may write gigabytes: of more than this only both ends and the size count.
    constexpr int64_t longestWhole = 16 << 20, endSize = 1 << 20;
    FileReader file(path);
    if (!file.IsOpen()) {
        return std::nullopt;
    }
    if (file.Size() <= longestWhole) {
        const auto bytes = ReadWholeFile(path);
        return bytes ? std::optional(HashBytes(*bytes)) : std::nullopt;
    }
    std::vector<uint8_t> ends(2 * endSize);
    const bool isRead = file.ReadAt(0, ends.data(), endSize) &&
                        file.ReadAt(file.Size() - endSize, &ends[endSize], endSize);
    return isRead ? std::optional(HashNumbers(HashBytes(ends), file.Size())) : std::nullopt;
}

// "1234567/best.dat\n": a hash of the contents, and the name, which has no slash.
std::string EndOfLine(const std::string& path) {
    return "/" + FileNameOfPath(path) + "\n";
}
std::string LineOf(const std::string& path) {
    const std::optional<uint64_t> hash = HashOfFile(path);
    return hash ? std::to_string(*hash) + EndOfLine(path) : "";
}

} // namespace

void MarkFile(std::string_view path, std::string_view mark) {
    const std::string file = ResolvePath(path), list = PathOfList(file, mark);
    const std::string state = StateOf(file);
    static_cast<void>(
        setxattr(file.c_str(), NameOfMark(mark).c_str(), state.data(), state.size(), 0));
    std::string lines = ReadTextFile(list).value_or("");
    const std::string end = EndOfLine(file);
    if (const size_t old = lines.find(end); old != lines.npos) {
        const size_t start = lines.rfind('\n', old) + 1; // 0 for the first one
        lines.erase(start, old + end.size() - start);
    }
    static_cast<void>(SaveTextFile(list, lines + LineOf(file), Durability::Scratch));
}

bool HasFileMark(std::string_view path, std::string_view mark) {
    const std::string file = ResolvePath(path);
    std::array<char, 64> state;
    const ssize_t size =
        getxattr(file.c_str(), NameOfMark(mark).c_str(), state.data(), state.size());
    if (size >= 0 && std::string_view(state.data(), size) == StateOf(file)) {
        return true;
    }
    const std::optional<std::string> lines = ReadTextFile(PathOfList(file, mark));
    const bool isListed = lines && lines->find(EndOfLine(file)) != lines->npos;
    const std::string line = isListed ? LineOf(file) : ""; // reads the file
    return !line.empty() && ("\n" + *lines).find("\n" + line) != lines->npos;
}
