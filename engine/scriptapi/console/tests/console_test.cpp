#include "engine/scriptapi/testing/tests/test_game.h"

// In console mode a full screen goes on in the buffer, and at the buffer's end the oldest row is
// lost, not the newest.
TEST(Console, EndOfBuffer) {
    TestGame game;
    EXPECT_THAT(game.Run("initConsole(512, 2); console(1);"
                         "for (i = 0; i < 600; i++) { locate(0, 1); print(\"old\"); locate(511, 1);"
                         "print(\" \"); } print(\"new\"); LOGi(linefeed(1, \"row\")); LOG(row);",
                         "int i; char row[64];"),
                testing::ElementsAre("1", "new"));
}
