#include "engine/scene/baking/emittance.h"

#include "engine/scene/baking/receivers.h"
#include "engine/scene/baking/tests/baking_fixture.h"

namespace {

struct Emittance : BakingTest {
    // A lamp under the ceiling that shines down.
    int AddEmitter(const Vec3& position) {
        const int emitter = AddFloor(1, 0);
        Object3D& object = *scene.worldObjects[emitter];
        object.status = 55;
        InvertFaceOrientation(object, false);
        ComputeVertexNormals(object);
        object.x = position.x;
        object.y = position.y;
        object.z = position.z;
        return emitter;
    }
};

} // namespace

TEST_F(Emittance, FallsOnWhatIsBefore) {
    const int floor = AddFloor(8, 0);
    const int other = AddFloor(8, 0);
    scene.worldObjects[other]->name = "NOEMITANCE";
    const int above = AddFloor(8, 0);
    scene.worldObjects[above]->y = -20;
    ComputeEmittanceLighting(scene);
    EXPECT_EQ(scene.worldStates[floor].emittanceBuffer, nullptr);

    const int emitter = AddEmitter({4, -2, 4});
    scene.worldObjects[emitter]->faces[0].nt = 12;
    ComputeEmittanceLighting(scene);
    const VertexBuffer* const buffer = scene.worldStates[floor].emittanceBuffer.get();
    ASSERT_NE(buffer, nullptr);
    EXPECT_EQ(buffer->flags, 0x200087);
    EXPECT_GE(buffer->drawIndexCount, 6);
    ASSERT_FALSE(buffer->drawRanges.empty());
    EXPECT_EQ(buffer->drawRanges[0].texture, 12);
    for (const int object : {other, above, emitter}) {
        EXPECT_EQ(scene.worldStates[object].emittanceBuffer, nullptr) << object;
    }
    EXPECT_EQ(device.lights[0].range, 0); // as before
    EXPECT_NE(device.lightProjection.projectionBuffer.get(), buffer);

    FreeWorldPrecalcBuffers(scene);
    EXPECT_EQ(scene.worldStates[floor].emittanceBuffer, nullptr);
}

TEST(SimplifyMergedMesh, LeavesTheOutline) {
    Object3D plane;
    CreateGridMesh(plane, 4, 4, 6);
    const std::unique_ptr<Object3D> simple = SimplifyMergedMesh(plane);
    EXPECT_EQ(simple->faces.size(), 2u);
}
