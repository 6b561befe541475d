#include "editor/tools/part_selection.h"

#include "editor/tools/mapping_marks.h"
#include "editor/tools/tests/view_fixture.h"
#include "engine/mesh/object_merge.h"
#include "engine/scene/name_tags.h"
#include "engine/shapes/spheres.h"

class PartSelectionTest : public MouseTest {
protected:
    void PointAtPixel(int x, int y) {
        program.input.mouseX = x;
        program.input.mouseY = y;
    }

    // With the space bar held, from near one corner of the view to near the other.
    void DragOverAll(int margin = 1) {
        PointAtPixel(margin, program.layout.viewTop + margin);
        Frame();
        Button(leftButton, true);
        PointAtPixel(program.layout.viewportWidth - 1 - margin,
                     program.layout.viewportHeight - 1 - margin);
        Frame();
        program.input.seconds += 1; // faster ones count as clicks that slipped
        Button(leftButton, false);
        Frame();
    }

    int SelectedFaces() {
        const auto& faces = Mesh(*CurrentObject(Scene())).faces;
        return static_cast<int>(
            std::ranges::count_if(faces, [](const ObjectFace& face) { return face.mark != 0; }));
    }
    int SelectedVertices() {
        const auto& vertices = Mesh(*CurrentObject(Scene())).vertices;
        return static_cast<int>(std::ranges::count_if(
            vertices, [](const ObjectVertex& vertex) { return vertex.keyFlag != 0; }));
    }
};

TEST_F(PartSelectionTest, ARegionSelectsFacesAndReplays) {
    MakeCurrent(Scene(), left);
    Scene().faceSelectMode = true;
    Hold({Key::Space});
    DragOverAll();
    EXPECT_EQ(SelectedFaces(), FaceCount(Mesh(left)));
    ASSERT_GE(Journal().size(), 2);
    EXPECT_TRUE(Journal().back().starts_with("TAG 0 1 2 3"));

    // C takes away what lies in the next region.
    Hold({Key::Space, 'C'});
    DragOverAll();
    EXPECT_EQ(SelectedFaces(), 0);
}

TEST_F(PartSelectionTest, ARegionSelectsVertices) {
    MakeCurrent(Scene(), left);
    Scene().vertexSelectMode = true;
    Hold({Key::Space});
    DragOverAll();
    EXPECT_EQ(SelectedVertices(), VertexCount(Mesh(left)));
    EXPECT_EQ(Scene().orbitAngles.yaw, 0);
}

TEST_F(PartSelectionTest, AClickSelectsAFlatSide) {
    MakeCurrent(Scene(), left);
    Scene().faceSelectMode = true;
    const Vec3 shade = Mesh(left).vertices[0].normal = {0.6f, 0, 0.8f};
    Click({0, 0, 0});
    EXPECT_EQ(SelectedFaces(), 2);
    EXPECT_EQ(Mesh(left).vertices[0].normal, shade);
    program.input.seconds += 1;
    Hold({Key::Ctrl, Key::LeftCtrl, 'X'});
    Click({0, 0, 0});
    EXPECT_EQ(SelectedFaces(), FaceCount(Mesh(left)));
}

// The sides of the box share no vertices, and seven of its faces are selected before each click.
TEST_F(PartSelectionTest, KeysSayWhatAClickDoes) {
    struct Case {
        const char* name;
        std::initializer_list<int> keys;
        int selected;   // on an unselected side
        int afterwards; // by the same click on what it has selected, with the space bar
    };
    Scene().faceSelectMode = true;
    Click({0, 0, 0});
    const Object3D& mesh = Mesh(left);
    std::vector<int> side;
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (mesh.faces[i].mark != 0) {
            side.push_back(i);
        }
    }
    ASSERT_EQ(side.size(), 2);
    for (const Case& c :
         {Case{"flat region", {}, 2, 2}, Case{"one face", {Key::Shift, Key::LeftShift}, 8, 7},
          Case{"part", {Key::Ctrl, Key::LeftCtrl}, 2, 0},
          Case{"part beyond seams", {Key::Ctrl, Key::LeftCtrl, 'X'}, 12, 0},
          Case{"another part", {Key::Ctrl, Key::LeftCtrl, Key::Shift, Key::LeftShift}, 9, 7},
          Case{"flat region, added", {'D'}, 9, 9}}) {
        SCOPED_TRACE(c.name);
        ReleaseKeys(Keys(program));
        for (int i = 0, left = 7; i < FaceCount(mesh); i++) {
            const bool isOfSide = std::ranges::count(side, i) != 0;
            Mesh(this->left).faces[i].mark = !isOfSide && left-- > 0 ? 1 : 0;
        }
        Hold(c.keys);
        program.input.seconds += 1;
        Click({0.2f, 0.1f, 0});
        EXPECT_EQ(SelectedFaces(), c.selected);
        Hold({Key::Space});
        program.input.seconds += 1;
        Click({0.2f, 0.1f, 0});
        EXPECT_EQ(SelectedFaces(), c.afterwards);
    }
}

