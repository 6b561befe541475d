#include "engine/edit/objects/transforming.h"

#include "engine/animation/bone_pose.h"
#include "engine/animation/keyframe_playback.h"
#include "engine/animation/standing_objects.h"
#include "engine/edit/core/posed_copies.h"
#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/objects/arrangement.h"
#include "engine/edit/objects/corrections.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/pivots.h"
#include "engine/edit/objects/positioning.h"
#include "engine/edit/objects/scene_scaling.h"
#include "engine/edit/objects/vertex_motion.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mirror_planes.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_bounds.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/object_tables.h"
#include "engine/shapes/primitives.h"

namespace {

class Transforming : public EditTest {
protected:
    // In the world: the vertices as key 1 of their bones poses them, their vertex keys, and the
    // level of detail.
    std::vector<Vec3> Points(ObjectRef object) {
        const Object3D& mesh = Mesh(object);
        Skeleton* skeleton = SkeletonOf(scene, object);
        if (skeleton != nullptr) {
            ReadBonesKey(*skeleton, 1);
            ComputeRestPose(*skeleton);
        }
        std::vector<Vec3> points;
        for (const ObjectVertex& vertex : mesh.vertices) {
            points.push_back(Transformed(
                Position(vertex), skeleton ? skeleton->boneMatrices[vertex.bones[0]] : Mat4()));
        }
        for (const VertexKey& key : mesh.keys) {
            points.push_back(key.vertices.back().position);
        }
        if (mesh.lod != nullptr) {
            points.push_back(Position(mesh.lod->vertices.back()));
        }
        for (Vec3& point : points) {
            point = Transformed(point, StandingPlacement(mesh));
        }
        return points;
    }

    void ExpectMoved(ObjectRef object, const std::vector<Vec3>& before, const Mat4& motion) {
        const std::vector<Vec3> after = Points(object);
        for (size_t i = 0; i < before.size(); i++) {
            ASSERT_LT(Vec3Length(after[i] - Transformed(before[i], motion)), 1e-3f) << i;
        }
        ObjectFace face = Mesh(object).faces[FaceCount(Mesh(object)) / 2];
        const Vec3 stored = face.normal;
        ComputeFaceNormal(face, Mesh(object));
        EXPECT_GT(Vec3Dot(stored, face.normal), 0.99f);
    }
};

constexpr ObjectRef richObjects[] = {Sample::figure, Sample::morph, Sample::crate};

} // namespace

TEST_F(Transforming, PivotsLeaveEverythingInPlace) {
    for (const ObjectRef object : richObjects) {
        for (int pivot = 0; pivot <= static_cast<int>(Pivot::BoundHorizontal); pivot++) {
            SCOPED_TRACE(Mesh(object).name + " " + std::to_string(pivot));
            MakeCurrent(scene, object);
            PutObject(Mesh(object), {{1, 2, 3}, {20, 50, -30}});
            const std::vector<Vec3> before = Points(object);
            ASSERT_TRUE(IsDone(SetPivots(edit, Pivot(pivot))));
            ExpectMoved(object, before, {});
        }
    }
}

// What moves the crate stays as it is: its keys, which turn it in both ways, the places that it
// remembers, and its instance.
TEST_F(Transforming, PivotsLeaveAnimationsAndInstancesInPlace) {
    KeyframeTrack& track = scene.keyframeTrack;
    const ObjectRef objects[] = {Sample::crate, Sample::instance};
    for (const ObjectRef object : objects) {
        track.addedObjects[object.index].keys[1].position = {8, 1, 2};
        track.addedObjects[object.index].keys[1].rotation = {0, 400, 0};
        track.addedObjects[object.index].keys[2].position = {9, 1, 2};
        track.addedObjects[object.index].keys[2].orientation =
            WholeOrientation(KeyAt<AddedObjectKey>({{}, {30, 20, 10}}));
    }
    const auto look = [&] {
        std::vector<Vec3> points;
        AnimatedScene animated = AnimatedSceneOf(scene);
        for (const int key : {0, 1, 2}) {
            for (const ObjectRef object : objects) {
                InterpolateAddedObjectKeys(animated, track, object.index, key, key, 0);
                for (const ObjectVertex& vertex : Mesh(Sample::crate).vertices) {
                    points.push_back(Transformed(Position(vertex), Mesh(object).placementMatrix));
                }
            }
        }
        return points;
    };
    for (int pivot = 0; pivot <= static_cast<int>(Pivot::BoundHorizontal); pivot++) {
        SCOPED_TRACE(pivot);
        MakeCurrent(scene, Sample::crate);
        // Turned as in its first key.
        for (const ObjectRef object : objects) {
            ObjectPlace& first = track.addedObjects[object.index].keys[0];
            first = {{1, 2, 3}, {0, 50, 0}};
            PutObject(Mesh(object), first);
        }
        const std::vector<Vec3> before = look();
        PutObject(Mesh(Sample::crate), track.addedObjects[Sample::crate.index].keys[0]);
        ASSERT_TRUE(IsDone(SetPivots(edit, Pivot(pivot))));
        const std::vector<Vec3> after = look();
        for (size_t i = 0; i < before.size(); i++) {
            ASSERT_LT(Vec3Length(after[i] - before[i]), 1e-3f) << i;
        }
    }
}

