#include "engine/text/code_files.h"

#include "platform/basics/utf8.h"
#include "platform/files/files.h"

std::optional<CodeFile> ReadCodeFile(std::string_view path) {
    const std::optional<std::string> bytes = ReadTextFile(path);
    if (!bytes) {
        return std::nullopt;
    }
    const std::string_view text = WithoutUtf8Mark(*bytes);
    const bool isMarked = text.size() < bytes->size();
    CodeFile file = {ToScriptText(text)};
    // What the code page can't hold is still UTF-8 in the editor, and is saved as it is.
    file.isUtf8 = (isMarked || file.text != text) && Utf8FromWindows1252(file.text) == text;
    return file;
}

bool SaveCodeFile(std::string_view path, const CodeFile& file) {
    std::string text;
    for (const char c : file.text) {
        text += c == '\n' ? "\r\n" : std::string(1, c);
    }
    return SaveTextFile(path, file.isUtf8 ? Utf8FromWindows1252(text) : text);
}
