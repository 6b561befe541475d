#include "engine/animation/keyframe_retiming.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/animation/standing_objects.h"
#include "engine/animation/tests/animated_scene_test.h"

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace {

std::vector<float> CameraPlaces(const KeyframeTrack& track) {
    std::vector<float> places;
    for (const CameraKey& key : track.cameraKeys) {
        places.push_back(key.eye.x);
    }
    return places;
}

std::vector<float> BonesKeys(const KeyframeTrack& track) {
    std::vector<float> keys;
    for (const WorldObjectKey& key : track.worldObjects[0].keys) {
        keys.push_back(key.bonesKey);
    }
    return keys;
}

} // namespace

// Keys 0 to 3 at 0, 10, 20 and 30, with poses 0, 1, 2 and 3. Key 1 is static.
TEST(KeyframeRetiming, Smoothing) {
    struct Case {
        std::string_view (*command)(KeyframeTrack& track);
        const char* tip;
        std::vector<float> objects, camera, poses;
        std::vector<uint8_t> staticKeys;
    };
    for (const Case& c : {Case{SmoothAnimation,
                               "SMOOTH ANIMATION",
                               {0, 2.5f, 7.5f, 12.5f, 17.5f, 22.5f, 27.5f},
                               {0, 2.5f, 7.5f, 12.5f, 17.5f, 15, 5},
                               {0, 0, 0, 1, 1, 2, 2},
                               {0, 0, 0, 1, 1, 0, 0}},
                          Case{SmoothAnimationLoop,
                               "SMOOTH ANIMATION LOOP",
                               {7.5f, 2.5f, 7.5f, 12.5f, 17.5f, 22.5f, 27.5f, 22.5f},
                               {0, 2.5f, 7.5f, 12.5f, 17.5f, 15, 5, 2.5f},
                               {0, 0, 1, 1, 2, 2, 3, 3},
                               {0, 0, 1, 1, 0, 0, 0, 0}}}) {
        const SceneFixture fixture(1, 1);
        KeyframeTrack track = MakeNumberedTrack(fixture.View(), 3);
        for (int k = 0; k <= 3; k++) {
            track.worldObjects[0].keys[k].bonesKey = static_cast<float>(k);
        }
        track.staticKeyFlags[1] = 1;
        EXPECT_EQ(c.command(track), c.tip);
        EXPECT_THAT(KeyPlaces(track.worldObjects[0]), Pointwise(FloatNear(1e-5f), c.objects));
        EXPECT_THAT(KeyPlaces(track.addedObjects[0]), Pointwise(FloatNear(1e-5f), c.objects));
        EXPECT_THAT(CameraPlaces(track), Pointwise(FloatNear(1e-5f), c.camera));
        EXPECT_EQ(BonesKeys(track), c.poses);
        for (size_t k = 0; k < c.staticKeys.size(); k++) {
            EXPECT_EQ(track.staticKeyFlags[k], c.staticKeys[k]) << k;
        }
    }
}

TEST(KeyframeRetiming, OrientationsTakeTheShortWay) {
    const SceneFixture fixture(0, 1);
    for (const float first : {0.0f, 120.0f}) { // a first key has it as a rotation
        KeyframeTrack track = MakeNumberedTrack(fixture.View(), 1);
        std::vector<AddedObjectKey>& keys = track.addedObjects[0].keys;
        keys[0].rotation = {0, 0, first};
        QuatFromEulerDegrees(keys[1].orientation, 0, 0, first + 80);
        SmoothAnimation(track);
        Quat expected;
        QuatFromEulerDegrees(expected, 0, 0, first + 20);
        EXPECT_NEAR(std::abs(QuatDot(WholeOrientation(keys[1]), expected)), 1, 1e-5f) << first;
    }
}

// A world object's whole turns stay when it becomes an added one.
TEST(KeyframeRetiming, WholeTurnsStayBeforeAStoredKey) {
    const SceneFixture fixture(0, 1);
    KeyframeTrack track = MakeNumberedTrack(fixture.View(), 3);
    std::vector<AddedObjectKey>& keys = track.addedObjects[0].keys;
    keys[1].rotation = keys[2].rotation = {0, 360, 0};
    keys[3] = MakeAddedObjectKey({{}, {0, 90, 0}});
    SmoothAnimation(track);
    EXPECT_EQ(keys[1].rotation.y, 90);
    EXPECT_EQ(keys[2].rotation.y, 270);
}

