#include "platform/files/file_streams.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "platform/files/program_folders.h"

TEST(FileStreams, WrittenInPiecesAndReadExactly) {
    const TemporaryFolder temporary(testing::TempDir());
    const std::string path = temporary.Path() + "/film";
    {
        FileWriter writer(path, Durability::Scratch);
        writer.Write("count", 5);
        for (int i = 0; i < 100000; i++) {
            writer.Write(&i, sizeof(i));
        }
        writer.Seek(0);
        writer.Write("COUNT", 5);
        EXPECT_FALSE(FileExists(path));
        ASSERT_TRUE(writer.Commit());
        EXPECT_FALSE(writer.Commit());
    }
    FileReader reader(path);
    ASSERT_EQ(reader.Size(), 400005);
    int value = 0;
    ASSERT_TRUE(reader.Seek(5 + 4 * 77777));
    ASSERT_TRUE(reader.Read(&value, 4));
    EXPECT_EQ(value, 77777);
    // Outside the file nothing moves.
    EXPECT_FALSE(reader.Seek(-1));
    EXPECT_FALSE(reader.Seek(400006));
    ASSERT_TRUE(reader.Seek(400002));
    EXPECT_FALSE(reader.Read(&value, 4));
    EXPECT_FALSE(reader.Read(&value, SIZE_MAX));
    EXPECT_EQ(reader.Position(), 400002);
    EXPECT_EQ(reader.ReadSome(&value, 4), 3u);
    EXPECT_FALSE(reader.Failed());
    EXPECT_FALSE(FileReader(path + "x").IsOpen());
}

TEST(FileStreams, CutWhileItIsRead) {
    const TemporaryFolder temporary(testing::TempDir());
    const std::string path = temporary.Path() + "/project";
    ASSERT_TRUE(SaveTextFile(path, "0123456789"));
    const FileReader reader(path);
    std::string text = "....";
    EXPECT_TRUE(reader.ReadAt(6, text.data(), 4));
    EXPECT_EQ(text, "6789");
    std::filesystem::resize_file(path, 8);
    EXPECT_FALSE(reader.ReadAt(6, text.data(), 4));
}

// A limit on the size of files stands in for a full disk.
TEST(FileStreams, FullDiskKeepsTheOldFile) {
    const TemporaryFolder temporary(testing::TempDir());
    const std::string path = temporary.Path() + "/project";
    ASSERT_TRUE(SaveWholeFile(path, std::vector<uint8_t>(10, 1)));
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    const rlimit small{50000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const bool large = SaveWholeFile(path, std::vector<uint8_t>(60000, 2));
    FileWriter writer(path);
    for (int i = 0; i < 60000 && !writer.Failed(); i++) {
        writer.Write("x", 1);
    }
    const bool pieces = writer.Commit();
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_FALSE(large);
    EXPECT_FALSE(pieces);
    EXPECT_EQ(ReadWholeFile(path), std::vector<uint8_t>(10, 1));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(temporary.Path()), {}), 1);
}
