#pragma once

// The scene in which scripts are tested.
//
//     world 0  "ROOM"    20 x 10 x 20 around the origin, seen from inside; its floor is at y = 5
//     world 1  "FIGURE"  1 x 2 x 1 at (-4, 4, 0), with the bones 0 "root", 1 "spine" and 2 "head"
//     added 0  "BOX0"    1 x 1 x 1 at the origin, texture 1
//     added 1  "BOX1"    the same at (3, 0, 0)
//     added 2  "BOX2"    the same at (6, 0, 0)
//     clones 0 to 3      of added 0, added 1 and world 1 at (i, 0, 4); the last one is free
//     textures           0 white, 1 red, 128 x 128 each
//     lamp 0             white, at (0, -4, -4)
//     packed file        "packed.txt", which holds "packed"
//
// The eye is 8 away from the origin, at which it looks.
//
// A reader of the pages has less: a ground at y = 0 as world 0, and on it the figure.

struct SceneRecord;

enum class TestScene { Empty, Full, Ground };

// The scene is empty, and has its device.
void FillTestScene(SceneRecord& scene, TestScene kind = TestScene::Full);
