#include "engine/mesh/mirror_planes.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"
#include "engine/shapes/primitives.h"

// Boxes around the origin, all of whose sides are transparent and so may mirror.
TEST(MirrorPlanes, TellMirrorsFromGlassNearWater) {
    struct Case {
        const char* name;
        Vec3 size;
        Vec4 plane;
        bool inRoom, outside;
        float rx = 0; // turned by a script since
    };
    const Vec4 waterBelow = {0, 1, 0, -5};
    for (const Case& c : {
             Case{"flat water", {4, 0.1f, 4}, {0, 1, 0, 0.05f}, true, true},
             Case{"water with sides, moved", {4, 1, 4}, {0, 1, 0, 3}, true, true},
             Case{"deep water", {4, 4, 4}, {0, 1, 0, 2}, true, true},
             Case{"glass cube on the water's level", {1, 1, 1}, {0, 1, 0, -0.5f}, true, false},
             Case{"pane", {3, 2, 0.1f}, waterBelow, false, false},
             Case{"pane that stands on the water's level",
                  {3, 2, 0.1f},
                  {0, 1, 0, -1},
                  false,
                  false},
             Case{"glass cube", {1, 1, 1}, waterBelow, false, false},
             Case{"top of a glass column", {1, 3, 1}, {0, -1, 0, -1.5f}, true, true},
             Case{"mirror on a wall", {2, 2, 0.1f}, {0, 0, 1, -0.05f}, true, true},
             Case{
                 "side of a glass column, turned", {1, 3, 0.2f}, {1, 0, 0, -0.5f}, true, false, 60},
         }) {
        SCOPED_TRACE(c.name);
        Object3D mesh;
        CreateBoxMesh(mesh, c.size.x, c.size.y, c.size.z);
        for (ObjectFace& face : mesh.faces) {
            face.ref = 1;
        }
        mesh.rx = c.rx;
        EXPECT_FALSE(IsMirror(mesh, false));
        mesh.planes[0] = c.plane;
        mesh.planeCount = 1;
        EXPECT_EQ(IsMirror(mesh, false), c.inRoom);
        EXPECT_EQ(IsMirror(mesh, true), c.outside);
    }
}

// A basin of many upright walls and its small water in one object.
TEST(MirrorPlanes, WaterStaysWaterAmongOtherFaces) {
    Object3D basin;
    CreateCylinderMesh(basin, 4, 1, 200);
    for (ObjectFace& face : basin.faces) {
        face.ref = 1;
    }
    basin.planes[0] = {0, 1, 0, 0};
    basin.planeCount = 1;
    EXPECT_FALSE(IsMirror(basin, true));
    basin.planesRole = planesOfWater;
    EXPECT_TRUE(IsMirror(basin, true));
    CheckPlanesRole(basin); // nothing of it lies in the water
    EXPECT_FALSE(IsMirror(basin, true));

    // The ground beside that water gets a pond.
    Object3D ground;
    CreateGridMesh(ground, 4, 4, 2);
    ground.planes[0] = basin.planes[0];
    ground.planeCount = 1;
    ground.planesRole = planesBesideWater;
    for (const bool hasPond : {false, true}) {
        ground.faces[0].ref = hasPond ? 1 : 0;
        CheckPlanesRole(ground);
        EXPECT_EQ(IsMirror(ground, true), hasPond);
    }
}
