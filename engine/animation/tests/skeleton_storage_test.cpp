#include "engine/animation/skeleton_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "engine/animation/bone_pose.h"
#include "platform/basics/random.h"

using testing::ElementsAre;

namespace {

// A root with two children, the second of which has the third.
Skeleton MakeSkeleton() {
    Skeleton skeleton;
    for (int i = 0; i < 4; i++) {
        Bone& bone = InitBone(skeleton, i == 3 ? 2 : 0, i);
        bone.pivot = {static_cast<float>(i), 1, 2};
        bone.euler = {3, 4, static_cast<float>(i)};
        bone.translation = {5, 6, 7};
        bone.scale = {8, 9, 10};
        bone.orientation = {0, 1, 0, 0};
    }
    skeleton.root = 0;
    skeleton.bones[0].parent = -1;
    skeleton.bones[0].children = {2, 1};
    skeleton.bones[2].children = {3};
    skeleton.bones[3].name = "hand";
    EditKeyPose(skeleton, 5, 1) = skeleton.bones[2];
    EditKeyPose(skeleton, 1023, 3).euler.z = 11;
    skeleton.presetMatrices[3][13] = 12;
    skeleton.skinned = 1;
    skeleton.origin = {13, 14, 15};
    skeleton.originExtra = {16, 17, 18};
    return skeleton;
}

// As older versions wrote it: two bones, whose numbers count up from 1 throughout a block.
std::vector<uint8_t> OldFile(int keyCount, bool withScales, size_t namesSize) {
    MemoryWriteStream stream;
    const auto block = [&](int count) {
        for (int i = 1; i <= count; i++) {
            WriteFloat(stream, static_cast<float>(i));
        }
    };
    const auto poses = [&](int count) {
        block(count * (withScales ? 9 : 3));
        block(count * 4);
    };
    WriteInt32(stream, 2);
    WriteInt32(stream, 0);
    block(6);
    block(2 * 3);
    poses(2);
    for (const int link : {1, -1, 1, 0, 0}) { // the second one is the first one's child
        WriteInt32(stream, link);
    }
    stream.bytes.resize(stream.bytes.size() + 13 * 4, 0xFF);
    WriteInt32(stream, 0);
    WriteInt32(stream, 0);
    stream.bytes.resize(stream.bytes.size() + 16 * 4, 0xFF);
    poses(2 * keyCount);
    if (namesSize != 0) {
        const size_t end = stream.bytes.size() + namesSize;
        WriteString(stream, "hip");
        WriteString(stream, "a name with more than thirty-one characters");
        stream.bytes.resize(end);
    }
    block(2 * 16);
    return stream.bytes;
}

} // namespace

TEST(SkeletonStorage, ReadsWhatWasWritten) {
    const Skeleton skeleton = MakeSkeleton();
    MemoryWriteStream written;
    ASSERT_TRUE(WriteSkeleton(skeleton, written));
    EXPECT_EQ(written.bytes.size(), 6176 + 53448 * 4);

    ByteSource source = MakeMemorySource(written.bytes);
    Skeleton read;
    ASSERT_TRUE(ReadSkeleton(read, source, skeletonVersion));
    EXPECT_EQ(BytesLeft(source), 0);
    ASSERT_EQ(CountBones(read), 4);
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(static_cast<BonePose&>(read.bones[i]), skeleton.bones[i]);
        EXPECT_EQ(read.bones[i].pivot, skeleton.bones[i].pivot);
        EXPECT_EQ(read.bones[i].parent, skeleton.bones[i].parent);
        EXPECT_EQ(read.bones[i].children, skeleton.bones[i].children);
        EXPECT_EQ(read.bones[i].name, skeleton.bones[i].name);
        for (int key = 0; key < boneKeyCount; key++) {
            EXPECT_EQ(KeyPose(read, key, i), KeyPose(skeleton, key, i));
        }
    }
    EXPECT_EQ(read.root, 0);
    EXPECT_EQ(read.presetMatrices, skeleton.presetMatrices);
    EXPECT_EQ(read.skinned, 1);
    EXPECT_EQ(read.origin, skeleton.origin);
    EXPECT_EQ(read.originExtra, skeleton.originExtra);
}

