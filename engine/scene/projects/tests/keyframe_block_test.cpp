#include "engine/scene/projects/keyframe_block.h"

#include <cmath>

#include "engine/animation/keyframe_files.h"
#include "engine/animation/keyframe_playback.h"
#include "engine/animation/standing_objects.h"
#include "engine/scene/projects/tests/project_fixture.h"
#include "engine/scene/tests/scene_fixture.h"

namespace {

constexpr std::initializer_list<ReadBlockFunction> readBlocks = {ReadKeyframes};

float Number(size_t key, int value) {
    return static_cast<float>(100 * key) + static_cast<float>(value);
}

// Each value of each key is another one.
void FillTrack(SceneRecord& scene, int lastKey) {
    KeyframeTrack& track = scene.keyframeTrack;
    ASSERT_TRUE(ResizeAnimationKeys(track, AnimatedSceneOf(scene), lastKey));
    track.currentKey = lastKey;
    track.animationSpeed = 33;
    track.staticKeyFlags[1] = track.staticKeyFlags[8191] = 1;
    track.startCamera = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, 10};
    for (size_t i = 0; i < track.cameraKeys.size(); i++) {
        track.cameraKeys[i] = {{Number(i, 1), 2, 3}, {4, 5, 6}, {7, 8, 9}, Number(i, 10)};
        for (auto& object : track.worldObjects) {
            object.start = {{11, 12, 13}, {14, 15, 16}};
            object.keys[i] = {{{Number(i, 17), 18, 19}, {20, 21, 22}}, Number(i, 23)};
        }
        for (auto& object : track.addedObjects) {
            object.start = {{31, 32, 33}, {34, 35, 36}};
            object.keys[i] = {
                {{Number(i, 37), 38, 39}, {40, 41, 42}}, {0.5f, -0.5f, 0.1f, 0.7f}, Number(i, 43)};
        }
    }
}

// The track as text holds all of it but the flags.
void ExpectSameTrack(const KeyframeTrack& a, const KeyframeTrack& b) {
    EXPECT_EQ(a.currentKey, b.currentKey);
    EXPECT_EQ(a.animationSpeed, b.animationSpeed);
    EXPECT_EQ(a.staticKeyFlags, b.staticKeyFlags);
    EXPECT_EQ(WriteAnimationPath(a), WriteAnimationPath(b));
}

Project ProjectWithKeys(int lastKey) {
    Project project;
    AddNumberedObjects(*project.scene, 1, 1);
    FillTrack(*project.scene, lastKey);
    return project;
}

} // namespace

TEST(KeyframeBlock, RoundTrip) {
    for (const int lastKey : {1, 5}) {
        SceneRecord scene;
        AddNumberedObjects(scene, 2, 3);
        FillTrack(scene, lastKey);
        AddNumberedObjects(scene, 0, 1); // the track doesn't know it yet
        const WrittenBlocks written = WriteBlocksOf(scene, {WriteKeyframes});
        ASSERT_EQ(written.header.keyframesVersion, 8);
        const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
        ASSERT_TRUE(reader.error.empty()) << reader.error;
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
        FollowObjects(scene.keyframeTrack, AnimatedSceneOf(scene));
        ExpectSameTrack(reader.project.scene->keyframeTrack, scene.keyframeTrack);
        ExpectCutsRefused(written, readBlocks);
    }
}

// One world object and an added one with two keys, as each version stored them.
TEST(KeyframeBlock, OlderVersions) {
    for (int version = 1; version <= 7; version++) {
        MemoryWriteStream stream;
        const auto numbers = [&stream](int first, int count) {
            for (int i = 0; i < count; i++) {
                WriteFloat(stream, static_cast<float>(first + i));
            }
        };
        const auto morph = [&](int value) {
            version >= 6 ? WriteFloat(stream, static_cast<float>(value))
                         : WriteInt32(stream, value);
        };
        for (const int value : {1, 9, 0, 1, 20}) { // the current key is none of them
            WriteInt32(stream, value);
        }
        stream.bytes.resize(stream.bytes.size() + 2048, 1);
        if (version < 7) {
            WriteString(stream, "XXX");
        }
        WriteInt32(stream, 1);
        WriteInt32(stream, 1);
        if (version >= 2) {
            numbers(0, 30);
        }
        numbers(50, 6);
        for (int key = 0; key < 2; key++) {
            numbers(60 + key, 6);
            if (version >= 4) {
                morph(3);
            }
        }
        numbers(70, 6);
        for (int key = 0; key < 2; key++) {
            numbers(80 + key, 6);
            if (version >= 3) {
                numbers(90, 4);
            }
            if (version >= 5) {
                morph(4);
            }
        }
        MemoryWriteStream file;
        WriteString(file, "ANM");
        if (version < 7) {
            WriteBytes(file, stream.bytes);
            WriteString(file, "END");
        } else {
            MemoryWriteStreamCompress(stream);
            ASSERT_TRUE(AppendStoredBlock(file.bytes, stream));
        }

        const WrittenBlocks written = {{.keyframesVersion = version}, file.bytes, {}};
        const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
        ASSERT_TRUE(reader.error.empty()) << version << reader.error;
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file)) << version;
        const KeyframeTrack& track = reader.project.scene->keyframeTrack;
        EXPECT_EQ(track.currentKey, 1);
        EXPECT_EQ(track.staticKeyFlags[2047], 1);
        EXPECT_EQ(track.staticKeyFlags[2048], 0);
        ASSERT_EQ(track.cameraKeys.size(), 2u);
        EXPECT_EQ(track.cameraKeys[1].zoom, version >= 2 ? 29 : 0);
        EXPECT_EQ(track.worldObjects[0].keys[1].rotation.z, 66);
        EXPECT_EQ(track.worldObjects[0].keys[1].bonesKey, version >= 4 ? 3 : 0);
        const AddedObjectKey& key = track.addedObjects[0].keys[1];
        EXPECT_EQ(key.position.x, 81);
        EXPECT_EQ(key.orientation, version >= 3 ? (Quat{90, 91, 92, 93}) : Quat());
        EXPECT_EQ(key.morphKey, version >= 5 ? 4 : 0);
        ExpectCutsRefused(written, readBlocks);
    }
}

