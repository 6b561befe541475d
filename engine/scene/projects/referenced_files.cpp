#include "engine/scene/projects/referenced_files.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <iterator>
#include <set>

#include "engine/io/checksum.h"
#include "engine/io/shared_bytes.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/script/script_file.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

// ---- Names in a script

struct QuotedName {
    std::string name;
    bool isIncluded = false; // #include "name"
    bool isRead = false;     // fileOpen("name", READ)
    bool isWritten = false;  // fileOpen("name", WRITE)
};

std::string_view WithoutBlanks(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    return text;
}

bool IsFollowedBy(std::string_view text, std::string_view argument) {
    text = WithoutBlanks(text);
    return text.starts_with(',') && WithoutBlanks(text.substr(1)).starts_with(argument);
}

// What stands between double quotes or, as included files have them, dollar signs. A single one, as
// in a comment, ends with its line.
std::vector<QuotedName> QuotedNames(std::string_view text) {
    constexpr std::string_view quotes = "\"$";
    std::vector<QuotedName> names;
    size_t end = 0;
    for (size_t start = text.find_first_of(quotes); start != text.npos;
         start = text.find_first_of(quotes, end + 1)) {
        end = text.find_first_of(std::array{text[start], '\n'}.data(), start + 1, 2);
        if (end == text.npos) {
            break;
        }
        if (text[end] == '\n') {
            continue;
        }
        const size_t line = text.rfind('\n', start) + 1; // 0 for the first one
        const std::string_view before = WithoutBlanks(text.substr(line, start - line));
        const std::string_view behind = text.substr(end + 1);
        names.push_back({.name = ToUtf8(text.substr(start + 1, end - start - 1)),
                         .isIncluded = before.starts_with("#include"),
                         .isRead = IsFollowedBy(behind, "READ"),
                         .isWritten = IsFollowedBy(behind, "WRITE")});
    }
    return names;
}

// What a game only reads. Of other names nobody knows whether they are files.
bool IsDataFile(const std::string& name) {
    constexpr std::array extensions = {"WAV", "OGG", "MOD",  "XM",  "S3M",   "PNG",   "JPG", "JPEG",
                                       "JP2", "J2K", "TGA",  "BMP", "GIF",   "MOVIE", "SHD", "OVQ",
                                       "DDS", "TIF", "TIFF", "PCX", "VIDEO", "LBM"};
    return name.find_first_of("*%") == name.npos && name.find('.') != 0 &&
           std::ranges::count(extensions, FileExtensionUpper(name)) > 0;
}

// ---- The search

struct Search {
    const ReferencedFileSearch& where;
    ReferencedFiles found;
    std::set<std::string> seen = {}, included = {}, written = {}; // names
};

// "cave/map.txt" for "../cave/map.txt" in the folder "town". So each file has one name, even where
// projects name each other, and is packed under it. Names without detours stay as scripts have
// them.
std::string PlainNameIn(const std::string& folder, const std::string& name) {
    const std::string joined = JoinPath(folder, name);
    std::string slashed = joined;
    std::ranges::replace(slashed, '\\', '/');
    std::string plain = std::filesystem::path(slashed).lexically_normal().string();
    return plain == slashed ? joined : plain;
}

// The first name that has a file. Without a path: there is none.
ReferencedFile FindFile(const ReferencedFileSearch& where,
                        const std::array<std::string, 2>& names) {
    for (const std::string& tried : names) {
        for (const std::string& folder : where.folders) {
            std::string path =
                FileNameOfPath(tried).empty() ? "" : ResolvePathInside(folder, tried);
            if (FileExists(path)) {
                return {tried, std::move(path)};
            }
        }
    }
    return {};
}

void SearchScript(Search& search, std::string_view script, const std::string& base);

void SearchProject(Search& search, const ReferencedFile& file) {
    std::string error;
    for (const std::string& script :
         ReadProjectScripts(file.path, error).value_or(std::array<std::string, 4>())) {
        SearchScript(search, script, FolderOfPath(file.name));
    }
}

// Projects of earlier versions have the names alone.
bool IsPackedWithoutFolder(const SceneProject& scene, const std::string& name,
                           const SharedBytes& data) {
    return std::ranges::any_of(scene.packedFiles, [&](const PackedFile& file) {
        return file.fromAnyFolder && file.path == FileNameOfPath(name) && file.data == data;
    });
}

// Under the script's name for it, or under the one on the disk, where only the letter case differs.
const PackedFile* FindPackedCopy(const SceneProject& scene, const ReferencedFile& file) {
    const PackedFile* packed = FindPackedPathInAnyCase(scene, file.name);
    const bool isCopy = packed != nullptr && (FindPackedPath(scene, file.name) == packed ||
                                              file.path.ends_with("/" + StoredPathOf(*packed)));
    return isCopy ? packed : nullptr;
}

// "/proc/stat": every machine has its own.
bool IsOfSystem(const std::string& name) {
    constexpr std::array folders = {"/dev/", "/etc/", "/proc/", "/run/", "/sys/", "/usr/", "/var/"};
    return std::ranges::any_of(folders,
                               [&](const char* folder) { return name.starts_with(folder); });
}

bool IsMissing(const Search& search, const QuotedName& quoted) {
    const SceneProject* packed = search.where.packed;
    const bool isRead = (quoted.isRead || IsDataFile(quoted.name)) && !IsOfSystem(quoted.name);
    return (quoted.isIncluded || isRead) &&
           (packed == nullptr || FindPackedFile(*packed, quoted.name) == nullptr);
}

