#pragma once

// Files that the editors of code open and save. In an editor each byte is a character of the code
// page 1252; a file that is UTF-8 stays so.

#include <optional>
#include <string>
#include <string_view>

struct CodeFile {
    std::string text;
    bool isUtf8 = false; // on disk
};

// No value: it can't be read. What the code page lacks stays as it is stored.
std::optional<CodeFile> ReadCodeFile(std::string_view path);

// With the line ends of Windows. False: nothing was written.
[[nodiscard]] bool SaveCodeFile(std::string_view path, const CodeFile& file);
