#include "platform/files/program_folders.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/files/files.h"
#include "platform/files/path_names.h"

TEST(ProgramFolders, FollowTheDesktopsSettings) {
    const TemporaryFolder temporary(testing::TempDir());
    const std::string home = temporary.Path();
    setenv("HOME", home.c_str(), 1);
    setenv("XDG_CONFIG_HOME", (home + "/config").c_str(), 1);
    setenv("XDG_DATA_HOME", "not/absolute", 1);
    unsetenv("XDG_CACHE_HOME");

    ProgramFolders folders = FindProgramFolders();
    EXPECT_EQ(folders.settings, home + "/config/brackfen");
    EXPECT_EQ(folders.data, home + "/.local/share/brackfen");
    EXPECT_EQ(folders.captures, home + "/.local/share/brackfen/captures");
    EXPECT_EQ(folders.cache, home + "/.cache/brackfen");
    EXPECT_TRUE(FolderExists(folders.backups));
    EXPECT_TRUE(FileExists(folders.program + "/shipped-files.txt"));

    const std::string list = "XDG_DESKTOP_DIR=\"$HOME\"\nXDG_PICTURES_DIR=\"$HOME/Images\"\n";
    ASSERT_TRUE(SaveTextFile(home + "/config/user-dirs.dirs", list));
    ASSERT_TRUE(MakeFolder(home + "/Images"));
    EXPECT_EQ(FindProgramFolders().captures, home + "/Images/Brackfen");
}

// The folder of a process that crashed goes with the next start, that of a running one stays.
TEST(TemporaryFolder, EndsWithItsProcess) {
    const TemporaryFolder cache(testing::TempDir());
    const TemporaryFolder running(cache.Path());
    const pid_t child = fork();
    if (child == 0) {
        new TemporaryFolder(cache.Path());
        _exit(0);
    }
    waitpid(child, nullptr, 0);
    const std::string parent = FolderOfPath(running.Path());
    EXPECT_EQ(ListFolder(parent)->size(), 2u);
    {
        const TemporaryFolder next(cache.Path());
        EXPECT_TRUE(FolderExists(next.Path()));
        EXPECT_EQ(ListFolder(parent)->size(), 2u);
    }
    EXPECT_TRUE(FolderExists(running.Path()));
    EXPECT_EQ(ListFolder(parent)->size(), 1u);
    EXPECT_EQ(TemporaryFolder("/dev/null").Path(), "");
}
