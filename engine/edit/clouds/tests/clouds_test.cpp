#include <gtest/gtest.h>

#include <cmath>

#include "engine/edit/clouds/object_fits.h"
#include "engine/edit/clouds/point_editing.h"
#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/spheres.h"

namespace {

class CloudsTest : public EditTest {
protected:
    CloudsTest() { MakeCurrent(scene, Sample::cloud); }

    // A hilly scan, without a symmetry. Each has points of its own.
    ObjectRef AddScan(bool withFaces, const Mat4& shape = {}, const Vec3& place = {}) {
        constexpr int side = 40;
        auto scan = std::make_unique<Object3D>();
        AllocateVerticesAndFaces(*scan, side * side, withFaces ? 2 * (side - 1) * (side - 1) : 0);
        const float offset = static_cast<float>(scanCount++) * 0.3f;
        for (int i = 0; i < side * side; i++) {
            const float x = (static_cast<float>(i % side) + offset) * 0.1f - 2;
            const float z = (static_cast<float>(i / side) + offset) * 0.1f - 2;
            const float y = std::sin(2 * x) * 0.4f + std::cos(1.5f * z + x) * 0.5f;
            SetPosition(scan->vertices[i], Transformed({x, y, z}, shape));
            SetVertexColour(scan->vertices[i], {1, 1, 1, 1});
        }
        for (int i = 0; i < FaceCount(*scan); i++) {
            const int corner = i / 2 / (side - 1) * side + i / 2 % (side - 1);
            SetFaceIndices(scan->faces[i], corner, corner + (i % 2 == 0 ? 1 : side + 1),
                           corner + (i % 2 == 0 ? side + 1 : side));
        }
        scan->x = place.x;
        scan->y = place.y;
        scan->z = place.z;
        return AddNewObject(scene, false, std::move(scan)).value();
    }

    int scanCount = 0;
};

} // namespace

// The second scan's shape was moved by a known amount, and both stand elsewhere.
TEST_F(CloudsTest, AMovedScanIsFittedBack) {
    for (const bool withFaces : {false, true}) {
        const Mat4 moved = Chained(TurnMatrix({4, 8, -5}), ShiftMatrix({0.1f, 0.05f, -0.1f}));
        const ObjectRef target = AddScan(withFaces, {}, {5, 6, 7});
        Mesh(target).ry = 30;
        const ObjectRef scan = AddScan(withFaces, moved, {-50, 0, 0});
        MakeCurrent(scene, target);
        MakeCurrent(scene, scan);
        ASSERT_TRUE(IsDone(RunToEnd(edit, [](Edit& run) { return FitToSecondObject(run, {}); })));
        EXPECT_EQ(journal.back(), "FIT AFFINE");
        const Mat4 fitted = Chained(moved, StandingPlacement(Mesh(scan)));
        for (const Vec3& point : {Vec3{1, 0, 1}, Vec3{-1, 0, 0}, Vec3{0, 1, -1}}) {
            ExpectNear(Transformed(point, fitted),
                       Transformed(point, StandingPlacement(Mesh(target))), 0.03f);
        }
    }
}

TEST_F(CloudsTest, WhatCantBeFittedStays) {
    const ObjectRef target = AddScan(true, {}, {5, 6, 7});
    const ObjectRef few = AddScan(false, {}, {1, 2, 3});
    Mesh(few).vertices.resize(4);
    MakeCurrent(scene, target);
    MakeCurrent(scene, few);
    for (const ObjectFit fit :
         {ObjectFit::Orientation, ObjectFit::Translation, ObjectFit::Frustum, ObjectFit::Colours}) {
        const Outcome outcome =
            RunToEnd(edit, [fit](Edit& run) { return FitToSecondObject(run, {fit}); });
        EXPECT_EQ(outcome.kind, OutcomeKind::Refused);
        EXPECT_NE(outcome.message, "");
        EXPECT_EQ(Mesh(few).x, 1);
    }
}

