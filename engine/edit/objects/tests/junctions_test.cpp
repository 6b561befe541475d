#include "engine/edit/objects/junctions.h"

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/scene/scene_settings.h"
#include "engine/shapes/primitives.h"

class Junctions : public EditTest {
protected:
    // A box that is open at its top or bottom.
    ObjectRef AddBox(bool added, const Vec3& place, float openSide, float size = 2) {
        auto box = std::make_unique<Object3D>();
        CreateBoxMeshShared(*box, size, size, size);
        ComputeVertexNormals(*box);
        std::erase_if(box->faces, [&](const ObjectFace& face) {
            return std::ranges::all_of(FaceCorners(*box, face),
                                       [&](const Vec3& corner) { return corner.y * openSide > 0; });
        });
        box->status = exteriorStatus;
        PutObject(*box, {place, {}});
        for (ObjectVertex& vertex : box->vertices) {
            vertex.keyFlag = 1;
        }
        return *AddNewObject(scene, added, std::move(box));
    }

    int OpenEdges(const std::vector<ObjectRef>& objects, float enlarged = 1) {
        Object3D all;
        for (const ObjectRef object : objects) {
            const auto shape = DuplicateObject3D(Mesh(object));
            BakeObjectTransform(*shape);
            MergeObjectInto(all, shape.get());
        }
        ScaleVertexPositions(all, enlarged);
        BuildFaceNeighboursWelded(all);
        int open = 0;
        for (const ObjectFace& face : all.faces) {
            open += static_cast<int>(std::ranges::count(face.neighbour, -1));
        }
        return open;
    }
};

TEST_F(Junctions, CloseTheGapBetweenTwoBoxes) {
    for (const bool added : {false, true}) {
        for (const bool bySelectedVertices : {false, true}) {
            SCOPED_TRACE(testing::Message() << added << bySelectedVertices);
            ClearObjectMarks(scene);
            const ObjectRef lower = AddBox(added, {100, 0, 0}, 1);
            const ObjectRef upper = AddBox(added, {100, 5, 0}, -1);
            scene.multiSelectMode = !bySelectedVertices;
            scene.vertexSelectMode = bySelectedVertices;
            StateOf(scene, lower).selected = StateOf(scene, upper).selected = true;
            ASSERT_TRUE(IsDone(RunToEnd(edit, JunctionEdgesClosing)));
            const ObjectRef junction = {added, upper.index + 1};
            ASSERT_TRUE(ObjectExists(scene, junction));
            EXPECT_EQ(OpenEdges({lower, upper, junction}), 0);
            EXPECT_EQ(CurrentObject(scene), upper);
        }
    }
}

TEST_F(Junctions, CloseTheGapBetweenSmallBoxes) {
    constexpr float scale = 1.0f / 1024;
    const ObjectRef lower = AddBox(true, {}, 1, 2 * scale),
                    upper = AddBox(true, {0, 5 * scale, 0}, -1, 2 * scale);
    scene.multiSelectMode = true;
    StateOf(scene, lower).selected = StateOf(scene, upper).selected = true;
    ASSERT_TRUE(IsDone(RunToEnd(edit, JunctionEdgesClosing)));
    EXPECT_EQ(OpenEdges({lower, upper, {true, upper.index + 1}}, 1 / scale), 0);
}

// In one corner its walls end a little apart, which is near enough.
TEST_F(Junctions, FollowTheBorderOfASmallCrackedBox) {
    for (const bool isFine : {false, true}) {
        SCOPED_TRACE(isFine);
        scene.precisionMode = isFine ? 1 : 0;
        UseGeometryThresholds(scene);
        ClearObjectMarks(scene);
        const ObjectRef lower = AddBox(true, {}, 1), upper = AddBox(true, {0, 3, 0}, -1, 0.25f);
        Object3D& box = Mesh(upper);
        const auto corner = std::ranges::find_if(
            box.vertices, [](const ObjectVertex& v) { return v.x > 0 && v.y < 0 && v.z > 0; });
        const auto old = static_cast<int>(corner - box.vertices.begin());
        box.vertices.push_back(box.vertices[old]);
        box.vertices.back().x += isFine ? 0.0005f : 0.002f;
        for (ObjectFace& face : box.faces) {
            for (int i = 0; i < 3; i++) {
                if (face.normal.z == 0 && Corner(face, i) == old) {
                    Corner(face, i) = VertexCount(box) - 1;
                }
            }
        }
        scene.multiSelectMode = true;
        StateOf(scene, lower).selected = StateOf(scene, upper).selected = true;
        EXPECT_TRUE(IsDone(RunToEnd(edit, JunctionEdgesClosing)));
    }
    ResetGeometryThresholds(scene);
}

TEST_F(Junctions, ForkToTwoBoxes) {
    scene.multiSelectMode = true;
    const std::vector<ObjectRef> boxes = {AddBox(true, {-1.5f, 6, 0}, -1),
                                          AddBox(true, {0, 0, 0}, 1),
                                          AddBox(true, {1.5f, 6, 0}, -1)};
    for (const ObjectRef box : boxes) {
        StateOf(scene, box).selected = true;
    }
    ASSERT_TRUE(IsDone(RunToEnd(edit, JunctionEdgesClosing)));
    const ObjectRef fork = {true, boxes[2].index + 1};
    EXPECT_EQ(OpenEdges({boxes[0], boxes[1], boxes[2], fork}), 0);

    StateOf(scene, fork).selected = true;
    EXPECT_EQ(RunToEnd(edit, JunctionEdgesClosing).kind, OutcomeKind::Refused);
}

TEST_F(Junctions, LeadFromTheClosestOfManyBorders) {
    const ObjectRef row = AddBox(false, {}, 1), upper = AddBox(false, {20, 5, 0}, -1);
    const auto box = DuplicateObject3D(Mesh(row));
    for (int i = 0; i < 2; i++) {
        for (ObjectVertex& vertex : box->vertices) {
            vertex.x += 10;
        }
        MergeObjectInto(Mesh(row), box.get());
    }
    scene.multiSelectMode = true;
    StateOf(scene, row).selected = StateOf(scene, upper).selected = true;
    ASSERT_TRUE(IsDone(RunToEnd(edit, JunctionEdgesClosing)));
    EXPECT_EQ(OpenEdges({row, upper, {false, upper.index + 1}}), 2 * 4);
}
