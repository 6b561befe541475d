#include <gmock/gmock.h>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/meshes/face_selections.h"
#include "engine/edit/meshes/face_sorting.h"
#include "engine/edit/meshes/face_tagging.h"
#include "engine/edit/meshes/inside_parts.h"
#include "engine/edit/meshes/part_edits.h"
#include "engine/edit/meshes/part_tags.h"
#include "engine/edit/meshes/selection_shapes.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_bounds.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"

using testing::ElementsAre;

namespace {

class SelectionEdits : public EditTest {
protected:
    // It is the current object.
    Object3D& Add(Object3D mesh) {
        ComputeVertexNormals(mesh);
        return Mesh(*AddNewObject(scene, true, std::make_unique<Object3D>(std::move(mesh))));
    }

    static int CountFaces(const Object3D& mesh) {
        return static_cast<int>(std::ranges::count_if(
            mesh.faces, [](const ObjectFace& face) { return face.mark != 0; }));
    }
};

} // namespace

// The left quarter of texture 1 is transparent.
TEST_F(SelectionEdits, FullAlphaSelectsWhatNobodySees) {
    Object3D& mesh =
        Add(MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 5}, {1, 0, 5}, {0, 1, 5}},
                     {{0, 1, 2}, {3, 4, 5}}));
    constexpr Vec2 maps[] = {{0.02f, 0.1f}, {0.2f, 0.1f}, {0.02f, 0.9f},
                             {0.02f, 0.1f}, {0.9f, 0.1f}, {0.02f, 0.9f}};
    for (int i = 0; i < VertexCount(mesh); i++) {
        mesh.vertices[i].u = maps[i].x;
        mesh.vertices[i].v = maps[i].y;
    }
    mesh.faces[0].nt = mesh.faces[1].nt = 1;
    mesh.faces[1].mark = 1;
    ASSERT_TRUE(IsDone(SetTagFullAlpha(edit)));
    EXPECT_EQ(mesh.faces[0].mark, 1);
    EXPECT_EQ(mesh.faces[1].mark, 0);
}

// The grid becomes so many small faces that they are cleaned in two portions.
TEST_F(SelectionEdits, ClearPartsAreCutOutInPortionsThatFit) {
    constexpr int cells = 24;
    for (const bool isHilly : {false, true}) {
        SCOPED_TRACE(isHilly);
        Object3D grid = MakeGrid(cells);
        for (ObjectVertex& vertex : grid.vertices) {
            vertex.y = isHilly ? std::sin(vertex.x) * std::cos(vertex.z) : 0;
            vertex.u = isHilly ? 0.5f : vertex.u;
        }
        for (ObjectFace& face : grid.faces) {
            face.nt = face.mark = 1;
        }
        Add(std::move(grid));
        ASSERT_TRUE(
            IsDone(RunToEnd(edit, [](Edit& run) { return AlphaTessellateFaces(run, true); })));
        const Object3D& seen = Mesh(*CurrentObject(scene));
        EXPECT_NEAR(FaceCount(seen), isHilly ? 2 * cells * cells : 2, 1);
        EXPECT_NEAR(VertexBounds(seen).min.x, isHilly ? 0 : 0.25f * cells, 0.1f);
    }
}

TEST_F(SelectionEdits, RoomsHoldWhatLiesInThemAsSolidsDo) {
    for (const bool isRoom : {false, true}) {
        Object3D box = MakeSplitCube();
        for (ObjectVertex& vertex : box.vertices) {
            SetPosition(vertex, Position(vertex) * 2.5f);
        }
        if (isRoom) {
            InvertFaceOrientation(box, false);
        }
        Add(std::move(box));
        const Object3D& grid = Add(MakeGrid(8));
        const int last = AddedObjectCount(scene) - 1;
        scene.selectedObjectIndex = {last, last - 1};
        ASSERT_TRUE(IsDone(SetVertexTagVolume(edit, false)));
        for (const ObjectVertex& vertex : grid.vertices) {
            EXPECT_EQ(vertex.keyFlag != 0, vertex.x < 2.5f && vertex.z < 2.5f)
                << isRoom << " " << vertex.x << " " << vertex.z;
        }
    }
}

TEST_F(SelectionEdits, StretchGrowsAwayFromTheSelection) {
    std::vector<Vec3> places;
    for (int i = 0; i <= 10; i++) {
        places.push_back({0, static_cast<float>(i), 0});
    }
    Object3D& column = Add(MakeMesh(places, {}));
    EXPECT_FALSE(IsDone(StretchFromSelected(edit, false)));
    scene.vertexSelectMode = true;
    for (const int vertex : {4, 5, 6}) {
        column.vertices[vertex].keyFlag = 1;
    }
    ASSERT_TRUE(IsDone(StretchFromSelected(edit, false)));
    const std::vector<float> wanted = {0, 1, 2, 3, 4, 5, 6.1f, 7.253f, 8.476f, 9.807f, 11.138f};
    for (size_t i = 0; i < wanted.size(); i++) {
        EXPECT_NEAR(column.vertices[i].y, wanted[i], 2e-3f) << i;
        EXPECT_EQ(column.vertices[i].keyFlag, 0);
    }
}

