#include "engine/geometry/boolean_operations.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <vector>

#include "engine/geometry/tests/solid_fixtures.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "engine/shapes/spheres.h"

namespace {

// What the editor makes of two objects: each is cut by the other, and the pieces stay together.
enum class Operation { Join, Common };

struct Combination {
    BooleanPiece first, second;
    SolidMeasure measure;
};

// For objects whose normals point outward. A scale below 0 leaves the first object what both share
// when only the common part is kept, and the second one when they are joined.
Combination Combine(const Object3D& a, const Object3D& b, Operation operation, float scale = -1) {
    FacePartitionTree tree;
    const int mode = operation == Operation::Join ? 2 : 1;
    Combination result;
    result.first = BooleanMergeObjects(tree, a, b, mode, 1, scale, false);
    result.second = BooleanMergeObjects(tree, b, a, mode, 1, -scale, false);
    result.measure =
        MeasureSolid(JoinInWorld(result.first.object.get(), result.second.object.get()));
    return result;
}

SolidMeasure MeasureInWorld(const Object3D& object) {
    const auto copy = DuplicateObject3D(object);
    TransformObjectVertices(*copy);
    return MeasureSolid(*copy);
}

int FacesOf(const std::unique_ptr<Object3D>& object) {
    return object ? FaceCount(*object) : 0;
}

double AreaOf(const std::unique_ptr<Object3D>& object) {
    return object ? MeasureSolid(*object).area : 0;
}

// Bodies with flat and round sides, small and large, outward.
Object3D MakeShape(unsigned kind) {
    Object3D shape;
    switch (kind % 6) {
        case 0:
            CreateBoxMesh(shape, 2, 2, 2);
            break;
        case 1:
            CreateTorusMesh(shape, 1.2f, 0.5f, 12);
            break;
        case 2:
            CreateCylinderMesh(shape, 2, 1, 9);
            break;
        case 3:
            CreateConeMesh(shape, 2, 1, 8);
            break;
        case 4:
            CreatePrismMesh(shape, 1, 2);
            break;
        default:
            CreateSphereMesh(shape, 1, 10);
    }
    if (MeasureInWorld(shape).volume < 0) {
        InvertFaceOrientation(shape, true);
    }
    return shape;
}

} // namespace

TEST(Booleans, Boxes) {
    const Object3D cube = MakeBoxBetween({0, 0, 0}, {2, 2, 2});
    struct Case {
        const char* name;
        Vec3 from, to;
        double joinedVolume, joinedArea, commonVolume, commonArea;
    };
    for (const Case& c : {
             Case{"at a corner", {1, 1, 1}, {3, 3, 3}, 15, 42, 1, 6},
             Case{"flush sides", {1, 0, 0}, {3, 2, 2}, 12, 32, 4, 16},
             Case{"face to face", {2, 0, 0}, {4, 2, 2}, 16, 40, 0, 0},
             Case{"small face on large", {2, 0.5, 0.5}, {4, 1.5, 1.5}, 10, 32, 0, 0},
             Case{"only an edge", {2, 2, 0}, {4, 4, 2}, 16, 48, 0, 0},
             Case{"same", {0, 0, 0}, {2, 2, 2}, 8, 24, 8, 24},
             Case{"inside", {0.5, 0.5, 0.5}, {1.5, 1.5, 1.5}, 8, 24, 1, 6},
             Case{"inside at a wall", {0, 0.5, 0.5}, {1, 1.5, 1.5}, 8, 24, 1, 6},
             Case{"apart", {5, 0, 0}, {6, 1, 1}, 9, 30, 0, 0},
         }) {
        const Object3D other = MakeBoxBetween(c.from, c.to);
        for (const float scale : {1.0f, -1.0f}) {
            const SolidMeasure joined = Combine(cube, other, Operation::Join, scale).measure;
            EXPECT_TRUE(joined.IsClosed()) << c.name;
            EXPECT_NEAR(joined.volume, c.joinedVolume, 1e-5) << c.name;
            EXPECT_NEAR(joined.area, c.joinedArea, 1e-5) << c.name;
            const SolidMeasure common = Combine(cube, other, Operation::Common, scale).measure;
            EXPECT_TRUE(common.IsClosed()) << c.name;
            EXPECT_NEAR(common.volume, c.commonVolume, 1e-5) << c.name;
            EXPECT_NEAR(common.area, c.commonArea, 1e-5) << c.name;
        }
    }
}

