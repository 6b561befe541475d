// One scene with everything that passes draw, with the buffers and the baked light that projects
// get. Set BRACKFEN_PICTURES to a folder to get its pictures, as docs/shading-methods.md shows
// them.

#include <cstdlib>

#include "engine/animation/bone_pose.h"
#include "engine/image/png.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/drawing/lamp_lists.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/planar_reflections.h"
#include "engine/scene/drawing/scene_frame.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_textures.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr int pictureWidth = 480, pictureHeight = 288;
constexpr int plaster = 1, tiles = 2, grass = 3, mirror = 4, water = 5, leaf = 6, wood = 7;
constexpr int sharp = 0, smooth = 1; // of WorldObjectState::smoothing

void KeepPicture(const ImageBuffer& picture, const std::string& name) {
    if (const char* folder = std::getenv("BRACKFEN_PICTURES")) {
        EXPECT_TRUE(SavePngRgb(std::string(folder) + "/" + name + ".png", picture, 4));
    }
}

// Two rooms that are open towards the eye, behind a meadow with a pond. The left one has a mirror
// at its end, the right one baked light.
class Showcase : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        ASSERT_TRUE(CreateOrResizeDevice(device, pictureWidth, pictureHeight));
        device.renderTargetsEnabled = true;
        BeginFrame(device);
        MakeTextures();
        scene.ambient = {0.3f, 0.32f, 0.38f, 1};
        scene.ambient2 = {0.12f, 0.12f, 0.14f, 1};
        scene.lightDirection = {0.45f, 0.7f, 0.55f};
        Vec3Normalize(scene.lightDirection);
        scene.lightColor = {0.75f, 0.7f, 0.55f};
        scene.reflectionDetails = 0;
        scene.reflectionMode = true;
        scene.superRender = true;
    }

    // ---- Textures

    template <typename Color>
    void PaintSlot(int slot, Color color) {
        constexpr int size = 64;
        std::vector<uint8_t> pixels;
        for (int i = 0; i < size * size; i++) {
            const std::array<int, 4> pixel = color(i % size, i / size);
            pixels.insert(pixels.end(), pixel.begin(), pixel.end());
        }
        EXPECT_TRUE(SetTextureSlotPixels(scene, slot, pixels, size, size));
    }

    void MakeTextures() {
        const std::pair<int, std::array<int, 4>> plain[] = {{plaster, {225, 215, 200, 255}},
                                                            {mirror, {150, 170, 180, 60}},
                                                            {water, {60, 110, 140, 160}},
                                                            {leaf, {90, 165, 60, 255}},
                                                            {wood, {170, 110, 60, 255}}};
        for (const auto& [slot, color] : plain) {
            PaintSlot(slot, [&color](int, int) { return color; });
        }
        PaintSlot(tiles, [](int x, int y) {
            const int shade = (x / 32 + y / 32) % 2 == 0 ? 205 : 150;
            return std::array{shade, shade - 15, shade - 35, 255};
        });
        PaintSlot(grass, [](int x, int y) {
            const int shade = (x * 37 + y * 91 + x * y * 13) % 40;
            return std::array{80 + shade / 2, 120 + shade, 60 + shade / 3, 255};
        });
        ShowChangedSlots(scene);
    }

    // ---- The world. Its meshes face inwards.

    static void Paint(Object3D& mesh, int texture) {
        for (ObjectFace& face : mesh.faces) {
            face.nt = texture;
            face.nt2 = noTexture;
        }
    }

    int AddWorldBox(int status, const Vec3& centre, const Vec3& size, int texture, int smoothing) {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, size.x, size.y, size.z);
        InvertFaceOrientationAndNormals(*box);
        box->x = centre.x;
        box->y = centre.y;
        box->z = centre.z;
        box->status = status;
        for (ObjectVertex& vertex : box->vertices) {
            vertex.u *= std::max(size.x, size.z) / 2;
            vertex.v *= std::max(size.x, size.z) / 2;
        }
        Paint(*box, texture);
        const int object = AddWorldObject(scene, std::move(box));
        scene.worldStates[object].smoothing = static_cast<uint8_t>(smoothing);
        return object;
    }

    template <typename IsPart>
    static void PaintPart(Object3D& mesh, int texture, IsPart isPart) {
        for (ObjectFace& face : mesh.faces) {
            const std::array<Vec3, 3> corners = FaceCorners(mesh, face);
            if (std::ranges::all_of(corners, isPart)) {
                face.nt = texture;
            }
        }
    }

    template <typename IsPart>
    static void RemovePart(Object3D& mesh, IsPart isPart) {
        std::erase_if(mesh.faces, [&](const ObjectFace& face) {
            return std::ranges::all_of(FaceCorners(mesh, face), isPart);
        });
    }

    // Without the wall towards the eye.
    int AddRoom(const Vec3& centre, int smoothing) {
        const Vec3 size = {8, 4, 8};
        const int room = AddWorldBox(roomStatus, centre, size, plaster, smoothing);
        Object3D& mesh = *scene.worldObjects[room];
        RemovePart(mesh, [](const Vec3& corner) { return corner.z < -3.9f; });
        PaintPart(mesh, tiles, [](const Vec3& corner) { return corner.y > 1.9f; });
        return room;
    }

    void AddMirror(int room) {
        Object3D& mesh = *scene.worldObjects[room];
        PaintPart(mesh, mirror, [](const Vec3& corner) { return corner.z > 3.9f; });
        for (ObjectFace& face : mesh.faces) {
            face.ref = face.nt == mirror ? 1 : 0; // transparent
        }
        mesh.planes[0] = {0, 0, -1, mesh.z + 4};
        mesh.planeCount = 1;
    }

    void AddPond(const Vec3& centre) {
        const int pond = AddWorldBox(exteriorStatus, centre, {6, 0.2f, 3.6f}, water, smooth);
        Object3D& mesh = *scene.worldObjects[pond];
        for (ObjectFace& face : mesh.faces) {
            face.ref = 1; // transparent
        }
        mesh.planes[0] = {0, 1, 0, -(centre.y - 0.1f)};
        mesh.planeCount = 1;
    }

    // ---- What stands in it

    int AddThing(std::unique_ptr<Object3D> mesh, const Vec3& place, int texture) {
        mesh->x = place.x;
        mesh->y = place.y;
        mesh->z = place.z;
        Paint(*mesh, texture);
        return AddAddedObject(scene, std::move(mesh));
    }

    static std::unique_ptr<Object3D> Box(float x, float y, float z) {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, x, y, z);
        return box;
    }
    static std::unique_ptr<Object3D> Cone(float height, float radius, int sides) {
        auto cone = std::make_unique<Object3D>();
        CreateConeMesh(*cone, height, radius, sides);
        return cone;
    }
    static std::unique_ptr<Object3D> Ring(float radius, float thickness) {
        auto ring = std::make_unique<Object3D>();
        CreateTorusMesh(*ring, radius, thickness, 24);
        return ring;
    }

    int AddFigure(std::unique_ptr<Object3D> mesh, const Vec3& place, int texture) {
        mesh->x = place.x;
        mesh->y = place.y;
        mesh->z = place.z;
        mesh->status = solidStatus;
        Paint(*mesh, texture);
        return AddWorldObject(scene, std::move(mesh));
    }

    // A column that leans over, with a bone for each half.
    void AddSkinnedFigure(const Vec3& place) {
        auto column = std::make_unique<Object3D>();
        CreateTorusMesh(*column, 0.35f, 0.25f, 24);
        for (ObjectVertex& vertex : column->vertices) {
            vertex.y *= 3.5f;
            const float upper = std::clamp(0.5f - vertex.y, 0.0f, 1.0f);
            vertex.bones = {0, 1, 0, 0};
            vertex.weights = {1 - upper, upper, 0, 0};
        }
        ComputeVertexNormals(*column);
        const int figure = AddFigure(std::move(column), place, wood);
        auto skeleton = std::make_unique<Skeleton>();
        InitBone(*skeleton, -1, 0);
        InitBone(*skeleton, 0, 1);
        AddChildBone(skeleton->bones[0], 1);
        skeleton->root = 0;
        skeleton->skinned = 1;
        EditKeyPose(*skeleton, 0, 1).euler.z = 35;
        ReadBonesKey(*skeleton, 0);
        scene.worldSkeletons[figure] = std::move(skeleton);
    }

    // Half way between a ring and a higher one.
    void AddKeyedFigure(const Vec3& place) {
        std::unique_ptr<Object3D> ring = DuplicateObjectFlipped(*Ring(0.6f, 0.25f));
        for (const float height : {1.0f, 5.0f}) {
            VertexKey& key = ring->keys.emplace_back();
            for (const ObjectVertex& vertex : ring->vertices) {
                key.vertices.push_back({{vertex.x, vertex.y * height, vertex.z}, vertex.normal});
            }
        }
        const int figure = AddThing(std::move(ring), place, leaf);
        scene.addedStates[figure].morphKey2 = 1;
        scene.addedStates[figure].morphBlend = 0.5f;
    }

    void AddSceneLamp(const Vec3& place, const Vec3& color, float range) {
        SetLight(device, scene.lightCount, place, color.x, color.y, color.z, 0.45f, range);
        device.lightCount = ++scene.lightCount;
    }

    void Build() {
        AddWorldBox(exteriorStatus, {0, 0.5f, -12}, {50, 1, 26}, grass, smooth);
        AddMirror(AddRoom({-4.2f, -2, 5}, smooth));
        AddRoom({4.2f, -2, 5}, sharp);
        AddWorldBox(solidStatus, {0, -2, 5}, {0.36f, 4, 8}, plaster, sharp);
        AddPond({3.6f, 0.05f, -2.5f});
        AddSkinnedFigure({-5.5f, -0.9f, 5.5f});
        AddKeyedFigure({2.2f, -0.9f, 6});

        AddThing(Box(1, 1.6f, 1), {-2, -0.8f, 5}, wood);
        AddThing(Box(1, 1, 1), {6, -0.5f, 5}, wood);
        const int glass = AddThing(Ring(0.5f, 0.3f), {4.4f, -1.5f, 3.5f}, plaster);
        scene.addedObjects[glass]->rx = 90;
        scene.addedObjects[glass]->status |= 4;
        for (const float x : {-7.6f, 0.0f, 8.2f}) {
            const int tree = AddThing(Cone(2.4f, 0.5f, 16), {x, -1.2f, 0.1f}, leaf);
            scene.addedObjects[tree]->status2 = 2; // the sun shines on it
        }
        const int blade = AddThing(Cone(0.5f, 0.06f, 4), {0, -0.25f, -60}, leaf);
        scene.addedObjects[blade]->status2 = 2;
        for (int i = 0; i < 1000; i++) {
            Clone& clone = scene.clones.emplace_back();
            clone.kind = CloneKind::AddedObject;
            clone.source = blade;
            const auto column = static_cast<float>(i % 40), row = static_cast<float>(i / 40);
            clone.position = {-10 + 0.25f * column, -0.25f, -7 + 0.2f * row};
        }

        AddSceneLamp({-6, -3.2f, 3.5f}, {0.9f, 0.7f, 0.45f}, 12);
        AddSceneLamp({-2.5f, -3, 7}, {0.3f, 0.4f, 0.7f}, 10);
        AddSceneLamp({4.2f, -3.3f, 4.5f}, {0.9f, 0.8f, 0.6f}, 12);
    }

    void Bake() {
        std::optional<BakedWorld> baked = BakeWorld(scene);
        ASSERT_TRUE(baked.has_value());
        ShowBakedWorld(scene, *baked);
    }

    // ---- Drawing

    void ShowAllRooms() {
        for (WorldObjectState& world : scene.worldStates) {
            world.inView = true;
        }
    }

    ImageBuffer Draw() {
        BeginFrame(device);
        LookAt(eye, target);
        SetProjectionFov(device, 65);
        SetViewMatrix(device, scene.viewMatrix);
        SceneFrame frame = {.eye = scene.camera,
                            .target = scene.target,
                            .width = pictureWidth,
                            .height = pictureHeight};
        ShowAllRooms();
        ClearTarget(device, 0.45f, 0.6f, 0.8f, 1);
        if (RenderReflectionSurfaces(state, scene)) {
            DrawScene(state, scene, frame);
            ApplyScreenPostEffects(state, scene);
            ShowAllRooms();
        }
        frame.drawBeforeGlass = [&] {
            return DrawSceneLightList(state, scene, true, FaceGroups::Opaque);
        };
        DrawScene(state, scene, frame);
        DrawFlaggedAddedObjects(state, scene);
        ImageBuffer picture;
        EXPECT_TRUE(ReadBackBuffer(device, picture));
        return picture;
    }

    ImageBuffer DrawWithMethod(int method) {
        SetShadersMethod(scene, method);
        return Draw();
    }

    Vec3 eye = {-0.8f, -2.8f, -6.8f}, target = {-0.2f, -1.3f, 2};
};

