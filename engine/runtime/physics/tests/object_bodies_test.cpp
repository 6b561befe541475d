#include "engine/runtime/physics/object_bodies.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

namespace {

// Its vertices, which the object's own place doesn't show.
void Turn(Object3D& mesh, const ObjectPlace& place) {
    PutObject(mesh, place);
    BakeMatricesIntoObject(mesh, StandingPlacement(mesh), Mat4());
    PutObject(mesh, {});
}

std::unique_ptr<Object3D> MakeBox(const Vec3& size, const Vec3& place, const Vec3& rotation) {
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, size.x, size.y, size.z);
    Turn(*box, {place, rotation});
    return box;
}

std::unique_ptr<Object3D> MakeChair(float yawDegrees) {
    std::unique_ptr<Object3D> chair = MakeBox({1, 1, 1}, {}, {});
    MergeObjectInto(*chair, MakeBox({1, 1, 0.1f}, {0, -1, 0.45f}, {}).get());
    Turn(*chair, {{}, {0, yawDegrees, 0}});
    return chair;
}

} // namespace

// A chair would fall over if its box lay the way its faces do, from the seat up to the back.
TEST(ObjectBodies, BoxesStandAsThingsWereModelled) {
    struct Case {
        const char* name;
        std::unique_ptr<Object3D> mesh;
        std::array<float, 3> halfSizes; // the smallest first
    };
    Case cases[] = {{"a chair", MakeChair(0), {0.5f, 0.5f, 1}},
                    {"a chair that was modelled turned", MakeChair(30), {0.5f, 0.5f, 1}},
                    {"a leaning plank", MakeBox({4, 0.2f, 1}, {}, {0, 0, 30}), {0.1f, 0.5f, 2}}};
    for (Case& c : cases) {
        SCOPED_TRACE(c.name);
        SceneRecord scene;
        ScenePhysics physics;
        MakeEnvironment(physics, 0);
        AddAddedObject(scene, std::move(c.mesh));
        AddPropFromAdded(scene, physics, 0, 0, {});
        std::array<float, 3> halfSizes = scene.addedProps[0]->boundingTree->maxExtent;
        std::ranges::sort(halfSizes);
        for (int i = 0; i < 3; i++) {
            EXPECT_NEAR(halfSizes[i], c.halfSizes[i], 1e-4);
        }
    }
}
