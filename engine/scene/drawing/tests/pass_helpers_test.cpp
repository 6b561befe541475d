#include "engine/scene/drawing/pass_helpers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "engine/mesh/object3d.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"

using testing::ElementsAre;

TEST(PassHelpers, PartsOfABuffer) {
    RenderDevice device;
    SceneRecord scene;
    scene.device = &device;
    scene.materialShaderContexts.resize(8);
    scene.materialShaderContexts[3] = std::make_unique<ShaderContexts>();
    scene.materialShaderContexts[7] = std::make_unique<ShaderContexts>();
    VertexBuffer buffer;
    buffer.drawRanges.resize(3);
    buffer.drawRanges[0].texture = 7;
    buffer.drawRanges[1].texture = 400;
    buffer.drawRanges[2].texture = 3;

    std::vector<int> parts;
    EXPECT_EQ(NumberMaterialContextTextures(scene, &buffer, parts), 1);
    buffer.drawFilterOn = true;
    EXPECT_EQ(NumberMaterialContextTextures(scene, &buffer, parts), 3);
    EXPECT_THAT(parts, ElementsAre(-1, 7, 3));
    EXPECT_EQ(buffer.drawRanges[0].rangeId, 1);
    EXPECT_EQ(buffer.drawRanges[1].rangeId, -1);
    EXPECT_EQ(buffer.drawRanges[2].rangeId, 2);

    AddedObjectState object;
    EXPECT_EQ(MaterialContextFor(scene, object, -1), nullptr);
    EXPECT_EQ(MaterialContextFor(scene, object, 3), scene.materialShaderContexts[3].get());
    object.shaderContexts = std::make_unique<ShaderContexts>();
    EXPECT_EQ(MaterialContextFor(scene, object, -1), object.shaderContexts.get());

    // While lower details are drawn, their ranges count.
    buffer.alternateBuffer = std::make_shared<VertexBuffer>();
    device.selection.bufferRedirect = true;
    EXPECT_EQ(NumberMaterialContextTextures(scene, &buffer, parts), 1);
    scene.sameShaderForLod = false;
    EXPECT_EQ(NumberMaterialContextTextures(scene, &buffer, parts), 3);
    ClearMaterialContextNumbers(scene, &buffer);
    EXPECT_EQ(buffer.drawRanges[0].rangeId, -1);
}

TEST(PassHelpers, TargetsKeepTheProjection) {
    RenderDevice device;
    device.screenWidth = 800;
    device.screenHeight = 600;
    SceneRecord scene;
    scene.device = &device;
    SetDeviceTargetForPass(scene, screenTargetId);
    EXPECT_EQ(device.viewport.width, 800);
    EXPECT_EQ(device.projectionWidth, -1);
    const Mat4 projection = device.projectionMatrix;

    // Without a size of its own the projection is that of the screen.
    SetDeviceTargetForPass(scene, firstRenderTargetId);
    EXPECT_FLOAT_EQ(device.projectionMatrix[5], projection[5]);
    EXPECT_FLOAT_EQ(device.projectionMatrix[0], projection[0]);

    SetDeviceTargetForPass(scene, screenTargetId);
    SetProjectionForSize(device, 400, 300);
    SetDeviceTargetForPass(scene, screenTargetId);
    EXPECT_EQ(device.viewport.width, 400);
}

TEST(PassHelpers, Sorting) {
    const float infinity = std::numeric_limits<float>::infinity();
    std::vector<DrawOrderKey> keys = {{3, 0}, {NAN, 1}, {-infinity, 2}, {5, 3}, {infinity, 4}};
    SortDescendingByKey(keys);
    std::vector<int> order;
    for (const DrawOrderKey& key : keys) {
        order.push_back(key.item);
    }
    EXPECT_THAT(order, ElementsAre(4, 3, 0, 1, 2));
}
