#include <gtest/gtest.h>

#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/batch_welding.h"
#include "engine/edit/meshes/flattening.h"
#include "engine/edit/meshes/replicate_edits.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/scene/object_tables.h"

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
    for (const auto& [faces, vertices] :
         {std::pair(WeldedFaces::All, 5), {WeldedFaces::WithoutDoubles, 10}}) {
        SceneRecord scene;
        Workbench bench;
        Edit edit = {scene, bench};
        const Vec3 e = {4, 4, 4};
        ASSERT_EQ(AddAddedObject(scene, Triangles({a, b, c, a, c, d, a, b, e, b, a, e})), 0);
        EXPECT_TRUE(IsDone(RunToEnd(
            edit, [which = faces](Edit& run) { return LinearizeAddedObjects(run, which); })));
        EXPECT_EQ(VertexCount(*scene.addedObjects[0]), vertices);
        EXPECT_EQ(FaceCount(*scene.addedObjects[0]), 4);
    }
}

TEST(Flattening, TheOpenBorderComesToLieInOnePlane) {
    const auto mesh = Triangles({a, b, c, a, c, d});
    FlattenEdgesToAxis(*mesh, 1, false);
    EXPECT_FLOAT_EQ(ObjectExtentAlongAxis(*mesh, 1), 0);
    EXPECT_FLOAT_EQ(ObjectExtentAlongAxis(*mesh, 0), 8);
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