void SearchScript(Search& search, std::string_view script, const std::string& base) {
    for (const QuotedName& quoted : QuotedNames(script)) {
        // Games also write "/levels/first" for a file below their folder.
        const size_t start = std::min(quoted.name.find_first_not_of("/\\"), quoted.name.size());
        // Names in the scripts of another project may also begin at its own folder.
        const std::string name = PlainNameIn("", quoted.name.substr(start));
        const std::string ownName = PlainNameIn(base, quoted.name.substr(start));
        if (quoted.isWritten) {
            search.written.insert({quoted.name, name, ownName});
        }
        const bool isNew = search.seen.insert(ownName).second;
        const bool isIncluded = quoted.isIncluded && search.included.insert(ownName).second;
        if (!isNew && !isIncluded) {
            continue;
        }
        const ReferencedFile file = FindFile(search.where, {name, ownName});
        if (isNew && file.path.empty() && IsMissing(search, quoted)) {
            search.found.missing.push_back(quoted.name);
        }
        if (file.path.empty() || std::ranges::count(search.where.own, file.path) > 0) {
            continue;
        }
        if (isNew) {
            search.found.files.push_back(file);
        }
        if (isIncluded) {
            SearchScript(search, ReadScriptFile(file.path).value_or(""), base);
        } else if (FileExtensionUpper(file.name) == "OVQ") {
            SearchProject(search, file);
        }
    }
}

} // namespace

std::string AllScripts(const SceneProject& scene) {
    std::string text;
    for (const std::string& script : scene.scripts) {
        text += script + "\n";
    }
    return text;
}

ReferencedFiles FindReferencedFiles(std::string_view script, const ReferencedFileSearch& where) {
    Search search = {where, {}};
    SearchScript(search, script, "");
    for (ReferencedFile& file : search.found.files) {
        // A script may also make pictures and sounds for its game.
        if (IsWrittenByGame(file.path) && !IsDataFile(file.name)) {
            search.written.insert(file.name);
        }
        file.isWritten = search.written.contains(file.name);
    }
    search.found.written.assign(search.written.begin(), search.written.end());
    std::erase_if(search.found.missing,
                  [&](const std::string& name) { return search.written.contains(name); });
    return std::move(search.found);
}

std::vector<std::string> PathsOf(const ReferencedFiles& referenced) {
    std::vector<std::string> paths;
    std::ranges::transform(referenced.files, std::back_inserter(paths), &ReferencedFile::path);
    return paths;
}

std::vector<std::string> UnpackWrittenFiles(SceneProject& scene,
                                            const ReferencedFiles& referenced) {
    std::vector<std::string> names;
    for (const ReferencedFile& file : referenced.files) {
        const PackedFile* packed = file.isWritten ? FindPackedPath(scene, file.name) : nullptr;
        if (packed != nullptr && packed->fromAnyFolder) {
            scene.packedFiles.erase(scene.packedFiles.begin() +
                                    (packed - scene.packedFiles.data()));
            names.push_back(file.name);
        }
    }
    return names;
}

bool UnpackOutgrownFiles(SceneProject& scene, const ReferencedFiles& referenced) {
    return std::erase_if(scene.packedFiles, [&](const PackedFile& packed) {
               return std::ranges::any_of(referenced.files, [&](const ReferencedFile& file) {
                   return StoredPathOf({file.name, {}}) == StoredPathOf(packed) &&
                          IsTooLargeToPack(file.path) &&
                          ChecksumOfFile(file.path) != packed.checksumBeside;
               });
           }) > 0;
}

std::vector<std::string> PackQuotedFiles(SceneProject& scene, const ReferencedFiles& referenced,
                                         bool renewsPacked) {
    std::vector<std::string> unpackable;
    for (const ReferencedFile& file : referenced.files) {
        const PackedFile* packed = FindPackedCopy(scene, file);
        if (file.isWritten || (packed != nullptr && !renewsPacked)) {
            continue;
        }
        const std::optional<SharedBytes> data = ReadFileToPack(file.path);
        if (!data) {
            unpackable.push_back(file.name);
            continue;
        }
        if (packed == nullptr) {
            if (IsPackedWithoutFolder(scene, file.name, *data)) {
                continue;
            }
            packed = &scene.packedFiles.emplace_back(PackedFile{file.name});
        }
        PackedFile& target = scene.packedFiles[packed - scene.packedFiles.data()];
        target.data = *data;
        target.checksumBeside = ChecksumOf(*data);
    }
    return unpackable;
}

std::vector<std::string> FindDifferentFiles(const SceneProject& scene,
                                            const ReferencedFiles& referenced) {
    std::vector<std::string> names;
    for (const ReferencedFile& file : referenced.files) {
        const PackedFile* packed = file.isWritten ? nullptr : FindPackedCopy(scene, file);
        const std::optional<SharedBytes> data =
            packed != nullptr ? ReadFileToPack(file.path) : std::nullopt;
        if (data && *data != packed->data) {
            names.push_back(file.name);
        }
    }
    return names;
}

int CopyReferencedDataFiles(const ReferencedFiles& referenced, std::string_view folder,
                            JobControl* control) {
    int copied = 0, done = 0;
    for (const ReferencedFile& file : referenced.files) {
        if (IsCancelled(control)) {
            break;
        }
        const std::string target = ResolvePathInside(folder, file.name);
        const bool isCopied =
            !target.empty() && MakeFolder(FolderOfPath(target)) && CopyFileTo(file.path, target);
        copied += isCopied ? 1 : 0;
        ReportProgress(control,
                       static_cast<float>(++done) / static_cast<float>(referenced.files.size()));
    }
    return copied;
}
