#include "editor/projects/project_commands.h"

#include <algorithm>

#include "editor/projects/modules.h"
#include "engine/scene/projects/project_header.h"
#include "platform/files/file_streams.h"
#include "platform/ui/messages.h"

namespace {

bool IsBank(const std::string& path) {
    return FileExtensionUpper(path) == "BANK";
}

bool BeginsAsProject(const std::string& path) {
    std::array<uint8_t, projectHeaderSize> bytes = {};
    ProjectHeader header;
    std::string error;
    return FileReader(path).Read(bytes.data(), bytes.size()) &&
           ReadProjectHeader(header, bytes, error);
}

} // namespace

bool IsProjectFile(const std::string& path) {
    const std::string extension = FileExtensionUpper(path);
    return extension == "OVQ" || extension == "OVQVR" || IsBank(path) || BeginsAsProject(path);
}

void DoOpenDroppedFiles(EditorProgram& program, const std::vector<std::string>& paths) {
    if (RefuseInModuleMode(program)) {
        return;
    }
    std::vector<std::string> projects;
    std::ranges::copy_if(paths, std::back_inserter(projects), IsProjectFile);
    if (projects.empty()) {
        ShowMessage({.text = "Only projects can be opened this way."});
        return;
    }
    // Each takes the place of the one before: only a bank leaves something to a project.
    std::ranges::stable_partition(projects, IsBank);
    projects.erase(std::ranges::unique(projects, {}, IsBank).begin(), projects.end());
    OpenProjectFiles(program, std::move(projects));
}