TEST_F(SelectionEdits, FitMeetsHalfWay) {
    Object3D& second = Add(MakeGrid(1));
    Object3D& current = Add(MakeGrid(1));
    current.x = 1;
    for (Object3D* mesh : {&second, &current}) {
        for (ObjectVertex& vertex : mesh->vertices) {
            vertex.keyFlag = 1;
        }
    }
    TransformObjectVertices(second);
    const Vec3 before = second.vertices[0].calcPosition;
    ASSERT_TRUE(IsDone(FitSelected(edit)));
    TransformObjectVertices(second);
    TransformObjectVertices(current);
    for (int i = 0; i < 4; i++) {
        ExpectNear(current.vertices[i].calcPosition, second.vertices[i].calcPosition, 1e-4f);
    }
    ExpectNear(second.vertices[0].calcPosition, before + Vec3{0.5f, 0, 0}, 1e-4f);
}

TEST_F(SelectionEdits, FacesAreSortedFromTheSelection) {
    const auto makeStrip = [] {
        return MakeMesh({{0, 0, 0}, {0, 0, 1}, {1, 0, 0}, {1, 0, 1}, {2, 0, 0}, {2, 0, 1}},
                        {{0, 1, 2}, {2, 1, 3}, {2, 3, 4}, {4, 3, 5}});
    };
    for (const FaceOrder order : {FaceOrder::Nearest, FaceOrder::Wavy, FaceOrder::Rings}) {
        Object3D& strip = Add(makeStrip());
        EXPECT_FALSE(IsDone(SortFacesFromSelected(edit, order)));
        strip.faces[3].mark = 1;
        ASSERT_TRUE(IsDone(SortFacesFromSelected(edit, order)));
        EXPECT_EQ((order == FaceOrder::Rings ? strip.faces.back() : strip.faces.front()).mark, 1);
    }
}

TEST_F(SelectionEdits, MergeAndCloseVertices) {
    Object3D& grid = Add(MakeGrid(2));
    const int count = VertexCount(grid), first = grid.faces[0].n0, second = grid.faces[0].n1;
    scene.vertexSelectMode = true;
    EXPECT_FALSE(IsDone(MergeVerticesToSingle(edit, {})));
    grid.vertices[first].keyFlag = grid.vertices[second].keyFlag = 1;
    ASSERT_TRUE(IsDone(CloseSelectedVertices(edit, false)));
    EXPECT_EQ(Position(grid.vertices[first]), Position(grid.vertices[second]));
    EXPECT_EQ(VertexCount(grid), count);
    ASSERT_TRUE(IsDone(MergeVerticesToSingle(edit, {})));
    EXPECT_EQ(VertexCount(Mesh(*CurrentObject(scene))), count - 1);
}

// A plane whose faces all have a back.
TEST_F(SelectionEdits, DoubledFacesAreToldApart) {
    Object3D plane = MakeGrid(2);
    ComputeVertexNormals(plane);
    const std::unique_ptr<Object3D> back = DuplicateObjectFlipped(plane);
    const int count = FaceCount(plane);
    MergeObjectInto(plane, back.get());
    Object3D& mesh = Add(std::move(plane));
    ASSERT_TRUE(IsDone(TagDuplicateFaces(edit, {.reversed = true})));
    EXPECT_EQ(CountFaces(mesh), count);
    ASSERT_TRUE(IsDone(TagDuplicateFaces(edit, {})));
    EXPECT_EQ(CountFaces(mesh), 0);
    EXPECT_FALSE(IsDone(TagDoublons(edit)));
    mesh.faces[count].mark = 1;
    ASSERT_TRUE(IsDone(TagDoublons(edit)));
    EXPECT_EQ(CountFaces(mesh), count);
    EXPECT_EQ(mesh.faces[0].mark, 0);
}

TEST_F(SelectionEdits, SidesDifferBetweenMenuAndLine) {
    Object3D cube = MakeSplitCube();
    Vec3 middle;
    for (const ObjectVertex& vertex : cube.vertices) {
        middle += Position(vertex) * (1.0f / static_cast<float>(VertexCount(cube)));
    }
    for (ObjectVertex& vertex : cube.vertices) {
        SetPosition(vertex, Position(vertex) - middle);
    }
    Object3D& mesh = Add(std::move(cube));
    ASSERT_TRUE(IsDone(SelectBySide(edit, {.wholeFaces = true})));
    EXPECT_EQ(CountFaces(mesh), 2);
    EXPECT_TRUE(scene.faceSelectMode);
    ASSERT_TRUE(IsDone(SelectBySide(edit, {})));
    EXPECT_EQ(CountFaces(mesh), 10);
    EXPECT_THAT(journal, ElementsAre("COOXPOS WHOLE", "COOXPOS"));
}