// Also when some of its keys were stored, and far from the origin.
TEST_F(Transforming, PivotsLetFurnitureStandStill) {
    KeyframeTrack& track = scene.keyframeTrack;
    const std::pair<ObjectRef, ObjectPlace> furniture[] = {
        {Sample::crate, {{400, 2, 300}, {10, 30, 20}}},
        {Sample::instance, {{410, 2, 300}, {0, 90, 0}}}};
    for (int pivot = 0; pivot <= static_cast<int>(Pivot::BoundHorizontal); pivot++) {
        for (const auto& [object, place] : furniture) {
            ObjectTrack<AddedObjectKey>& moved = track.addedObjects[object.index];
            moved.shown = place;
            PutObject(Mesh(object), place);
            std::ranges::fill(moved.keys, KeyAt<AddedObjectKey>(place));
            moved.keys[0] = MakeAddedObjectKey(place);
        }
        MakeCurrent(scene, Sample::crate);
        ASSERT_TRUE(IsDone(SetPivots(edit, Pivot(pivot))));
        for (const auto& [object, place] : furniture) {
            SCOPED_TRACE(testing::Message() << pivot << ", object " << object.index);
            EXPECT_FALSE(WasMoved(track, AnimatedSceneOf(scene), true, object.index));
            track.addedObjects[object.index].keys[1] = MakeAddedObjectKey(PlaceOf(Mesh(object)));
            EXPECT_TRUE(StandsStill(track, true, object.index));
        }
    }
}

TEST_F(Transforming, InstancesHaveNoPivot) {
    MakeCurrent(scene, Sample::instance);
    PutObject(Mesh(Sample::instance), {{1, 2, 3}, {0, 50, 0}});
    EXPECT_EQ(SetPivots(edit, Pivot::Apply).kind, OutcomeKind::Refused);
    EXPECT_EQ(PlaceOf(Mesh(Sample::instance)).rotation, (Vec3{0, 50, 0}));
}

TEST_F(Transforming, FlipMirrorsPosesAndKeepsTheOutside) {
    for (const ObjectRef object : richObjects) {
        MakeCurrent(scene, object);
        const std::vector<Vec3> before = Points(object);
        ASSERT_TRUE(IsDone(FlipObjects(edit, {.axis = 0})));
        ExpectMoved(object, before,
                    AboutPoint(ScaleMatrix({-1, 1, 1}), PlaceOf(Mesh(object)).position));
    }
}

TEST_F(Transforming, InvertedVerticesTakeTheirBonesAlong) {
    MakeCurrent(scene, Sample::figure);
    const std::vector<Vec3> before = Points(Sample::figure);
    ASSERT_TRUE(IsDone(InvertVertexCoordinate(edit, 1)));
    ExpectMoved(Sample::figure, before,
                AboutPoint(ScaleMatrix({1, -1, 1}), PlaceOf(Mesh(Sample::figure)).position));
}

