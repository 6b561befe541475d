#include "engine/text/code_files.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

// Whoever types into a file finds all of its characters in one encoding afterwards.
TEST(CodeFiles, StayInTheirEncoding) {
    struct Case {
        const char* name;
        const char *stored, *shown, *saved; // with an e acute typed behind it
    };
    const TemporaryFolder folder{testing::TempDir()};
    const std::string path = JoinPath(folder.Path(), "effect.shd");
    for (const Case& c :
         {Case{"plain", "a\n", "a\n", "a\r\n\xE9"},
          Case{"code page", "\xE8\n", "\xE8\n", "\xE8\r\n\xE9"},
          Case{"UTF-8", "\xC3\xA8\n", "\xE8\n", "\xC3\xA8\r\n\xC3\xA9"},
          Case{"beyond the code page", "\xEF\xBB\xBF\xD0\x96", "\xD0\x96", "\xD0\x96\xE9"},
          Case{"with a mark",
               "\xEF\xBB\xBF"
               "a",
               "a", "a\xC3\xA9"}}) {
        SCOPED_TRACE(c.name);
        ASSERT_TRUE(SaveTextFile(path, c.stored));
        std::optional<CodeFile> file = ReadCodeFile(path);
        ASSERT_TRUE(file);
        EXPECT_EQ(file->text, c.shown);
        file->text += '\xE9';
        EXPECT_TRUE(SaveCodeFile(path, *file));
        EXPECT_EQ(ReadTextFile(path), c.saved);
    }
}