// A rounded coordinate of a normal is no direction, and flat sheets lie on both sides of their
// plane as a whole.
TEST_F(SelectionEdits, RoundingChoosesNoSide) {
    MakeCurrent(scene, Sample::ground);
    Object3D& sheet = Mesh(Sample::ground);
    for (int i = 0; i < VertexCount(sheet); i++) {
        sheet.vertices[i].y = static_cast<float>(i % 3 - 1) * 1e-6f;
    }
    for (const bool positive : {false, true}) {
        for (ObjectFace& face : sheet.faces) {
            face.mark = 0;
        }
        ASSERT_TRUE(IsDone(
            SelectBySide(edit, {.measure = SideMeasure::Normal, .axis = 0, .positive = positive})));
        EXPECT_EQ(CountFaces(sheet), 0);
        ASSERT_TRUE(
            IsDone(SelectBySide(edit, {.axis = 1, .positive = positive, .wholeFaces = true})));
        EXPECT_EQ(CountFaces(sheet), FaceCount(sheet));
    }
}

TEST_F(SelectionEdits, PartsScaleByThemselves) {
    for (const PartCentre centre : {PartCentre::Middle, PartCentre::Corners, PartCentre::Lower,
                                    PartCentre::Upper, PartCentre::FurRoot}) {
        Object3D cubes = MakeSplitCube(), second = MakeSplitCube();
        for (ObjectVertex& vertex : second.vertices) {
            vertex.x += 10;
        }
        const int firstCount = VertexCount(cubes);
        MergeObjectInto(cubes, &second);
        Object3D& mesh = Add(std::move(cubes));
        const auto boxOf = [&](int begin, int end) {
            ObjectBounds box = {{1000, 1000, 1000}, {-1000, -1000, -1000}};
            for (int i = begin; i < end; i++) {
                const ObjectVertex& v = mesh.vertices[i];
                box.min = {std::min(box.min.x, v.x), std::min(box.min.y, v.y), 0};
                box.max = {std::max(box.max.x, v.x), std::max(box.max.y, v.y), 0};
            }
            return box;
        };
        const ObjectBounds before = boxOf(firstCount, 2 * firstCount);
        ASSERT_TRUE(IsDone(ScaleObjectsInside(edit, {.factor = 2, .centre = centre})));
        const ObjectBounds after = boxOf(firstCount, 2 * firstCount);
        EXPECT_NEAR(after.max.y - after.min.y, 2 * (before.max.y - before.min.y), 1e-3f);
        if (centre != PartCentre::FurRoot) {
            EXPECT_NEAR(after.max.x + after.min.x, before.max.x + before.min.x, 1e-3f);
        }
        if (centre == PartCentre::Lower) {
            EXPECT_NEAR(after.max.y, before.max.y, 1e-3f);
        }
    }
    EXPECT_TRUE(IsDone(RotateObjectsInside(edit, 45)));
    EXPECT_TRUE(IsDone(LevelObjectsInside(edit)));
    EXPECT_EQ(FindSceneFaults(scene), "");
}

// The first face touches the others at its corners, and they take all its vertices.
TEST_F(SelectionEdits, PartsMayShareAllTheirVertices) {
    Object3D mesh = MakeMesh({{0, 0, 0},
                              {0, 5, 0},
                              {1, 5, 0},
                              {9, 0, 0},
                              {9, 5, 0},
                              {8, 5, 0},
                              {4, 0, 9},
                              {4, 5, 9},
                              {5, 5, 9}},
                             {{0, 3, 6}, {0, 1, 2}, {3, 4, 5}, {6, 7, 8}});
    Add(std::move(mesh));
    EXPECT_TRUE(IsDone(ScaleObjectsInside(edit, {.factor = 2, .centre = PartCentre::FurRoot})));
    EXPECT_EQ(FindSceneFaults(scene), "");
}

TEST_F(SelectionEdits, ModesTakeTheSelectionAlong) {
    Object3D& mesh = Add(MakeGrid(2));
    ASSERT_TRUE(IsDone(TogglePartSelection(edit, TaggedParts::Faces, false)));
    mesh.faces[0].mark = 1;
    ASSERT_TRUE(IsDone(TogglePartSelection(edit, TaggedParts::Vertices, false)));
    EXPECT_TRUE(scene.vertexSelectMode && !scene.faceSelectMode);
    EXPECT_EQ(std::ranges::count(mesh.vertices, 1, &ObjectVertex::keyFlag), 3);
    ASSERT_TRUE(IsDone(TogglePartSelection(edit, TaggedParts::Vertices, false)));
    EXPECT_FALSE(scene.vertexSelectMode || scene.faceSelectMode);
}
