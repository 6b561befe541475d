#include "engine/io/old_versions.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <set>

#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

namespace {

class OldVersions : public testing::Test {
protected:
    TemporaryFolder folder{testing::TempDir()};
    std::string backups = JoinPath(folder.Path(), "backups");

    // The text of each version that is kept.
    std::set<std::string> Kept() const {
        std::set<std::string> texts;
        const std::vector<FolderEntry> entries = ListFolder(backups).value();
        for (const FolderEntry& entry : entries) {
            texts.insert(ReadTextFile(JoinPath(backups, entry.name)).value());
        }
        return texts;
    }
};

} // namespace

// Also several that were saved within a second, and one that came from elsewhere and is older.
TEST_F(OldVersions, TheNewestAndThoseInUseStay) {
    const std::string file = JoinPath(folder.Path(), "house.ovq");
    ASSERT_TRUE(MakeFolder(backups));
    for (int i = 0; i < 10; i++) { // a wrong clock has dated them ahead
        ASSERT_TRUE(SaveTextFile(NewVersionPath(file, backups, 32503680000 + i), "ahead"));
    }
    std::string shown;
    for (int i = 0; i < 15; i++) {
        ASSERT_TRUE(SaveTextFile(file, std::to_string(i)));
        if (i == 14) {
            const auto time = std::filesystem::last_write_time(file);
            std::filesystem::last_write_time(file, time - std::chrono::hours(10000));
        }
        const std::string version = KeepOldVersion(file, backups);
        ASSERT_NE(version, "");
        shown = i == 2 ? version : shown;
        RemoveOldVersions(file, backups, [&](const std::string& path) { return path == shown; });
    }
    EXPECT_EQ(Kept(),
              (std::set<std::string>{"2", "5", "6", "7", "8", "9", "10", "11", "12", "13", "14"}));
}

TEST_F(OldVersions, FilesOfOneNameHaveTheirOwn) {
    const std::string longName(250, 'n');
    for (const std::string& name : {std::string("house.ovq"), longName, longName + "m"}) {
        std::set<std::string> paths;
        for (const char* place : {"/a/", "/b/"}) {
            paths.insert(BackupPath(place + name, backups));
        }
        EXPECT_EQ(paths.size(), 2U) << name;
    }
    EXPECT_NE(BackupPath("/a/" + longName, backups), BackupPath("/a/" + longName + "m", backups));
}