// A wall has no floors: it is fitted by its wall points.
TEST_F(CloudsTest, AWallIsFittedByItsWalls) {
    const Mat4 upright = TurnMatrix({90, 0, 0});
    const ObjectRef target = AddScan(true, upright, {5, 6, 7});
    const ObjectRef wall = AddScan(true, Chained(upright, ShiftMatrix({0.1f, 0, 0.05f})));
    for (const ObjectRef object : {target, wall}) {
        for (ObjectFace& face : Mesh(object).faces) {
            face.normal = {0, 0, 1};
        }
    }
    MakeCurrent(scene, target);
    MakeCurrent(scene, wall);
    ASSERT_TRUE(IsDone(
        RunToEnd(edit, [](Edit& run) { return FitToSecondObject(run, {ObjectFit::Frustum}); })));
    ExpectNear({Mesh(wall).x, Mesh(wall).y, Mesh(wall).z}, {4.9f, 6, 6.95f}, 0.1f);
}

TEST_F(CloudsTest, SequencesEndAtTheLastScan) {
    for (const auto operation : {FitSequentialTranslate, FitSequentialColourTranslate}) {
        ClearObjectMarks(scene);
        std::vector<ObjectRef> scans;
        for (const float shift : {0.2f, 0.1f, 0.0f}) {
            scans.push_back(AddScan(true, ShiftMatrix({shift, shift, 0}), {9, shift, 9}));
            StateOf(scene, scans.back()).selected = true;
            for (ObjectFace& face : Mesh(scans.back()).faces) {
                face.normal = {0, 1, 0};
                face.nt = noTexture;
            }
        }
        scene.multiSelectMode = true;
        ASSERT_TRUE(IsDone(RunToEnd(edit, operation)));
        ExpectNear({Mesh(scans[2]).x, Mesh(scans[2]).y, Mesh(scans[2]).z}, {9, 0, 9}, 1e-5f);
        ExpectNear({Mesh(scans[1]).x, Mesh(scans[1]).y, Mesh(scans[1]).z}, {8.9f, -0.1f, 9}, 0.06f);
        ExpectNear({Mesh(scans[0]).x, Mesh(scans[0]).y, Mesh(scans[0]).z}, {8.8f, -0.2f, 9}, 0.1f);
        scene.multiSelectMode = false;
    }
}

// Three scans of one strip, each partly over the one before it.
TEST_F(CloudsTest, AlignedScansBecomeOneSurface) {
    ClearObjectMarks(scene);
    std::vector<ObjectRef> scans;
    int faceCount = 0;
    for (int i = 0; i < 3; i++) {
        scanCount = 0; // the same points
        scans.push_back(AddScan(true, {}, {9, 0, 9}));
        Object3D& scan = Mesh(scans.back());
        const float from = 1.2f * static_cast<float>(i) - 2;
        std::erase_if(scan.faces, [&](const ObjectFace& face) {
            const float x = scan.vertices[face.n0].x;
            return x < from || x > from + 2;
        });
        CompactObjectVertices(scan);
        ComputeVertexNormals(scan);
        faceCount += FaceCount(scan);
        scan.ry = 0;
        StateOf(scene, scans.back()).selected = true;
    }
    scene.multiSelectMode = true;
    const auto middleOfFirst = [&] {
        const ObjectBounds box = VertexBounds(Mesh(scans[0]));
        return Transformed((box.min + box.max) * 0.5f, StandingPlacement(Mesh(scans[0])));
    };
    const Vec3 middle = middleOfFirst();
    ASSERT_TRUE(IsDone(RunToEnd(edit, FitSequentialPointClouds)));
    ExpectNear(middleOfFirst(), middle, 0.01f); // the last one is only beside it
    int rest = 0;
    for (const ObjectRef scan : scans) {
        rest += FaceCount(Mesh(scan));
        ExpectNear({Mesh(scan).rx, Mesh(scan).ry, Mesh(scan).rz}, {}, 1e-5f);
    }
    EXPECT_LT(rest, 0.8 * faceCount);
    EXPECT_GT(rest, 0.6 * faceCount);
    EXPECT_EQ(FindSceneFaults(scene), "");
}