TEST_F(Transforming, TurnedObjectsTurnWithTheirGroup) {
    scene.multiSelectMode = true;
    StateOf(scene, Sample::ball).selected = StateOf(scene, Sample::block).selected = true;
    const Vec3 centre = *CommonCentre(scene, Targets(scene), Centre::Box);
    const std::vector<Vec3> before = Points(Sample::ball);
    ASSERT_TRUE(IsDone(RotateByAngle(edit, {.axis = 0, .degrees = 90, .fromMenu = true})));
    ExpectMoved(Sample::ball, before, AboutPoint(TurnMatrix({90, 0, 0}), centre));
}

TEST_F(Transforming, AGroupOfFiguresOnlyMoves) {
    MakeCurrent(scene, Sample::figure);
    scene.multiSelectMode = true;
    StateOf(scene, Sample::figure).selected = true;
    EXPECT_TRUE(IsDone(ApplyStep(edit, {.kind = StepKind::Move})));
    EXPECT_FALSE(IsDone(ApplyStep(edit, {.kind = StepKind::Rotate})));
    EXPECT_FALSE(IsDone(ApplyStep(edit, {.kind = StepKind::Scale})));
}

TEST_F(Transforming, MarkedFollowersMoveOnce) {
    MakeCurrent(scene, Sample::crate);
    const std::vector<Vec3> before = Points(Sample::follower);
    ASSERT_TRUE(IsDone(RotateByAngle(edit, {.axis = 2, .degrees = 90, .fromMenu = true})));
    const Mat4 turn = AboutPoint(TurnMatrix({0, 0, 90}), PlaceOf(Mesh(Sample::crate)).position);
    ExpectMoved(Sample::follower, before, turn);

    scene.multiSelectMode = true;
    StateOf(scene, Sample::crate).selected = StateOf(scene, Sample::follower).selected = true;
    ASSERT_TRUE(IsDone(ApplyStep(edit, {.isCoarse = true})));
    ExpectMoved(Sample::follower, before, Chained(turn, ShiftMatrix({-1, 0, 0})));
    EXPECT_EQ(journal.back(), "TPOSX SPACE");
}

// As the rope on the jib of a crane, and on an instance of it.
TEST_F(Transforming, WhatHangsOnAShapeGoesWithItsJoint) {
    ObjectLink& link = scene.addedLinks.front();
    const auto joint = [&] {
        return Transformed(link.offset, StandingPlacement(Mesh({true, link.parent})));
    };
    const auto place = [&] { return PlaceOf(Mesh(Sample::follower)).position; };
    const auto expectSame = [](const Vec3& a, const Vec3& b) {
        EXPECT_LT(Vec3Length(a - b), 1e-4f);
    };
    PutObject(Mesh(Sample::crate), {{1, 2, 3}, {20, 50, -30}});
    for (const ObjectRef parent : {Sample::crate, Sample::instance}) {
        link = {parent.index, Sample::follower.index, {1, -2, 0.5f}};
        MakeCurrent(scene, Sample::crate);
        for (const auto& change : std::initializer_list<Outcome (*)(Edit&)>{
                 [](Edit& run) { return FlipObjects(run, {.axis = 0}); },
                 [](Edit& run) {
                     return ScaleByFactors(run, {{2, 2, 2}});
                 },
                 [](Edit& run) { return ApplyStep(run, {.kind = StepKind::Scale, .axis = 1}); }}) {
            const Vec3 old = joint(), way = place() - old;
            ASSERT_TRUE(IsDone(change(edit)));
            EXPECT_GT(Vec3Length(joint() - old), 0.05f);
            expectSame(place() - joint(), way);
        }
    }

    // Those that are placed themselves go only there.
    link.parent = Sample::crate.index;
    const Vec3 before = place(), pathEnd = bench.shapePath.back();
    ASSERT_TRUE(IsDone(FullSceneScaling(edit, {.factors = {2, 2, 2}})));
    expectSame(place(), before * 2);
    expectSame(bench.shapePath.back(), pathEnd * 2);
    scene.multiSelectMode = true;
    StateOf(scene, Sample::crate).selected = StateOf(scene, Sample::follower).selected = true;
    const Vec3 way = place() - joint();
    ASSERT_TRUE(IsDone(ScaleByFactors(edit, {{2, 2, 2}, true})));
    expectSame(place() - joint(), way * 2);
}

