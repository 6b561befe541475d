#include "platform/files/system_fonts.h"

#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

std::string FindBelow(const std::string& folder, const std::string& foldedName, int depth) {
    for (const FolderEntry& entry : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
        std::string path = JoinPath(folder, entry.name);
        if (entry.isFolder) {
            path = depth > 0 ? FindBelow(path, foldedName, depth - 1) : std::string();
        } else if (FoldCase(entry.name) != foldedName) {
            continue;
        }
        if (!path.empty()) {
            return path;
        }
    }
    return {};
}

} // namespace

std::string FindSystemFont(std::string_view fileName) {
    constexpr int deepest = 3; // links may lead round in a circle
    const std::string name = FoldCase(fileName);
    const std::string path = FindBelow("/usr/share/fonts", name, deepest);
    return path.empty() ? FindBelow("/usr/local/share/fonts", name, deepest) : path;
}
