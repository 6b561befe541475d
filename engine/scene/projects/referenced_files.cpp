#include "engine/scene/projects/referenced_files.h"

#include <set>
#include <string>

#include "engine/scene/packed_files.h"
#include "engine/scene/projects/project_reader.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

// Adds the names that lie in the folder.
void CollectNames(std::string_view text, std::string_view folder, std::set<std::string>& names) {
    for (const std::string& name : QuotedNames(text)) {
        if (const std::string path = ResolvePathInside(folder, name); FileExists(path)) {
            names.insert(name);
        }
    }
}

} // namespace

int CopyReferencedDataFiles(std::string_view text, std::string_view from, std::string_view to,
                            JobControl* control) {
    std::set<std::string> named;
    CollectNames(text, from, named);
    std::set<std::string> names = named;
    for (const std::string& name : named) {
        if (FileExtensionUpper(name) == "OVQ") {
            std::string error;
            if (const auto scripts = ReadProjectScripts(ResolvePathInside(from, name), error)) {
                CollectNames(scripts->front(), from, names);
            }
        }
    }
    int copied = 0, done = 0;
    for (const std::string& name : names) {
        if (IsCancelled(control)) {
            break;
        }
        const std::string target = ResolvePathInside(to, name);
        const bool isCopied = !target.empty() && MakeFolder(FolderOfPath(target)) &&
                              CopyFileTo(ResolvePathInside(from, name), target);
        copied += isCopied ? 1 : 0;
        ReportProgress(control, static_cast<float>(++done) / static_cast<float>(names.size()));
    }
    return copied;
}
