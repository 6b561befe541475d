#include "editor/tools/part_selection.h"

#include "editor/tools/tests/view_fixture.h"

class PartSelectionTest : public MouseTest {
protected:
    // With the space bar held, from one corner of the view to the other.
    void DragOverAll() {
        program.input.mouseX = 1;
        program.input.mouseY = program.layout.viewTop + 1;
        Frame();
        Button(leftButton, true);
        program.input.mouseX = program.layout.viewportWidth - 2;
        program.input.mouseY = program.layout.viewportHeight - 2;
        Frame();
        Frame();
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
    Click({0, 0, 0});
    EXPECT_EQ(SelectedFaces(), 2);
    program.input.seconds += 1;
    Hold({Key::Ctrl, Key::LeftCtrl});
    Click({0, 0, 0});
    EXPECT_EQ(SelectedFaces(), FaceCount(Mesh(left)));
}