// A limb that has lost its size or its turn is as it was at rest.
TEST(SkeletonStorage, PosesThatAreNoNumbers) {
    Skeleton skeleton = MakeSkeleton();
    skeleton.bones[1].pivot.x = NAN;
    BonePose& pose = EditKeyPose(skeleton, 3, 1);
    pose.scale.x = pose.orientation.x = INFINITY;
    MemoryWriteStream written;
    ASSERT_TRUE(WriteSkeleton(skeleton, written));
    ByteSource source = MakeMemorySource(written.bytes);
    Skeleton read;
    ASSERT_TRUE(ReadSkeleton(read, source, skeletonVersion));
    EXPECT_EQ(read.bones[1].pivot.x, 0);
    EXPECT_EQ(KeyPose(read, 3, 1).scale, BonePose().scale);
    EXPECT_EQ(KeyPose(read, 3, 1).orientation, Quat());
}

TEST(SkeletonStorage, OldVersions) {
    struct Case {
        int version, keyCount;
        bool withScales;
        size_t namesSize;
    };
    for (const Case& c :
         {Case{0, 256, true, 0}, Case{1001, 128, false, 0}, Case{1002, 128, true, 0},
          Case{1003, 256, true, 0}, Case{1004, 256, true, 4096}, Case{1005, 1024, true, 4096},
          Case{1006, 1024, true, 6144}}) {
        const std::vector<uint8_t> file = OldFile(c.keyCount, c.withScales, c.namesSize);
        ByteSource source = MakeMemorySource(file);
        Skeleton read;
        ASSERT_TRUE(ReadSkeleton(read, source, c.version)) << c.version;
        EXPECT_EQ(BytesLeft(source), 0) << c.version;
        EXPECT_EQ(read.root, 0);
        EXPECT_THAT(read.bones[0].children, ElementsAre(1));
        EXPECT_EQ(read.bones[1].euler, (Vec3{4, 5, 6}));
        EXPECT_EQ(read.bones[1].translation, c.withScales ? (Vec3{10, 11, 12}) : Vec3());
        EXPECT_EQ(read.bones[1].orientation, (Quat{5, 6, 7, 8}));
        EXPECT_EQ(read.bones[1].name, c.namesSize ? "a name with more than thirty-on" : "node1");
        EXPECT_EQ(read.presetMatrices[1][15], 32);

        // The second bone's last key, and one that the version doesn't hold.
        const auto last = static_cast<float>(2 * c.keyCount);
        const BonePose& pose = KeyPose(read, c.keyCount - 1, 1);
        EXPECT_EQ(pose.euler.z, 3 * last) << c.version;
        EXPECT_EQ(pose.scale,
                  c.withScales ? (Vec3{9 * last - 2, 9 * last - 1, 9 * last}) : (Vec3{1, 1, 1}));
        EXPECT_EQ(pose.orientation.z, 4 * last);
        EXPECT_EQ(KeyPose(read, c.keyCount, 1), BonePose());
    }
}

