#include "tools/projects/island_things.h"

#include <cmath>

#include "engine/animation/gait.h"
#include "engine/mesh/mesh_merger.h"
#include "tools/projects/island_textures.h"
#include "tools/projects/part_models.h"

using enum Shape;

std::unique_ptr<Object3D> MakeFir(float size) {
    std::vector<Part> parts = {
        {Cylinder, {0.34f, 2.2f, 0.34f}, {0, -0.95f, 0}, barkPicture, {}, 6}};
    for (int i = 0; i < 4; i++) {
        const auto level = static_cast<float>(i);
        const float width = 2.5f - 0.52f * level;
        parts.push_back({Cone,
                         {width, 1.7f - 0.12f * level, width},
                         {0, -2.35f - 0.85f * level, 0},
                         needlePicture,
                         {3 - 2 * level, 23 * level, 2},
                         8});
    }
    for (Part& part : parts) {
        part.size = part.size * size;
        part.place = part.place * size;
    }
    return BuildModel("FIR", parts);
}

std::unique_ptr<Object3D> MakeTree(float size) {
    std::vector<Part> parts = {
        {Cylinder, {0.36f, 2.2f, 0.36f}, {0, -1, 0}, barkPicture, {4, 0, 3}, 6},
        {Ball, {2.6f, 2.1f, 2.5f}, {0, -2.9f, 0}, leafPicture, {20, 10, 0}, 6},
        {Ball, {1.7f, 1.5f, 1.7f}, {0.95f, -2.35f, 0.3f}, leafPicture, {50, 70, 0}, 5},
        {Ball, {1.6f, 1.3f, 1.6f}, {-0.85f, -2.5f, -0.35f}, leafPicture, {10, 130, 30}, 5}};
    for (Part& part : parts) {
        part.size = part.size * size;
        part.place = part.place * size;
    }
    return BuildModel("TREE", parts);
}

std::unique_ptr<Object3D> MakeBoulder(float size) {
    return BuildModel(
        "BOULDER", {{Rock, {size, 0.75f * size, 0.85f * size}, {0, -0.2f * size, 0}, rockPicture}});
}

std::unique_ptr<Object3D> MakeTuft(bool hasFlower) {
    std::vector<Part> parts;
    for (int i = 0; i < 3; i++) {
        const float angle = static_cast<float>(i) * 2.0944f + 0.4f, lean = 24;
        parts.push_back({Cone,
                         {0.07f, 0.42f, 0.035f},
                         {0.11f * std::sin(angle), -0.16f, 0.11f * std::cos(angle)},
                         grassPicture,
                         {-lean, angle * 57.2958f, 0},
                         3});
    }
    if (hasFlower) {
        parts.push_back(
            {Cone, {0.17f, 0.09f, 0.17f}, {0, -0.42f, 0}, petalPicture, {180, 0, 0}, 5});
    }
    return BuildModel("TUFT", parts);
}

std::unique_ptr<Object3D> MakeLighthouse() {
    constexpr int bands = 5, sides = 14;
    std::vector<Part> parts = {
        {Cylinder, {4.2f, 0.7f, 4.2f}, {0, -0.2f, 0}, rockPicture, {}, sides}};
    for (int i = 0; i < bands; i++) {
        const auto level = static_cast<float>(i);
        const float width = 3 - 0.24f * level;
        parts.push_back({Cylinder,
                         {width, 1.5f, width},
                         {0, -1.25f - 1.5f * level, 0},
                         i % 2 == 0 ? plasterPicture : redPicture,
                         {},
                         sides});
    }
    const std::vector<Part> top = {
        {Cylinder, {3, 0.2f, 3}, {0, -8.1f, 0}, metalPicture, {}, sides},   // the gallery
        {Cylinder, {1.3f, 1.3f, 1.3f}, {0, -8.85f, 0}, glowPicture, {}, 8}, // the lamp
        {Cylinder, {1.9f, 0.14f, 1.9f}, {0, -9.55f, 0}, metalPicture, {}, sides},
        {Cone, {2.2f, 1.1f, 2.2f}, {0, -10.15f, 0}, redPicture, {}, sides},
        {Ball, {0.3f, 0.3f, 0.3f}, {0, -10.75f, 0}, metalPicture, {}, 6},
        {Box, {0.95f, 1.8f, 0.2f}, {0, -1.4f, -1.47f}, plankPicture}, // the door
        {Box, {1.2f, 0.2f, 0.5f}, {0, -2.4f, -1.5f}, rockPicture},
        {Box, {0.45f, 0.7f, 0.12f}, {0, -4.5f, -1.3f}, glowPicture},
        {Box, {0.45f, 0.7f, 0.12f}, {0, -6.6f, -1.14f}, glowPicture}};
    parts.insert(parts.end(), top.begin(), top.end());
    for (int i = 0; i < 10; i++) { // the rail
        const float angle = static_cast<float>(i) * 0.628319f;
        parts.push_back({Box,
                         {0.07f, 0.7f, 0.07f},
                         {1.4f * std::sin(angle), -8.5f, 1.4f * std::cos(angle)},
                         metalPicture});
    }
    return BuildModel("LIGHTHOUSE", parts);
}

