#include <set>

#include "engine/scriptapi/testing/tests/test_game.h"

// Players of one game tell each other apart by numbers that they draw at its start.
TEST(RealRandom, DiffersInGamesThatStartTogether) {
    std::set<std::vector<std::string>> drawn;
    for (int i = 0; i < 3; i++) {
        TestGame game;
        drawn.insert(game.Run("for (i = 0; i < 4; i++) LOGi(getRealRandom(30000));", "int i;"));
    }
    EXPECT_EQ(drawn.size(), 3u);
}