TEST_F(Transforming, ChainsOnAShapeStayTogether) {
    scene.addedLinks = {{Sample::instance.index, Sample::follower.index, {1, -2, 0.5f}},
                        {Sample::crate.index, Sample::instance.index, {1, 0, 0}}};
    MakeCurrent(scene, Sample::crate);
    const auto wayFromJoint = [&] {
        const Mat4 parent = StandingPlacement(Mesh(Sample::instance));
        return PlaceOf(Mesh(Sample::follower)).position -
               Transformed(scene.addedLinks.front().offset, parent);
    };
    const Vec3 before = wayFromJoint();
    ASSERT_TRUE(IsDone(ScaleByFactors(edit, {{2, 2, 2}})));
    EXPECT_LT(Vec3Length(wayFromJoint() - before), 1e-4f);
}

TEST_F(Transforming, ArrowsTurnVerticesAndShapesTheSameWayAsObjects) {
    MakeCurrent(scene, Sample::morph);
    Object3D& mesh = Mesh(Sample::morph);
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 1;
    }
    for (int axis = 0; axis < 3; axis++) {
        const StepOptions step = {.kind = StepKind::Rotate, .axis = axis, .isCoarse = true};
        scene.vertexSelectMode = false;
        const std::vector<Vec3> before = Points(Sample::morph);
        ASSERT_TRUE(IsDone(ApplyStep(edit, step)));
        const std::vector<Vec3> turned = Points(Sample::morph);
        PutObject(mesh, {PlaceOf(mesh).position, {}});
        scene.vertexSelectMode = true;
        ASSERT_TRUE(IsDone(ApplyStep(edit, step)));
        EXPECT_LT(Vec3Length(Points(Sample::morph)[0] - turned[0]), 1e-4f);
        EXPECT_GT(Vec3Length(before[0] - turned[0]), 0.05f);

        const Vec3 place = PlaceOf(mesh).position, fromPlace = before[0] - place;
        bench.shapePath = {fromPlace, -fromPlace};
        bench.shapePathSelection = {1, 1};
        const ScopedValue target(bench.shares.Get<StepMode>().target, StepTarget::ShapePath);
        ASSERT_TRUE(IsDone(ApplyStep(edit, step)));
        EXPECT_LT(Vec3Length(bench.shapePath[0] + place - turned[0]), 1e-4f);
    }
}

// The figure stays as it is. The ball of metaballs grows in its place.
TEST_F(Transforming, ScaleStepsSpreadPlainObjects) {
    scene.multiSelectMode = true;
    Mesh(Sample::ball).status = positiveBallStatus;
    const ObjectRef marked[] = {Sample::figure, Sample::ball, Sample::block};
    std::vector<Vec3> places;
    std::vector<float> widths;
    for (const ObjectRef object : marked) {
        StateOf(scene, object).selected = true;
        places.push_back(PlaceOf(Mesh(object)).position);
        widths.push_back(ObjectExtentAlongAxis(Mesh(object), 0));
    }
    ASSERT_TRUE(IsDone(ApplyStep(edit, {.kind = StepKind::Scale, .isCoarse = true})));
    for (int i = 0; i < 3; i++) {
        SCOPED_TRACE(i);
        EXPECT_EQ(PlaceOf(Mesh(marked[i])).position == places[i], i < 2);
        EXPECT_EQ(ObjectExtentAlongAxis(Mesh(marked[i]), 0) == widths[i], i == 0);
    }
}

// Imported sheets are flat but for rounding, which is no height to twist by.
TEST_F(Transforming, FlatSheetsTwistAsAWhole) {
    Object3D& sheet = MeshOf(scene, Sample::ground);
    for (int i = 0; i < VertexCount(sheet); i++) {
        sheet.vertices[i].y = static_cast<float>(i % 2) * 1e-6f;
    }
    const float edge = LongestEdgeLength(sheet);
    EXPECT_FALSE(TwistObjectAlongAxis(sheet, 90, 0, {0, 1, 0}));
    EXPECT_TRUE(TwistObjectAlongAxis(sheet, 25, -25, {0, 1, 0}));
    EXPECT_FLOAT_EQ(LongestEdgeLength(sheet), edge);
}

