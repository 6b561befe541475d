#include "engine/physics/mesh_contacts.h"

#include <gtest/gtest.h>

#include "engine/physics/pair_contacts.h"
#include "engine/physics/tests/bodies.h"

namespace {

std::unique_ptr<Prop> MakeTriangleBody(const std::array<Vec3, 3>& corners) {
    auto prop = MakeBody(PropShape::Mesh, {});
    prop->exactMesh = true;
    auto mesh = std::make_shared<Object3D>();
    AllocateVerticesAndFaces(*mesh, 3, 1);
    for (int i = 0; i < 3; i++) {
        SetPosition(mesh->vertices[i], corners[i]);
    }
    SetFaceIndices(mesh->faces[0], 0, 1, 2);
    ComputeFaceBoundingSpheres(*mesh);
    prop->reducedMesh = std::move(mesh);
    RefreshPropWorldState(*prop);
    return prop;
}

TEST(MeshContacts, EdgesThroughFace) {
    const auto flat = MakeTriangleBody({Vec3{-1, 0, -1}, Vec3{1, 0, -1}, Vec3{0, 0, 1.5f}});
    const auto upright =
        MakeTriangleBody({Vec3{0, -0.5f, 0}, Vec3{0.2f, 0.6f, 0}, Vec3{-0.2f, 0.6f, 0.1f}});
    PhysicsWorld world;
    world.props = {flat.get(), upright.get()};
    CollisionWorker worker;
    ASSERT_TRUE(CollideExactMeshes(world, 0, 1, CollisionMode::Contacts, worker));
    ASSERT_EQ(worker.contactPoints.size(), 2u);
    const Vec3 normal = flat->worldMesh.faces[0].normal;
    for (const ContactPoint& contact : worker.contactPoints) {
        EXPECT_NEAR(std::abs(contact.point.x), 0.0909f, 1e-3f);
        EXPECT_EQ(contact.normal, -normal);
        EXPECT_EQ(contact.other, 1);
    }
}

// A small body on a large one touches it in whichever order they are asked.
TEST(MeshContacts, SmallBodyOnLargePlate) {
    const auto plate = MakeBoxBody({}, {40, 1, 40}, PropShape::Mesh);
    const auto cube = MakeBoxBody({7.3f, -0.69f, 11.2f}, {0.4f, 0.4f, 0.4f}, PropShape::Mesh);
    plate->exactMesh = cube->exactMesh = true;
    PhysicsWorld world;
    world.props = {plate.get(), cube.get()};
    CollisionWorker worker;
    EXPECT_TRUE(DispatchCollisionPair(world, 0, 1, CollisionMode::Test, worker));
    EXPECT_TRUE(DispatchCollisionPair(world, 1, 0, CollisionMode::Test, worker));
    cube->position.y = -0.75f;
    RefreshPropWorldState(*cube);
    EXPECT_FALSE(DispatchCollisionPair(world, 0, 1, CollisionMode::Test, worker));
}

} // namespace