std::unique_ptr<Object3D> MakeCottage() {
    return BuildModel("COTTAGE",
                      {{Box, {4.4f, 0.6f, 3.6f}, {0, -0.1f, 0}, rockPicture},
                       {Box, {4, 1.9f, 3.2f}, {0, -1.15f, 0}, plasterPicture},
                       {Box, {2.05f, 2.05f, 3.15f}, {0, -2.65f, 0}, plasterPicture, {0, 0, 45}},
                       {Box, {3.15f, 0.16f, 3.9f}, {-1.13f, -3.2f, 0}, roofPicture, {0, 0, 45}},
                       {Box, {3.15f, 0.16f, 3.9f}, {1.13f, -3.2f, 0}, roofPicture, {0, 0, -45}},
                       {Box, {0.55f, 1.6f, 0.55f}, {1.1f, -4.1f, 0.7f}, rockPicture},
                       {Box, {0.9f, 1.7f, 0.12f}, {0.5f, -1.2f, -1.62f}, plankPicture},
                       {Box, {0.8f, 0.7f, 0.1f}, {-1, -1.6f, -1.62f}, glowPicture},
                       {Box, {1, 0.12f, 0.25f}, {-1, -1.2f, -1.68f}, plankPicture},
                       {Box, {0.1f, 0.7f, 0.8f}, {-2.02f, -1.6f, 0}, glowPicture},
                       {Box, {0.1f, 0.7f, 0.8f}, {2.02f, -1.6f, 0}, glowPicture}});
}

std::unique_ptr<Object3D> MakeJetty() {
    std::vector<Part> parts;
    for (int i = 0; i < 14; i++) {
        const float z = -0.62f * static_cast<float>(i);
        parts.push_back(
            {Box,
             {1.9f, 0.1f, 0.64f},
             {0.04f * static_cast<float>(i % 3), -0.55f - 0.015f * static_cast<float>(i % 2), z},
             plankPicture});
        if (i % 4 == 1) {
            parts.push_back({Cylinder, {0.2f, 2, 0.2f}, {-0.95f, 0, z}, barkPicture, {}, 6});
            parts.push_back({Cylinder, {0.2f, 2, 0.2f}, {0.95f, 0, z}, barkPicture, {}, 6});
        }
    }
    return BuildModel("JETTY", parts);
}

std::unique_ptr<Object3D> MakeFence(int posts) {
    std::vector<Part> parts;
    for (int i = 0; i < posts; i++) {
        const float x = 1.2f * static_cast<float>(i);
        parts.push_back({Box,
                         {0.14f, 1, 0.14f},
                         {x, -0.4f, 0},
                         barkPicture,
                         {0, 8 * static_cast<float>(i % 3), 3}});
        if (i > 0) {
            parts.push_back(
                {Box, {1.3f, 0.12f, 0.06f}, {x - 0.6f, -0.7f, 0}, plankPicture, {0, 0, 2}});
            parts.push_back(
                {Box, {1.3f, 0.12f, 0.06f}, {x - 0.6f, -0.4f, 0}, plankPicture, {0, 0, -2}});
        }
    }
    return BuildModel("FENCE", parts);
}

std::unique_ptr<Object3D> MakePost() {
    return BuildModel("POST", {{Box, {0.12f, 1.7f, 0.12f}, {0, -0.6f, 0}, barkPicture},
                               {Box, {0.2f, 0.26f, 0.2f}, {0, -1.56f, 0}, glowPicture},
                               {Cone, {0.36f, 0.16f, 0.36f}, {0, -1.76f, 0}, metalPicture, {}, 6}});
}

std::unique_ptr<Object3D> MakeLantern() {
    return BuildModel("LANTERN",
                      {{Box, {0.13f, 0.18f, 0.13f}, {}, glowPicture},
                       {Box, {0.17f, 0.03f, 0.17f}, {0, 0.1f, 0}, metalPicture},
                       {Cone, {0.22f, 0.1f, 0.22f}, {0, -0.13f, 0}, metalPicture, {}, 6}});
}

std::unique_ptr<Object3D> MakeCrate() {
    return BuildModel("CRATE", {{Box, {0.8f, 0.8f, 0.8f}, {}, plankPicture},
                                {Box, {0.86f, 0.1f, 0.86f}, {0, 0.36f, 0}, barkPicture},
                                {Box, {0.86f, 0.1f, 0.86f}, {0, -0.36f, 0}, barkPicture}});
}

std::unique_ptr<Object3D> MakeBarrel() {
    return BuildModel("BARREL",
                      {{Cylinder, {0.66f, 0.96f, 0.66f}, {}, plankPicture, {}, 12},
                       {Cylinder, {0.72f, 0.08f, 0.72f}, {0, 0.26f, 0}, metalPicture, {}, 12},
                       {Cylinder, {0.72f, 0.08f, 0.72f}, {0, -0.26f, 0}, metalPicture, {}, 12}});
}

std::unique_ptr<Object3D> MakeFlame() {
    return BuildModel("FLAME", {{Ball, {0.26f, 0.34f, 0.26f}, {}, glowPicture, {}, 6}});
}