// Its faces are divided first. Places are blended, so that the middle gets thinner.
TEST_F(Transforming, PlainBoxesTwistWithoutCrumpling) {
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    box.lod = DuplicateObject3D(box);
    const double volume = EnclosedVolume(box);
    TwistObjectAlongAxis(box, 90, 0, {0, 1, 0});
    for (const Object3D* version : {&box, box.lod.get()}) {
        EXPECT_NEAR(EnclosedVolume(*version), volume * 2 / 3, std::abs(volume) * 0.03);
    }
}

TEST_F(Transforming, ShrinkingNeverFlattens) {
    MakeCurrent(scene, Sample::block);
    for (const bool grows : {false, false, false, true}) {
        ASSERT_TRUE(IsDone(ApplyStep(edit, {StepKind::Scale, 0, grows, true})));
    }
    EXPECT_NEAR(ObjectExtentAlongAxis(Mesh(Sample::block), 0), 2.02f, 1e-3f);
}

TEST_F(Transforming, SceneScalesAlongTheAxesOfTheWorld) {
    const std::vector<Vec3> before = Points(Sample::ball);
    ASSERT_TRUE(IsDone(FullSceneScaling(edit, {.factors = {2, 1, 0.5f}})));
    ExpectMoved(Sample::ball, before, ScaleMatrix({2, 1, 0.5f}));
    EXPECT_EQ(scene.lights[0].fixed.position, (Vec3{4, -8, 2}));
}

// Water is level with its surface, for itself and for all that stands in it. A mirror turns alone.
TEST_F(Transforming, ReflectionPlanesFollowTheirSurfaces) {
    struct Case {
        const char* name;
        void (*move)(Edit& edit);
        bool movesPlane = true;
    };
    for (const Case& c : {Case{"the scene is shifted",
                               [](Edit& edit) {
                                   (void)DisplaceScene(edit, {.offset = {1, -2, 0}});
                               }},
                          Case{"the scene is scaled",
                               [](Edit& edit) {
                                   (void)FullSceneScaling(edit, {.factors = {1, 2, 3}});
                               }},
                          Case{"the water sinks",
                               [](Edit& edit) {
                                   (void)SetCoordinates(edit, Vec3{0, 5, 0}, {});
                               }},
                          Case{"the water tilts",
                               [](Edit& edit) {
                                   (void)SetCoordinates(edit, {}, Vec3{2, 0, 1});
                               }},
                          Case{"another origin",
                               [](Edit& edit) {
                                   MovePivot(edit, Sample::ground, {{1, 2, 3}, {4, 5, 6}});
                               },
                               false},
                          Case{"a block moves in the water",
                               [](Edit& edit) {
                                   MoveObjects(edit, {Sample::block}, ShiftMatrix({0, 1, 0}));
                               },
                               false}}) {
        SCOPED_TRACE(c.name);
        SceneRecord fresh;
        FillSampleScene(fresh);
        Edit own = {fresh, bench, &journal};
        Object3D& water = ObjectOf(fresh, Sample::ground);
        const Vec4 level = {0, 1, 0, -water.y};
        for (const std::unique_ptr<Object3D>& object : fresh.worldObjects) {
            object->planes[0] = level;
            object->planeCount = 1;
        }
        for (ObjectFace& face : water.faces) {
            face.ref = 1;
        }
        fresh.editTargetAdded = false;
        MakeCurrent(fresh, Sample::ground);
        c.move(own);
        EXPECT_EQ(water.planes[0] != level, c.movesPlane);
        EXPECT_TRUE(MirrorsInPlane(water, water.planes[0]));
        EXPECT_EQ(ObjectOf(fresh, Sample::block).planes[0], water.planes[0]);
    }
}

// Half of the block lies beside the ground, which is as low there as anywhere.
TEST_F(Transforming, FlatteningReachesBeyondTheGround) {
    Mesh(Sample::block).x = 8;
    Mesh(Sample::ground).vertices[0].y += 1; // in a corner far away
    MakeCurrent(scene, Sample::ground);
    MakeCurrent(scene, Sample::block);
    const std::vector<Vec3> before = Points(Sample::block);
    ASSERT_TRUE(IsDone(FlattenPartsOntoSecond(edit, 0.5f)));
    EXPECT_NEAR(ComputeObjectWorldBounds(Mesh(Sample::block)).max.y, 3.5f, 1e-3f);
    ASSERT_TRUE(IsDone(FlattenOntoSecond(edit, 0.5f)));
    for (size_t i = 0; i < before.size(); i++) {
        EXPECT_NEAR(Points(Sample::block)[i].y, before[i].x > 8 ? 4.5f : 3.5f, 1e-3f);
    }
}

