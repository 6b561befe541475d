#include "platform/files/file_marks.h"

#include <sys/xattr.h>

#include <string>

#include "platform/files/files.h"

namespace {

std::string NameOfMark(std::string_view mark) {
    return "user.brackfen." + std::string(mark);
}

} // namespace

void MarkFile(std::string_view path, std::string_view mark) {
    static_cast<void>(setxattr(ResolvePath(path).c_str(), NameOfMark(mark).c_str(), "1", 1, 0));
}

bool HasFileMark(std::string_view path, std::string_view mark) {
    return getxattr(ResolvePath(path).c_str(), NameOfMark(mark).c_str(), nullptr, 0) >= 0;
}