TEST(KeyframeBlock, WhatIsNoNumberMovesNothing) {
    SceneRecord scene;
    AddNumberedObjects(scene, 1, 1);
    FillTrack(scene, 1);
    KeyframeTrack& track = scene.keyframeTrack;
    track.cameraKeys[1].eye.x = track.addedObjects[0].keys[1].orientation.x = NAN;
    track.worldObjects[0].keys[1].position.x = track.addedObjects[0].start.rotation.x = INFINITY;
    const WrittenBlocks written = WriteBlocksOf(scene, {WriteKeyframes});
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
    ASSERT_EQ(reader.error, "");
    const KeyframeTrack& read = reader.project.scene->keyframeTrack;
    EXPECT_EQ(read.cameraKeys[1].eye, (Vec3{0, 2, 3}));
    EXPECT_EQ(read.worldObjects[0].keys[1].position, (Vec3{0, 18, 19}));
    EXPECT_EQ(read.addedObjects[0].start.rotation, (Vec3{0, 35, 36}));
    EXPECT_EQ(read.addedObjects[0].keys[1].orientation, Quat());
}

TEST(KeyframeBlock, MergesJoinTheTracks) {
    struct Case {
        int ownLastKey; // 0: the scene has no keys
        int readLastKey;
    };
    for (const Case& c : {Case{2, 4}, {4, 2}, {0, 3}, {3, 0}}) {
        SceneRecord scene;
        AddNumberedObjects(scene, 2, 1);
        if (c.ownLastKey > 0) {
            FillTrack(scene, c.ownLastKey);
            scene.keyframeTrack.cameraKeys[0].zoom = -1;
        }
        Project project = c.readLastKey > 0 ? ProjectWithKeys(c.readLastKey) : Project();
        PlaceKeyframes(scene, project, {.options = {.merge = true}});

        const KeyframeTrack& track = scene.keyframeTrack;
        const int lastKey = std::max(c.ownLastKey, c.readLastKey);
        const size_t newObjects = c.readLastKey > 0 ? 1 : 0;
        EXPECT_EQ(AnimationKeyCount(track), lastKey);
        EXPECT_EQ(track.cameraKeys[0].zoom, c.ownLastKey > 0 ? -1 : 10);
        ASSERT_EQ(track.worldObjects.size(), 2 + newObjects);
        ASSERT_EQ(track.addedObjects.size(), 1 + newObjects);
        for (const auto& object : track.worldObjects) {
            ASSERT_EQ(object.keys.size(), static_cast<size_t>(lastKey) + 1);
        }
        if (newObjects > 0) {
            EXPECT_EQ(track.worldObjects.back().keys.back().bonesKey, Number(c.readLastKey, 23));
        }
        // Objects that weren't animated stay where they are.
        EXPECT_EQ(track.worldObjects[1].keys.back().position.x,
                  c.ownLastKey > 0 ? Number(c.ownLastKey, 17) : 1);
    }
}

// Objects were last seen in key 1, and one of them was moved there and not stored.
TEST(KeyframeBlock, MovesWaitToBeStored) {
    for (const bool merge : {false, true}) {
        SCOPED_TRACE(merge);
        Project project;
        SceneRecord& read = *project.scene;
        AddNumberedObjects(read, 1, 2);
        FillTrack(read, 2);
        AnimatedScene animated = AnimatedSceneOf(read);
        ChooseAnimationKey(read.keyframeTrack, animated, 1);
        PutObject(*read.addedObjects[1], {{1, 2, 3}, {}});
        SceneRecord scene;
        if (merge) {
            FillTrack(scene, 2);
        }
        PlaceKeyframes(scene, project, {.options = {.merge = merge}});
        EXPECT_FALSE(WasMoved(scene.keyframeTrack, animated, false, 0));
        EXPECT_FALSE(WasMoved(scene.keyframeTrack, animated, true, 0));
        EXPECT_EQ(WasMoved(scene.keyframeTrack, animated, true, 1), !merge);
        // They join a scene in its current key.
        EXPECT_EQ(read.addedObjects[0]->x, Number(merge ? 2 : 1, 37));
    }
}

// A project without animation isn't moved by that of the former one.
TEST(KeyframeBlock, PlainLoadsReplaceTheTrack) {
    SceneRecord scene;
    AddNumberedObjects(scene, 1, 1);
    FillTrack(scene, 2);
    Project project = ProjectWithKeys(4);
    PlaceKeyframes(scene, project, {});
    EXPECT_EQ(AnimationKeyCount(scene.keyframeTrack), 4);
    Project empty;
    PlaceKeyframes(scene, empty, {});
    EXPECT_FALSE(HasKeys(scene.keyframeTrack));
}
