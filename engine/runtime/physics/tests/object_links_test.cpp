#include "engine/runtime/physics/object_links.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"
#include "engine/runtime/physics/object_bodies.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

namespace {

// Four boxes with bodies; box i stands at (2 i, 0, 0).
struct LinkedScene {
    SceneRecord scene;
    ScenePhysics physics;
    LinksMerge merge;

    LinkedScene() {
        MakeEnvironment(physics, 0);
        for (int i = 0; i < 4; i++) {
            auto box = std::make_unique<Object3D>();
            CreateBoxMesh(*box, 1, 1, 1);
            box->x = 2.0f * static_cast<float>(i);
            const int number = AddAddedObject(scene, std::move(box));
            scene.addedStates[number].createdInRun = true; // it has no keyframes
            AddPropFromAdded(scene, physics, 0, number, {});
        }
    }

    LinksTextResult Read(std::string_view text, LinksTextMode mode = LinksTextMode::Plain,
                         int owner = 0) {
        return ProcessLinksInScript(scene, physics, 0, owner, text, merge, {.mode = mode});
    }
    const PhysicsLink& LastLink() {
        return *physics.environments[0]->world.links.back()->links.back();
    }
};

TEST(LinksText, EachWordMakesItsLink) {
    struct Case {
        const char* line;
        LinkKind plain, ball, spring;
        float x; // where it acts on box 0
    };
    for (const Case& c : {
             Case{"INIT : SLINK (THIS)", LinkKind::Fixed, LinkKind::Fixed, LinkKind::FixedSpring,
                  0},
             Case{"SPIVOTY (THIS) REL", LinkKind::FixedHinge, LinkKind::FixedHinge,
                  LinkKind::FixedHinge, 0},
             Case{"SLINKXYZ (0.25 2 3)", LinkKind::Fixed, LinkKind::Fixed, LinkKind::FixedSpring,
                  0.25f},
             Case{"SPIVOTYREL (THIS)", LinkKind::FixedHinge, LinkKind::FixedHinge,
                  LinkKind::FixedHinge, 0},
             Case{"SPIVOT DPIVOTY (THIS)", LinkKind::FixedHinge, LinkKind::FixedHinge,
                  LinkKind::FixedHinge, 0},
             Case{"SSPRING (3.5) XYZ (0.25 10 0)", LinkKind::FixedSpring, LinkKind::FixedSpring,
                  LinkKind::FixedSpring, 0.25f},
             Case{"[3] DLINK (MIDDLE)", LinkKind::Joint, LinkKind::Hinge, LinkKind::Spring, 3},
             Case{"[3] DPIVOT (0 1 0) (THIS)", LinkKind::Hinge, LinkKind::Hinge, LinkKind::Hinge,
                  0},
             Case{"[3] DBALL (MIDDLE)\r", LinkKind::Point, LinkKind::Point, LinkKind::Point, 3},
             Case{"[3] DSPRING (abc) ( 999)", LinkKind::Spring, LinkKind::Spring, LinkKind::Spring,
                  0},
         }) {
        SCOPED_TRACE(c.line);
        for (const auto& [mode, kind] :
             {std::pair{LinksTextMode::Plain, c.plain}, std::pair{LinksTextMode::Ball, c.ball},
              std::pair{LinksTextMode::Spring, c.spring}}) {
            LinkedScene test;
            EXPECT_EQ(test.Read(c.line, mode), LinksTextResult::Done);
            ASSERT_EQ(test.physics.environments[0]->world.links.size(), 1u);
            EXPECT_EQ(test.LastLink().chain->links.size(), 1u);
            EXPECT_EQ(test.LastLink().kind, kind);
            EXPECT_FLOAT_EQ(test.LastLink().anchorA.x, c.x);
        }
    }
}

// Its own box has vertices elsewhere.
TEST(LinksText, InstancesHangOnTheVerticesOfTheirSource) {
    LinkedScene plain, instance;
    CreateBoxMesh(*instance.scene.addedObjects[1], 0.1f, 0.1f, 0.1f);
    instance.scene.addedObjects[1]->impostorIndex = 0;
    for (LinkedScene* test : {&plain, &instance}) {
        EXPECT_EQ(test->Read("SPIVOTZ (0 1 2 3)", LinksTextMode::Plain, 1), LinksTextResult::Done);
    }
    EXPECT_EQ(instance.LastLink().anchorA, plain.LastLink().anchorA);
}

TEST(LinksText, StopsAtTheFirstError) {
    LinkedScene test;
    EXPECT_EQ(test.Read("INIT : DYNAMIC ATTACHMENT"), LinksTextResult::Done);
    EXPECT_EQ(test.Read("SLINK (THIS)\n[4] DLINK (THIS)\nSLINK (THIS)"),
              LinksTextResult::NoSuchObject);
    EXPECT_EQ(test.LastLink().chain->links.size(), 1u);
    test.scene.addedStates[3].impostor.reset();
    EXPECT_EQ(test.Read("[3] DLINK (THIS)"), LinksTextResult::NoBody);
}

// A chain that was removed is begun anew by the next link.
TEST(LinksText, ChainsOutliveNothing) {
    LinkedScene test;
    EXPECT_EQ(test.Read("SLINK (THIS)\nSLINK (MIDDLE)"), LinksTextResult::Done);
    RemoveChain(HandleOf(test.physics.environments[0], *test.LastLink().chain));
    EXPECT_FALSE(test.scene.addedProps[0]->linked);
    EXPECT_EQ(test.Read("SLINK (THIS)"), LinksTextResult::Done);
    EXPECT_EQ(test.LastLink().chain->links.size(), 1u);
}

// Deleting objects, with their bodies, leaves nothing in the world behind, also if others hang on a
// body that was taken out.
TEST(Environments, ForgetDeletedObjects) {
    for (const bool isTakenOut : {false, true}) {
        LinkedScene test;
        PhysicsEnvironment& environment = *test.physics.environments[0];
        if (isTakenOut) {
            ReleaseObjectBody(test.scene, test.physics, 1);
        }
        EXPECT_EQ(test.Read("[1] DLINK (MIDDLE)"), LinksTextResult::Done);
        EXPECT_TRUE(test.scene.addedProps[0]->linked);
        DeleteAddedObject(test.scene, 1);
        RemoveForsakenBodies(environment);
        EXPECT_EQ(environment.bodies.size(), 3u);
        EXPECT_EQ(environment.world.props.size(), 3u);
        EXPECT_FALSE(test.scene.addedProps[0]->linked);
        EXPECT_EQ(test.scene.addedProps[1]->position.x, 6); // it was the last one
    }
}

} // namespace