// A closed, plain room whose floor lies at y = 0. Its lamps cut it along the shadows of a ring.
class BakedRoom : public Showcase {
protected:
    void BuildRoom() {
        AddWorldBox(roomStatus, {0, -2.5f, 0}, {12, 5, 12}, plaster, sharp);
        auto ring = std::make_unique<Object3D>();
        CreateTorusMesh(*ring, 1, 0.4f, 32);
        scene.worldStates[AddFigure(std::move(ring), {0, -1.5f, 0}, wood)].smoothing = smooth;
        AddSceneLamp({-3, -4, -1}, {0.6f, 0.5f, 0.4f}, 20);
        AddSceneLamp({3, -3.5f, -2}, {0.3f, 0.3f, 0.4f}, 20);
        AddSceneLamp({0.5f, -2.2f, 4}, {0.3f, 0.3f, 0.3f}, 20);
        eye = {0.7f, -4, -5.5f};
        target = {0, 0, 0};
        UseMethod(0);
    }
};

int RedAt(const ImageBuffer& picture, int x, int y) {
    return picture.pixels[4 * (size_t{pictureWidth} * y + x)];
}

} // namespace

// Whatever was drawn before, with whichever method.
TEST_F(Showcase, DrawsInAllMethods) {
    Build();
    UseMethod(0);
    Bake();
    std::array<ImageBuffer, shadingMethodCount> pictures;
    for (int method = 0; method < shadingMethodCount; method++) {
        pictures[method] = DrawWithMethod(method);
        KeepPicture(pictures[method], "shading-method-" + std::to_string(method));
    }
    // The shadow of the bent figure is whole, with volumes as with maps.
    int torn = 0;
    for (int y = 147; y < 157; y++) {
        for (int x = 150; x < 168; x++) {
            const size_t red = 4 * (size_t{pictureWidth} * y + x);
            torn += std::abs(pictures[0].pixels[red] - pictures[1].pixels[red]) > 20 ? 1 : 0;
        }
    }
    EXPECT_LT(torn, 5);
    for (const int method : {2, 0, 3, 1}) {
        EXPECT_EQ(DrawWithMethod(method).pixels, pictures[method].pixels) << method;
    }
}

