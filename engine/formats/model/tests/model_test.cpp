#include <gtest/gtest.h>

#include "engine/animation/bone_pose.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_clips.h"
#include "engine/formats/model/model_files.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/model/tests/model_fixtures.h"
#include "engine/mesh/normals.h"

namespace {

PolygonMesh OnePolygon(const std::vector<Vec2>& outline, float scale = 1, size_t first = 0) {
    PolygonMesh mesh;
    for (size_t i = 0; i < outline.size(); i++) {
        mesh.positions.push_back(Vec3{outline[i].x, outline[i].y, 0} * scale);
        mesh.corners.push_back({static_cast<int>((first + i) % outline.size())});
    }
    mesh.polygons.push_back({static_cast<int>(outline.size())});
    return mesh;
}

} // namespace

TEST(PolygonMesh, TrianglesCoverThePolygonFromEveryFirstCorner) {
    struct Case {
        const char* name;
        std::vector<Vec2> outline;
        float area;
    };
    for (const Case& c : {
             Case{"house", {{0, 0}, {2, 0}, {2, 2}, {1, 3}, {0, 2}}, 5},
             Case{"arrow", {{0, 0}, {2, 1}, {4, 0}, {2, 3}}, 4},
             Case{"U", {{0, 0}, {3, 0}, {3, 3}, {2, 3}, {2, 1}, {1, 1}, {1, 3}, {0, 3}}, 7},
         }) {
        for (const float scale : {1e-5f, 1.0f, 1e5f}) {
            for (size_t first = 0; first < c.outline.size(); first++) {
                SCOPED_TRACE(testing::Message() << c.name << " " << scale << " " << first);
                const Object3D object =
                    std::move(BuildPolygonObject(OnePolygon(c.outline, scale, first))->object);
                ASSERT_EQ(object.faces.size(), c.outline.size() - 2);
                float area = 0;
                for (const ObjectFace& face : object.faces) {
                    const auto [a, b, d] = FaceCorners(object, face);
                    const float part = Cross(d - a, b - a).z / (2 * scale * scale);
                    EXPECT_GE(part, 0);
                    area += part;
                }
                EXPECT_NEAR(area, c.area, 1e-3);
            }
        }
    }
}

// Else its mesh would have a hole.
TEST(PolygonMesh, OutlineThatCrossesItselfKeepsEveryEdge) {
    const std::vector<Vec2> outline = {{0, 0}, {6, 0}, {6, 4}, {2, 4}, {4, 6}, {4, 2}, {0, 5}};
    const Object3D object = std::move(BuildPolygonObject(OnePolygon(outline))->object);
    for (int from = 0; from < 7; from++) {
        for (int to = 0; to < 7; to++) {
            int balance = 0;
            for (const ObjectFace& face : object.faces) {
                const std::array<int, 3> corners = FileCorners(face);
                for (int i = 0; i < 3; i++) {
                    const std::pair edge = {corners[i], corners[(i + 1) % 3]};
                    balance += (edge == std::pair(from, to)) - (edge == std::pair(to, from));
                }
            }
            EXPECT_EQ(balance, (to == (from + 1) % 7) - (from == (to + 1) % 7)) << from << to;
        }
    }
}

TEST(PolygonMesh, SeamsSplitVerticesOnceAndBadCornersAreRefused) {
    PolygonMesh mesh = OnePolygon({{0, 0}, {1, 0}, {0, 1}});
    mesh.maps = {{0.5f, 0.5f}};
    for (int i = 0; i < 2; i++) {
        mesh.corners.insert(mesh.corners.end(), {{0}, {2, 0}, {1}});
        mesh.polygons.push_back({3});
    }
    EXPECT_EQ(BuildPolygonObject(mesh)->sources, (std::vector{0, 1, 2, 2}));
    mesh.corners[0].map = 1;
    EXPECT_FALSE(BuildPolygonObject(mesh));
    mesh.corners[0] = {-1};
    EXPECT_FALSE(BuildPolygonObject(mesh));
}

