#include "engine/formats/erl/erl_files.h"

#include <gtest/gtest.h>

#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/model_axes.h"
#include "engine/mesh/measures.h"
#include "engine/shapes/primitives.h"

namespace {

// Two red boxes that overlap along z, far from the origin.
std::vector<uint8_t> WriteBoxes(int resolution) {
    ModelScene scene;
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    ModelSceneAddObject(scene, "near", std::move(*DuplicateObject3D(box)),
                        ComposeMatrix({20, 0, 0}));
    ModelSceneAddObject(scene, "far", std::move(*DuplicateObject3D(box)),
                        ComposeMatrix({20, 0, 1}));
    ModelSceneAddColour(scene, 0, {1, 0, 0});
    return WriteErlFile(scene, resolution);
}

} // namespace

TEST(ErlFiles, ColumnsHoldTheFirstEntryAndTheLastExit) {
    const std::vector<uint8_t> bytes = WriteBoxes(25);
    ByteReader file = {bytes};
    file.Seek(41);
    int filledColumns = 0;
    while (file.Left() > 0) {
        if (const int count = file.Read<uint16_t>(); count > 0) {
            ASSERT_EQ(count, 2);
            for (const int z : {2, 22}) {
                EXPECT_NEAR(file.Read<uint16_t>(), z, 1);
                EXPECT_EQ(file.Read<uint16_t>(), 0xF00);
            }
            filledColumns++;
        }
    }
    EXPECT_NEAR(filledColumns, 20 * 20, 41);
}

TEST(ErlFiles, ComeBackInPlaceAndColour) {
    const ModelResult result = ReadErlFile({WriteBoxes(64)});
    ASSERT_EQ(result.reason, "");
    const Object3D& object = *result.scene.nodes.at(0).object;
    EXPECT_EQ(object.name, "Object ERL(resolution:64)");
    EXPECT_NEAR(object.x, 20, 0.1);
    EXPECT_NEAR(object.z, 0.5, 0.1);
    EXPECT_NEAR(ObjectExtentAlongAxis(object, 2) / ObjectExtentAlongAxis(object, 0), 1.5, 0.05);
    const ObjectFace& face = object.faces.front();
    EXPECT_GT(Vec3Dot(face.normal, Position(object.vertices[face.n0])), 0) << "inside out";
    const std::vector<uint8_t>& pixels = result.scene.textures.at(0).picture.pixels;
    EXPECT_EQ(pixels.at(32 * 64 * 4), 240);
    EXPECT_EQ(pixels.at(32 * 64 * 4 + 1), 0);
}

TEST(ErlFiles, ShortenedOnesAreRefused) {
    const std::vector<uint8_t> bytes = WriteBoxes(6);
    for (size_t size = 0; size < bytes.size(); size++) {
        EXPECT_TRUE(ReadErlFile({std::span(bytes).first(size)}).Refused()) << size;
    }
}
