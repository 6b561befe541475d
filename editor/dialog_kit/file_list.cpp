#include "editor/dialog_kit/file_list.h"

#include <algorithm>

#include "platform/basics/text_numbers.h"
#include "platform/files/path_names.h"

namespace {

struct FileType {
    std::string_view extensions; // with a blank on both sides of each
    std::string_view icon;
};

constexpr FileType fileTypes[] = {
    {" OVQ ", "file-project"},
    {" BANK ", "file-bank"},
    {" OVQVR ", "file-vr-project"},
    {" 3D ERL ", "file-object"},
    {" MD2 MD3 3DS MESH SKELETON FBX OBJ PCB GLTF GLB PLY STL BLEND ", "file-model"},
    {" TXT X XML DAE ", "file-text"},
    {" VIDEO MOVIE DATAANIM ", "file-film"},
    {" SHD ", "file-effect"},
    {" OGG WAV XM MOD ZIK ", "file-sound"},
    {" BMP GIF JPG JPEG JP2 PNG TGA LBM PCX TIF TIFF J2K DDS ", "file-picture"},
};

std::vector<std::string> ExtensionsOf(std::string_view patterns) {
    std::vector<std::string> extensions;
    while (!patterns.empty()) {
        const std::string_view pattern = patterns.substr(0, patterns.find(' '));
        patterns.remove_prefix(std::min(pattern.size() + 1, patterns.size()));
        const std::string extension = FileExtensionUpper(pattern);
        if (!pattern.empty() && std::ranges::count(extensions, extension) == 0) {
            extensions.push_back(extension);
        }
    }
    return extensions.empty() ? std::vector<std::string>{"*"} : extensions;
}

bool HasExtension(std::string_view name, const std::string& extension) {
    return extension == "*" || FileExtensionUpper(name) == extension;
}

} // namespace

std::optional<std::vector<FolderEntry>> ListFolderEntries(std::string_view folder,
                                                          std::string_view patterns) {
    const std::optional<std::vector<FolderEntry>> all = ListFolder(folder);
    if (!all) {
        return std::nullopt;
    }
    std::vector<FolderEntry> entries;
    if (ResolvePath(folder) != "/") {
        entries.push_back({std::string(parentEntry), true});
    }
    std::ranges::copy_if(*all, std::back_inserter(entries), &FolderEntry::isFolder);
    for (const std::string& extension : ExtensionsOf(patterns)) {
        std::ranges::copy_if(*all, std::back_inserter(entries), [&](const FolderEntry& entry) {
            return !entry.isFolder && HasExtension(entry.name, extension);
        });
    }
    return entries;
}

bool FitsPatterns(std::string_view name, std::string_view patterns) {
    return std::ranges::any_of(ExtensionsOf(patterns), [&](const std::string& extension) {
        return HasExtension(name, extension);
    });
}

std::string_view FileTypeLabel(const FolderEntry& entry) {
    if (entry.isFolder) {
        return entry.name == parentEntry ? "file-parent" : "file-folder";
    }
    const std::string extension = ' ' + FileExtensionUpper(entry.name) + ' ';
    for (const FileType& type : fileTypes) {
        if (type.extensions.find(extension) != std::string_view::npos) {
            return type.icon;
        }
    }
    return unknownFileType;
}

std::string FormatFileSize(int64_t bytes) {
    constexpr const char* units[] = {"o", "Ko", "Mo", "Go"};
    constexpr double step = 1024;
    auto size = static_cast<double>(bytes);
    size_t unit = 0;
    for (; size >= step && unit + 1 < std::size(units); unit++) {
        size /= step;
    }
    return FormatFixed(size, size < 10 ? 2 : size < 100 ? 1 : 0) + units[unit];
}

std::string ShownFileName(std::string_view name) {
    const size_t dot = name.rfind('.');
    const bool isCut =
        name.ends_with('d') || name.ends_with('D') || FileExtensionUpper(name) == "DATAANIM";
    return std::string(isCut && dot != 0 ? name.substr(0, dot) : name);
}

ListItem FileListItem(const FolderEntry& entry) {
    std::string text = entry.isFolder ? entry.name : ShownFileName(entry.name);
    std::ranges::replace(text, '\t', ' ');
    return {.text = text + '\t' + (entry.isFolder ? "" : FormatFileSize(entry.size)),
            .iconName = std::string(FileTypeLabel(entry))};
}
