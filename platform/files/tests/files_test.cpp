#include "platform/files/files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/files/file_marks.h"
#include "platform/files/file_streams.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

namespace {

class Files : public testing::Test {
protected:
    void Save(const std::string& name, std::string_view text) {
        ASSERT_TRUE(MakeFolder(FolderOfPath(JoinPath(folder, name))));
        ASSERT_TRUE(SaveTextFile(JoinPath(folder, name), text)) << name;
    }
    std::string Text(const std::string& path) { return ReadTextFile(path).value_or("(none)"); }

    const TemporaryFolder temporary{testing::TempDir()};
    const std::string folder = temporary.Path();
};

} // namespace

TEST_F(Files, NamesFromOtherSystemsAreFound) {
    Save("Textures/Stone.PNG", "stone");
    Save("Textures/ÉTÉ Ёж Σοφία.png", "letters");
    Save("Textures/b.png", "small");
    std::filesystem::copy(folder + "/Textures/b.png", folder + "/Textures/B.png");
    struct Case {
        const char* given;
        const char* found;
    };
    for (const Case& c :
         {Case{"textures\\stone.png", "Textures/Stone.PNG"},
          Case{".//TEXTURES/./Stone.PNG", "Textures/Stone.PNG"},
          Case{"missing/..\\textures\\..\\Textures/stone.png", "Textures/Stone.PNG"},
          Case{"Textures/été ёЖ ΣΟΦΊΑ.PNG", "Textures/ÉTÉ Ёж Σοφία.png"},
          Case{"Textures/e\u0301te\u0301 \u0435\u0308\u0436 "
               "\u03c3\u03bf\u03c6\u03b9\u0301\u03b1.png",
               "Textures/ÉTÉ Ёж Σοφία.png"}, // accents in two parts, as some systems store them
          Case{"Textures/b.png", "Textures/b.png"}, // as written before any other spelling
          Case{"textures/B.PNG", "Textures/B.png"},
          Case{"textures/New/File.Png", "Textures/New/File.Png"}, Case{"textures/", "Textures"}}) {
        EXPECT_EQ(ResolvePath(c.given, folder), folder + "/" + c.found) << c.given;
    }
    EXPECT_EQ(Text(folder + "\\textures\\STONE.png"), "stone");
    EXPECT_EQ(ResolvePath("/../.."), "/");
}

// Projects from before hold names in the Windows code page; files that were so named on disk exist,
// too.
TEST_F(Files, NamesInTheWindowsCodePage) {
    Save("\u00e9t\u00e9.png", "summer");
    EXPECT_EQ(ResolvePath("\xC9t\xE9.png", folder), folder + "/\u00e9t\u00e9.png");
    EXPECT_EQ(ResolvePath("\x80.png", folder), folder + "/\u20ac.png");
    std::filesystem::create_directory(folder + "/caf\xE9");
    EXPECT_EQ(ResolvePath("caf\xE9/x", folder), folder + "/caf\xE9/x");
}

TEST_F(Files, TheCurrentFolderIsNeverUsed) {
    const std::filesystem::path before = std::filesystem::current_path();
    Save("here.txt", "text");
    std::filesystem::current_path(folder);
    for (const char* path : {"here.txt", "./here.txt", "", "."}) {
        EXPECT_EQ(ResolvePath(path), "") << path;
        EXPECT_FALSE(FileExists(path)) << path;
        EXPECT_FALSE(ReadWholeFile(path)) << path;
        EXPECT_FALSE(SaveWholeFile(path, {})) << path;
        EXPECT_FALSE(MakeFolder(path)) << path;
        EXPECT_FALSE(ListFolder(path)) << path;
    }
    EXPECT_EQ(ResolvePath("here.txt", "."), "");
    EXPECT_EQ(PathFromCommandLine("HERE.txt"), folder + "/here.txt");
    std::filesystem::current_path(before);
}

