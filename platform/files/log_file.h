#pragma once

// A text file that grows by lines while the program runs.

#include <mutex>
#include <string>
#include <string_view>

class LogFile {
public:
    // The file is made, or emptied of the last run's lines, when the first line is written.
    explicit LogFile(std::string path);
    LogFile(const LogFile&) = delete;
    LogFile& operator=(const LogFile&) = delete;
    ~LogFile();

    // From any thread; lines never mix. The line is in the file when this returns, so a crash does
    // not take it. A log that can't be written is silently not kept.
    void Write(std::string_view line);

private:
    std::mutex mutex;
    std::string path;
    bool opened = false;
    int file = -1;
};
