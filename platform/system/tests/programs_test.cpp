#include "platform/system/programs.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <future>
#include <thread>

#include "platform/files/files.h"
#include "platform/files/program_folders.h"
#include "platform/system/machine.h"

TEST(Programs, ArgumentsOutputAndExitCode) {
    const std::string awkward = "a b;$(echo x) \"'*\\";
    const auto printed = RunProgram({"printf", {"%s|", awkward, ""}, {}});
    ASSERT_TRUE(printed);
    EXPECT_EQ(printed->output, awkward + "||");
    EXPECT_EQ(printed->exitCode, 0);

    const auto failed = RunProgram({"/bin/sh", {"-c", "pwd; echo bad >&2; cat; exit 3"}, "/USR"});
    ASSERT_TRUE(failed);
    EXPECT_EQ(failed->output, "/usr\nbad\n");
    EXPECT_EQ(failed->exitCode, 3);

    // More than a pipe holds.
    EXPECT_EQ(RunProgram({"head", {"-c", "300000", "/dev/zero"}, {}})->output.size(), 300000u);
    EXPECT_EQ(RunProgram({"sh", {"-c", "kill -9 $$"}, {}})->exitCode, 137);
    EXPECT_FALSE(RunProgram({"/missing/program", {}, {}}));
    EXPECT_FALSE(StartProgram({"no-such-program", {}, {}}));
    EXPECT_FALSE(RunProgram({"true", {}, "/missing"}));
}

TEST(Programs, OnlyTheProgramItselfIsWaitedFor) {
    const double start = ClockSeconds();
    EXPECT_EQ(RunProgram({"sh", {"-c", "sleep 20 & echo done"}, {}})->output, "done\n");

    std::atomic<bool> cancelled = false;
    std::jthread user([&] { cancelled = true; });
    EXPECT_EQ(RunProgram({"sh", {"-c", "exec >&- 2>&-; sleep 20"}, {}}, &cancelled)->exitCode, 137);
    EXPECT_LT(ClockSeconds() - start, 10);
}

TEST(Programs, TheDesktopGetsOnlyAddressesAndPaths) {
    const TemporaryFolder temporary(testing::TempDir());
    const std::string folder = temporary.Path();
    const std::string script = "#!/bin/sh\necho \"$#:$1\" > \"" + folder + "/new\"\nmv \"" +
                               folder + "/new\" \"" + folder +
                               "/opened\"\ntest \"$1\" != https://example.org/none\n";
    ASSERT_TRUE(SaveTextFile(folder + "/xdg-open", script));
    chmod((folder + "/xdg-open").c_str(), 0755);
    const std::string path = std::getenv("PATH");
    setenv("PATH", (folder + ":" + path).c_str(), 1);
    for (const char* refused : {"", "index.html", "--help", "file:///etc/passwd", "javascript:x"}) {
        EXPECT_FALSE(OpenWithDesktop(refused)) << refused;
    }
    for (const std::string& target : {std::string("https://example.org/a?b=1&c"), folder}) {
        ASSERT_TRUE(OpenWithDesktop(target));
        for (int i = 0; i < 1000 && !FileExists(folder + "/opened"); i++) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        EXPECT_EQ(ReadTextFile(folder + "/opened"), "1:" + target + "\n");
        EXPECT_TRUE(DeleteFileAt(folder + "/opened"));
    }
    std::promise<void> failed;
    ASSERT_TRUE(OpenWithDesktop("https://example.org/none", [&] { failed.set_value(); }));
    failed.get_future().wait();
    setenv("PATH", path.c_str(), 1);
}