// A part of the surface that both share goes to one of the two, as the scale says.
TEST(Booleans, SharedFacesStayOnOneObject) {
    const Object3D a = MakeBoxBetween({0, 0, 0}, {2, 2, 2});
    const Object3D b = MakeBoxBetween({1, 0, 0}, {3, 2, 2});
    const Combination joined = Combine(a, b, Operation::Join);
    EXPECT_NEAR(AreaOf(joined.first.object), 20, 1e-5);
    EXPECT_NEAR(AreaOf(joined.second.object), 12, 1e-5);
}

// Rooms have their faces turned inward. Joining two opens a way between them.
TEST(Booleans, RoomsWithAWallInCommon) {
    Object3D rooms[2] = {MakeBoxBetween({0, 0, 0}, {2, 2, 2}),
                         MakeBoxBetween({2, 0, 0}, {4, 2, 2})};
    for (Object3D& room : rooms) {
        InvertFaceOrientation(room, true);
    }
    FacePartitionTree tree;
    const BooleanPiece first = BooleanMergeObjects(tree, rooms[0], rooms[1], 1, 1, -1, false);
    const BooleanPiece second = BooleanMergeObjects(tree, rooms[1], rooms[0], 1, 1, 1, false);
    EXPECT_EQ(first.outcome, BooleanOutcome::Cut);
    const SolidMeasure joined = MeasureSolid(JoinInWorld(first.object.get(), second.object.get()));
    EXPECT_TRUE(joined.IsClosed());
    EXPECT_NEAR(joined.volume, -16, 1e-5);
    EXPECT_NEAR(joined.area, 40, 1e-5);
}

// Bodies at random, half of them turned the same way on a lattice, where faces lie in one plane but
// for rounding.
TEST(Booleans, RandomBodiesStayClosed) {
    std::mt19937 random(7);
    const auto between = [&](float low, float high) {
        return std::uniform_real_distribution<float>(low, high)(random);
    };
    for (int round = 0; round < 300; round++) {
        Object3D a = MakeShape(random()), b = MakeShape(random());
        const bool onLattice = round % 2 == 0;
        const auto step = [&] {
            return onLattice ? 0.5f * static_cast<float>(random() % 7) - 1.5f
                             : between(-1.5f, 1.5f);
        };
        const Vec3 offset = {step(), step(), step()};
        for (ObjectVertex& vertex : b.vertices) {
            SetPosition(vertex, Position(vertex) + offset);
        }
        b.rx = between(0, 360);
        b.ry = between(0, 360);
        if (onLattice) {
            a.rx = b.rx;
            a.ry = b.ry;
            a.x = b.x = between(-50, 50);
        }
        const SolidMeasure joined = Combine(a, b, Operation::Join).measure;
        const SolidMeasure common = Combine(a, b, Operation::Common).measure;
        EXPECT_TRUE(joined.IsClosed()) << round;
        EXPECT_TRUE(common.IsClosed()) << round;
        const double sum = MeasureInWorld(a).volume + MeasureInWorld(b).volume;
        EXPECT_NEAR(joined.volume + common.volume, sum, 2e-3) << round;
        EXPECT_GT(common.volume, -2e-3) << round;
    }
}

