#include "platform/files/path_names.h"

#include <algorithm>

namespace {

// Where the file name begins.
size_t FileNameStart(std::string_view path) {
    return path.find_last_of("/\\") + 1; // 0 when there is none
}

// The last dot of the file name, or npos.
size_t ExtensionDot(std::string_view path) {
    const size_t dot = path.rfind('.');
    return dot != std::string_view::npos && dot >= FileNameStart(path) ? dot
                                                                       : std::string_view::npos;
}

} // namespace

std::string JoinPath(std::string_view folder, std::string_view name) {
    std::string path(folder);
    if (!path.empty() && path.back() != '/') {
        path += '/';
    }
    return path.append(name);
}

std::string FileNameOfPath(std::string_view path) {
    return std::string(path.substr(FileNameStart(path)));
}

std::string FolderOfPath(std::string_view path) {
    const size_t start = FileNameStart(path);
    return std::string(path.substr(0, start > 1 ? start - 1 : start));
}

std::string FileExtensionUpper(std::string_view path) {
    const size_t dot = ExtensionDot(path);
    if (dot == std::string_view::npos) {
        return "XXX";
    }
    std::string extension(path.substr(dot + 1));
    std::transform(extension.begin(), extension.end(), extension.begin(), [](char c) {
        return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
    });
    return extension;
}

std::string WithExtension(std::string_view path, std::string_view extension) {
    return std::string(path.substr(0, ExtensionDot(path))).append(".").append(extension);
}