// A quick drag with the space bar is a hand that slipped.
TEST_F(PartSelectionTest, ARegionTakesItsTimeAndFollowsTheKeys) {
    Scene().faceSelectMode = true;
    Mesh(left).faces[0].mark = 1;
    Hold({Key::Space});
    Drag({-2, -2, 0}, {2, 2, 0});
    EXPECT_EQ(SelectedFaces(), 1);

    Scene().faceSelectMode = false;
    Scene().vertexSelectMode = true;
    Mesh(left).vertices[0].keyFlag = 1;
    PointAt({8, 8, 0});
    Button(leftButton, true);
    PointAt({9, 9, 0});
    Frame();
    EXPECT_EQ(SelectedVertices(), 0);
    Hold({'D'});
    Frame();
    Button(leftButton, false);
    EXPECT_EQ(SelectedVertices(), 1);
}

TEST_F(PartSelectionTest, ARegionOfTheTextureSelectsFaces) {
    MakeCurrent(Scene(), left);
    ToggleMappingMarks(program);
    ASSERT_TRUE(CurrentEditor(program).modes.tagMappingMode);
    Hold({Key::Space});
    DragOverAll(50);
    EXPECT_EQ(SelectedFaces(), FaceCount(Mesh(left)));
    Hold({Key::Escape});
    Frame();
    EXPECT_FALSE(CurrentEditor(program).modes.tagMappingMode);
    EXPECT_TRUE(Scene().faceSelectMode);
    EXPECT_EQ(SelectedFaces(), FaceCount(Mesh(left)));
}

// The map covers the middle of the view, and the drag ends a little beside it.
TEST_F(PartSelectionTest, RegionsOfTheTextureBeginNearIt) {
    ToggleMappingMarks(program);
    Hold({Key::Space});
    PointAtPixel(20, 60);
    Button(leftButton, true);
    PointAtPixel(240, 230);
    Frame();
    EXPECT_EQ(SelectedFaces(), 0); // it began where it came near
    PointAtPixel(80, 40);
    Frame();
    EXPECT_EQ(SelectedFaces(), FaceCount(Mesh(left)));
    program.input.mouseX = 1;
    Frame();
    EXPECT_EQ(SelectedFaces(), FaceCount(Mesh(left)));
}

// A slow frame sees the end of the way and the release at once.
TEST_F(PartSelectionTest, RegionsOfTheTextureEndAtTheRelease) {
    ToggleMappingMarks(program);
    Hold({Key::Space});
    PointAtPixel(80, 40);
    Button(leftButton, true);
    PointAtPixel(240, 230);
    Button(leftButton, false);
    EXPECT_EQ(SelectedFaces(), FaceCount(Mesh(left)));
}

TEST_F(PartSelectionTest, KeysPartFacesOnce) {
    MakeCurrent(Scene(), left);
    Scene().vertexSelectMode = true;
    Object3D& mesh = Mesh(left);
    const int before = VertexCount(mesh);
    for (const int vertex : {mesh.faces[0].n0, mesh.faces[0].n1, mesh.faces[0].n2}) {
        mesh.vertices[vertex].keyFlag = 1;
    }
    Hold({Key::Pad0 + 4, Key::Shift, Key::LeftShift, Key::Ctrl, Key::LeftCtrl});
    Frame();
    const int after = VertexCount(Mesh(left));
    EXPECT_GT(after, before);
    Frame();
    EXPECT_EQ(VertexCount(Mesh(left)), after);
}

TEST_F(PartSelectionTest, OnlyFacesTurnedToTheEyeWhileFacesAreCulled) {
    CurrentEditor(program).viewOptions.drawCullFaces = true;
    Scene().faceSelectMode = true;
    Hold({Key::Space});
    DragOverAll();
    EXPECT_GE(SelectedFaces(), 2);
    EXPECT_LE(SelectedFaces(), FaceCount(Mesh(left)) / 2);
}

