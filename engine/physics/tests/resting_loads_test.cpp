// What game makers put on the ground stays there: stacks, heavy loads, cars and ragdolls.

#include <gtest/gtest.h>

#include "engine/physics/links.h"
#include "engine/physics/planes.h"
#include "engine/physics/tests/test_world.h"
#include "engine/shapes/spheres.h"

namespace {

constexpr StepRules neverSleeping = {.sleepLinearThreshold = 0, .sleepAngularThreshold = 0};
constexpr Vec3 unitBox = {1, 1, 1};

// Between -most and most, different for each number.
float Offset(int number, float most) {
    return most * std::sin(static_cast<float>(number) * 12.9898f);
}

void AddStack(TestWorld& test, int variant) {
    for (int i = 0; i < 10; i++) {
        const int number = 20 * variant + 2 * i;
        test.Add(MakeBoxBody({Offset(number, 0.05f), -0.52f - 1.02f * i, Offset(number + 1, 0.05f)},
                             unitBox));
    }
}

void AddHeavyOnLight(TestWorld& test, int variant) {
    test.Add(MakeBoxBody({0, -0.52f, 0}, unitBox));
    test.Add(MakeBoxBody({Offset(variant, 0.1f), -1.54f, 0}, unitBox, PropShape::TreeBox, 100));
}

void AddCar(TestWorld& test, int variant) {
    const float y = -0.52f - 0.3f * variant;
    Prop& body = test.Add(MakeBoxBody({0, y - 0.3f, 0}, {2, 0.5f, 4}, PropShape::TreeBox, 1000));
    for (const float x : {-1.6f, 1.6f}) {
        for (const float z : {-1.5f, 1.5f}) {
            Prop& wheel = test.Add(MakeSphereBody({x, y, z}, 0.5f, 5));
            NewHingeLink(test.world, body, wheel, {x, 0.3f, z}, {}, {1, 0, 0}, {1, 0, 0});
        }
    }
}

// A trunk with a head, and arms and legs of two pieces each.
void AddRagdoll(TestWorld& test, const Vec3& place, PropShape shape, int variant) {
    Prop& trunk = test.Add(MakeBoxBody(place, {0.5f, 0.7f, 0.25f}, shape, 30));
    trunk.angularVelocity = {Offset(variant + 1, 3), Offset(variant + 2, 3),
                             Offset(variant + 3, 3)};
    const auto attach = [&](Prop& parent, const Vec3& anchor, const Vec3& way, const Vec3& size) {
        Prop& piece = test.Add(MakeBoxBody(parent.position + anchor + way, size, shape, 4));
        piece.angularDamping = 0.002f; // or an arm that hangs free would swing for ever
        NewJointLink(test.world, parent, piece, anchor, -way);
        return &piece;
    };
    attach(trunk, {0, -0.37f, 0}, {0, -0.14f, 0}, {0.22f, 0.24f, 0.22f});
    for (const float side : {-1.0f, 1.0f}) {
        const Vec3 arm = {0.18f * side, 0, 0}, armSize = {0.32f, 0.11f, 0.11f};
        attach(*attach(trunk, {0.27f * side, -0.25f, 0}, arm, armSize), arm, arm, armSize);
        const Vec3 leg = {0, 0.23f, 0}, legSize = {0.15f, 0.42f, 0.15f};
        attach(*attach(trunk, {0.14f * side, 0.37f, 0}, leg, legSize), leg, leg, legSize);
    }
}

void AddFloor(TestWorld& test, bool asMesh) {
    if (asMesh) {
        test.AddGround(100, 3);
    } else {
        ASSERT_TRUE(AddPlaneToWorld(test.world, 0, -1, 0, 0, 0.3f, 0.3f));
    }
}

TEST(RestingLoads, AreCarriedAwakeAndAsleep) {
    struct Case {
        const char* name;
        void (*add)(TestWorld&, int variant);
        float restingY; // of the last body
        float tolerance;
    };
    for (const Case& c : {Case{"stack of ten", AddStack, -9.5f, 0.05f},
                          Case{"100 on 1", AddHeavyOnLight, -1.5f, 0.03f},
                          Case{"heavy car", AddCar, -0.5f, 0.03f}}) {
        for (int variant = 0; variant < 6; variant++) {
            SCOPED_TRACE(testing::Message() << c.name << ", variant " << variant);
            TestWorld test;
            AddFloor(test, variant % 2 == 1);
            c.add(test, variant);
            const Prop& last = *test.bodies.back();
            const Vec3 start = last.position;
            test.Run(600, variant < 4 ? neverSleeping : StepRules{});
            EXPECT_NEAR(last.position.y, c.restingY, c.tolerance);
            EXPECT_LT(std::hypot(last.position.x - start.x, last.position.z - start.z), 0.2f);
            EXPECT_LT(Vec3Length(last.velocity), 0.05f);
        }
    }
}

// A box of the ground, with its top at y = 0.
std::unique_ptr<Object3D> MakeBlock(float x, float width, float depth) {
    auto block = std::make_unique<Object3D>();
    CreateBoxMesh(*block, width, 1, depth);
    ComputeFaceBoundingSpheres(*block);
    block->x = x;
    block->y = 0.5f;
    return block;
}

// Some shapes show their faces' backs.
TEST(RestingLoads, LieOnPostsWhateverTheirShape) {
    for (const auto create : {CreateBoxMesh, CreateCubeMesh}) {
        const auto post = MakeBlock(0, 0.2f, 0.2f);
        TestWorld test;
        AddStaticMeshToWorld(test.world, *post, 0.3f, 0.3f);
        auto mesh = std::make_shared<Object3D>();
        create(*mesh, 1, 1, 1);
        ComputeFaceBoundingSpheres(*mesh);
        Prop& body = test.Add(MakeBoxBody({0, -0.6f, 0}, unitBox, PropShape::Mesh));
        body.meshCells = BuildCollisionCells(*mesh, 3);
        body.reducedMesh = mesh;
        test.Run(100);
        EXPECT_NEAR(body.position.y, -0.5f, 0.01f);
    }
}

TEST(RestingLoads, RoundMeshesComeToRestOnRails) {
    for (const int frameRate : {60, 144}) {
        const float x = frameRate == 60 ? 0.3f : 0.25f;
        const auto left = MakeBlock(-x, 0.15f, 8), right = MakeBlock(x, 0.15f, 8);
        TestWorld test;
        test.world.timeStep *= 60 / static_cast<float>(frameRate);
        AddStaticMeshToWorld(test.world, *left, 0.3f, 0.3f);
        AddStaticMeshToWorld(test.world, *right, 0.3f, 0.3f);
        auto mesh = std::make_shared<Object3D>();
        CreateSphereMeshClosed(*mesh, 0.5f, 8);
        ComputeFaceBoundingSpheres(*mesh);
        Prop& body = test.Add(MakeBoxBody({0, -1.2f, 0}, unitBox, PropShape::Mesh));
        SetPropRadius(body, 0.5f);
        ComputePropInertia(body);
        body.meshCells = BuildCollisionCells(*mesh, 3);
        body.reducedMesh = mesh;
        test.Run(5 * frameRate);
        EXPECT_TRUE(body.resting);
        EXPECT_NEAR(body.position.y, -0.42f, 0.03f);
    }
}

// Ground that no edge of the body meets, or only some.
TEST(RestingLoads, LieOnWhatIsSmallerThanThey) {
    struct Case {
        const char* name;
        float width, depth; // of each block
        float x1, x2;       // of the blocks
        float bodyX;
    };
    for (const Case& c : {Case{"rails", 0.2f, 8, -0.3f, 0.3f, 0}, Case{"post", 0.4f, 0.4f, 0, 9, 0},
                          Case{"block of its size", 1, 1, 0, 9, 0},
                          Case{"over the end of a table", 2, 2, 0, 9, 0.9f}}) {
        for (const PropShape shape : {PropShape::TreeBox, PropShape::Mesh, PropShape::Sphere}) {
            SCOPED_TRACE(testing::Message() << c.name << ", shape " << static_cast<int>(shape));
            const auto first = MakeBlock(c.x1, c.width, c.depth);
            const auto second = MakeBlock(c.x2, c.width, c.depth);
            TestWorld test;
            AddStaticMeshToWorld(test.world, *first, 0.3f, 0.3f);
            AddStaticMeshToWorld(test.world, *second, 0.3f, 0.3f);
            const Vec3 place = {c.bodyX, -0.6f, 0};
            const Prop& body =
                test.Add(shape == PropShape::Sphere ? MakeSphereBody(place, 0.5f)
                                                    : MakeBoxBody(place, unitBox, shape));
            test.Run(200);
            const bool sinksIn = shape == PropShape::Sphere && c.x2 < 1;
            EXPECT_NEAR(body.position.y, sinksIn ? -0.458f : -0.5f, 0.01f);
            EXPECT_NEAR(body.position.x, c.bodyX, 0.02f);
        }
    }
}

// Their sides, a hair's breadth below the top, don't stop it.
TEST(RestingLoads, SlideOverTiles) {
    for (const PropShape shape : {PropShape::TreeBox, PropShape::Mesh}) {
        SCOPED_TRACE(static_cast<int>(shape));
        std::vector<std::unique_ptr<Object3D>> tiles;
        TestWorld test;
        for (int i = 0; i < 12; i++) { // in two rows, which meet below the body
            tiles.push_back(MakeBlock(2.0f * (i / 2), 2, 2));
            tiles.back()->z = i % 2 == 0 ? -0.7f : 1.3f;
            AddStaticMeshToWorld(test.world, *tiles.back(), 0.3f, 0.02f);
        }
        Prop& body = test.Add(MakeBoxBody({0, -0.51f, 0}, unitBox, shape));
        body.velocity = {4, 0, 0};
        float highest = 0;
        for (int i = 0; i < 60; i++) {
            test.Run(1);
            highest = std::min(highest, body.position.y);
        }
        EXPECT_GT(body.position.x, 6);
        EXPECT_GT(highest, -0.53f);
    }
}

// The post is between two parts of the body.
TEST(RestingLoads, StandOverPosts) {
    const auto floor = MakeBlock(0, 9, 9), post = MakeBlock(0, 0.4f, 0.4f);
    post->y = 0;
    TestWorld test;
    AddStaticMeshToWorld(test.world, *floor, 0.3f, 0.3f);
    AddStaticMeshToWorld(test.world, *post, 0.3f, 0.3f);
    Object3D part;
    CreateBoxMesh(part, 0.4f, 1, 2);
    const int vertices = VertexCount(part), faces = FaceCount(part);
    auto both = std::make_shared<Object3D>();
    AllocateVerticesAndFaces(*both, 2 * vertices, 2 * faces);
    for (int i = 0; i < 2 * vertices; i++) {
        const float aside = i < vertices ? -0.8f : 0.8f;
        SetPosition(both->vertices[i], Position(part.vertices[i % vertices]) + Vec3{aside, 0, 0});
    }
    for (int i = 0; i < 2 * faces; i++) {
        const ObjectFace& face = part.faces[i % faces];
        const int first = i < faces ? 0 : vertices;
        SetFaceIndices(both->faces[i], first + face.n0, first + face.n1, first + face.n2);
    }
    Prop& body = test.Add(MakeBoxBody({0, -1.1f, 0}, {2, 1, 2}, PropShape::Mesh));
    ComputeFaceBoundingSpheres(*both);
    body.meshCells = BuildCollisionCells(*both, 3);
    body.reducedMesh = both;
    test.Run(100);
    EXPECT_NEAR(body.position.y, -0.5f, 0.01f);
}

TEST(RestingLoads, GoAlongWithTheGround) {
    const auto ferry = MakeBlock(0, 4, 4);
    TestWorld test;
    AddStaticMeshToWorld(test.world, *ferry, 0.3f, 0.3f);
    const Prop& body = test.Add(MakeBoxBody({0, -0.51f, 1}, unitBox));
    test.Run(60);
    EXPECT_TRUE(body.resting);
    for (int i = 0; i < 90; i++) {
        ferry->x += 0.03f;
        test.Run(1);
    }
    EXPECT_NEAR(body.position.x, 2.6f, 0.15f); // it slips at first
    for (int i = 0; i < 90; i++) {
        ferry->ry += 1;
        test.Run(1);
    }
    EXPECT_NEAR(std::abs(body.position.x - ferry->x), 1, 0.15f);
    ferry->y += 20; // put elsewhere, it pulls nothing along
    test.Run(1);
    EXPECT_LT(body.velocity.y, 1);
}

TEST(RestingLoads, AreNotThrownByGroundThatJumps) {
    for (const int stepsOfLift : {0, 20}) {
        const auto ground = MakeBlock(0, 4, 4);
        TestWorld test;
        AddStaticMeshToWorld(test.world, *ground, 0.3f, 0.3f);
        const Prop& body = test.Add(MakeBoxBody({0, -0.51f, 0}, unitBox));
        test.Run(60);
        for (int i = 0; i < stepsOfLift; i++) {
            ground->y -= 0.02f;
            test.Run(1);
        }
        ground->y -= 0.3f;
        for (int i = 0; i < 30; i++) {
            test.Run(1);
            EXPECT_GT(body.position.y, ground->y - 1.05f) << stepsOfLift;
        }
        EXPECT_LT(body.position.y, ground->y - 0.95f) << stepsOfLift;
    }
}

// Each would wait for the other.
TEST(RestingLoads, MachinesFallAsleepOnEachOther) {
    TestWorld test;
    AddFloor(test, false);
    for (int i = 0; i < 2; i++) {
        const float y = -0.52f - 1.02f * static_cast<float>(i);
        Prop& a = test.Add(MakeBoxBody({0, y, 0}, unitBox));
        Prop& b = test.Add(MakeBoxBody({1.1f, y, 0}, unitBox));
        a.linkGroup = b.linkGroup = i;
        NewJointLink(test.world, a, b, {0.55f, 0, 0}, {-0.55f, 0, 0});
    }
    test.Run(200);
    EXPECT_TRUE(test.bodies[0]->resting && test.bodies[2]->resting);
}

// The load sleeps when the wheels begin to turn.
TEST(RestingLoads, GoAlongWithLorries) {
    TestWorld test;
    AddFloor(test, false);
    AddCar(test, 0);
    Prop& lorry = *test.bodies[0];
    SetPropMass(lorry, 10);
    ComputePropInertia(lorry);
    const Prop& load = test.Add(MakeBoxBody({0, -1.6f, 0.5f}, unitBox));
    test.Run(200);
    EXPECT_TRUE(load.resting);
    for (int i = 0; i < 150; i++) {
        for (int wheel = 1; wheel <= 4; wheel++) {
            test.bodies[wheel]->angularVelocity.x = 2;
        }
        test.Run(1);
    }
    EXPECT_GT(std::abs(lorry.position.z), 2);
    EXPECT_NEAR(load.position.z - lorry.position.z, 0.5f, 0.1f);
}

// The planks of a taut bridge get a speed from the load, and the links only pull them back.
TEST(RestingLoads, StayOnBridges) {
    TestWorld test;
    for (int i = 0; i < 9; i++) {
        test.Add(MakeBoxBody({1.1f * static_cast<float>(i - 4), -10, 0}, {1, 0.2f, 2},
                             PropShape::TreeBox, 6));
    }
    for (const float z : {-0.9f, 0.9f}) {
        const Vec3 end = {0.55f, 0, z}, start = {-0.55f, 0, z};
        for (int i = 0; i < 8; i++) {
            NewJointLink(test.world, *test.bodies[i], *test.bodies[i + 1], end, start);
        }
        NewFixedLink(test.world, {-4.95f, -10, z}, *test.bodies[0], start);
        NewFixedLink(test.world, {4.95f, -10, z}, *test.bodies[8], end);
    }
    const Prop& crate = test.Add(MakeBoxBody({0, -11, 0}, unitBox, PropShape::TreeBox, 10));
    test.Run(300);
    EXPECT_NEAR(crate.position.y, -10.6f, 0.15f);
}

// A load that fell asleep where the swing turns round would hold it there.
TEST(RestingLoads, SwingOn) {
    TestWorld test;
    Prop& seat = test.Add(MakeBoxBody({0, -7, 0}, {2, 0.2f, 2}));
    NewFixedHingeLink(test.world, {0, -10, 0}, seat, {0, -3, 0}, {0, 0, 1});
    test.Add(MakeBoxBody({0, -7.6f, 0}, unitBox));
    test.Run(20);
    seat.velocity.x = 2;
    float least = 0;
    for (int i = 0; i < 200; i++) {
        test.Run(1);
        least = std::min(least, seat.position.x);
    }
    EXPECT_LT(least, -0.2f);
}

TEST(RestingLoads, RagdollsFallAsleep) {
    for (int variant = 0; variant < 30; variant++) {
        SCOPED_TRACE(variant);
        TestWorld test;
        AddFloor(test, variant % 2 == 1);
        AddRagdoll(test, {0, -2, 0}, variant < 20 ? PropShape::TreeBox : PropShape::Mesh, variant);
        const Prop& trunk = *test.bodies[0];
        for (int i = 0; i < 2400 && !trunk.resting; i++) { // a head that hangs free swings out
            test.Run(1);
        }
        EXPECT_TRUE(trunk.resting) << Vec3Length(trunk.velocity);
        EXPECT_LT(trunk.position.y, -0.1f);
    }
}

} // namespace
