#include "engine/scene/skinned_vertices.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

using testing::ElementsAre;

namespace {

// Bones in a row, at these places along x.
Skeleton MakeChain(std::initializer_list<float> places) {
    Skeleton skeleton;
    int id = 0;
    for (const float place : places) {
        InitBone(skeleton, id - 1, id).pivot = {place, 0, 0};
        if (id > 0) {
            AddChildBone(skeleton.bones[id - 1], id);
        }
        id++;
    }
    skeleton.root = 0;
    return skeleton;
}

Object3D MakePoints(std::initializer_list<Vec3> places) {
    Object3D points;
    for (const Vec3& place : places) {
        SetPosition(points.vertices.emplace_back(), place);
    }
    return points;
}

} // namespace

TEST(SkinnedVertices, NearestBones) {
    // The second vertex is as far from bone 1 as from bone 2.
    Object3D points = MakePoints({{9, 0, 0}, {3, 1, 0}});
    BindVerticesToNearestBones(points, MakeChain({0, 2, 4, 8}));
    EXPECT_THAT(points.vertices[0].bones, ElementsAre(3, 2, 1, 0));
    EXPECT_THAT(points.vertices[0].weights, ElementsAre(0.6f, 0.3f, 0.1f, 0));
    EXPECT_THAT(points.vertices[1].bones, ElementsAre(1, 2, 0, 0));

    BindVerticesToNearestBones(points, MakeChain({0, 8}));
    EXPECT_THAT(points.vertices[0].bones, ElementsAre(1, 0, 0, 0));
    EXPECT_FLOAT_EQ(points.vertices[0].weights[0], 0.7f);
    EXPECT_FLOAT_EQ(points.vertices[0].weights[1], 0.3f);

    BindVerticesToNearestBones(points, Skeleton());
    EXPECT_THAT(points.vertices[0].bones, ElementsAre(1, 0, 0, 0));
}

// A vertex follows all of its bones; those that don't exist stand for the first one.
TEST(SkinnedVertices, FollowThePose) {
    Skeleton skeleton = MakeChain({0, 2});
    skeleton.bones[1].euler = {0, 0, 90};
    Object3D points = MakePoints({{3, 0, 0}, {3, 0, 0}, {3, 0, 0}});
    points.vertices[0].bones = {1, 0};
    points.vertices[0].weights = {1};
    points.vertices[1].bones = {1, 0};
    points.vertices[1].weights = {0.5f, 0.5f};
    points.vertices[2].bones = {6666, 6666};
    points.z = 10;
    ApplySkeletonPoseToObject(points, skeleton);
    const Vec3 turned = points.vertices[0].calcPosition;
    EXPECT_NEAR(turned.x, 2, 1e-5f);
    EXPECT_NEAR(std::abs(turned.y), 1, 1e-5f);
    EXPECT_EQ(turned.z, 10);
    EXPECT_NEAR(points.vertices[1].calcPosition.x, 2.5f, 1e-5f);
    EXPECT_NEAR(points.vertices[1].calcPosition.y, turned.y / 2, 1e-5f);
    EXPECT_EQ(points.vertices[2].calcPosition, (Vec3{3, 0, 10}));
}

TEST(SkinnedVertices, ShapesOfBones) {
    Skeleton skeleton = MakeChain({0, 10});
    Object3D points = MakePoints({{2, 5, 0}, {8, 0, 3}, {11, -2, 1}});
    for (int i = 0; i < 3; i++) {
        points.vertices[i].bones = {static_cast<uint16_t>(i / 2), static_cast<uint16_t>(i / 2)};
    }
    Mat4 world;
    Mat4Translate(world, 0, 0, 0);
    FitBoneShapesToVertices(skeleton, world, points, 2);
    const Bone& limb = skeleton.bones[0];
    EXPECT_FLOAT_EQ(limb.shapeLength, 10);
    EXPECT_EQ(limb.shapeAxis, (Vec3{1, 0, 0}));
    EXPECT_THAT(limb.shapeExtents, ElementsAre(6, 6, 6, 6)); // the far half only, doubled
    const Bone& tip = skeleton.bones[1];
    EXPECT_FLOAT_EQ(tip.shapeLength, 2);
    EXPECT_THAT(tip.shapeExtents, ElementsAre(1, 1, 1, 1));
}

TEST(SkinnedVertices, ProjectionOnSegment) {
    const Vec3 a = {1, 0, 0}, b = {3, 0, 0};
    EXPECT_EQ(ProjectPointOnBoneSegment(a, b, {2, 5, 0}).foot, (Vec3{2, 0, 0}));
    EXPECT_TRUE(ProjectPointOnBoneSegment(a, b, a).isWithin);
    EXPECT_FALSE(ProjectPointOnBoneSegment(a, b, b).isWithin);
    EXPECT_FALSE(ProjectPointOnBoneSegment(a, b, {0, 1, 0}).isWithin);
    EXPECT_EQ(ProjectPointOnBoneSegment(a, a, b).foot, a);
}

TEST(SkinnedVertices, Markers) {
    Skeleton skeleton = MakeChain({0, 1, 2});
    InitBone(skeleton, 0, 3).pivot = {0, 7, 0};
    AddChildBone(skeleton.bones[0], 3);
    skeleton.presetMatrices[0][12] = 100; // moves it along x

    RenderDevice device;
    SceneRecord scene;
    scene.device = &device;
    const auto bonesOf = [&] {
        std::vector<std::pair<int, int>> bones;
        for (const BoneMarker& marker : scene.boneMarkers) {
            bones.emplace_back(marker.bone, marker.child);
        }
        return bones;
    };
    DrawBoneMarkers(scene, skeleton, Mat4());
    using Pair = std::pair<int, int>;
    EXPECT_THAT(bonesOf(),
                ElementsAre(Pair(0, 1), Pair(0, 3), Pair(1, 2), Pair(2, -1), Pair(3, -1)));
    EXPECT_EQ(scene.boneMarkers[1].end, (Vec3{0, 7, 0}));
    EXPECT_EQ(scene.boneMarkers[0].weight, 2);

    BuildBoneMarkers(scene, skeleton, 0, {.fromPose = true, .tips = true});
    EXPECT_EQ(scene.boneMarkers.size(), 7);
    EXPECT_EQ(scene.boneMarkers[0].start, (Vec3{100, 0, 0}));
}
