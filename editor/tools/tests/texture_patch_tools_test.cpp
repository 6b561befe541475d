#include "editor/tools/texture_patch_tools.h"

#include <cstdlib>

#include "editor/state/impostor_modes.h"
#include "editor/tools/tests/view_fixture.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/image/png.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/name_tags.h"

// They click on the middle of the left box, whose sides share no vertices.
class TexturePatchTest : public MouseTest {
protected:
    static constexpr int slot = 3;

    void SetUp() override {
        MouseTest::SetUp();
        ImageBuffer red;
        ASSERT_TRUE(CreateImage(red, 16, 16));
        for (size_t i = 0; i < red.pixels.size(); i += 4) {
            red.pixels[i] = 255;
        }
        ASSERT_TRUE(TextureImageSet(Scene(), slot, red, {}));
        CurrentEditor(program).modes.currentTexture = slot;
        CurrentEditor(program).modes.poseAddedMode = true;
    }
    // Solid objects are stored with their normals inwards.
    void MakeSolid() {
        Mesh(left).status = 1;
        InvertFaceOrientationAndNormals(Mesh(left));
        Mesh(left).changed = true;
        Frame();
        ResetUndoHistory(program);
    }
    void Choose(ImpostorMode mode) {
        CurrentEditor(program).modes.placingMode = static_cast<int>(mode);
    }
    // With what the tools show before a click.
    void Preview(const std::string& name) {
        BeginFrame(program.device);
        ClearTarget(program.device, 0, 0, 0, 1);
        SetEditorView(program);
        DrawViewport(program, true);
        DrawTexturePatchPreview(program);
        ASSERT_TRUE(ReadBackBuffer(program.device, picture));
        PresentFrame(program.device);
        if (const char* pictures = std::getenv("BRACKFEN_PICTURES")) {
            EXPECT_TRUE(SavePngRgb(JoinPath(pictures, name + ".png"), picture, 1));
        }
    }
    // The left box gets a grey texture, and a red replicate leaves its print on it. Gives the
    // number of texels that are red then.
    int PressStampOn(const Vec3& point) {
        constexpr int painted = 7;
        std::unique_ptr<Object3D>& replicate =
            CurrentSession(program).workbench->banks->replicateObject;
        replicate = std::make_unique<Object3D>();
        CreateBoxMesh(*replicate, 1, 0.5f, 1);
        SetAllFaceTextures(*replicate, slot);
        ImageBuffer grey;
        EXPECT_TRUE(CreateImage(grey, 64, 64));
        std::ranges::fill(grey.pixels, uint8_t{100});
        grey.pixels[0] = 99; // a picture: single colours are replaced before they are painted
        EXPECT_TRUE(TextureImageSet(Scene(), painted, grey, {}));
        SetAllFaceTextures(Mesh(left), painted);
        program.shares.Get<ImpostorModes>().patchMode = 1;
        Choose(ImpostorMode::SillyImpostors);
        PointAt(point);
        Preview("stamp");
        Click(point);
        int red = 0;
        const std::vector<uint8_t>& pixels = Scene().textureSlots[painted].picture.Held()->pixels;
        for (size_t i = 0; i < pixels.size(); i += 4) {
            red += pixels[i] > 200 && pixels[i + 1] < 50 ? 1 : 0;
        }
        return red;
    }
    float Area(const Object3D& mesh) const {
        float area = 0;
        for (const ObjectFace& face : mesh.faces) {
            const std::array<Vec3, 3> ends = FaceCorners(mesh, face);
            area +=
                face.nt == slot ? Vec3Length(Cross(ends[1] - ends[0], ends[2] - ends[0])) / 2 : 0;
        }
        return area;
    }
};

TEST_F(TexturePatchTest, EachClickIsOneStepAndFacesTheEye) {
    struct Case {
        const char* name;
        ImpostorMode mode;
        std::initializer_list<int> keys;
        float area; // of the patch
        Vec3 point = {0, 0, 1};
    };
    const Case cases[] = {
        {"sponge", ImpostorMode::SpongeTexture, {}, 20},
        {"square", ImpostorMode::FlatTexture, {}, 4},
        {"square at the edge", ImpostorMode::FlatTexture, {}, 4, {0.5f, 0, 1}},
        {"ends with its side",
         ImpostorMode::FlatTexture,
         {Key::Shift, Key::LeftShift},
         3,
         {0.5f, 0, 1}},
    };
    for (const bool isSolid : {false, true}) {
        if (isSolid) {
            MakeSolid();
        }
        for (const Case& c : cases) {
            SCOPED_TRACE(c.name);
            Object3D& mesh = Mesh(left);
            Choose(c.mode);
            Hold(c.keys);
            Frame();
            ResetUndoHistory(program);
            Click(c.point);
            EXPECT_NEAR(Area(mesh), c.area, 0.1f);
            EXPECT_EQ(UndoStepIds(program).size(), 1u);
            if (const char* pictures = std::getenv("BRACKFEN_PICTURES")) {
                const std::string name = std::string(c.name) + (isSolid ? " solid" : "") + ".png";
                EXPECT_TRUE(SavePngRgb(JoinPath(pictures, name), picture, 1));
            }
            EXPECT_TRUE(UndoLastStep(program));
            EXPECT_EQ(FaceCount(Mesh(left)), 12);
            Keys(program).keyStates = {};
        }
    }
}

