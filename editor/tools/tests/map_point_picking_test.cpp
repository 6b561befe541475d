#include "editor/tools/map_point_picking.h"

#include <algorithm>

#include "editor/tools/tests/view_fixture.h"

using MapPointPicking = MouseTest;

// The front of the left box has two faces with four vertices; one of the two is clicked.
TEST_F(MapPointPicking, ClicksSelectThePointsOfSelectedFaces) {
    const auto count = [&] {
        return std::ranges::count_if(
            Mesh(left).vertices, [](const ObjectVertex& vertex) { return vertex.keyFlag != 0; });
    };
    Scene().faceSelectMode = true;
    Click({0.5f, 0.2f, 1});
    ASSERT_EQ(std::ranges::count(Mesh(left).faces, 1, &ObjectFace::mark), 2);
    EXPECT_EQ(count(), 0);
    CurrentEditor(program).modes.mapperEditMode = true;
    Click({0.5f, 0.2f, 1});
    EXPECT_EQ(count(), 3);
    Hold({Key::Shift, Key::LeftShift});
    Click({0.5f, 0.2f, 1});
    EXPECT_EQ(count(), 4);
    EXPECT_EQ(std::ranges::count(Mesh(left).faces, 1, &ObjectFace::mark), 2);
}
