#include <gtest/gtest.h>

#include <cmath>

#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/batch_welding.h"
#include "engine/edit/meshes/flattening.h"
#include "engine/edit/meshes/grid_snapping.h"
#include "engine/edit/meshes/part_scattering.h"
#include "engine/edit/meshes/replicate_edits.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

// No two faces share a vertex.
std::unique_ptr<Object3D> Triangles(const std::vector<Vec3>& corners) {
    auto mesh = std::make_unique<Object3D>();
    const int count = static_cast<int>(corners.size());
    AllocateVerticesAndFaces(*mesh, count, count / 3);
    for (int i = 0; i < count; i++) {
        SetPosition(mesh->vertices[i], corners[i]);
        Corner(mesh->faces[i / 3], i % 3) = i;
    }
    ComputeVertexNormals(*mesh);
    return mesh;
}

constexpr Vec3 a = {0, 0, 0}, b = {8, 0, 0}, c = {8, 0, 6}, d = {0, 1, 6};

} // namespace

TEST(BatchWelding, FacesBackToBackKeepTheirVertices) {
    struct Case {
        WeldedFaces faces;
        int vertices;
        float size = 1;
    };
    for (const auto [faces, vertices, size] :
         {Case{WeldedFaces::All, 5}, Case{WeldedFaces::WithoutDoubles, 10},
          Case{WeldedFaces::WithoutDoubles, 10, 0.0001f}}) {
        SCOPED_TRACE(size);
        SceneRecord scene;
        Workbench bench;
        Edit edit = {scene, bench};
        const Vec3 e = {4, 4, 4};
        ASSERT_EQ(AddAddedObject(scene, Triangles({a, b, c, a, c, d, a, b, e, b, a, e})), 0);
        for (ObjectVertex& vertex : scene.addedObjects[0]->vertices) {
            SetPosition(vertex, Position(vertex) * size);
        }
        EXPECT_TRUE(IsDone(RunToEnd(
            edit, [which = faces](Edit& run) { return LinearizeAddedObjects(run, which); })));
        EXPECT_EQ(VertexCount(*scene.addedObjects[0]), vertices);
        EXPECT_EQ(FaceCount(*scene.addedObjects[0]), 4);
    }
}

TEST(BatchWelding, TransparentFacesKeepTheirVertices) {
    for (const auto& [alpha, vertices] : {std::pair(0, 8), {255, 7}}) {
        SceneRecord scene;
        Workbench bench;
        Edit edit = {scene, bench};
        ImageBuffer leaves;
        ASSERT_TRUE(CreateImage(leaves, 8, 8));
        FillImageAlpha(leaves, static_cast<uint8_t>(alpha));
        leaves.hasAlpha = true;
        ASSERT_TRUE(TextureImageSet(scene, 3, leaves, {}));
        // Four triangles in a fan; the last one shows leaves, and only its first corner can join.
        const Vec3 e = {4, 4, 4};
        auto fan = Triangles({a, b, c, a, c, d, a, d, e, a, e, b});
        fan->faces[3].nt = 3;
        fan->vertices[10].v = fan->vertices[11].u = 0.5f;
        fan->vertices[10].u = fan->vertices[11].v = 0.1f;
        ASSERT_EQ(AddAddedObject(scene, std::move(fan)), 0);
        EXPECT_TRUE(IsDone(RunToEnd(edit, [](Edit& run) {
            return LinearizeAddedObjects(run, WeldedFaces::WithoutTransparent);
        })));
        EXPECT_EQ(VertexCount(*scene.addedObjects[0]), vertices);
    }
}

TEST(Flattening, VerticesGoToNearFacesOnly) {
    const auto mesh = Triangles({a, b, c, {5, -0.5f, 1}, {6, -0.5f, 1}, {6, -3, 2}});
    FlattenVertical(*mesh);
    EXPECT_NEAR(mesh->vertices[3].y, 0, 1e-4);
    EXPECT_NEAR(mesh->vertices[5].y, -3, 1e-4);
}

TEST(ReplicateEdits, TheHistoryHoldsTheThreeVersionsBefore) {
    SceneRecord scene;
    Workbench bench;
    Edit edit = {scene, bench};
    EXPECT_FALSE(IsDone(ChangeReplicate(edit, {ReplicateChange::Lower})));
    bench.banks->replicateObject = Triangles({a, c, d});
    for (const bool keepsHistory : {true, true, true, true, false}) {
        EXPECT_TRUE(IsDone(ChangeReplicate(edit, {ReplicateChange::Lower, {}, keepsHistory})));
    }
    EXPECT_FLOAT_EQ(MaxVertexY(*bench.banks->replicateHistory.back()), 0.75f);
    EXPECT_FLOAT_EQ(MaxVertexY(*bench.banks->replicateObject), std::pow(0.75f, 5.0f));
}

// A relief turns its hills to valleys; a solid keeps its outside.
TEST(ReplicateEdits, NegatedSolidsKeepTheirOutside) {
    SceneRecord scene;
    Workbench bench;
    Edit edit = {scene, bench};
    bench.banks->replicateObject = std::make_unique<Object3D>();
    CreateBoxMesh(*bench.banks->replicateObject, 1, 2, 3);
    const double volume = EnclosedVolume(*bench.banks->replicateObject);
    ASSERT_TRUE(IsDone(ChangeReplicate(edit, {ReplicateChange::Negate})));
    EXPECT_NEAR(EnclosedVolume(*bench.banks->replicateObject), volume, 1e-4);
}