// Several threads share the work on large objects, and several operations may run at once.
TEST(Booleans, SamePiecesWhateverRunsBeside) {
    Object3D sphere;
    CreateSphereMeshClosed(sphere, 1, 140);
    const auto other = DuplicateObject3D(sphere);
    other->x = 0.7f;
    other->rx = 20;
    std::array<BooleanPiece, 3> pieces;
    ParallelFor(3, 1, [&](int i, int) {
        FacePartitionTree tree;
        pieces[i] = BooleanMergeObjects(tree, sphere, *other, 2, 1, -1, false);
    });
    const Object3D& first = *pieces[0].object;
    for (const BooleanPiece& piece : pieces) {
        ASSERT_EQ(piece.object->vertices.size(), first.vertices.size());
        ASSERT_EQ(piece.object->faces.size(), first.faces.size());
        for (size_t i = 0; i < first.vertices.size(); i++) {
            ASSERT_EQ(Position(piece.object->vertices[i]), Position(first.vertices[i]));
        }
        for (size_t i = 0; i < first.faces.size(); i++) {
            const ObjectFace &a = piece.object->faces[i], &b = first.faces[i];
            ASSERT_TRUE(a.n0 == b.n0 && a.n1 == b.n1 && a.n2 == b.n2);
        }
    }
}

// One object of two bodies that run through each other.
TEST(Booleans, CutterThroughItself) {
    const Object3D part1 = MakeBoxBetween({0, 0, 0}, {2, 2, 2});
    const Object3D part2 = MakeBoxBetween({1, 0.5, 0.5}, {3, 1.5, 1.5});
    MeshMerger merger;
    MeshMergerAddObject(merger, part1);
    MeshMergerAddObject(merger, part2);
    const auto both = MeshMergerToObject(merger);
    const Object3D across = MakeBoxBetween({1.2f, 0.8f, -1}, {1.8f, 1.2f, 3});
    for (const Operation operation : {Operation::Join, Operation::Common}) {
        EXPECT_TRUE(Combine(across, *both, operation).measure.IsClosed());
    }
}

TEST(Booleans, TellApartFromNothingLeft) {
    FacePartitionTree tree;
    const Object3D cube = MakeBoxBetween({0, 0, 0}, {2, 2, 2});
    const Object3D inner = MakeBoxBetween({0.5, 0.5, 0.5}, {1, 1, 1});
    const Object3D far = MakeBoxBetween({8, 0, 0}, {9, 1, 1});
    const Object3D across = MakeBoxBetween({1, 1, 1}, {3, 3, 3});
    struct Case {
        const char* name;
        const Object3D &object, &cutter;
        BooleanOutcome outcome;
        int behind, inFront; // faces
    };
    for (const Case& c : {Case{"apart", cube, far, BooleanOutcome::Apart, 0, 12},
                          Case{"inside", inner, cube, BooleanOutcome::Apart, 12, 0},
                          Case{"around", cube, inner, BooleanOutcome::Apart, 0, 12}}) {
        const BooleanPiece behind = BooleanMergeObjects(tree, c.object, c.cutter, 1, 1, 1, false);
        const BooleanPiece inFront = BooleanMergeObjects(tree, c.object, c.cutter, 2, 1, 1, false);
        EXPECT_EQ(behind.outcome, c.outcome) << c.name;
        EXPECT_EQ(inFront.outcome, c.outcome) << c.name;
        EXPECT_EQ(FacesOf(behind.object), c.behind) << c.name;
        EXPECT_EQ(FacesOf(inFront.object), c.inFront) << c.name;
    }
    EXPECT_EQ(BooleanMergeObjects(tree, cube, across, 1, 1, 1, false).outcome, BooleanOutcome::Cut);

    JobControl control;
    control.cancelled = true;
    const BooleanPiece stopped = BooleanMergeObjects(tree, cube, across, 1, 1, 1, false, &control);
    EXPECT_EQ(stopped.outcome, BooleanOutcome::Cancelled);
    EXPECT_EQ(stopped.object, nullptr);
}

