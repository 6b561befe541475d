#include "platform/files/log_file.h"

#include <fcntl.h>
#include <unistd.h>

#include "platform/files/files.h"

LogFile::LogFile(std::string path) : path(std::move(path)) {}

LogFile::~LogFile() {
    if (file >= 0) {
        close(file);
    }
}

void LogFile::Write(std::string_view line) {
    const std::string text = std::string(line) + "\n";
    const std::lock_guard lock(mutex);
    if (!opened) {
        opened = true;
        const int flags = O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC | O_NONBLOCK;
        file = open(ResolvePath(path).c_str(), flags, 0666);
    }
    if (file >= 0 && write(file, text.data(), text.size()) < 0) {
        close(file); // the disk is full or gone
        file = -1;
    }
}
