#include "engine/scene/baking/vegetal_shadows.h"

#include "engine/scene/baking/tests/baking_fixture.h"
#include "engine/scene/baking/vegetal_coverage.h"
#include "engine/scene/vegetation_object.h"

namespace {

struct VegetalShadows : BakingTest {
    // A plant whose leaves are one square of 2 x 2 that lies over its foot.
    VegetationObject& AddPlant(const Vec3& position) {
        Vegetal& vegetal = scene.vegetals.emplace_back();
        vegetal.displayed = std::make_shared<VegetationObject>();
        VegetationObject& plant = *vegetal.displayed;
        plant.params.depth = 1;
        plant.position = position;
        plant.levelTextures = {3, 4};
        const auto trunk = std::make_shared<Object3D>(), leaves = std::make_shared<Object3D>();
        CreateBoxMesh(*trunk, 0.2f, 2, 0.2f);
        for (ObjectVertex& vertex : trunk->vertices) {
            vertex.y -= 1;
        }
        AllocateVerticesAndFaces(*leaves, 4, 4);
        const std::array<Vec2, 4> corners = {Vec2{0, 0}, {1, 0}, {1, 1}, {0, 1}};
        for (int i = 0; i < 4; i++) {
            SetPosition(leaves->vertices[i], {2 * corners[i].x - 1, -2, 2 * corners[i].y - 1});
            leaves->vertices[i].u = corners[i].x;
            leaves->vertices[i].v = corners[i].y;
        }
        SetFaceIndices(leaves->faces[0], 0, 1, 2);
        SetFaceIndices(leaves->faces[1], 0, 2, 3);
        SetFaceIndices(leaves->faces[2], 0, 2, 1); // their other side
        SetFaceIndices(leaves->faces[3], 0, 3, 2);
        plant.levelMeshes = {trunk, leaves};
        plant.leafBoxMin = {-1, -2, -1};
        plant.leafBoxMax = {1, -2, 1};
        plant.boxMin = {-1, -2, -1};
        plant.boxMax = {1, 0, 1};
        return plant;
    }
};

} // namespace

TEST_F(VegetalShadows, CoverageFromAbove) {
    AddPlant({});
    EXPECT_EQ(RasteriseVegetalShadow(scene, 0, 16), std::vector<uint8_t>(256, 255));

    // Leaves are where their texture is.
    SceneTextureSlot& texture = scene.textureSlots[4];
    texture.used = true;
    texture.picture.EditHeld().width = 2;
    texture.picture.EditHeld().height = 1;
    texture.picture.EditHeld().pixels = {0, 0, 0, 255, 0, 0, 0, 0};
    const std::vector<uint8_t> coverage = RasteriseVegetalShadow(scene, 0, 16);
    for (int i = 0; i < 256; i++) {
        EXPECT_EQ(coverage[i], i % 16 < 8 ? 255 : 0) << i;
    }
}

// The foot stands in the middle, at the start of the rows.
TEST_F(VegetalShadows, CoverageFromSun) {
    AddPlant({});
    scene.vegetalSunShadows = 1;
    scene.lightDirection = {0.6f, 0.8f, 0};
    const std::vector<uint8_t> coverage = RasteriseVegetalShadow(scene, 0, 32);
    for (const int row : {2, 14, 27}) {
        EXPECT_EQ(coverage[32 * row + 3], row == 14 ? 255 : 0) << row; // the trunk
        EXPECT_EQ(coverage[32 * row + 20], 255) << row;
    }
}

TEST_F(VegetalShadows, FallOnTheGround) {
    const int ground = AddFloor(20, 2);
    const int pool = AddFloor(20, 2);
    scene.worldObjects[pool]->name = "UNDERWATER";
    const int room = AddFloor(20, 0);
    AddPlant({10, 0, 10});
    AddPlant({10, 0, 10}).params.sizeLeaf = 0;
    AddPlant({4, 0, 10}).params.size = 2;
    scene.lightDirection = {0, 1, 0};
    for (const int sun : {0, 1}) {
        scene.vegetalSunShadows = sun;
        RenderVegetalShadowMaps(scene);
        const VertexBuffer* const buffer = scene.worldStates[ground].vegetalShadowBuffer.get();
        ASSERT_NE(buffer, nullptr) << sun;
        EXPECT_EQ(buffer->flags, 0x2100C7);
        EXPECT_EQ(scene.worldStates[pool].vegetalShadowBuffer, nullptr);
        EXPECT_EQ(scene.worldStates[room].vegetalShadowBuffer, nullptr);
        EXPECT_EQ(scene.vegetals[0].shadowSize, 128);
        EXPECT_EQ(scene.vegetals[0].shadowCoverage.size(), 128u * 128);
        EXPECT_EQ(scene.vegetals[1].shadowSize, 0);
        EXPECT_EQ(scene.vegetals[2].shadowSize, 64);
    }
    FreeVegetalShadowMaps(scene);
    EXPECT_EQ(scene.worldStates[ground].vegetalShadowBuffer, nullptr);
    EXPECT_EQ(scene.vegetals[0].shadowSize, 0);
}
