#include "engine/scene/drawing/mirrored_view.h"

#include "engine/scene/drawing/screen_points.h"
#include "engine/scene/drawing/tests/drawing_test.h"

// A white plane leads into the distance, behind a mirror in parallel to it. Something green lies
// between the eye and the mirror, and fog 20 before the eye.
TEST_F(DrawingTest, MirrorsCutTheView) {
    struct Case {
        Vec4 mirror;
        Vec3 across, away;
    };
    for (const Case& c : {Case{{0, -1, 0, 0}, {1, 0, 0}, {0, 1, 0}}, // water below the eye
                          Case{{-1, 0, 0, 2}, {0, 1, 0}, {1, 0, 0}}}) {
        const Vec3 eye = {0, -2, 0};
        LookAt(eye, {0, -2, 1});
        const Mat4 whole = device.projectionMatrix;
        const auto drawPlane = [&](float distance, float green, float others) {
            const Vec3 side = c.across * 100, middle = eye + c.away * distance;
            const Vec3 near = {0, 0, 1}, far = {0, 0, 100};
            DrawQuad3D(device,
                       std::array{middle - side + near, middle + side + near, middle + side + far,
                                  middle - side + far},
                       others, green, others);
        };
        for (const bool isCut : {true, false}) {
            ClearTargetBlack(device);
            if (isCut) {
                CutViewAtMirror(device, c.mirror);
            }
            SetRenderState(device, renderDepth, depthOn);
            SetRenderState(device, renderCull, cullNone);
            drawPlane(3, 1, 1);
            drawPlane(1, 1, 0);
            SetCurrentTexture(device, 0);
            DrawScreenWall(
                device,
                {.distance = 20, .area = {.width = 64, .height = 64}, .color = {1, 0, 0, 1}});
            Flush2DBatch(device);
            for (const int along : {4, 32, 60}) {
                const auto at = [&](int place) {
                    return c.across.x != 0 ? At(along, place) : At(place, along);
                };
                const Pixel red = {255, 0, 0, 255}, green = {0, 255, 0, 255};
                EXPECT_EQ(at(30), isCut ? Pixel{} : red); // never behind the mirror
                EXPECT_EQ(at(35), isCut ? red : green);   // the white plane is 27 before the eye
                EXPECT_EQ(at(40), isCut ? (Pixel{255, 255, 255, 255}) : green); // and 11
            }
            UncutView(device);
            EXPECT_EQ(device.projectionMatrix, whole);
            EXPECT_EQ(device.effectProjection, whole);
        }
    }

    // From behind the mirror, in its plane, and beside what is seen.
    LookAt({0, -2, 0}, {0, -2, 1});
    const Mat4 whole = device.projectionMatrix;
    for (const Vec4& mirror : {Vec4{0, 1, 0, 0}, {0, 1, 0, 2}, {0, 0, 1, 5}}) {
        CutViewAtMirror(device, mirror);
        EXPECT_EQ(device.projectionMatrix, whole);
    }
}
