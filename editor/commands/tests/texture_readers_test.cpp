#include <algorithm>
#include <cmath>

#include "editor/commands/tests/command_fixture.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/project_opening.h"
#include "editor/viewport/picking.h"
#include "engine/game/project_scripts.h"
#include "engine/render/render_device.h"
#include "engine/render/vertex_buffer.h"
#include "engine/scene/baking/vegetal_coverage.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/vegetation_object.h"

namespace {

// What each reader of pixels makes of the sample's textures.
struct TextureReadings {
    int surfaceFaces = 0, reliefFaces = 0, volumeFaces = 0; // of surfaces whose formulas read them
    int outline = 0;                                        // segments of a body in the plane
    std::vector<std::byte> diffuseVertices;
    int opaqueHits = 0;
    std::vector<uint8_t> leafShadow;

    bool operator==(const TextureReadings&) const = default;
};

class TextureReaders : public CommandTest {
protected:
    void SetUp() override {
        CommandTest::SetUp();
        // Texture 2 is a cube of 4 slices.
        ImageBuffer cube;
        ASSERT_TRUE(CreateImage(cube, 4, 16));
        std::ranges::fill(cube.pixels, uint8_t{200});
        ASSERT_TRUE(TextureImageSet(Scene(), 2, cube, {}));
        Mesh(Sample::crate).faces[0].nt = 2;
    }

    TextureReadings ReadTextures() {
        TextureReadings readings;
        Scene().scripts[0] = R"(
void OPEN() {
    createSurfaceAdded(5, 5, 50, 0, 0, "x*x+y*y+z*z-textureRnt(1,0.9,0.5)*0.2", "");
    createSurfaceAdded(6, 5, 50, 0, 0, "x*x+y*y+z*z-bumpnt(0,0.9,0.5)*0.2", "");
    createSurfaceAdded(7, 5, 50, 0, 0, "x*x+y*y+z*z-texture3DG(2,0.5,0.5,0.5)*0.2", "");
    init2DPhysics();
    setStaticInstance(addStatic());
    addSprite(1, 0, 0, 1, 1, 8, 1);
    setXYZ(3, getNBSegments(), 0, 0);
    drawCreateVertexBufferDiffuse(1, 0);
}
void LOOP() {}
void CLOSE() {}
)";
        EXPECT_TRUE(CompileProjectScript(CurrentSession(program), compileAllScripts));
        DoPlayGame(program);
        if (AddedObjectCount(Scene()) < 8) {
            ADD_FAILURE() << TakeMessages();
            StopGame(program);
            return readings;
        }
        readings.surfaceFaces = FaceCount(*Scene().addedObjects[5]);
        readings.reliefFaces = FaceCount(*Scene().addedObjects[6]);
        readings.volumeFaces = FaceCount(*Scene().addedObjects[7]);
        readings.outline = static_cast<int>(Scene().worldObjects[3]->x);
        if (const auto& buffer = Scene().addedStates[1].diffuseBuffer) {
            readings.diffuseVertices = buffer->retainedVertices;
        }
        StopGame(program);

        MakeCurrent(Scene(), Sample::ball);
        const Object3D& ball = Mesh(Sample::ball);
        for (int turn = 0; turn < 16; turn++) {
            const float angle = static_cast<float>(turn) * 0.4f;
            const Vec3 way = {std::cos(angle), 0.1f, std::sin(angle)};
            const Vec3 middle = {ball.x, ball.y, ball.z};
            const PickRay ray = {middle + way * 10, middle};
            readings.opaqueHits += PickCurrentObjectOpaqueHits(Scene(), ray).object >= 0 ? 1 : 0;
        }

        // Its only leaf is the ball.
        auto plant = std::make_shared<VegetationObject>();
        plant->params.depth = 0;
        plant->levelTextures[0] = 1;
        plant->levelMeshes[0] = DuplicateObject3D(ball);
        Vegetal& vegetal = Scene().vegetals.emplace_back();
        vegetal.displayed = std::move(plant);
        readings.leafShadow =
            RasteriseVegetalShadow(Scene(), static_cast<int>(Scene().vegetals.size()) - 1, 32);
        Scene().vegetals.pop_back();
        return readings;
    }
};

} // namespace