TEST(Booleans, PiecesKeepWhatTheirFacesHad) {
    Object3D wall;
    CreateGridMesh(wall, 2, 2, 1); // in the plane y = 0
    wall.name = "WALL";
    wall.booleanValue = 7;
    wall.x = 10;
    for (ObjectFace& face : wall.faces) {
        face.nt = 5;
        face.nt2 = 6;
        face.ref = 1;
        face.index = 40;
        face.index2 = 41;
        face.tag = face.mark = 3;
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex& vertex = wall.vertices[Corner(face, corner)];
            face.map[corner] = {vertex.x, vertex.z};
        }
    }
    VertexKey& key = wall.keys.emplace_back();
    key.name = "UP";
    for (ObjectVertex& vertex : wall.vertices) {
        vertex.u = 3 * vertex.x;
        vertex.v = vertex.z;
        vertex.bones[0] = vertex.x > 0 ? 2 : 1; // each end follows a bone of its own
        vertex.weights = {1};
        key.vertices.push_back({{vertex.x, vertex.x + vertex.z, vertex.z}, {}});
    }
    FacePartitionTree tree;
    const Object3D cutter = MakeBoxBetween({9.7f, -1, -0.4f}, {10.6f, 1, 0.5f});
    // Once by a closed cutter, once by the planes of an open one.
    const auto open = DuplicateObject3D(cutter);
    open->faces.resize(open->faces.size() - 2);
    for (const Object3D* by : {&cutter, static_cast<const Object3D*>(open.get())}) {
        const BooleanPiece piece = BooleanMergeObjects(tree, wall, *by, 1, 1, -1, true);
        ASSERT_NE(piece.object, nullptr);
        const Object3D& result = *piece.object;
        EXPECT_EQ(result.name, "WALL");
        EXPECT_EQ(result.booleanValue, 7);
        EXPECT_EQ(result.x, 10);
        EXPECT_GT(MeasureSolid(result).area, 0.8);
        ASSERT_EQ(KeyCount(result), 1);
        ASSERT_EQ(result.keys[0].vertices.size(), result.vertices.size());
        for (const ObjectFace& face : result.faces) {
            EXPECT_EQ(face.nt, 5);
            EXPECT_EQ(face.nt2, 6);
            EXPECT_EQ(face.ref, 1);
            EXPECT_EQ(face.index, 40);
            EXPECT_EQ(face.index2, 41);
            EXPECT_EQ(face.tag, 0);
            EXPECT_EQ(face.mark, 0);
            for (int corner = 0; corner < 3; corner++) {
                const ObjectVertex& vertex = result.vertices[Corner(face, corner)];
                EXPECT_NEAR(face.map[corner].x, vertex.x, 1e-5);
                EXPECT_NEAR(face.map[corner].y, vertex.z, 1e-5);
            }
        }
        for (int i = 0; i < VertexCount(result); i++) {
            const ObjectVertex& vertex = result.vertices[i];
            EXPECT_NEAR(vertex.u, 3 * vertex.x, 1e-5);
            EXPECT_NEAR(vertex.v, vertex.z, 1e-5);
            const float ofSecond = vertex.bones[0] == 2 ? vertex.weights[0] : 1 - vertex.weights[0];
            EXPECT_NEAR(ofSecond, (vertex.x + 1) / 2, 1e-5);
            EXPECT_NEAR(result.keys[0].vertices[i].position.y, vertex.x + vertex.z, 1e-5);
        }
    }
}

TEST(Booleans, SourceTakesTheCuttersPlace) {
    FacePartitionTree tree;
    const Object3D cube = MakeBoxBetween({0, 0, 0}, {2, 2, 2});
    Object3D cutter = MakeBoxBetween({8, 0, 0}, {9, 1, 1});
    cutter.booleanSource = std::make_unique<Object3D>(MakeBoxBetween({1, 1, 1}, {3, 3, 3}));
    EXPECT_NEAR(AreaOf(BooleanMergeObjects(tree, cube, cutter, 1, 1, 1, false).object), 3, 1e-5);
}

// Welded and cleaned objects have edges with vertices on one side only.
TEST(Booleans, CutterWithCracks) {
    Object3D body = MakeShape(1);
    ComputeVertexNormals(body);
    const Object3D across = MakeBoxBetween({0, 0, 0}, {3, 3, 3});
    const Combination joined = Combine(body, across, Operation::Join);
    Object3D both = JoinInWorld(joined.first.object.get(), joined.second.object.get());
    ComputeVertexNormals(both);
    const auto cleaned = WeldAndCleanFaces(both);
    const double volume = MeasureInWorld(*cleaned).volume;
    const Object3D bar = MakeBoxBetween({-5, -0.1f, 1.1f}, {5, 0.1f, 1.3f});
    FacePartitionTree tree;
    const BooleanPiece inside = BooleanMergeObjects(tree, bar, *cleaned, 1, 1, 1, false);
    const BooleanPiece outside = BooleanMergeObjects(tree, bar, *cleaned, 2, 1, 1, false);
    EXPECT_NEAR(volume, joined.measure.volume, 0.01);
    EXPECT_NEAR(AreaOf(inside.object) + AreaOf(outside.object), MeasureInWorld(bar).area, 1e-3);
    EXPECT_GT(AreaOf(inside.object), 2);
}