namespace {

// The order of the bones. A limb hangs on the one that is named for it.
enum KeeperBone {
    hips,
    chest,
    head,
    armL,
    handL,
    armR,
    handR,
    legL,
    shinL,
    legR,
    shinR,
    boneCount
};

struct KeeperLimb {
    const char* name;
    int parent;
    Vec3 joint;
    std::vector<Part> parts;
};

std::vector<KeeperLimb> KeeperLimbs() {
    const auto arm = [](float side) -> std::vector<Part> {
        return {
            {Box, {0.15f, 0.34f, 0.17f}, {side * 0.3f, -1.14f, 0}, coatPicture, {0, 0, side * -8}}};
    };
    const auto hand = [](float side) -> std::vector<Part> {
        return {{Box, {0.13f, 0.28f, 0.15f}, {side * 0.34f, -0.86f, 0}, coatPicture},
                {Ball, {0.13f, 0.14f, 0.13f}, {side * 0.34f, -0.68f, 0}, skinPicture, {}, 6}};
    };
    const auto leg = [](float side) -> std::vector<Part> {
        return {{Box, {0.17f, 0.34f, 0.19f}, {side * 0.11f, -0.56f, 0}, bootPicture}};
    };
    const auto shin = [](float side) -> std::vector<Part> {
        return {{Box, {0.15f, 0.32f, 0.17f}, {side * 0.11f, -0.25f, 0}, redPicture},
                {Box, {0.17f, 0.12f, 0.3f}, {side * 0.11f, -0.06f, 0.05f}, redPicture}};
    };
    return {{"hips",
             -1,
             {0, -0.75f, 0},
             {{Cylinder, {0.5f, 0.26f, 0.44f}, {0, -0.74f, 0}, coatPicture, {}, 10}}},
            {"chest",
             hips,
             {0, -0.85f, 0},
             {{Cylinder, {0.44f, 0.5f, 0.34f}, {0, -1.08f, 0}, coatPicture, {}, 10},
              {Cylinder, {0.36f, 0.1f, 0.32f}, {0, -1.33f, 0}, redPicture, {}, 10}}}, // a scarf
            {"head",
             chest,
             {0, -1.34f, 0},
             {{Ball, {0.36f, 0.38f, 0.36f}, {0, -1.52f, 0}, skinPicture, {}, 10},
              {Cylinder, {0.66f, 0.05f, 0.7f}, {0, -1.62f, -0.02f}, coatPicture, {-8, 0, 0}, 12},
              {Cone, {0.46f, 0.3f, 0.46f}, {0, -1.77f, -0.03f}, coatPicture, {-8, 0, 0}, 12},
              {Box, {0.05f, 0.06f, 0.03f}, {-0.07f, -1.53f, 0.175f}, bootPicture},
              {Box, {0.05f, 0.06f, 0.03f}, {0.07f, -1.53f, 0.175f}, bootPicture}}},
            {"arm left", chest, {-0.26f, -1.27f, 0}, arm(-1)},
            {"hand left", armL, {-0.33f, -0.99f, 0}, hand(-1)},
            {"arm right", chest, {0.26f, -1.27f, 0}, arm(1)},
            {"hand right", armR, {0.33f, -0.99f, 0}, hand(1)},
            {"leg left", hips, {-0.11f, -0.72f, 0}, leg(-1)},
            {"shin left", legL, {-0.11f, -0.4f, 0}, shin(-1)},
            {"leg right", hips, {0.11f, -0.72f, 0}, leg(1)},
            {"shin right", legR, {0.11f, -0.4f, 0}, shin(1)}};
}

} // namespace

Figure MakeKeeper() {
    Figure keeper;
    keeper.skeleton = std::make_unique<Skeleton>();
    Skeleton& skeleton = *keeper.skeleton;
    MeshMerger merger;
    int number = 0;
    for (const KeeperLimb& limb : KeeperLimbs()) {
        Bone& bone = InitBone(skeleton, limb.parent, number);
        bone.name = limb.name;
        bone.pivot = limb.joint;
        if (limb.parent >= 0) {
            AddChildBone(skeleton.bones[limb.parent], number);
        }
        const std::unique_ptr<Object3D> part = BuildModel(limb.name, limb.parts);
        for (ObjectVertex& vertex : part->vertices) {
            vertex.bones.fill(static_cast<uint16_t>(number));
            vertex.weights = {1, 0, 0, 0};
        }
        MeshMergerAddObject(merger, *part);
        number++;
    }
    skeleton.root = hips;
    keeper.mesh = MeshMergerToObject(merger);
    keeper.mesh->name = "KEEPER";
    const GaitOptions walk = {.gait = Gait::WalkBiped,
                              .firstKey = 1,
                              .poseCount = walkPoses / 2,
                              .stepLength = 0.75f,
                              .pelvisRoll = 3,
                              .elbowL = handL,
                              .elbowR = handR,
                              .kneeL = shinL,
                              .kneeR = shinR};
    if (GenerateGaitPoses(skeleton, walk) != GaitResult::Done) {
        return {};
    }
    return keeper;
}