TEST_F(Files, NamesFromProjectsStayInTheirFolder) {
    Save("game/data/a.png", "a");
    const std::string game = folder + "/game";
    EXPECT_EQ(ResolvePathInside(game, "Data\\x\\..\\A.png"), game + "/data/a.png");
    for (const char* name :
         {"/etc/passwd", "\\etc\\passwd", "../game/data/a.png", "data/../../game", "..", "", "."}) {
        EXPECT_EQ(ResolvePathInside(game, name), "") << name;
    }
}

TEST_F(Files, SavingReplacesInOneStepOrNotAtAll) {
    const std::string path = folder + "/project.ovq";
    Save("project.ovq", "old");
    chmod(path.c_str(), 0640);
    std::filesystem::create_symlink(path, folder + "/link.ovq");
    Save("link.ovq", "new");
    EXPECT_EQ(Text(path), "new");
    EXPECT_TRUE(std::filesystem::is_symlink(folder + "/link.ovq"));
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0640u);

    // The longest name leaves no room for an addition.
    Save(std::string(255, 'n'), "long");
    EXPECT_TRUE(CopyFileTo(path, path));
    EXPECT_EQ(Text(path), "new");

    EXPECT_FALSE(SaveWholeFile(folder + "/missing/file", {}));
    EXPECT_FALSE(SaveWholeFile(folder, {}));
    EXPECT_FALSE(SaveWholeFile("/dev/null", {}));
    EXPECT_FALSE(CopyFileTo(folder + "/missing", path));
    EXPECT_EQ(Text(path), "new");
    // Nothing temporary stays behind, not even hidden.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 3);
}

TEST_F(Files, SavesRemoveWhatKilledOnesLeft) {
    FileWriter atWork(folder + "/first");
    for (const char* name : {"/.brackfen-1.part", "/.brackfen-5.part"}) {
        std::ofstream(folder + name) << "half a project";
    }
    Save("second", "text");
    EXPECT_TRUE(atWork.Commit());
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2);
}

TEST_F(Files, WritersSideBySideLeaveEachOtherAlone) {
    std::vector<std::jthread> writers;
    for (const std::string name : {"a", "b", "c", "d"}) {
        writers.emplace_back([name, path = folder + "/" + name] {
            for (int i = 0; i < 200; i++) {
                ASSERT_TRUE(SaveTextFile(path, name, Durability::Scratch));
                ASSERT_EQ(ReadTextFile(path), name);
            }
        });
    }
}

TEST_F(Files, KeptFileIsNotChangedThroughAnotherName) {
    const std::string path = folder + "/project", kept = folder + "/kept";
    Save("project", "old");
    std::filesystem::create_hard_link(path, folder + "/other");
    EXPECT_TRUE(KeepFileAs(path, kept));
    Save("project", "new");
    std::ofstream(folder + "/other") << "written in place";
    EXPECT_EQ(Text(kept), "old");
}

TEST_F(Files, KeptFileOutlastsTheNextSave) {
    const std::string path = folder + "/project", kept = folder + "/kept";
    EXPECT_FALSE(KeepFileAs(path, kept));
    for (const char* text : {"first", "second"}) {
        ASSERT_TRUE(SaveTextFile(path, text));
        EXPECT_TRUE(KeepFileAs(path, kept));
        EXPECT_TRUE(KeepFileAs(path, kept)); // after a save that failed
        ASSERT_TRUE(SaveTextFile(path, "new"));
        EXPECT_EQ(Text(kept), text);
    }
    EXPECT_FALSE(KeepFileAs(path, folder + "/missing/kept"));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2);
}