TEST(SkeletonStorage, LargeOnesHaveAFormOfTheirOwn) {
    struct Case {
        int boneCount, childCount; // of the first bone; each other one has the next
        bool isLarge;
    };
    for (const Case& c :
         {Case{192, 16, false}, {193, 1, true}, {18, 17, true}, {4096, 128, true}}) {
        SCOPED_TRACE(c.boneCount);
        Skeleton skeleton;
        for (int i = 0; i < c.boneCount; i++) {
            const int parent = i == 0 ? -1 : i <= c.childCount ? 0 : i - 1;
            InitBone(skeleton, parent, i);
            if (parent >= 0) {
                ASSERT_TRUE(AddChildBone(skeleton.bones[parent], i));
            }
        }
        skeleton.root = 0;
        EditKeyPose(skeleton, 3, c.boneCount - 1).euler.x = 4;
        MemoryWriteStream stream;
        EXPECT_EQ(CanStoreSkeleton(skeleton), !c.isLarge);
        EXPECT_EQ(WriteSkeleton(skeleton, stream), !c.isLarge);
        EXPECT_EQ(stream.bytes.empty(), c.isLarge);
        if (c.isLarge) {
            ASSERT_TRUE(WriteSkeleton(skeleton, stream, largeSkeletonVersion));
            ByteSource source = MakeMemorySource(stream.bytes);
            Skeleton read;
            ASSERT_TRUE(ReadSkeleton(read, source, largeSkeletonVersion));
            EXPECT_EQ(static_cast<KeptSkeleton&>(read), skeleton);
            EXPECT_EQ(KeyPose(read, 3, c.boneCount - 1).euler.x, 4);
            for (size_t size = 0; size < stream.bytes.size(); size += 1 + size / 2) {
                source = MakeMemorySource(std::span(stream.bytes).first(size));
                EXPECT_FALSE(ReadSkeleton(read, source, largeSkeletonVersion)) << size;
            }
        }
    }
}

// A place without a bone was stored with -1 in all its links. Taken for the root it would hide the
// whole tree.
TEST(SkeletonStorage, GapsAreNotTheRoot) {
    std::vector<uint8_t> file = OldFile(128, true, 0);
    const size_t links = 32 + 2 * (12 + 52);
    std::fill_n(&file[links + 72], 72, 0xFF);
    std::fill_n(&file[links + 8], 4, 0xFF);
    ByteSource source = MakeMemorySource(file);
    Skeleton read;
    ASSERT_TRUE(ReadSkeleton(read, source, 1002));
    EXPECT_EQ(read.root, 0);

    // And it is still none when it is written again.
    MemoryWriteStream stream;
    ASSERT_TRUE(WriteSkeleton(read, stream));
    source = MakeMemorySource(stream.bytes);
    ASSERT_TRUE(ReadSkeleton(read, source, skeletonVersion));
    EXPECT_EQ(read.root, 0);
    EXPECT_THAT(CollectSkeletonBones(read, 0), ElementsAre(0));
}

TEST(SkeletonStorage, DamagedFiles) {
    const std::vector<uint8_t> file = OldFile(128, false, 0);
    Skeleton skeleton = MakeSkeleton();
    for (size_t size = 0; size < file.size(); size++) {
        ByteSource source = MakeMemorySource(std::span(file).first(size));
        ASSERT_FALSE(ReadSkeleton(skeleton, source, 1001)) << size;
    }
    for (const int version : {-1, 1, 1000, 1008}) {
        ByteSource source = MakeMemorySource(file);
        EXPECT_FALSE(ReadSkeleton(skeleton, source, version));
    }
    EXPECT_EQ(CountBones(skeleton), 4);

    // Whatever is read can be walked, posed and written.
    RandomGenerator random;
    for (int i = 0; i < 2000; i++) {
        std::vector<uint8_t> mutated = file;
        for (int change = 0; change < 8; change++) {
            const size_t place = NextRandom(random) % (change % 2 == 0 ? 256 : mutated.size());
            mutated[place] = static_cast<uint8_t>(NextRandom(random) % 4 - 1);
        }
        ByteSource source = MakeMemorySource(mutated);
        if (ReadSkeleton(skeleton, source, 1001)) {
            InterpolateBonesKeys(skeleton, 3, 4, 0.5f);
            ComputeRestPose(skeleton);
            if (i % 50 == 0) {
                MemoryWriteStream stream;
                EXPECT_TRUE(WriteSkeleton(skeleton, stream));
            }
        }
    }
}