TEST(KeyframeRetiming, Looping) {
    const SceneFixture fixture(1, 1);
    KeyframeTrack track = MakeNumberedTrack(fixture.View(), 10);
    EXPECT_EQ(LoopAnimation(track), "ANIMATION LOOPED");
    EXPECT_THAT(KeyPlaces(track.addedObjects[0]),
                ElementsAre(0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 75, 50, 25));
    EXPECT_EQ(CameraPlaces(track).back(), 25);
}

TEST(KeyframeRetiming, Linearizing) {
    const SceneFixture fixture(1, 2);
    KeyframeTrack track;
    ASSERT_TRUE(ResizeAnimationKeys(track, fixture.View(), 3));
    // The longest steps are 1 and 4.
    const std::array<float, 4> ways = {0, 1, 5, 50};
    for (int k = 0; k <= 3; k++) {
        track.addedObjects[1].keys[k].position.x = ways[k];
    }
    EXPECT_EQ(LinearizeAnimation(track), "LINEARIZE ANIMATION");
    // Two samples on the curve at 1, and three on the one at 5.
    EXPECT_THAT(KeyPlaces(track.addedObjects[1]),
                Pointwise(FloatNear(1e-3f),
                          std::vector<float>{0, 0.333f, 0.999f, 2.331f, 4.884f, 10.767f}));
    EXPECT_EQ(track.cameraKeys.size(), 6u);
    EXPECT_EQ(track.worldObjects[0].keys.size(), 6u);
}

// Furniture beside a moving door. Else it would go back there whenever a key is chosen.
TEST(KeyframeRetiming, WhatStandsStillGoesOnStandingThere) {
    for (const auto command :
         {LinearizeAnimation, LoopAnimation, SmoothAnimation, SmoothAnimationLoop}) {
        const SceneFixture fixture(1, 2);
        const ObjectPlace place = {{10.1f, -0.3f, 700.7f}, {0, 50, 7}};
        PutObject(*fixture.worldObjects[0], place);
        PutObject(*fixture.addedObjects[0], place);
        KeyframeTrack track;
        ASSERT_TRUE(ResizeAnimationKeys(track, fixture.View(), 10));
        for (int k = 0; k <= 10; k++) {
            track.addedObjects[1].keys[k].position.x = static_cast<float>(k * k);
        }
        EXPECT_NE(command(track), "");
        for (const bool added : {false, true}) {
            EXPECT_TRUE(StandsStill(track, added, 0));
        }
        EXPECT_EQ(track.worldObjects[0].keys.back().position, place.position);
        EXPECT_EQ(track.addedObjects[0].keys.back().position, place.position);
    }
}

// A pause has no motion to compare with, and one tiny step doesn't fill the memory.
TEST(KeyframeRetiming, LinearizingPausesAndTinySteps) {
    struct Case {
        std::vector<float> ways;
        int count; // afterwards
    };
    for (const Case& c : {Case{{0, 1, 1, 5, 9}, 6}, Case{{0, 0, 0, 0, 0}, 4},
                          Case{{0, 0.002f, 1e9f, 2e9f, 3e9f}, maximumAnimationKeys}}) {
        const SceneFixture fixture(0, 1);
        KeyframeTrack track;
        ASSERT_TRUE(ResizeAnimationKeys(track, fixture.View(), 4));
        for (int k = 0; k <= 4; k++) {
            track.addedObjects[0].keys[k].position.x = c.ways[k];
        }
        LinearizeAnimation(track);
        EXPECT_LE(AnimationKeyCount(track), c.count);
        EXPECT_GE(AnimationKeyCount(track), c.count - 10);
    }
}

TEST(KeyframeRetiming, TooFewKeys) {
    const SceneFixture fixture(1, 1);
    for (const auto command :
         {LinearizeAnimation, LoopAnimation, SmoothAnimation, SmoothAnimationLoop}) {
        KeyframeTrack empty;
        EXPECT_EQ(command(empty), "");
        KeyframeTrack track = MakeNumberedTrack(fixture.View(), 1);
        command(track);
        EXPECT_GE(AnimationKeyCount(track), 1);
        track = MakeNumberedTrack(fixture.View(), 2);
        command(track);
        EXPECT_EQ(KeyPlaces(track.addedObjects[0]).size(), track.cameraKeys.size());
    }
    KeyframeTrack full = MakeNumberedTrack(fixture.View(), maximumAnimationKeys - 1);
    EXPECT_EQ(SmoothAnimation(full), "");
    EXPECT_EQ(AnimationKeyCount(full), maximumAnimationKeys - 1);
}