TEST(Splits, EveryFaceGoesToOneSide) {
    FacePartitionTree tree;
    const Object3D cube = MakeBoxBetween({0, 0, 0}, {2, 2, 2});
    struct Case {
        Vec3 from, to;
        double behind, inFront; // areas
    };
    for (const Case& c : {Case{{1, 1, 1}, {3, 3, 3}, 3, 21}, Case{{2, 0, 0}, {4, 2, 2}, 4, 20},
                          Case{{1, 0, 0}, {3, 2, 2}, 12, 12}, Case{{8, 0, 0}, {9, 1, 1}, 0, 24}}) {
        std::unique_ptr<Object3D> first, second;
        static_cast<void>(
            SplitObjectByObject(tree, cube, MakeBoxBetween(c.from, c.to), 1, 1, 1, first, second));
        EXPECT_NEAR(AreaOf(first), c.behind, 1e-5);
        EXPECT_NEAR(AreaOf(second), c.inFront, 1e-5);
    }
}

// As scenes break objects: a triangle cuts, and its part within the object closes both halves.
TEST(Splits, HalvesCloseWithTheCap) {
    std::mt19937 random(3);
    for (unsigned i = 0; i < 60; i++) {
        Object3D body = MakeShape(i);
        ComputeVertexNormals(body);
        // Every other plane runs along edges of the body.
        Vec3 direction = {static_cast<float>(random() % 9) - 4, 5,
                          static_cast<float>(random() % 9)};
        if (i % 2 == 0) {
            direction = i % 4 == 0 ? Vec3{0, 1, 0} : Vec3{0, 0, 1};
        }
        Vec3Normalize(direction);
        Object3D plane;
        CreateTriangleMesh(plane, 10);
        Mat4 turn;
        Mat4OrientYAlong(turn, {0, 0, 0}, direction);
        BakeMatricesIntoObject(plane, turn, turn);

        FacePartitionTree tree;
        const BooleanPiece cap = BooleanMergeObjects(tree, plane, body, 1, 1, -1, false);
        ASSERT_NE(cap.object, nullptr) << i;
        std::unique_ptr<Object3D> halves[2];
        EXPECT_EQ(SplitObjectByObject(tree, body, plane, 1, 1, 0, halves[0], halves[1]),
                  BooleanOutcome::Cut);
        double volume = 0;
        for (const auto& half : halves) {
            const Object3D solid = JoinInWorld(half.get(), cap.object.get());
            const SolidMeasure measure =
                MeasureInWorld(*WeldVerticesWithTolerances(solid, TINY_EPSILON, 1000));
            EXPECT_TRUE(measure.IsClosed()) << i;
            EXPECT_GT(measure.volume, 0) << i;
            volume += measure.volume;
            InvertFaceOrientation(*cap.object, true);
        }
        EXPECT_NEAR(volume, MeasureInWorld(body).volume, 1e-4) << i;
    }
}