TEST(ModelAxes, UpIsUpAndOutsidesStayOutside) {
    for (const auto& [axes, up] : {std::pair{FileAxes::YUp, Vec3{0, 1, 0}},
                                   {FileAxes::ZUp, {0, 0, 1}},
                                   {FileAxes::XUp, {1, 0, 0}},
                                   {FileAxes::YUpLeftHanded, {0, 1, 0}}}) {
        ExpectNear(Transformed(up, FileToSystem(axes)), {0, -1, 0});
        EXPECT_EQ(Mirrors(FileToSystem(axes)), axes == FileAxes::YUpLeftHanded);
        EXPECT_EQ(FileToSystem(axes) * SystemToFile(axes), Mat4());
        Object3D object =
            std::move(BuildPolygonObject(OnePolygon({{0, 0}, {1, 0}, {0, 1}}))->object);
        TransformModelObject(object, FileToSystem(axes, 3));
        const Vec3 outside = Transformed({0, 0, 1}, FileToSystem(axes));
        ExpectNear(object.faces[0].normal, outside);
        ComputeVertexNormals(object);
        ExpectNear(object.faces[0].normal, outside);
    }
}

TEST(ModelScene, DeepTreesAndCirclesArePlaced) {
    ModelScene scene;
    for (int id = 100; id >= 1; id--) {
        ModelNode& node = ModelNodeFindOrAdd(scene, id);
        node.parentId = id - 1;
        node.position = {1, 0, 0};
    }
    ModelNodeAppend(scene, 200).parentId = 201;
    ModelNodeAppend(scene, 201).parentId = 200;
    ModelSceneEvaluate(scene);
    ExpectNear(TranslationOf(scene.nodes[0].resultTransform), {100, 0, 0});
}

TEST(ModelSkin, StoredPosesGiveTheMatricesBack) {
    const ModelJoint joints[] = {{"hand", 1, {2, 0, 0}}, {"arm", -1, {1, 0, 0}}, {"other"}};
    const Mat4 matrices[] = {ComposeMatrix({1, 2, 3}, {0, 0.6f, 0.8f, 0}, {2, 1, 3}),
                             ComposeMatrix({0, 5, 0}, {0.6f, 0, 0, 0.8f}, {2, 2, 2}), Mat4()};
    Skeleton skeleton = BuildModelSkeleton(joints);
    EXPECT_EQ(skeleton.root, 3);
    StoreSkinMatrices(skeleton, 2, matrices);
    ReadBonesKey(skeleton, 2);
    ComputeRestPose(skeleton);
    for (int i = 0; i < 3; i++) {
        ExpectNear(Transformed({1, 2, 3}, skeleton.boneMatrices[i]),
                   Transformed({1, 2, 3}, matrices[i]));
    }
}

// A short arm that bends, and a crown of bones that move less than its hand.
TEST(ModelSkin, TheLightestBonesGoAndTheOthersKeepTheirPoses) {
    std::vector<ModelJoint> joints = {
        {"root"}, {"arm", 0, {0.1f, 0, 0}}, {"elbow", 1, {0.2f, 0, 0}}, {"hand", 2, {0.3f, 0, 0}}};
    for (int i = 0; i < 300; i++) {
        joints.push_back({"leaf", i < 100 ? 0 : 4 + i % 100, {0, static_cast<float>(i), 0}});
    }
    ModelNode node;
    node.object = std::make_unique<Object3D>(UnevenTetrahedron());
    node.skeleton = std::make_unique<Skeleton>(BuildModelSkeleton(joints));
    for (int bone = 1; bone < 4; bone++) {
        EditKeyPose(*node.skeleton, 1, bone).euler = {0, 0, 40};
    }
    std::vector<ObjectVertex>& vertices = node.object->vertices;
    for (ObjectVertex& vertex : vertices) {
        vertex.bones = {3, 2, 0, 0};
        vertex.weights = {0.75f, 0.25f, 0, 0};
    }
    vertices[0].bones = {303, 0, 0, 0}; // its parent is at rest, too
    vertices[0].weights = {1, 0, 0, 0};
    const std::vector<Vec3> before = PlacedVertices(node, 1);
    ModelResult result;
    LimitBones(*node.object, *node.skeleton, result);
    EXPECT_EQ(CountBones(*node.skeleton), 255);
    EXPECT_EQ(result.remarks.size(), 1u);
    EXPECT_GE(FindBoneByName(*node.skeleton, node.skeleton->root, "elbow"), 0);
    const std::vector<Vec3> after = PlacedVertices(node, 1);
    for (size_t i = 0; i < before.size(); i++) {
        ExpectNear(after[i], before[i]);
    }
}

