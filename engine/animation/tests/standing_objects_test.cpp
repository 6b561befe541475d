#include "engine/animation/standing_objects.h"

#include "engine/animation/tests/animated_scene_test.h"

// An object that one key has at another place, or that the user has put there.
TEST(StandingObjects, OnlyRealMotionsCount) {
    struct Case {
        const char* what;
        ObjectPlace place, other;
        bool isSame;
    };
    for (const Case& c :
         {Case{"steps there and back", {}, {{-7.5e-9f, 0, 0}, {0, 1.8e-6f, 0}}, true},
          Case{"the last digit", {{4000, 0, 0}, {}}, {{4000.00025f, 0, 0}, {}}, true},
          Case{"turns there and back", {{400, 3, 300}, {}}, {{400, 3.00003f, 300}, {}}, true},
          Case{"a lift on a map", {{5e5f, 0, 5e6f}, {}}, {{5e5f, -0.3f, 5e6f}, {}}, false},
          Case{"a whole turn", {}, {{}, {0, 360, 0}}, false},
          Case{"other angles of a turn", {{}, {20, 90, 10}}, {{}, {0, 90, 30}}, true}}) {
        for (const bool added : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.what << ", added: " << added);
            const SceneFixture fixture(1, 1);
            Object3D& object = *(added ? fixture.addedObjects : fixture.worldObjects)[0];
            PutObject(object, c.place);
            KeyframeTrack track;
            ASSERT_TRUE(ResizeAnimationKeys(track, fixture.View(), 2));
            PutObject(object, c.other);
            EXPECT_EQ(WasMoved(track, fixture.View(), added, 0), !c.isSame);
            static_cast<ObjectPlace&>(track.worldObjects[0].keys[1]) = c.other;
            static_cast<ObjectPlace&>(track.addedObjects[0].keys[1]) = c.other;
            EXPECT_EQ(StandsStill(track, added, 0), c.isSame);
        }
    }
}
