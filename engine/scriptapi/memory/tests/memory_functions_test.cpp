#include "engine/game/public_variables.h"
#include "engine/game/run_shares.h"
#include "engine/scriptapi/testing/tests/test_game.h"

TEST(MemoryFunctions, PublicVariablesAreLiveAndListedOnce) {
    TestGame game;
    game.Run(R"(setPublicInt("lives"); setPublicInt("speed"); setPublicFloat("speed");
                setPublicInt("lives"); setPublicVector("none"); lives = 2;)",
             "int lives = 3; float speed = 1.5;");
    const std::vector<PublicVariable>& list = RunShare<PublicVariables>(game.session).list;
    ASSERT_EQ(list.size(), 2u);
    EXPECT_EQ(list[0].startInt, 3);
    EXPECT_EQ(*static_cast<int32_t*>(list[0].value), 2);
    EXPECT_EQ(list[1].startFloats.x, 1.5f);
}

TEST(MemoryFunctions, AWrongListIsAnErrorInDebugMode) {
    TestGame game;
    game.Compile("void OPEN() { LOGerror(lengthLinkedListArray(0, 7)); }");
    game.session.script->debugMode = true;
    game.Start();
    EXPECT_THAT(game.logged, testing::ElementsAre("-1: Error indices [7]"));
}

TEST(MemoryFunctions, SharedBuffersGoWithTheirLastOwner) {
    TestGame game;
    const auto bytesAfter = [&](std::string_view statements) {
        game.Run(statements, "char a[1000], b[1000];");
        game.Run("");
        game.session.script->heap.Collect();
        return game.session.script->heap.BytesInUse();
    };
    const int64_t plain = bytesAfter("");
    EXPECT_EQ(bytesAfter(R"(bufferSetCharPtr(0, "a"); bufferGetCharPtr(0, "b");
                            bufferGetCharPtr(0, "b");)"),
              plain);
}
