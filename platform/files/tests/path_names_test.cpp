#include "platform/files/path_names.h"

#include <gtest/gtest.h>

TEST(PathNames, PiecesOfPaths) {
    struct Case {
        const char* path;
        const char* folder;
        const char* name;
        const char* extension;
        const char* asPng;
    };
    for (const Case& c :
         {Case{"C:\\games\\level.ovq", "C:\\games", "level.ovq", "OVQ", "C:\\games\\level.png"},
          Case{"/tree", "/", "tree", "XXX", "/tree.png"},
          Case{"ver.2/slot", "ver.2", "slot", "XXX", "ver.2/slot.png"},
          Case{"a.b.Jpg", "", "a.b.Jpg", "JPG", "a.b.png"}, Case{"", "", "", "XXX", ".png"}}) {
        EXPECT_EQ(FolderOfPath(c.path), c.folder) << c.path;
        EXPECT_EQ(FileNameOfPath(c.path), c.name) << c.path;
        EXPECT_EQ(FileExtensionUpper(c.path), c.extension) << c.path;
        EXPECT_EQ(WithExtension(c.path, "png"), c.asPng) << c.path;
    }
    EXPECT_EQ(JoinPath("/", "a"), "/a");
    EXPECT_EQ(JoinPath("/x", "a"), "/x/a");
    EXPECT_EQ(JoinPath("", "a"), "a");
}