TEST(ReplicateEdits, TheReplicateBecomesAnInstanceOfWhatLooksLikeIt) {
    SceneRecord scene;
    Workbench bench;
    Edit edit = {scene, bench};
    bench.banks->replicateObject = Triangles({a, c, d});
    ASSERT_EQ(AddAddedObject(scene, Triangles({a, c, d})), 0);
    ASSERT_TRUE(IsDone(ChangeReplicateToImpostor(edit)));
    EXPECT_TRUE(IsReplicateInstance(edit));
}

// Two squares that nearly meet: afterwards they do, and no sound face is selected.
TEST(GridSnapping, OpenEdgesMeet) {
    const Vec3 nearB = {8.02f, 0, 0.01f}, nearC = {8.01f, 0.02f, 6};
    const auto mesh = Triangles(
        {a, b, c, a, c, {0, 0, 6}, nearB, {15, 1, 1}, nearC, nearC, {15, 1, 1}, {16, 1, 7}});
    ASSERT_TRUE(SnapMeshToEdgeGrid(*mesh));
    int meeting = 0;
    for (const ObjectVertex& vertex : mesh->vertices) {
        for (const ObjectVertex& other : mesh->vertices) {
            meeting += &vertex != &other && Position(vertex) == Position(other) ? 1 : 0;
        }
    }
    EXPECT_GE(meeting, 10);
    for (const ObjectVertex& vertex : mesh->vertices) {
        EXPECT_TRUE(std::isfinite(vertex.x + vertex.y + vertex.z));
    }
    const auto flat = Triangles({{0, 0, 0}, {0, 0, 0}, {0, 0, 0}});
    EXPECT_FALSE(SnapMeshToEdgeGrid(*flat));
}

// No sound face of a small object is selected, either.
TEST(GridSnapping, SmallObjectsAreJudgedAsLargeOnes) {
    for (const float size : {0.001f, 0.01f, 1.0f, 100.0f}) {
        SCOPED_TRACE(size);
        Object3D ball;
        CreateSphereMesh(ball, 2 * size, 16);
        ComputeVertexNormals(ball);
        ASSERT_TRUE(SnapMeshToEdgeGrid(ball));
        EXPECT_LT(std::ranges::count_if(ball.faces, &ObjectFace::mark), FaceCount(ball) / 10);
    }
}

// Their edges lead along the axes, or lie in the planes between them.
TEST(GridSnapping, PlainShapesKeepTheirSize) {
    for (const bool isBox : {true, false}) {
        SCOPED_TRACE(isBox);
        Object3D mesh;
        if (isBox) {
            CreateBoxMesh(mesh, 4, 4, 3);
        } else {
            CreateCylinderMesh(mesh, 3, 2, 16);
        }
        ComputeVertexNormals(mesh);
        const ObjectBounds before = VertexBounds(mesh);
        ASSERT_TRUE(SnapMeshToEdgeGrid(mesh));
        const ObjectBounds after = VertexBounds(mesh);
        EXPECT_LT(Vec3Length(after.min - before.min), 0.1f);
        EXPECT_LT(Vec3Length(after.max - before.max), 0.1f);
        EXPECT_TRUE(std::ranges::none_of(mesh.faces, &ObjectFace::mark));
    }
}

// One draw in twenty is 0, and would leave an object of one part where it is for ever.
TEST(PartScattering, EveryShapeChanges) {
    for (const bool isMarked : {false, true}) {
        for (int size = 1; size <= 100; size++) {
            SCOPED_TRACE(testing::Message() << isMarked << ' ' << size);
            SceneRecord scene;
            Workbench bench;
            Edit edit = {scene, bench};
            auto box = std::make_unique<Object3D>();
            CreateBoxMesh(*box, static_cast<float>(size), 4, 3);
            ASSERT_TRUE(AddNewObject(scene, false, std::move(box)));
            scene.multiSelectMode = StateOf(scene, {false, 0}).selected = isMarked;
            ASSERT_TRUE(IsDone(ScatterObjects(edit, {.axis = 1, .amount = 0.025f})));
            const Object3D& mesh = *scene.worldObjects[0];
            EXPECT_NE(mesh.y + VertexBounds(mesh).min.y, -2);
        }
    }
}

// The changes are shares of the shortest side or height, which a sheet doesn't have.
TEST(PartScattering, SheetsAreRefused) {
    for (const bool isMarked : {false, true}) {
        for (const bool scales : {false, true}) {
            SceneRecord scene;
            Workbench bench;
            Edit edit = {scene, bench};
            ASSERT_TRUE(AddNewObject(scene, false, Triangles({{0, 0, 0}, {8, 0, 0}, {8, 0, 6}})));
            scene.multiSelectMode = StateOf(scene, {false, 0}).selected = isMarked;
            EXPECT_FALSE(
                IsDone(ScatterObjects(edit, {.axis = 1, .scales = scales, .amount = 0.025f})))
                << isMarked << scales;
        }
    }
}

TEST(PartScattering, EachPartMovesAsAWhole) {
    SceneRecord scene;
    Workbench bench;
    Edit edit = {scene, bench};
    const auto up = [](Vec3 v) { return Vec3{v.x, v.y - 9, v.z}; };
    ASSERT_TRUE(AddNewObject(scene, false, Triangles({a, b, c, up(a), up(b), up(c)})));
    ASSERT_TRUE(IsDone(ScatterObjects(edit, {.axis = 0, .amount = 2, .isRelative = false})));
    const Object3D& mesh = *scene.worldObjects[0];
    EXPECT_NE(mesh.vertices[0].x, mesh.vertices[3].x);
    for (const int first : {0, 3}) {
        EXPECT_LE(std::abs(mesh.vertices[first].x), 20);
        EXPECT_NEAR(mesh.vertices[first + 1].x - mesh.vertices[first].x, 8, 1e-5);
    }
}
