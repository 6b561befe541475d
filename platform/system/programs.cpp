#include "platform/system/programs.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <thread>

#include "platform/files/files.h"

namespace {

// Starts the program with nothing to read and, unless it is -1, the given file as its output.
// Returns its process, or -1.
pid_t Spawn(const ProgramCall& call, int output) {
    const bool isPath = call.program.find_first_of("/\\") != std::string::npos;
    const std::string program = isPath ? ResolvePath(call.program) : call.program;
    std::vector<char*> arguments{const_cast<char*>(program.c_str())};
    for (const std::string& argument : call.arguments) {
        arguments.push_back(const_cast<char*>(argument.c_str()));
    }
    arguments.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    if (output >= 0) {
        posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
        posix_spawn_file_actions_adddup2(&actions, output, STDERR_FILENO);
    }
    posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
    if (!call.folder.empty()) {
        posix_spawn_file_actions_addchdir_np(&actions, ResolvePath(call.folder).c_str());
    }

    // A session of its own: a Ctrl+C in our terminal does not reach it, and it can be ended
    // together with what it started.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t none;
    sigemptyset(&none);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSID);

    pid_t process = -1;
    if (posix_spawnp(&process, program.c_str(), &actions, &attributes, arguments.data(), environ)) {
        process = -1;
    }
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    return process;
}

// Appends what is there to be read. False: no more will come.
bool AppendOutput(int file, std::string& output) {
    char text[4096];
    ssize_t got = 0;
    while ((got = read(file, text, sizeof(text))) > 0) {
        output.append(text, static_cast<size_t>(got));
    }
    return got < 0 && errno == EAGAIN;
}

// Takes the ended process from the system, which else would keep it for us.
int WaitForExitCode(pid_t process) {
    int status = 0;
    waitpid(process, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

} // namespace

bool StartProgram(const ProgramCall& call, std::function<void(int exitCode)> ended) {
    const pid_t process = Spawn(call, -1);
    if (process < 0) {
        return false;
    }
    std::thread([process, ended = std::move(ended)] {
        const int exitCode = WaitForExitCode(process);
        if (ended) {
            ended(exitCode);
        }
    }).detach();
    return true;
}

std::optional<ProgramResult> RunProgram(const ProgramCall& call,
                                        const std::atomic<bool>* cancelled) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        return std::nullopt;
    }
    fcntl(ends[0], F_SETFL, O_NONBLOCK);
    const pid_t process = Spawn(call, ends[1]);
    close(ends[1]);
    if (process < 0) {
        close(ends[0]);
        return std::nullopt;
    }
    // Wait for the process itself: what it started may hold its output open for longer.
    ProgramResult result;
    pollfd output{ends[0], POLLIN, 0};
    pollfd end{static_cast<int>(syscall(SYS_pidfd_open, process, 0)), POLLIN, 0};
    while (end.revents == 0) {
        if (cancelled && *cancelled) {
            kill(-process, SIGKILL);
        }
        pollfd both[] = {output, end};
        poll(both, 2, cancelled ? 100 : -1);
        end.revents = both[1].revents;
        if (both[0].revents != 0 && !AppendOutput(output.fd, result.output)) {
            output.fd = -1; // closed: no longer waited for
        }
    }
    AppendOutput(ends[0], result.output);
    close(end.fd);
    close(ends[0]);
    result.exitCode = WaitForExitCode(process);
    return result;
}

bool OpenWithDesktop(std::string_view target, std::function<void()> failed) {
    const bool isPage = target.starts_with("https://") || target.starts_with("http://");
    const std::string address = isPage ? std::string(target) : ResolvePath(target);
    return !address.empty() &&
           StartProgram({"xdg-open", {address}, {}}, [failed = std::move(failed)](int exitCode) {
               if (exitCode != 0 && failed) {
                   failed();
               }
           });
}
