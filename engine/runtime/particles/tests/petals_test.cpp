#include "engine/runtime/particles/petals.h"

#include <gtest/gtest.h>

#include <array>
#include <limits>

#include "engine/mesh/object3d.h"
#include "engine/runtime/particles/petal_faces.h"

TEST(Petals, FireCoolsAndShrinks) {
    PetalSystem system = {.capacity = 10};
    EmitPetal(system, {.kind = PetalKind::Fire, .colour = {1, 1, 1}});
    EXPECT_FLOAT_EQ(system.petals[0].size, 1.6f);
    UpdatePetals(system, {.time = 1});
    EXPECT_FLOAT_EQ(system.petals[0].life, 199);
    EXPECT_FLOAT_EQ(system.petals[0].size, 1);
    EXPECT_FLOAT_EQ(system.petals[0].colour.y, 1);
    EXPECT_LT(system.petals[0].position.y, 0); // up
    UpdatePetals(system, {.time = 198});
    UpdatePetals(system, {.time = 0.5f});
    EXPECT_NEAR(system.petals[0].colour.x, 0.4f, 0.01f);
    EXPECT_NEAR(system.petals[0].colour.z, 0.05f, 0.01f);
    UpdatePetals(system, {.time = 0.5f});
    EXPECT_TRUE(system.petals.empty());
}

TEST(Petals, MakeRoomInAFullSystem) {
    constexpr std::array<float, 6> lives = {200, 20, 10, 20, 10000, 300};
    constexpr std::array<float, 6> lapses = {1, 2, 1, 1, 2, 2};
    struct Case {
        const char* name;
        PetalKind added;
        float lapse;
        std::array<bool, 6> replaced; // by three petals
    };
    for (const Case& c :
         {Case{"least life, the first of equal ones", PetalKind::Fire, 1, {0, 1, 1, 1, 0, 0}},
          Case{"of its lapse", PetalKind::FireLapse, 2, {0, 1, 0, 0, 0, 1}},
          Case{"no such lapse", PetalKind::FireLapse, 3, {}},
          Case{"clouds never", PetalKind::Cloud, 1, {}}}) {
        SCOPED_TRACE(c.name);
        PetalSystem system = {.capacity = 6};
        for (size_t i = 0; i < lives.size(); i++) {
            EmitPetal(system, {});
            system.petals[i].life = lives[i];
            system.petals[i].lapse = lapses[i];
        }
        for (int i = 0; i < 3; i++) {
            EmitPetal(system, {.kind = c.added, .position = {0, 1, 0}, .lapse = c.lapse});
        }
        for (size_t i = 0; i < lives.size(); i++) {
            EXPECT_EQ(system.petals[i].position.y == 1, c.replaced[i]) << i;
        }
    }
}

TEST(Petals, OfEachKindMoveOrRest) {
    struct Case {
        PetalKind kind;
        Vec3 moved; // signs: -1 up
        bool ends;
    };
    for (const Case& c :
         {Case{PetalKind::Particule, {1, 1, 0}, true}, Case{PetalKind::Fire, {1, -1, 0}, true},
          Case{PetalKind::FireBlend, {1, -1, 0}, true},
          Case{PetalKind::ParticuleBlend, {1, 1, 0}, true}, Case{PetalKind::Fixed, {}, false},
          Case{PetalKind::Impostor, {}, false}, Case{PetalKind::Cloud, {}, false},
          Case{PetalKind::Groove, {}, false}, Case{PetalKind::GrooveGravity, {}, false}}) {
        SCOPED_TRACE(static_cast<int>(c.kind));
        PetalSystem system = {.capacity = 1};
        EmitPetal(system, {.kind = c.kind, .velocity = {1, 0, 0}, .radius = 1});
        for (int i = 0; i < 10; i++) {
            UpdatePetals(system, {.time = 1});
        }
        ASSERT_EQ(system.petals.size(), 1);
        const Vec3& position = system.petals[0].position;
        EXPECT_EQ(position.x > 0, c.moved.x > 0);
        EXPECT_EQ((position.y > 0) - (position.y < 0), static_cast<int>(c.moved.y));
        for (int i = 0; i < 1000; i++) {
            UpdatePetals(system, {.time = 1});
        }
        EXPECT_EQ(system.petals.empty(), c.ends);
    }
}

