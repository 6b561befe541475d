#include "editor/dialog_kit/known_files.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

#include "engine/io/checksum.h"
#include "platform/basics/joined_text.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/system/machine.h"
#include "platform/ui/messages.h"

namespace {

constexpr std::string_view replacedPrefix = "replaced ";

// Files of different folders may have one name.
bool CopyInto(const std::string& folder, const std::string& path,
              std::optional<std::span<const uint8_t>> content) {
    const std::string name = FileNameOfPath(path);
    std::string target = JoinPath(folder, name);
    for (int number = 2; FileExists(target); number++) {
        target = JoinPath(folder, Joined(number, " ", name));
    }
    return MakeFolder(folder) &&
           (content ? SaveWholeFile(target, *content) : CopyFileTo(path, target));
}

DialogFlow AskAndKeep(std::vector<KnownFile> files, std::string backups,
                      std::function<void(bool)> answered) {
    std::erase_if(files, [](const KnownFile& file) { return !HasChangedSince(file); });
    std::string paths;
    for (const KnownFile& file : files) {
        paths += (paths.empty() ? "" : "\n") + file.path;
    }
    const std::string folder = FolderOfReplaced(backups);
    const std::string question = files.empty() ? "" : ReplacingQuestion(paths, folder);
    const bool mayReplace = co_await AskQuestion("Attention", question, "Replace");
    answered(mayReplace && KeepReplacedFiles(files, folder));
}

} // namespace

KnownFile KnowFile(std::string path) {
    const std::optional<uint32_t> checksum = ChecksumOfFile(path);
    return {std::move(path), checksum};
}

bool HasChangedSince(const KnownFile& file) {
    const std::optional<uint32_t> checksum = ChecksumOfFile(file.path);
    return checksum && checksum != file.checksum;
}

Awaited<bool> AskToReplace(std::vector<KnownFile> files, std::string backups) {
    return Awaited<bool>([=](std::function<void(bool)> answered) {
        AskAndKeep(files, backups, std::move(answered));
    });
}

std::string FolderOfReplaced(const std::string& backups) {
    return JoinPath(backups, Joined(replacedPrefix, TimeText()));
}

std::string ReplacingQuestion(std::string_view paths, std::string_view folder) {
    return Joined(paths,
                  "\n\nhas changed since it was opened here. If you replace it, its copy goes to "
                  "the folder\n\n",
                  folder, "\n\nor, if that is read-only or full, to one of this name beside it.");
}

std::string KeepReplacedFile(const std::string& path, const std::string& folder,
                             std::optional<std::span<const uint8_t>> content) {
    const std::string beside = JoinPath(FolderOfPath(path), FileNameOfPath(folder));
    for (const std::string& place : {folder, beside}) {
        if (CopyInto(place, path, content)) {
            RemoveOldReplacedFiles(FolderOfPath(folder));
            return place;
        }
    }
    return {};
}

bool KeepReplacedFiles(const std::vector<KnownFile>& files, const std::string& folder) {
    for (const KnownFile& file : files) {
        if (HasChangedSince(file) && KeepReplacedFile(file.path, folder).empty()) {
            TellNothingWasSaved(file.path);
            return false;
        }
    }
    return true;
}

void TellNothingWasSaved(const std::string& path) {
    ShowMessage({.text = "Nothing was saved, since the old file can't be copied: " + path});
}

void RemoveOldReplacedFiles(const std::string& backups) {
    constexpr int kept = 10;
    std::vector<FolderEntry> entries =
        ListFolder(backups).value_or(std::vector<FolderEntry>()); // by name, thus by time
    std::ranges::reverse(entries);
    // What a wrong clock has dated ahead doesn't push out the copy that was just made.
    const std::string now = FileNameOfPath(FolderOfReplaced(backups));
    std::ranges::stable_partition(entries,
                                  [&](const FolderEntry& entry) { return entry.name <= now; });
    std::map<std::string, int> newest; // how many folders with such files were seen
    for (const FolderEntry& entry : entries) {
        if (!entry.isFolder || !entry.name.starts_with(replacedPrefix)) {
            continue;
        }
        const std::string folder = JoinPath(backups, entry.name);
        std::set<std::string> kinds = {""}; // of any: it may be filled just now
        for (const FolderEntry& file : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
            kinds.insert(FileExtensionUpper(file.name));
        }
        if (std::ranges::count_if(
                kinds, [&](const std::string& kind) { return newest[kind]++ < kept; }) == 0) {
            std::error_code error;
            std::filesystem::remove_all(folder, error);
        }
    }
}