// Figures with bones always throw shadows.
TEST_F(Showcase, MethodsDifferInShadowsAlone) {
    Build();
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        scene.worldStates[i].visible = scene.worldSkeletons[i] == nullptr;
    }
    for (const auto& objects : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *objects) {
            object->shadowed = false;
        }
    }
    for (Clone& clone : scene.clones) {
        clone.castShadow = false;
    }
    UseMethod(0);
    Bake();
    const ImageBuffer first = DrawWithMethod(0);
    for (int method = 1; method < shadingMethodCount; method++) {
        const ImageBuffer picture = DrawWithMethod(method);
        int largest = 0;
        for (size_t i = 0; i < first.pixels.size(); i++) {
            largest = std::max(largest, std::abs(first.pixels[i] - picture.pixels[i]));
        }
        EXPECT_LE(largest, 2) << method;
    }
}

TEST_F(BakedRoom, KeepsItsArea) {
    BuildRoom();
    Bake();
    KeepPicture(Draw(), "baked-room");
    const Object3D& room = *scene.worldStates[0].precalculated;
    double area = 0;
    for (const ObjectFace& face : room.faces) {
        const auto [a, b, c] = FaceCorners(room, face);
        area += Vec3Length(Cross(b - a, c - a)) / 2;
    }
    EXPECT_GT(FaceCount(room), 100);
    EXPECT_NEAR(area, 528, 0.002);
}

