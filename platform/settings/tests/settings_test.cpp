#include "platform/settings/settings.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "platform/files/program_folders.h"

TEST(Settings, EveryValueComesBack) {
    const TemporaryFolder temporary(testing::TempDir());
    const std::string path = temporary.Path() + "/programs.conf";
    EXPECT_TRUE(ReadSettings(path).empty());
    const Settings settings = {
        {"Dir", "C:\\new\\r = x"}, {"two words", " a\r\nb\n"}, {"empty", ""}};
    ASSERT_TRUE(SaveSettings(path, settings));
    EXPECT_EQ(ReadSettings(path), settings);
    EXPECT_FALSE(SaveSettings("/missing/folder/x", settings));
}

TEST(Settings, EditedByHand) {
    const TemporaryFolder temporary(testing::TempDir());
    const std::string path = temporary.Path() + "/programs.conf";
    const std::string text = "# a note\n\nzoom=2\n size  =  3 \r\n = 4\nlast = 5\\";
    ASSERT_TRUE(SaveTextFile(path, text));
    const Settings expected = {{"zoom", "2"}, {"size", " 3 "}, {"last", "5\\"}};
    EXPECT_EQ(ReadSettings(path), expected);
}