// Edits move keys along only as long as the shape is exactly that of one.
TEST_F(Transforming, FlattenedObjectsStillShowTheirVertexKey) {
    MakeCurrent(scene, Sample::ground);
    MakeCurrent(scene, Sample::morph);
    Mesh(Sample::morph).rx = 13;
    ASSERT_TRUE(IsDone(FlattenOntoSecond(edit, 0.5f)));
    EXPECT_EQ(FindShownKey(Mesh(Sample::morph)), 0);
}

// The keys of a morph object get their shapes one by one.
TEST_F(Transforming, WithShiftOnlyTheShownKeyFollowsTheVertices) {
    MakeCurrent(scene, Sample::morph);
    scene.vertexSelectMode = true;
    Object3D& mesh = Mesh(Sample::morph);
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 0;
    }
    mesh.vertices[0].keyFlag = 1;
    mesh.vertices[1].keyFlag = 1; // one alone has nothing to turn about
    StateOf(scene, Sample::morph).morphKey1 = 1;
    for (const StepKind kind : {StepKind::Move, StepKind::Rotate, StepKind::Scale}) {
        for (int axis = 0; axis < 3; axis++) {
            const std::vector<KeyVertex> hidden = mesh.keys[0].vertices;
            ASSERT_TRUE(IsDone(ApplyStep(edit, {kind, axis, true, true, {.shift = true}})));
            EXPECT_EQ(hidden[0].position, mesh.keys[0].vertices[0].position);
        }
    }
    EXPECT_NE(mesh.keys[0].vertices[0].position, mesh.keys[1].vertices[0].position);
}

// As if the figure were a plain object that looks the same.
TEST_F(Transforming, VerticesOfPosedFiguresMoveAsOneSeesIt) {
    Skeleton& bones = *SkeletonOf(scene, Sample::figure);
    bones.skinned = 1;
    bones.bones[1].euler = {20, 0, 90};
    for (const StepKind kind : {StepKind::Move, StepKind::Rotate, StepKind::Scale}) {
        for (int axis = 0; axis < 3; axis++) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(kind) << " axis " << axis);
            const auto seen = [&] {
                auto copy = DuplicateObject3D(Mesh(Sample::figure));
                TakePoseOf(scene, Sample::figure, *copy);
                return copy;
            };
            scene.vertexSelectMode = true;
            const ObjectRef plain = *AddNewObject(scene, false, seen());
            for (const ObjectRef object : {plain, Sample::figure}) {
                MakeCurrent(scene, object);
                for (ObjectVertex& vertex : Mesh(object).vertices) {
                    vertex.keyFlag = &vertex - Mesh(object).vertices.data() < 9 ? 1 : 0;
                }
                ASSERT_TRUE(IsDone(ApplyStep(edit, {kind, axis, true, true})));
            }
            const auto moved = seen();
            for (int i = 0; i < VertexCount(*moved); i++) {
                ExpectNear(Position(moved->vertices[i]), Position(Mesh(plain).vertices[i]), 1e-4f);
            }
        }
    }
}

// The side that is pulled out of a box is the same one in a key where the box lies on another side,
// and goes as far, and as straight, where it is taller.
TEST(VertexMotion, TurnedAndStretchedKeysMoveAsTheirMesh) {
    for (const float height : {1.0f, 3.0f}) {
        for (const Vec3& degrees : {Vec3{0, 90, 0}, {90, 0, 0}, {0, 0, 90}, {30, 50, 20}}) {
            Object3D box;
            CreateBoxMesh(box, 2, 2, 2);
            const Mat4 turn = TurnMatrix(degrees);
            VertexKey& key = box.keys.emplace_back();
            std::vector<Vec3> expected;
            const Vec3 move = {1, 0.5f, 0};
            for (ObjectVertex& vertex : box.vertices) {
                vertex.keyFlag = vertex.x > 0 ? 1 : 0;
                const Vec3 place = {vertex.x, vertex.y * height, vertex.z};
                key.vertices.push_back({Transformed(place, turn), {}});
                expected.push_back(Transformed(vertex.x > 0 ? place + move : place, turn));
            }
            MoveSelectedVertices(box, move * 4);
            for (int i = 0; i < VertexCount(box); i++) {
                ExpectNear(box.keys[0].vertices[i].position, expected[i], 1e-5f);
            }
        }
    }
}