TEST(Splits, OpenCutterCutsWhereItTouches) {
    FacePartitionTree tree;
    Object3D cube = MakeBoxBetween({0, 0, 0}, {2, 2, 2});
    // Two walls of a box that meet at a right angle within the cube.
    Object3D corner = MakeBoxBetween({-1, -1, 1}, {1, 3, 9});
    std::erase_if(corner.faces, [&](const ObjectFace& face) {
        const std::array<Vec3, 3> p = FaceCorners(corner, face);
        const bool isRight = p[0].x == 1 && p[1].x == 1 && p[2].x == 1;
        const bool isNear = p[0].z == 1 && p[1].z == 1 && p[2].z == 1;
        return !isRight && !isNear;
    });
    for (const bool slices : {false, true}) {
        tree.sliceFaces = slices;
        std::unique_ptr<Object3D> behind, inFront;
        EXPECT_EQ(SplitObjectByObject(tree, cube, corner, 1, 1, 1, behind, inFront),
                  BooleanOutcome::Cut);
        EXPECT_NEAR(AreaOf(behind), 2 + 2 + 1 + 1, 1e-4);
        EXPECT_NEAR(AreaOf(inFront), 24 - 6, 1e-4);
        EXPECT_TRUE(tree.nodes.empty());

        // Nothing lies behind walls that are somewhere else.
        const auto far = DuplicateObject3D(corner);
        far->x = 20;
        EXPECT_EQ(SplitObjectByObject(tree, cube, *far, 1, 1, 1, behind, inFront),
                  BooleanOutcome::Apart);
        EXPECT_EQ(behind, nullptr);
        EXPECT_EQ(FacesOf(inFront), FaceCount(cube));

        // A crack changes nothing: an edge gets one more vertex on one side only.
        const ObjectFace whole = cube.faces[0];
        const Vec3 middle = (FaceCorners(cube, whole)[0] + FaceCorners(cube, whole)[1]) * 0.5f;
        SetPosition(cube.vertices.emplace_back(cube.vertices[whole.n0]), middle);
        cube.faces.push_back(whole);
        cube.faces[0].n1 = cube.faces.back().n0 = VertexCount(cube) - 1;
    }
}

// Of two walls that meet at a right angle one parts the cube, and the other lies on its side.
// Rounding may not scatter the faces there.
TEST(Splits, FacesOnAnOpenCutterStayTogether) {
    for (const float size : {1.0f, 200.0f}) {
        SCOPED_TRACE(size);
        FacePartitionTree tree;
        const auto cube =
            Tesselate(*Tesselate(MakeBoxBetween({0, 0, 0}, {2 * size, 2 * size, 2 * size})));
        Object3D corner = MakeBoxBetween({-size, -size, -size}, {size, 2 * size, 3 * size});
        std::erase_if(corner.faces, [&](const ObjectFace& face) {
            const std::array<Vec3, 3> p = FaceCorners(corner, face);
            const bool isRight = p[0].x == size && p[1].x == size && p[2].x == size;
            const bool isOnCube = p[0].y == 2 * size && p[1].y == 2 * size && p[2].y == 2 * size;
            return !isRight && !isOnCube;
        });
        cube->rx = corner.rx = 20;
        cube->ry = corner.ry = 30;
        std::unique_ptr<Object3D> behind, inFront;
        EXPECT_EQ(SplitObjectByObject(tree, *cube, corner, 1, 1, 0, behind, inFront),
                  BooleanOutcome::Cut);
        EXPECT_NEAR(AreaOf(behind) / (size * size), 12, 1e-3);
        EXPECT_NEAR(AreaOf(inFront) / (size * size), 12, 1e-3);
    }
}

TEST(MarkFacesOutsideVolume, NeedsACornerInside) {
    FacePartitionTree tree;
    const auto countInside = [&](const Object3D& source, const Object3D& volume,
                                 float orientation) {
        const auto object = DuplicateObject3D(source);
        MarkFacesOutsideVolume(tree, *object, volume, orientation);
        return std::count_if(object->faces.begin(), object->faces.end(),
                             [](const ObjectFace& face) { return face.tag == 0; });
    };
    const Object3D cube = MakeBoxBetween({0, 0, 0}, {2, 2, 2});
    Object3D open = MakeBoxBetween({1, 1, 1}, {3, 3, 3});
    EXPECT_EQ(countInside(cube, MakeBoxBetween({8, 0, 0}, {9, 1, 1}), 1), 0);
    EXPECT_EQ(countInside(cube, MakeBoxBetween({2, 0, 0}, {4, 2, 2}), 1), 0); // only touches
    const auto atCorner = countInside(cube, open, 1);
    EXPECT_GE(atCorner, 3);
    EXPECT_LE(atCorner, 6);
    EXPECT_EQ(countInside(cube, open, -1), 12);
    open.faces.pop_back();
    EXPECT_EQ(countInside(cube, open, 1), atCorner);
}