// Shadow maps mark the uncut floor, and the cut one is seen.
TEST_F(BakedRoom, ShadowsOfMapsAreWhole) {
    BuildRoom();
    AddThing(Box(2, 0.2f, 2), {-2.3f, -2.2f, -0.5f}, wood);
    Bake();
    const ImageBuffer byVolumes = DrawWithMethod(0), byMaps = DrawWithMethod(1);
    KeepPicture(byVolumes, "baked-room-0");
    KeepPicture(byMaps, "baked-room-1");
    int torn = 0;
    for (int y = 0; y < pictureHeight; y++) {
        for (int x = 0; x < pictureWidth; x++) {
            torn += RedAt(byMaps, x, y) > RedAt(byVolumes, x, y) + 10 ? 1 : 0;
        }
    }
    EXPECT_LT(torn, 300); // the edges differ
}

// A plate lies on the floor, right below the lamp.
TEST_F(BakedRoom, ThingsAreAsBrightAsTheFloor) {
    AddWorldBox(roomStatus, {0, -2.5f, 0}, {12, 5, 12}, plaster, sharp);
    const int plate = AddThing(Box(1, 0.02f, 1), {0, -0.01f, 0}, plaster);
    AddSceneLamp({0, -4.5f, 0}, {0.6f, 0.6f, 0.6f}, 20);
    eye = {0, -3, -3};
    target = {0, 0, 0};
    UseMethod(0);
    Bake();
    const int ofPlate = RedAt(Draw(), pictureWidth / 2, pictureHeight / 2);
    scene.addedStates[plate].visible = false;
    EXPECT_NEAR(ofPlate, RedAt(Draw(), pictureWidth / 2, pictureHeight / 2), 12);
    EXPECT_LT(ofPlate, 250);
}
