#include "engine/io/old_versions.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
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
    for (const char* name : {"house.ovq", ".hidden.ovq", "\xE9t\xE9.ovq"}) { // of an old archive
        SCOPED_TRACE(name);
        const std::string file = folder.Path() + "/" + name;
        std::ofstream(file).close();
        std::filesystem::remove_all(backups);
        ASSERT_TRUE(MakeFolder(backups));
        for (int i = 0; i < 10; i++) { // a wrong clock has dated them ahead
            std::string path = NewVersionPath(file, backups, 1'000'000'000 + i);
            path.replace(path.rfind("2001-"), 4, "3001");
            ASSERT_TRUE(SaveTextFile(path, "ahead"));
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
            RemoveOldVersions(file, backups,
                              [&](const std::string& path) { return path == shown; });
        }
        EXPECT_EQ(Kept(), (std::set<std::string>{"2", "5", "6", "7", "8", "9", "10", "11", "12",
                                                 "13", "14"}));
    }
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
    const std::string version = NewVersionPath("/a/House 1.2", backups, 0);
    EXPECT_TRUE(IsVersionOf(version, "/a/House 1.2"));
    EXPECT_FALSE(IsVersionOf(version, "/a/House 1.3"));
}
