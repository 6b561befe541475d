#include <gmock/gmock.h>

#include "engine/animation/bone_pose.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/tests/model_fixtures.h"
#include "engine/formats/rigs/binary_animation.h"
#include "engine/formats/rigs/xml3d_skeletons.h"

namespace {

using testing::HasSubstr;

// Key k moves the root by k along x, and turns the arm by angles and by a quaternion.
Skeleton Waving(int keyCount) {
    const std::string longStart = "a name of which files cut the end: ";
    Skeleton tree = BuildModelSkeleton({{{longStart + "hips", -1, {0, -1, 0}},
                                         {"lost", 0, {9, 9, 9}},
                                         {longStart + "<a \"&\" b>", 0, {0.1f, -3, 0}}}});
    RemoveChildBone(tree.bones[0], 1);
    for (int key = 0; key < keyCount; key++) {
        EditKeyPose(tree, key, 0).translation.x = static_cast<float>(key);
        EditKeyPose(tree, key, 2).euler = {40, 0, 0};
        QuatFromAxisAngle(EditKeyPose(tree, key, 2).orientation, {0, 1, 0}, 0.1f * key);
    }
    return tree;
}

Vec3 Hand(Skeleton tree, int key, int bone) {
    ReadBonesKey(tree, key);
    ComputeRestPose(tree);
    return Transformed({1, -3, 1}, tree.boneMatrices[bone]);
}

struct Format {
    const char* name;
    std::vector<uint8_t> (*write)(const Skeleton&, AnimationRange);
    std::string (*read)(std::span<const uint8_t>, Skeleton&, int firstKey, AnimationRange);
};
const Format formats[] = {
    {"binary", ExportBinaryAnimation,
     [](std::span<const uint8_t> bytes, Skeleton& tree, int firstKey, AnimationRange range) {
         return ImportBinaryAnimation(bytes, tree, firstKey, false, range);
     }},
    {"XML3D", ExportXml3dBonesTree,
     [](std::span<const uint8_t> bytes, Skeleton& tree, int firstKey, AnimationRange range) {
         return ImportXml3dAnimation(bytes, tree, firstKey, range);
     }}};

TEST(AnimationFiles, RangeComesBackWholeOrSpread) {
    for (const Format& format : formats) {
        SCOPED_TRACE(format.name);
        const Skeleton waving = Waving(30);
        const std::vector<uint8_t> file = format.write(waving, {10, 27});
        Skeleton tree = Waving(0);
        ASSERT_EQ(format.read(file, tree, 100, {}), "");
        ASSERT_EQ(format.read(file, tree, 200, {-8, 0}), "");
        ExpectNear(Hand(tree, 116, 2), Hand(waving, 26, 2));
        ExpectNear(Hand(tree, 207, 2), Hand(waving, 24, 2));
        EXPECT_EQ(KeyPose(tree, 117, 0), BonePose());
        EXPECT_EQ(KeyPose(tree, 208, 0), BonePose());
    }
}

TEST(AnimationFiles, WholeAnimationsMayBeginAtAnyKey) {
    for (const Format& format : formats) {
        SCOPED_TRACE(format.name);
        const Skeleton waving = Waving(30);
        const std::vector<uint8_t> file = format.write(waving, {0, boneKeyCount});
        Skeleton tree = Waving(0);
        ASSERT_EQ(format.read(file, tree, 100, {}), "");
        ExpectNear(Hand(tree, 126, 2), Hand(waving, 26, 2));
        ASSERT_EQ(format.read(file, tree, 200, {-8, 0}), "");
        ExpectNear(Hand(tree, 207, 2), Hand(waving, 26, 2));
        EXPECT_THAT(format.read(file, tree, boneKeyCount - 20, {}), HasSubstr("don't fit"));
    }
}

TEST(AnimationFiles, RefusalsChangeNothing) {
    for (const Format& format : formats) {
        SCOPED_TRACE(format.name);
        const std::vector<uint8_t> file = format.write(Waving(2), {0, 2});
        Skeleton tree = Waving(0), stranger = BuildModelSkeleton({{{"other", -1, {}}}});
        EXPECT_THAT(format.read(file, tree, 1023, {}), HasSubstr("don't fit"));
        EXPECT_THAT(format.read(file, stranger, 0, {}), HasSubstr("no bone"));
        for (size_t size = 0; size + 1 < file.size(); size++) {
            ASSERT_NE(format.read(std::vector(file.begin(), file.begin() + size), tree, 0, {}), "");
        }
        EXPECT_TRUE(tree.keys.empty());
    }
}

TEST(AnimationFiles, BipedFitsTranslationsAndLimbs) {
    const auto biped = [](float size, const Vec3& elbow) {
        return BuildModelSkeleton({{{"hips", -1, {}},
                                    {"head", 0, {0, -size, 0}},
                                    {"L_foot", 0, {size, size, 0}},
                                    {"R_foot", 0, {-size, size, 0}},
                                    {"L_shoulder", 0, {}},
                                    {"L_elbow", 4, elbow}}});
    };
    Skeleton small = biped(1, {0, 1, 0}), large = biped(3, {1, 0, 0});
    EditKeyPose(small, 0, 0).translation = {1, 1, 1};
    AnimationRange range = {-8, 0};
    ASSERT_EQ(ImportBinaryAnimation(ExportBinaryAnimation(small, {0, 1}), large, 5, true, range),
              "");
    EXPECT_EQ(range.start, 0);
    ExpectNear(large.bones[0].translation, {3, 1, 3});
    ExpectNear(Transformed({1, 0, 0}, BonePoseMatrix(KeyPose(large, 12, 4), {})), {0, 1, 0});
}

TEST(AnimationFiles, Xml3dSkeletonComesBack) {
    const Skeleton waving = Waving(3);
    const std::vector<uint8_t> file = ExportXml3dBonesTree(waving, {0, 3});
    EXPECT_THAT(std::string(TextOfBytes(file)),
                HasSubstr("\t\t\t<position x=\"0.1\" y=\"-2\" z=\"0\" />\n"
                          "\t\t\t<rotation angle=\"0\">\n\t\t\t\t<axis x=\"1\" y=\"0\" z=\"0\" />\n"
                          "\t\t\t</rotate>\n"));
    Skeleton tree;
    ASSERT_EQ(ImportXml3dSkeleton(file, tree), "");
    ASSERT_EQ(CountBones(tree), 2);
    EXPECT_EQ(tree.bones[1].name, waving.bones[2].name);
    ExpectNear(Hand(tree, 2, 1), Hand(waving, 2, 2));
}

TEST(AnimationFiles, Xml3dTurnedBonesAndShortTracks) {
    constexpr std::string_view file = R"(<skeleton><bones>
        <bone id="5" name="a"><position x="0" y="1" z="0"/></bone>
        <bone id="7" name="b"><position x="2" y="0" z="0"/>
          <rotate angle="1.5707964"><axis x="0" y="0" z="3"/></rotate></bone></bones>
        <bonehierarchy><boneparent bone="b" parent="a"/><boneparent bone="a" parent="c"/></bonehierarchy>
        <animations><animation><tracks>
          <track bone="a"><keyframes><keyframe/><keyframe><translate x="4"/></keyframe></keyframes></track>
          <track bone="b"><keyframes><keyframe><rotate angle="2"><axis x="1"/></rotate></keyframe></keyframes></track>
        </tracks></animation></animations></skeleton>)";
    Skeleton tree;
    ASSERT_EQ(ImportXml3dSkeleton(BytesOfText(file), tree), "");
    ExpectNear(tree.bones[1].pivot, {0, 3, 0});
    EXPECT_NEAR(KeyPose(tree, 0, 1).orientation.w, std::cos(1), 1e-6);
    EXPECT_EQ(KeyPose(tree, 1, 0).translation.x, 4);
    EXPECT_EQ(KeyPose(tree, 1, 1), BonePose());
}

} // namespace