TEST_F(PartSelectionTest, OnlyFacesConnectedWithTheFirstOneIfAskedFor) {
    Object3D other;
    CreateBoxMesh(other, 2, 2, 2);
    for (ObjectVertex& vertex : other.vertices) {
        vertex.x += 3;
    }
    MergeObjectInto(Mesh(left), &other);
    Mesh(left).changed = true;
    Scene().faceSelectMode = true;
    for (const bool isContinuous : {false, true}) {
        CurrentEditor(program).modes.continuousFaceSelection = isContinuous;
        Hold({Key::Space});
        PointAt({-0.9f, -0.9f, -1});
        Frame();
        Button(leftButton, true);
        PointAt({4.5f, 1.2f, -1});
        Frame();
        program.input.seconds += 1;
        Button(leftButton, false);
        const auto isOfOther = [&](const ObjectFace& face) {
            return face.mark != 0 && face.n0 >= VertexCount(Mesh(right));
        };
        EXPECT_GE(SelectedFaces(), 2);
        EXPECT_EQ(std::ranges::any_of(Mesh(left).faces, isOfOther), !isContinuous);
    }
}

// S is held before the drag, or goes down during it.
TEST_F(PartSelectionTest, SSelectsVerticesOfTheSecondObjectToo) {
    MakeCurrent(Scene(), right);
    MakeCurrent(Scene(), left);
    Scene().vertexSelectMode = true;
    const auto selected = [this](ObjectRef object) {
        return std::ranges::count(Mesh(object).vertices, 1, &ObjectVertex::keyFlag);
    };
    for (const bool isEarly : {true, false}) {
        Hold({Key::Space});
        Keys(program).keyStates['S'] = isEarly ? 1 : 0;
        PointAtPixel(1, program.layout.viewTop + 1);
        Frame();
        Button(leftButton, true);
        PointAtPixel(318, 238);
        Frame();
        Hold({'S'});
        Frame();
        Button(leftButton, false);
        EXPECT_EQ(selected(left), VertexCount(Mesh(left)));
        EXPECT_EQ(selected(right), VertexCount(Mesh(right)));
        for (const ObjectRef object : {left, right}) {
            for (ObjectVertex& vertex : Mesh(object).vertices) {
                vertex.keyFlag = 0;
            }
        }
        Keys(program).keyStates = {};
        Frame();
    }

    Hold({Key::Space, 'S', Key::Shift, Key::LeftShift});
    PointAt({0, 0, 0});
    Frame();
    Button(leftButton, true);
    for (const auto& [x, y] : {std::pair(1, 1), {318, 1}, {318, 238}, {1, 238}}) {
        PointAtPixel(x, y);
        Frame();
    }
    Button(leftButton, false);
    EXPECT_GT(SelectedVertices(), 0);
    EXPECT_NE(std::ranges::count(Mesh(right).vertices, 1, &ObjectVertex::keyFlag), 0);
}

// Clicks went dead, and the next drag in the mode began with the selection of this one.
TEST_F(PartSelectionTest, LeavingTheModeEndsTheDrag) {
    Scene().faceSelectMode = true;
    Hold({Key::Space});
    PointAt({0, 0, 0});
    Button(leftButton, true);
    Scene().faceSelectMode = false;
    Keys(program).keyStates[Key::Space] = 0;
    Button(leftButton, false);
    program.input.seconds += 1;
    Click({-3, 0, 0});
    EXPECT_EQ(CurrentObject(Scene()), right);

    Scene().faceSelectMode = true;
    Mesh(right).faces[0].mark = 1;
    Frame();
    EXPECT_EQ(SelectedFaces(), 1);
}

// The box that stands for an instance has fewer faces than its source.
TEST_F(PartSelectionTest, AnInstanceHasNoFacesToClick) {
    auto ball = std::make_unique<Object3D>();
    CreateSphereMesh(*ball, 1, 24);
    ball->y = 50;
    ASSERT_TRUE(AddNewObject(Scene(), true, std::move(ball)));
    Mesh(crate).objectText = "IMPOSTOR 1";
    ParseAllNameTags(Scene());
    MakeCurrent(Scene(), crate);
    Scene().faceSelectMode = true;
    Frame();
    Click({3, 0, 0});
    EXPECT_EQ(SelectedFaces(), 0);
}
