#pragma once

// Starting other programs. Arguments reach the program as they are: no shell reads them.

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct ProgramCall {
    std::string program; // an absolute path, or a name that the system looks up
    std::vector<std::string> arguments;
    std::string folder; // where the program starts; empty: where this one did
};

// Starts the program and does not wait for it; it lives on when this one ends. Another thread calls
// `ended` at its end. False: there is no such program, or it can't run.
[[nodiscard]] bool StartProgram(const ProgramCall& call,
                                std::function<void(int exitCode)> ended = {});

struct ProgramResult {
    int exitCode = 0;   // 128 and the signal's number when a signal ended it
    std::string output; // what it wrote, errors included
};

// Runs the program to its end. No value: it could not be started. Once the flag is set, the program
// is ended within a tenth of a second, with all that it started.
std::optional<ProgramResult> RunProgram(const ProgramCall& call,
                                        const std::atomic<bool>* cancelled = nullptr);

// Opens a file, a folder or a page ("https://...") with what the user chose for it. False: the
// desktop offers no way, or the text is neither an address of a page nor an absolute path. Another
// thread calls `failed` when the desktop has looked for a program and none has opened it.
[[nodiscard]] bool OpenWithDesktop(std::string_view target, std::function<void()> failed = {});