TEST_F(Transforming, TurnedKeysGrowAsTheirMesh) {
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    ComputeVertexNormals(box);
    VertexKey turned;
    for (ObjectVertex& vertex : box.vertices) {
        const Vec3& normal = vertex.normal;
        vertex.keyFlag = 1;
        turned.vertices.push_back(
            {{-vertex.x, -vertex.y, vertex.z}, {-normal.x, -normal.y, normal.z}});
    }
    for (ObjectFace& face : box.faces) {
        face.mark = 0;
    }
    box.keys = {turned};
    OffsetSelectedFacesLocal(box, {0, 1, 0});
    for (int i = 0; i < VertexCount(box); i++) {
        const float radius = Vec3Length(Position(box.vertices[i]));
        EXPECT_GT(radius, 1.8f);
        EXPECT_NEAR(Vec3Length(box.keys[0].vertices[i].position), radius, 1e-4f);
    }
}

// The follower comes along, and the instance, a ball of the same size, is in the way.
TEST_F(Transforming, ArrowsWithShiftStopAtObstacles) {
    MakeCurrent(scene, Sample::crate);
    PutObject(Mesh(Sample::crate), {{500, 0, 0}, {}});
    PutObject(Mesh(Sample::instance), {{496, 0, 0}, {}});
    const Vec3 follower = PlaceOf(Mesh(Sample::follower)).position;
    const StepOptions step = {.isCoarse = true, .keys = {.shift = true}};
    ASSERT_TRUE(IsDone(ApplyStep(edit, step)));
    EXPECT_NEAR(Mesh(Sample::crate).x, 499, 1e-3f);
    EXPECT_NEAR(PlaceOf(Mesh(Sample::follower)).position.x, follower.x - 1, 1e-3f);
    for (int i = 0; i < 5; i++) {
        ASSERT_TRUE(IsDone(ApplyStep(edit, step)));
    }
    EXPECT_GT(Mesh(Sample::crate).x, 497.5f);
}

// What hangs on the crate goes along once, but stays where it is pointed at.
TEST_F(Transforming, LinkedObjectsFollowOnce) {
    struct Case {
        const char* name;
        Outcome (*move)(Edit& edit);
        bool follows = true;
    };
    for (const Case& c : {Case{"rotations are reset", ResetRotations},
                          Case{"a stored place is read",
                               [](Edit& edit) {
                                   (void)StorePositions(edit, 0);
                                   (void)SetCoordinates(edit, Vec3{9, 9, 9}, Vec3{0, 0, 70});
                                   return ReadPositions(edit, 0);
                               }},
                          Case{"it points at the follower",
                               [](Edit& edit) { return PointToSecond(edit, 0); }, false}}) {
        SCOPED_TRACE(c.name);
        SceneRecord fresh;
        FillSampleScene(fresh);
        Edit own = {fresh, bench, &journal};
        PutObject(ObjectOf(fresh, Sample::crate), {{1, 2, 3}, {20, 50, -30}});
        MakeCurrent(fresh, Sample::follower);
        MakeCurrent(fresh, Sample::crate);
        const Mat4 start = StandingPlacement(ObjectOf(fresh, Sample::follower));
        const auto fromCrate = [&] {
            return Chained(StandingPlacement(ObjectOf(fresh, Sample::follower)),
                           Inverted(StandingPlacement(ObjectOf(fresh, Sample::crate))));
        };
        const Mat4 before = fromCrate();
        ASSERT_TRUE(IsDone(c.move(own)));
        const Mat4 now =
            c.follows ? fromCrate() : StandingPlacement(ObjectOf(fresh, Sample::follower));
        for (int i = 0; i < 16; i++) {
            EXPECT_NEAR(now[i], (c.follows ? before : start)[i], 1e-3f) << i;
        }
    }
}

