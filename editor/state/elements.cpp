#include "editor/state/elements.h"

#include "platform/files/files.h"
#include "platform/files/path_names.h"

std::vector<std::string> ElementNames(std::string_view programFolder) {
    std::vector<std::string> names;
    const std::string folder = JoinPath(programFolder, "elements");
    for (const FolderEntry& file : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
        if (!file.isFolder && FileExtensionUpper(file.name) == "3D" &&
            names.size() < maximumElements) {
            names.push_back(file.name.substr(0, file.name.rfind('.')));
        }
    }
    return names;
}