// Its bone has moved it up, where the pointer meets it.
TEST_F(TexturePatchTest, FiguresTakePatchesThatFollowTheirBones) {
    constexpr float lift = -0.6f;
    MakeSolid();
    auto skeleton = std::make_unique<Skeleton>(*MakeUprightBones());
    skeleton->skinned = 1;
    skeleton->bones[0].translation = {0, lift, 0};
    for (ObjectVertex& vertex : Mesh(left).vertices) {
        vertex.weights = {1, 0, 0, 0};
        vertex.bones = {};
    }
    Scene().worldSkeletons[left.index] = std::move(skeleton);
    Mesh(left).changed = true;
    Frame();
    for (const ImpostorMode mode : {ImpostorMode::SpongeTexture, ImpostorMode::FlatTexture}) {
        SCOPED_TRACE(static_cast<int>(mode));
        ResetUndoHistory(program);
        Choose(mode);
        const Vec3 point = {0, -1.3f, 1}; // above the box as it is stored
        Click(point);
        const Object3D& mesh = Mesh(left);
        ASSERT_GT(Area(mesh), 3);
        Vec3 sum;
        int count = 0;
        for (int i = 24; i < VertexCount(mesh); i++) {
            EXPECT_EQ(mesh.vertices[i].weights[0], 1);
            if (mesh.vertices[i].z > 1.005f) {
                sum += Position(mesh.vertices[i]);
                count++;
            }
        }
        ASSERT_GT(count, 0);
        const float expected = mode == ImpostorMode::FlatTexture ? point.y - lift : 0;
        EXPECT_NEAR(sum.y / static_cast<float>(count), expected, 0.05f);
        EXPECT_TRUE(UndoLastStep(program));
    }
    EXPECT_NEAR(PressStampOn({0, lift, 1}), 64 * 64 / 4, 64 * 8);
    EXPECT_TRUE(UndoLastStep(program));
    Choose(ImpostorMode::Inflate);
    Click({0.9f, lift - 0.9f, 1});
    EXPECT_GT(VertexBounds(Mesh(left)).max.z, 1.7f) << "less if it is pushed where it is stored";
}

TEST_F(TexturePatchTest, InstancesSayThatTheyTakeNone) {
    auto source = std::make_unique<Object3D>();
    CreateBoxMesh(*source, 2, 2, 2);
    source->y = 50;
    ASSERT_TRUE(AddNewObject(Scene(), true, std::move(source)));
    Mesh(crate).objectText = "IMPOSTOR 1";
    ParseAllNameTags(Scene());
    MakeCurrent(Scene(), crate);
    Choose(ImpostorMode::SpongeTexture);
    Frame();
    Click({3, 0, 1});
    EXPECT_TRUE(UndoStepIds(program).empty());
    EXPECT_TRUE(program.statusTip.statusTipText.starts_with("This object is an instance"));
    CurrentEditor(program).modes.poseAddedMode = false;
    CurrentEditor(program).modes.brushingMode = true;
    program.statusTip = {};
    Click({3, 0, 1});
    EXPECT_TRUE(program.statusTip.statusTipText.starts_with("This object is an instance"));
}

// The smallest brush reaches none of the box's corners from the middle of a side.
TEST_F(TexturePatchTest, SpongeTellsThatItFindsNoVertices) {
    constexpr int framesToSmallest = 25;
    Choose(ImpostorMode::SpongeTexture);
    Frame();
    Hold({Key::PageDown});
    program.input.frameStepFactor = 4;
    for (int i = 0; i < framesToSmallest; i++) {
        DrawTexturePatchPreview(program);
    }
    Click({0, 0, 1});
    EXPECT_EQ(FaceCount(Mesh(left)), 12);
    EXPECT_EQ(program.statusTip.statusTipText, noVerticesInReach);
}

TEST_F(TexturePatchTest, TheObjectIsInflatedOutAndIn) {
    MakeSolid();
    Choose(ImpostorMode::Inflate);
    Mesh(left).keys = {{.name = "rest"}};
    for (const ObjectVertex& vertex : Mesh(left).vertices) {
        Mesh(left).keys[0].vertices.push_back({Position(vertex), vertex.normal});
    }
    ResetUndoHistory(program);
    PointAt({0.9f, 0.9f, 1});
    Preview("inflate");
    for (const bool pushesIn : {false, true}) {
        Keys(program).keyStates[Key::LeftShift] = pushesIn ? 1 : 0;
        Click({0.9f, 0.9f, 1});
        const ObjectBounds box = VertexBounds(Mesh(left));
        EXPECT_EQ(box.max.z > 1.1f, !pushesIn);
        EXPECT_EQ(FindShownKey(Mesh(left)), 0);
        EXPECT_TRUE(UndoLastStep(program));
    }
}

TEST_F(TexturePatchTest, SquaresJoinOneGroupAndTheStampIsPressed) {
    Workbench& bench = *CurrentSession(program).workbench;
    bench.shares.Get<PlacingSettings>().groupToSingle = true;
    MakeSolid();
    Choose(ImpostorMode::FlatTexture);
    PointAt({0, 0, 1});
    Preview("flat");
    const int added = AddedObjectCount(Scene());
    Click({0, 0, 1});
    Click({0.3f, 0, 1});
    ASSERT_EQ(AddedObjectCount(Scene()), added + 1);
    EXPECT_NEAR(Area(Mesh({true, added})), 8, 0.1f);
    EXPECT_EQ(FaceCount(Mesh(left)), 12);

    Choose(ImpostorMode::SpongeTexture);
    Preview("sponge");
    EXPECT_NEAR(PressStampOn({0, 0, 1}), 64 * 64 / 4, 64 * 8);
}