// At the coordinates of a map, where positions have no room for the way.
TEST_F(CloudsTest, BonesStayInAlignedScans) {
    ClearObjectMarks(scene);
    std::vector<ObjectRef> scans;
    for (const float shift : {0.0f, 0.1f}) {
        scanCount = 0; // the same points
        scans.push_back(AddScan(true, ShiftMatrix({shift, 0, 0}), {4e6f, 0, 5e6f}));
        StateOf(scene, scans.back()).selected = true;
    }
    auto& skeleton = scene.worldSkeletons[scans[1].index] = std::make_unique<Skeleton>();
    const int middle = VertexCount(Mesh(scans[1])) / 2 + 20;
    InitBone(*skeleton, -1, skeleton->root = 0).pivot = Position(Mesh(scans[1]).vertices[middle]);
    scene.multiSelectMode = true;
    ASSERT_TRUE(IsDone(RunToEnd(edit, FitSequentialPointClouds)));
    EXPECT_TRUE(std::ranges::any_of(Mesh(scans[1]).vertices, [&](const ObjectVertex& vertex) {
        return Vec3Length(Position(vertex) - skeleton->bones[0].pivot) < 1e-3f;
    }));
}

TEST_F(CloudsTest, EstimatedNormalsPointOut) {
    Object3D& cloud = Mesh(Sample::cloud);
    ASSERT_TRUE(IsDone(ResetCloudNormals(edit)));
    EXPECT_EQ(cloud.vertices[7].normal, Vec3());
    ASSERT_TRUE(IsDone(RunToEnd(edit, EstimateCloudNormals)));
    const auto countOutward = [&] {
        return std::ranges::count_if(cloud.vertices, [](const ObjectVertex& vertex) {
            return Vec3Dot(vertex.normal, Position(vertex)) > 0;
        });
    };
    EXPECT_EQ(countOutward(), VertexCount(cloud));
    for (int i = 0; i < VertexCount(cloud); i++) {
        cloud.vertices[i].keyFlag = i % 7 == 0 ? 1 : 0;
    }
    ASSERT_TRUE(IsDone(InvertCloudNormals(edit)));
    EXPECT_LT(countOutward(), VertexCount(cloud));
    for (ObjectVertex& vertex : cloud.vertices) {
        vertex.keyFlag = 0;
    }
    ASSERT_TRUE(IsDone(RunToEnd(edit, SelectOpposedNormals)));
    EXPECT_TRUE(scene.vertexSelectMode);
    for (int i = 0; i < VertexCount(cloud); i++) {
        EXPECT_EQ(cloud.vertices[i].keyFlag, i % 7 == 0 ? 1 : 0);
    }
    ASSERT_TRUE(IsDone(RunToEnd(edit, CorrectCloudNormals)));
    EXPECT_EQ(countOutward(), VertexCount(cloud));
}

TEST_F(CloudsTest, EstimatedNormalsOfMeshesLookWhereTheirFacesDo) {
    for (const int status : {exteriorStatus, roomStatus}) {
        Object3D& mesh = Mesh(AddScan(true));
        mesh.status = status;
        ComputeVertexNormals(mesh);
        const std::unique_ptr<Object3D> before = DuplicateObject3D(mesh);
        ASSERT_TRUE(IsDone(RunToEnd(edit, EstimateCloudNormals)));
        EXPECT_EQ(mesh.faces[7].normal, before->faces[7].normal);
        EXPECT_TRUE(std::ranges::equal(mesh.vertices, before->vertices,
                                       [](const ObjectVertex& a, const ObjectVertex& b) {
                                           return Vec3Dot(a.normal, b.normal) > 0.5f;
                                       }))
            << status;
    }
}