// Opened projects let the pixels of their textures go.
TEST_F(TextureReaders, SeeTheSameInAnOpenedProject) {
    constexpr int bumpMaps = 40182;
    const TextureReadings fresh = ReadTextures();
    EXPECT_GT(fresh.surfaceFaces, 0);
    EXPECT_GT(fresh.reliefFaces, 0);
    EXPECT_GT(fresh.volumeFaces, 0);
    EXPECT_GT(fresh.outline, 0);
    EXPECT_FALSE(fresh.diffuseVertices.empty());
    EXPECT_GT(fresh.opaqueHits, 0);
    EXPECT_LT(fresh.opaqueHits, 16) << "some rays go through clear texels";
    EXPECT_NE(std::ranges::count(fresh.leafShadow, 0), 0);

    const std::string path = JoinPath(folder.Path(), "textured.ovq");
    std::string error;
    ASSERT_TRUE(SaveProjectFile(Scene(), path, {}, error)) << error;
    for (const char* time : {"first", "second"}) {
        SCOPED_TRACE(time);
        ASSERT_TRUE(OpenProjectNow(program, path, error)) << error;
        ASSERT_TRUE(Scene().textureSlots[1].picture.Held()->pixels.empty());
        ASSERT_TRUE(Scene().bumpSlots[0].picture.Held()->pixels.empty());
        const TextureReadings opened = ReadTextures();
        EXPECT_EQ(opened.surfaceFaces, fresh.surfaceFaces);
        EXPECT_EQ(opened.reliefFaces, fresh.reliefFaces);
        EXPECT_EQ(opened.volumeFaces, fresh.volumeFaces);
        EXPECT_EQ(opened.outline, fresh.outline);
        EXPECT_TRUE(opened.diffuseVertices == fresh.diffuseVertices);
        EXPECT_EQ(opened.opaqueHits, fresh.opaqueHits);
        EXPECT_EQ(opened.leafShadow, fresh.leafShadow);
        EXPECT_TRUE(Scene().textureSlots[1].picture.Held()->pixels.empty()) << "readers keep none";

        const auto hasRelief = [&] { return TextureExists(program.device, normalMapOffset); };
        const bool had = hasRelief();
        RunCommand(bumpMaps);
        EXPECT_NE(hasRelief(), had);
        RunCommand(bumpMaps);
        EXPECT_EQ(hasRelief(), had);
    }
}

// Scripts go by the size that the texture tells, when they read pixels and when they write them.
TEST_F(TextureReaders, FindPixelsInAProjectOpenedAtHalfSize) {
    constexpr int side = 512;
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, side, side));
    std::fill(picture.pixels.begin() + 4 * side * side / 2, picture.pixels.end(), uint8_t{200});
    ASSERT_TRUE(TextureImageSet(Scene(), 1, picture, {}));
    const std::string path = JoinPath(folder.Path(), "large.ovq");
    std::string error;
    ASSERT_TRUE(SaveProjectFile(Scene(), path, {}, error)) << error;
    std::optional<Project> project = ReadProjectFile(path, {}, error);
    ASSERT_TRUE(project) << error;
    ASSERT_TRUE(
        ShowProjectNow(program, std::move(*project), path, {.textureDowngrade = true}, error))
        << error;

    Scene().scripts[0] = R"(
int last = 0;
void OPEN() {
    last = getTextureX(1) - 1;
    setXYZ(3, last, peekR(1, last, last), peekR(1, last, 0));
    pokeR(1, last, last, 77);
    setXYZ(4, getTextureX(1) - 1, peekR(1, last, last), 0);
}
void LOOP() {}
void CLOSE() {}
)";
    EXPECT_TRUE(CompileProjectScript(CurrentSession(program), compileAllScripts));
    DoPlayGame(program);
    EXPECT_EQ(TakeMessages(), "");
    const Object3D &read = *Scene().worldObjects[3], &written = *Scene().worldObjects[4];
    EXPECT_EQ((Vec3{read.x, read.y, read.z}), (Vec3{side / 2 - 1, 200, 0}));
    EXPECT_EQ((Vec3{written.x, written.y, written.z}), (Vec3{side / 2 - 1, 77, 0}));
    StopGame(program);
}