TEST(Petals, EndBeyondTheLimitsAndRestFarAway) {
    PetalSystem system = {.capacity = 4};
    for (const Vec3& place : {Vec3{0, 101, 0}, Vec3{60, 0, 0}, Vec3{1, 0, 0}}) {
        EmitPetal(system, {.position = place});
    }
    UpdatePetals(system, {.time = 1, .farDistance = 50});
    ASSERT_EQ(system.petals.size(), 2);
    EXPECT_EQ(system.petals[0].position.x, 1); // the last one took the free place and was moved
    EXPECT_EQ(system.petals[0].life, 199);
    EXPECT_EQ(system.petals[1].life, 200);
}

// The function may do to the system whatever a script can.
TEST(Petals, AnimationMayEmptyItsSystem) {
    PetalSystem system = {.capacity = 4};
    EmitPetal(system, {});
    EmitPetal(system, {});
    int calls = 0;
    UpdatePetals(system, {.animation = [&](Vec3& position, auto&&...) {
                     calls++;
                     position.x = 5;
                     return 3.0f;
                 }});
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(system.petals[1].position.x, 5);
    EXPECT_EQ(system.petals[1].size, 3);
    UpdatePetals(system, {.animation = [&](auto&&...) {
                     ResetPetals(system);
                     return 0.0f;
                 }});
    EXPECT_TRUE(system.petals.empty());
}

TEST(Petals, GridHoldsEachOnce) {
    PetalSystem system = {.capacity = 100};
    for (int i = 0; i < 100; i++) {
        EmitPetal(system, {.position = {3, 0, static_cast<float>(i)}});
    }
    system.petals[7].position.z = std::numeric_limits<float>::quiet_NaN();
    BuildPetalGrid(system);
    EXPECT_EQ(system.grid.petals.size(), 100);
    EXPECT_EQ(system.grid.cellStarts[petalCells], 100); // all have one x: they share the column
    EXPECT_EQ(system.grid.petals[system.grid.cellStarts[petalCells - 1]], 99);
}

TEST(Petals, CoverFaces) {
    Object3D object;
    object.vertices.resize(3);
    object.faces = {{}, {}}; // the second one has no area
    object.faces[0] = {{.n0 = 0, .n1 = 1, .n2 = 2}};
    const std::array<Vec3, 3> positions = {Vec3{}, Vec3{1, 0, 0}, Vec3{0, 1, 0}};
    PetalSystem system = {.capacity = 100};
    SamplePetalsOnFaces(system, object, positions, {}, {.density = 2});
    ASSERT_EQ(system.petals.size(), 4);
    EXPECT_EQ(system.petals[1].position.y, 0.5f);
    EXPECT_EQ(system.petals[3].position.x, 0.5f);
    EXPECT_EQ(system.petals[3].position.y, 0.25f);
    SamplePetalsOnFaces(system, object, positions, {}, {.density = 0});
    SamplePetalsOnFaces(system, object, positions, std::array<uint8_t, 3>{}, {.density = 2});
    EXPECT_EQ(system.petals.size(), 4);
}

TEST(Petals, FlameSwaysAndShrinks) {
    Vec3 position;
    EXPECT_NEAR(MoveFlame(position, {}, 4, 0.125f, 1, 0.0025f), 3.9989f, 1e-4f);
    EXPECT_NEAR(position.z, 1, 1e-5f);
    EXPECT_EQ(position.x, 0);
    EXPECT_EQ(position.y, 0);
}