// A patch of a ball looks inward.
TEST_F(CloudsTest, NormalsAreCorrectedByMeshing) {
    for (const bool fromPoints : {false, true}) {
        SCOPED_TRACE(fromPoints);
        const CloudMeshing meshing = {.fromPoints = fromPoints};
        Object3D& cloud = Mesh(Sample::cloud);
        CreateSphereMeshClosed(cloud, 2, 60);
        cloud.faces.clear();
        int turnedCount = 0;
        const auto isTurned = [](const ObjectVertex& vertex) { return vertex.y > 1.7f; };
        for (ObjectVertex& vertex : cloud.vertices) {
            vertex.normal = Position(vertex) * (isTurned(vertex) ? -0.5f : 0.5f);
            vertex.keyFlag = 0;
            turnedCount += isTurned(vertex) ? 1 : 0;
        }
        ASSERT_GT(turnedCount, 50);
        const Operation select = [&](Edit& run) {
            return SelectOpposedNormalsByMeshing(run, meshing);
        };
        ASSERT_TRUE(IsDone(RunToEnd(edit, select)));
        int found = 0, wrong = 0;
        for (const ObjectVertex& vertex : cloud.vertices) {
            (isTurned(vertex) ? found : wrong) += vertex.keyFlag;
        }
        EXPECT_LT(wrong, VertexCount(cloud) / 50);
        EXPECT_GT(found, 0.9 * turnedCount);
        const Operation correct = [&](Edit& run) { return CorrectNormalsByMeshing(run, meshing); };
        ASSERT_TRUE(IsDone(RunToEnd(edit, correct)));
        int inward = 0;
        for (const ObjectVertex& vertex : cloud.vertices) {
            inward += Vec3Dot(vertex.normal, Position(vertex)) < 0 ? 1 : 0;
        }
        EXPECT_LT(inward, 0.1 * turnedCount);
    }
}

TEST_F(CloudsTest, PointsComeAndGoWithTheirKeysAndFaces) {
    MakeCurrent(scene, Sample::morph);
    Object3D& mesh = Mesh(Sample::morph);
    const int count = VertexCount(mesh);
    const std::array<Vec3, 3> corners = FaceCorners(mesh, mesh.faces[3]);
    const KeyVertex key = mesh.keys[1].vertices[5];
    ASSERT_TRUE(IsDone(AddPointZero(edit, {-5, 0, 0})));
    ASSERT_EQ(VertexCount(mesh), count + 1);
    ExpectNear(Position(mesh.vertices[0]), {1, 0, 0}, 1e-5f);
    EXPECT_EQ(FaceCorners(mesh, mesh.faces[3]), corners);
    EXPECT_EQ(mesh.keys[1].vertices[6].position, key.position);
    EXPECT_EQ(FindSceneFaults(scene), "");

    scene.vertexSelectMode = true;
    for (int i = 0; i <= count; i++) {
        mesh.vertices[i].keyFlag = i == 0 ? 1 : 0;
    }
    ASSERT_TRUE(IsDone(DeleteSelectedPoints(edit)));
    EXPECT_EQ(VertexCount(mesh), count);
    EXPECT_EQ(FaceCorners(mesh, mesh.faces[3]), corners);
    EXPECT_EQ(mesh.keys[1].vertices[5].position, key.position);
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 1;
    }
    EXPECT_FALSE(IsDone(DeleteSelectedPoints(edit)));
    EXPECT_EQ(VertexCount(mesh), count);

    mesh.booleanSource = DuplicateObject3D(mesh);
    mesh.vertices[0].keyFlag = 0;
    EXPECT_TRUE(IsDone(DeleteSelectedPoints(edit)));
    EXPECT_EQ(mesh.booleanSource, nullptr) << "it still has the faces";
}
