#include "platform/files/free_folders.h"

#include <algorithm>

#include "platform/files/files.h"
#include "platform/files/path_names.h"

std::string FolderWithoutFiles(std::string_view folder, std::span<const std::string> files,
                               std::string_view newName) {
    const bool isFree = std::ranges::none_of(
        files, [folder](const std::string& file) { return FileExists(JoinPath(folder, file)); });
    if (isFree) {
        return std::string(folder);
    }
    std::string path = JoinPath(folder, newName);
    for (int number = 2; FolderExists(path) || FileExists(path); number++) {
        path = JoinPath(folder, std::string(newName) + " " + std::to_string(number));
    }
    return MakeFolder(path) ? path : "";
}