// Names in a project may lead to anything that can be opened.
TEST_F(Files, OnlyFilesAreRead) {
    ASSERT_EQ(mkfifo((folder + "/pipe").c_str(), 0600), 0);
    for (const std::string& path : {folder + "/pipe", std::string("/dev/zero"), folder}) {
        EXPECT_FALSE(FileExists(path)) << path;
        EXPECT_FALSE(FileSize(path)) << path;
        EXPECT_FALSE(ReadWholeFile(path)) << path;
    }
    EXPECT_NE(Text("/proc/self/status").find("Pid:"), std::string::npos); // tells the size 0
    Save("empty", "");
    EXPECT_EQ(Text(folder + "/empty"), "");
    EXPECT_EQ(FileSize(folder + "/empty"), 0);
}

TEST_F(Files, FoldersAreListedLikeOnOtherSystems) {
    for (const char* name : {"b.png", "C.png", "a/x", ".hidden"}) {
        Save(name, "12345");
    }
    std::filesystem::create_symlink("/nowhere", folder + "/broken");
    const auto entries = ListFolder(folder);
    ASSERT_TRUE(entries);
    std::vector<std::string> names;
    for (const FolderEntry& entry : *entries) {
        names.push_back(entry.name + (entry.isFolder ? "/" : " " + std::to_string(entry.size)));
    }
    EXPECT_THAT(names, testing::ElementsAre("a/", "b.png 5", "C.png 5"));
    EXPECT_FALSE(ListFolder(folder + "/b.png"));
    EXPECT_FALSE(MakeFolder(folder + "/b.png"));
    EXPECT_TRUE(DeleteFileAt(folder + "/B.PNG"));
    EXPECT_FALSE(DeleteFileAt(folder + "/b.png"));
    EXPECT_FALSE(DeleteFileAt(folder));
}

// A plain copy of a folder has none of the marks that the files have on the disk.
TEST_F(Files, MarksOutlastCopiesButNoOtherContents) {
    for (const char* name : {"best.dat", "my best.dat", "other.dat"}) {
        Save(("game/" + std::string(name)).c_str(), name);
    }
    MarkFile(folder + "/game/my best.dat", "mine");
    MarkFile(folder + "/game/best.dat", "mine");
    Save("game/best.dat", "better");
    MarkFile(folder + "/game/best.dat", "mine");
    std::filesystem::copy(folder + "/game", folder + "/copy");
    for (const char* place : {"/game", "/copy"}) {
        SCOPED_TRACE(place);
        EXPECT_TRUE(HasFileMark(folder + place + "/best.dat", "mine"));
        EXPECT_TRUE(HasFileMark(folder + place + "/my best.dat", "mine"));
        EXPECT_FALSE(HasFileMark(folder + place + "/other.dat", "mine"));
        EXPECT_FALSE(HasFileMark(folder + place + "/best.dat", "yours"));
        ASSERT_TRUE(SaveTextFile(folder + place + "/best.dat", "anew"));
        EXPECT_FALSE(HasFileMark(folder + place + "/best.dat", "mine"));
    }
}

// Games may write gigabytes, which nobody waits for.
TEST_F(Files, MarksOfLargeFilesOutlastCopies) {
    const std::string path = folder + "/film.dat", copy = folder + "/copy/film.dat";
    Save("film.dat", "start");
    std::filesystem::resize_file(path, int64_t{1} << 40);
    MarkFile(path, "mine");
    Save("copy/film.dat", "start");
    std::filesystem::resize_file(copy, int64_t{1} << 40);
    std::filesystem::copy(folder + "/.brackfen-mine", folder + "/copy/.brackfen-mine");
    EXPECT_TRUE(HasFileMark(copy, "mine"));
    std::filesystem::resize_file(copy, (int64_t{1} << 40) + 1);
    EXPECT_FALSE(HasFileMark(copy, "mine"));
}

// Many text editors write into the file that is there.
TEST_F(Files, MarksEndWhenAFileIsChangedInPlace) {
    Save("map.txt", "of the game");
    const std::string path = folder + "/map.txt";
    MarkFile(path, "mine");
    EXPECT_TRUE(HasFileMark(path, "mine"));
    std::ofstream(path, std::ios::app) << ", and mended";
    EXPECT_FALSE(HasFileMark(path, "mine"));
}