TEST_F(Transforming, MarkedObjectsGoToTheirOwnPlaces) {
    scene.multiSelectMode = scene.editTargetAdded = true;
    StateOf(scene, Sample::crate).selected = StateOf(scene, Sample::follower).selected = true;
    ASSERT_TRUE(IsDone(ArrangeOnGrid(edit)));
    const Vec3 crate = PlaceOf(Mesh(Sample::crate)).position;
    const Vec3 follower = PlaceOf(Mesh(Sample::follower)).position;
    ASSERT_TRUE(IsDone(ArrangeOnGrid(edit)));
    EXPECT_EQ(PlaceOf(Mesh(Sample::crate)).position, crate);
    EXPECT_EQ(PlaceOf(Mesh(Sample::follower)).position, follower);
    EXPECT_EQ(follower.y, 0);
}

// A slow drag and held keys turn by small steps, each from where the one before has led.
TEST_F(Transforming, SmallStepsTurnAllTheWayRound) {
    MakeCurrent(scene, Sample::crate);
    PutObject(Mesh(Sample::crate), {});
    for (int i = 1; i <= 3600; i++) {
        ASSERT_TRUE(IsDone(RotateSelection(edit, {0, 0.1f, 0}, {})));
        if (i % 300 == 0) {
            const Mat4 turned = StandingPlacement(Mesh(Sample::crate));
            const Mat4 expected = TurnMatrix({0, static_cast<float>(i) / 10, 0});
            ASSERT_LT(Vec3Length(Transformed({1, 2, 3}, turned) - TranslationOf(turned) -
                                 Transformed({1, 2, 3}, expected)),
                      0.01f)
                << i;
        }
    }
}

// Menus turn an added object by a matrix, lines by adding to its angles.
TEST_F(Transforming, LinesTurnOnWhatMenusHaveTurned) {
    MakeCurrent(scene, Sample::crate);
    PutObject(Mesh(Sample::crate), {});
    for (const bool fromMenu : {true, true, false}) {
        ASSERT_TRUE(IsDone(RotateByAngle(edit, {.axis = 1, .degrees = 60, .fromMenu = fromMenu})));
    }
    const Vec3 turned = PlaceOf(Mesh(Sample::crate)).rotation;
    EXPECT_LT(Vec3Length(turned - Vec3{0, 180, 0}), 1e-3f) << turned.x << " " << turned.y;
}

// 1,000,000,045 degrees is no float.
TEST_F(Transforming, MenusTurnObjectsOfHugeAngles) {
    MakeCurrent(scene, Sample::crate);
    PutObject(Mesh(Sample::crate), {{}, {0, 1e9f, 0}});
    const Mat4 expected = Chained(StandingPlacement(Mesh(Sample::crate)), TurnMatrix({0, 45, 0}));
    ASSERT_TRUE(IsDone(RotateByAngle(edit, {.axis = 1, .degrees = 45, .fromMenu = true})));
    const Mat4 turned = StandingPlacement(Mesh(Sample::crate));
    for (int i = 0; i < 12; i++) {
        EXPECT_NEAR(turned[i], expected[i], 1e-4f) << i;
    }
}

TEST_F(Transforming, TurnsAboutTheJointOfItsLatestParent) {
    const Vec3 joint = {1, 0, 2};
    ASSERT_GE(AddAddedObjectLink(scene, Sample::instance.index, Sample::follower.index, joint), 0);
    MakeCurrent(scene, Sample::follower);
    const Vec3 pivot = Transformed(joint, StandingPlacement(Mesh(Sample::instance)));
    const Vec3 held = Transformed(pivot, Inverted(StandingPlacement(Mesh(Sample::follower))));
    const auto distance = [&] {
        return Vec3Length(Transformed(held, StandingPlacement(Mesh(Sample::follower))) - pivot);
    };
    ASSERT_TRUE(IsDone(ApplyStep(edit, {.kind = StepKind::Rotate, .isCoarse = true})));
    EXPECT_LT(distance(), 1e-3f);
    ASSERT_TRUE(IsDone(RotateByAngle(edit, {.axis = 1, .degrees = 40}))); // a typed line
    EXPECT_LT(distance(), 1e-3f);
}
