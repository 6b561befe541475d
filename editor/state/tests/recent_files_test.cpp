#include "editor/state/recent_files.h"

#include <gmock/gmock.h>

#include "editor/state/editor_program.h"

TEST(RecentFiles, AKnownOneMovesUpAndAnEleventhDropsTheOldest) {
    EditorProgram program;
    for (const char name : std::string("abcdefghijkg")) {
        AddRecentFile(program, std::string(1, name));
    }
    EXPECT_THAT(program.settings.recentFiles,
                testing::ElementsAre("g", "k", "j", "i", "h", "f", "e", "d", "c", "b"));
}
