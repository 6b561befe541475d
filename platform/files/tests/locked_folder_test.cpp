#include "platform/files/locked_folder.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

TEST(LockedFolder, WaitsForSomebodyAfterACrash) {
    const TemporaryFolder folder(testing::TempDir());
    const std::string place = JoinPath(folder.Path(), "left");
    const LockedFolder own = LockedFolder::MakeIn(place);
    const pid_t child = fork();
    if (child == 0) {
        const LockedFolder crashed = LockedFolder::MakeIn(place);
        static_cast<void>(SaveTextFile(JoinPath(crashed.Path(), "work.txt"), "work"));
        _exit(0);
    }
    waitpid(child, nullptr, 0);
    std::string path;
    {
        std::vector<LockedFolder> left = LockedFolder::TakeLeftIn(place);
        ASSERT_EQ(left.size(), 1u);
        path = left[0].Path();
        EXPECT_TRUE(LockedFolder::TakeLeftIn(place).empty());
        left[0].KeepOnDisk(true);
    }
    EXPECT_EQ(ReadTextFile(JoinPath(path, "work.txt")), "work");
    EXPECT_EQ(LockedFolder::TakeLeftIn(place).size(), 1u);
    EXPECT_FALSE(FolderExists(path));
    EXPECT_TRUE(FolderExists(own.Path()));
}
