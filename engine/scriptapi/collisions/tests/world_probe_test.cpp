#include "engine/mesh/object3d.h"
#include "engine/scriptapi/testing/tests/test_game.h"

namespace {

using testing::ElementsAre;

// Objects with bones are stored inside out, those of the kind "Interior Empty", too.
TEST(WorldProbes, FiguresAreMetFromOutside) {
    TestGame game;
    Object3D& figure = *game.scene.worldObjects[1]; // its top is at y 3
    InvertFaceOrientationAndNormals(figure);
    for (const int status : {roomStatus, solidStatus}) {
        SCOPED_TRACE(status);
        figure.status = status;
        EXPECT_THAT(game.Run("v.x = -4; v.y = 2.5; down.y = 1;"
                             "LOGi(collideWorld(1, v, down)); pointI(p); LOGf(p.y);",
                             "vector v, down, p;"),
                    ElementsAre("1", "3"));
    }
}

} // namespace