// Key 0 is the pose at rest; in keys 5 to 7 and from 10 on the user has made something.
TEST(ModelClips, KeysBesideImportedAnimationsAreWrittenToo) {
    ModelScene scene;
    const ModelJoint joints[] = {{"arm"}};
    ModelNode& node = ModelSceneAddObject(scene, "figure", UnevenTetrahedron());
    node.skeleton = std::make_unique<Skeleton>(BuildModelSkeleton(joints));
    for (int key = 1; key < 12; key++) {
        EditKeyPose(*node.skeleton, key, 0).euler.x = static_cast<float>(key);
    }
    node.skeleton->takes = {{"walk", 1, 4, 1.5f}, {"run", 8, 2, 0.5f}};
    std::vector<std::pair<std::string, float>> clips;
    for (const ModelClip& clip : ClipsOfKeys(scene, {"own", 0.25f})) {
        clips.emplace_back(clip.name, SecondsOf(clip));
    }
    EXPECT_EQ(clips, (std::vector<std::pair<std::string, float>>{
                         {"walk", 1.5f}, {"own", 0.5f}, {"run", 0.5f}, {"own 2", 0.25f}}));
}

TEST(ModelText, LinesNamesAndNumbers) {
    std::string storage;
    std::string_view text = ModelText(BytesOfText("\xEF\xBB\xBFone\r\ntwo\rthree\n\n"), storage);
    for (const char* line : {"one", "two", "three", ""}) {
        EXPECT_EQ(TakeLine(text), line);
    }
    EXPECT_EQ(CleanModelTextLine("  caf\xE9\tnoir\r\n"), "café noir");
    EXPECT_EQ(CleanModelTextLine("crème"), "crème");
    TextWriter writer;
    const Vec3 numbers = {1e-30f, -0.1f, 3e38f};
    text = TextOfBytes((writer << numbers).bytes);
    EXPECT_EQ(TakeVec3(text), numbers);
}

// Two triangles share an edge and meet at a right angle.
TEST(PolygonMesh, EdgesAreHardBetweenSmoothingGroups) {
    for (const auto& [groups, vertices] :
         {std::pair{std::array<uint32_t, 2>{1, 1}, 4}, {{1, 2}, 6}, {{3, 2}, 4}, {{0, 0}, 6}}) {
        PolygonMesh mesh = {.positions = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}},
                            .corners = {{0}, {1}, {2}, {1}, {0}, {3}},
                            .polygons = {{3}, {3}}};
        SmoothByGroups(mesh, groups);
        EXPECT_EQ(VertexCount(BuildPolygonObject(mesh)->object), vertices)
            << groups[0] << " " << groups[1];
    }
}

// Three squares in a row; the second is turned by 20 degrees, the third by 60 more.
TEST(PolygonMesh, EdgesAreHardWherePolygonsTurnFar) {
    constexpr float degree = 0.01745329f;
    PolygonMesh strip;
    strip.positions = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}};
    for (const auto& [turn, first] : {std::pair{20.0f, 2}, {80.0f, 4}}) {
        const Vec3 step = {std::cos(turn * degree), 0, std::sin(turn * degree)};
        strip.positions.push_back(strip.positions[first] + step);
        strip.positions.push_back(strip.positions[first + 1] + step);
    }
    for (const int first : {0, 2, 4}) {
        for (const int corner : {0, 2, 3, 1}) {
            strip.corners.push_back({first + corner});
        }
        strip.polygons.push_back({4});
    }
    struct Case {
        const char* name;
        float degrees;
        std::vector<uint32_t> isSmooth;
        std::set<PolygonEdge> hardEdges;
        int vertices;
    };
    for (const Case& c : {
             Case{"all soft", 70, {1, 1, 1}, {}, 8},
             Case{"one turns too far", 30, {1, 1, 1}, {}, 10},
             Case{"one is hard", 70, {1, 1, 1}, {{2, 3}}, 10},
             Case{"one polygon is flat", 70, {1, 0, 1}, {}, 12},
         }) {
        SCOPED_TRACE(c.name);
        PolygonMesh mesh = strip;
        SmoothUpToAngle(mesh, c.isSmooth, c.degrees * degree, c.hardEdges);
        EXPECT_EQ(VertexCount(BuildPolygonObject(mesh)->object), c.vertices);
    }
}
