#include <gmock/gmock.h>

#include "engine/game/game_particles.h"
#include "engine/game/run_shares.h"
#include "engine/physics/physics_world.h"
#include "engine/scriptapi/testing/tests/test_game.h"

using testing::ElementsAre;

// The steps run beside the script: what it asks next waits for them.
TEST(ParticleFunctions, StepsAreDoneWhenTheScriptAsks) {
    TestGame game;
    EXPECT_THAT(game.Run("int i; vector p; petalsInit(0, 50000);"
                         "for (i = 0; i < 50000; i++) petalsAddParticule(0, i, 0, 0, 0, 0, 0, 1, "
                         "1, 1, 1, 0);"
                         "for (i = 0; i < 20; i++) petalsCalculate(0, 1);"
                         "petalsGetPrevXYZParticle(0, 49999, p); LOGall(p.x, p.y > 0);"
                         "petalsCalculate(0, 1); petalsKill(0);"
                         "petalsInit(0, 5); petalsCalculate(0, 1); petalsCalculate(0, 1);"),
                ElementsAre("49999 1"));
}

TEST(ParticleFunctions, OfAPhysicsWorld) {
    TestGame game;
    game.scene.worldStates[0].physicsWorld = std::make_shared<PhysicsWorld>();
    EXPECT_THAT(
        game.Run("vector p; vector v; vector r; p.x = 1; v.y = 2;"
                 "LOGerror(initParticles(1, 2));"
                 "initParticles(0, 2); addParticle(0, p, v, 1, 0); addParticle(0, v, v, 1, 0);"
                 "addParticle(0, p, p, 1, 1);" // all are in use, and none is older
                 "getParticlesXYZ(0, 1, r); LOGall(r, getParticlesActive(0, 1));"
                 "setParticlesTime(0, 1, 5); addParticle(0, p, p, 1, 1);"
                 "getParticlesVitXYZ(0, 1, r); LOGall(r, getParticlesTime(0, 1));"
                 "setParticlesActive(0, 0, 0); setWindParticles(0, 1, v);"
                 "setWindParticles(0, 0, p); setInteractionMulParticles(0, 2, -1);"
                 "quickballEnvPhysicAdd(0, 0.5);"
                 "LOGall(isAnyParticlesCollidingMesh(0, 3, p, v), getParticlesActive(0, 7));"),
        ElementsAre("-1: Parameters not initialized.", "0 2 0 1", "1 0 0 0", "0 0"));
    const PhysicsWorld& world = *game.scene.worldStates[0].physicsWorld;
    EXPECT_EQ(world.particles[1].push.y, 2);
    EXPECT_FALSE(world.particles[1].keepPush);
    EXPECT_EQ(world.particles[0].push.y, 0);
    EXPECT_EQ(world.particleSettings.farLimit, 1e6f);
    EXPECT_EQ(RunShare<Quickballs>(game.session).balls.size(), 1);
}

// Each ends while the frame or the step uses it.
TEST(ParticleFunctions, CallbacksMayEndTheirSystem) {
    TestGame game({.picture = true});
    EXPECT_THAT(game.Play("int calls;"
                          "float Move(vector p, vector v, vector c, vector a, vector b, float t, "
                          "float d) { calls++; if (calls == 1) petalsKill(0); return 0; }"
                          "void OPEN() { petalsInit(0, 9); petalsAddFire(0, 0, 0, 0, 1, 1, 1, 0);"
                          "petalsAddFire(0, 0, 0, 0, 1, 1, 1, 0); petalsSetAnimFunction(0, "
                          "\"Move\"); petalsCalculate(0, 1); LOGerror(petalsKill(0));"
                          "LOGi(calls); }"),
                ElementsAre("-1: Parameters not initialized.", "2"));
}

// From one end to the other, in another shape each time.
TEST(ParticleFunctions, LightningReachesBothEnds) {
    constexpr int side = 200;
    TestGame game({.scene = TestScene::Empty, .picture = true, .width = side, .height = side});
    game.Compile(
        "void OPEN() { vector a; vector b; camera(0, 0, 8); a.y = -3; b.y = 3;"
        "thunderNew(a, b, 1023); }");
    game.Start();
    std::vector<uint8_t> last;
    for (int frame = 0; frame < 3; frame++) {
        game.Frames();
        ImageBuffer image;
        ASSERT_TRUE(ReadTarget(game.device, CurrentTarget(game.device), image));
        int first = side, end = 0;
        for (int i = 0; i < side * side; i++) {
            if (image.pixels[size_t{4} * i] > 100) {
                first = std::min(first, i / side);
                end = std::max(end, i / side);
            }
        }
        const float unit = game.device.projectionDistance / 8;
        EXPECT_NEAR(static_cast<float>(first), side / 2 - 3 * unit, 2);
        EXPECT_NEAR(static_cast<float>(end), side / 2 + 3 * unit, 2);
        EXPECT_NE(image.pixels, last);
        last = image.pixels;
    }
}
