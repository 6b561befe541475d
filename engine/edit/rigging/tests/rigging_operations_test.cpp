#include <gmock/gmock.h>

#include "engine/animation/posed_vertices.h"
#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/objects/bank_objects.h"
#include "engine/edit/objects/duplication.h"
#include "engine/edit/rigging/bone_trees.h"
#include "engine/edit/rigging/cloth_objects.h"
#include "engine/edit/rigging/figure_copies.h"
#include "engine/edit/rigging/morph_edits.h"
#include "engine/edit/rigging/prop_trees.h"
#include "engine/edit/rigging/second_figures.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/modeller/rigging/temporary_nodes.h"
#include "engine/scene/morphs.h"
#include "engine/scene/object_names.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/skinned_vertices.h"
#include "engine/shapes/primitives.h"

using testing::ElementsAre;

namespace {

class Rigging : public EditTest {
protected:
    ObjectRef AddBox(const Vec3& place) {
        auto box = std::make_unique<Object3D>();
        CreateBoxMeshShared(*box, 1, 1, 1);
        PutObject(*box, {place, {}});
        box->status = exteriorStatus;
        return *AddNewObject(scene, false, std::move(box));
    }

    std::vector<Vec3> WorldPlaces(ObjectRef object) {
        TransformObjectVertices(Mesh(object));
        std::vector<Vec3> places;
        for (const ObjectVertex& vertex : Mesh(object).vertices) {
            places.push_back(vertex.calcPosition);
        }
        return places;
    }
};

} // namespace

// The boxes stand at z 10, 0 and 4.
TEST_F(Rigging, PropsBecomeAChain) {
    std::vector<ObjectRef> boxes = {AddBox({0, 0, 10}), AddBox({0, 0, 0}), AddBox({0, 0, 4})};
    ClearObjectMarks(scene);
    scene.multiSelectMode = true;
    for (const ObjectRef box : boxes) {
        StateOf(scene, box).selected = true;
    }
    ASSERT_TRUE(IsDone(MakeTreeOfProps(edit, PropLinks::Line)));
    const ObjectRef merged = *CurrentObject(scene);
    const Skeleton& nodes = *scene.worldStates[merged.index].boneList;
    ASSERT_EQ(CountBones(nodes), 3);
    EXPECT_NEAR(nodes.bones[1].pivot.z, 2, 1e-4f);
    EXPECT_NEAR(nodes.bones[2].pivot.z, 7, 1e-4f);
    for (const ObjectVertex& vertex : Mesh(merged).vertices) {
        EXPECT_EQ(vertex.bones[0], vertex.z > 8 ? 2 : vertex.z > 2 ? 1 : 0);
    }
    EXPECT_EQ(LooseNodes(nodes), "");
}

TEST_F(Rigging, PropsThatTouchAreLinked) {
    std::vector<ObjectRef> boxes = {AddBox({0, 0, 0}), AddBox({0, 1, 0}), AddBox({0, 2, 0})};
    ClearObjectMarks(scene);
    scene.multiSelectMode = true;
    for (const ObjectRef box : boxes) {
        StateOf(scene, box).selected = true;
    }
    ASSERT_TRUE(IsDone(MakeTreeOfProps(edit, PropLinks::FromTheLowest)));
    const Skeleton& nodes = *scene.worldStates[CurrentObject(scene)->index].boneList;
    EXPECT_EQ(LooseNodes(nodes), "");
    EXPECT_THAT(nodes.bones[0].children, ElementsAre(2));
    EXPECT_NEAR(nodes.bones[2].pivot.y, 1.5f, 1e-4f);
}

// Renderings and games leave out figures that aren't marked as skinned, and show the inner side of
// those that aren't stored inside out.
TEST_F(Rigging, NewBipedsAreSeenFromOutside) {
    const ObjectRef box = AddBox({0, 0, 0});
    Mesh(box).status = roomStatus;
    for (ObjectVertex& vertex : Mesh(box).vertices) {
        vertex.weights = {1, 1, 1, 1}; // its colour
    }
    const Vec3 normal = Mesh(box).faces[0].normal;
    MakeCurrent(scene, box);
    ASSERT_TRUE(IsDone(NewBiped(edit)));
    EXPECT_EQ(scene.worldSkeletons[box.index]->skinned, 1);
    EXPECT_EQ(Mesh(box).vertices[0].weights, (std::array<float, 4>{1, 0, 0, 0}));
    EXPECT_EQ(Mesh(box).status, exteriorStatus);
    EXPECT_EQ(Mesh(box).faces[0].normal, -normal);
    ASSERT_TRUE(IsDone(DeleteTree(edit)));
    EXPECT_EQ(Mesh(box).faces[0].normal, -normal);
}

TEST_F(Rigging, AnObjectKeepsItsPlaceOnANode) {
    const ObjectRef box = AddBox({3, 0, 1});
    Mesh(box).ry = 30;
    const std::vector<Vec3> before = WorldPlaces(box);
    scene.selectedObjectIndex = {box.index, Sample::figure.index};
    ASSERT_TRUE(IsDone(HangOnSecondsNode(edit, 1)));
    ASSERT_NE(scene.worldSkeletons[box.index], nullptr);
    const std::vector<Vec3> after = WorldPlaces(box);
    for (size_t i = 0; i < before.size(); i++) {
        EXPECT_LT(Vec3Length(after[i] - before[i]), 1e-4f);
    }
    EXPECT_EQ(Mesh(box).ry, 0);
}

TEST_F(Rigging, TwoFiguresBecomeOne) {
    const ObjectRef box = AddBox({3, 0, 1});
    scene.selectedObjectIndex = {box.index, Sample::figure.index};
    ASSERT_TRUE(IsDone(TakeBonesOfSecond(edit, {})));
    const int vertices = VertexCount(Mesh(box)), count = WorldObjectCount(scene);
    const int figureVertices = VertexCount(Mesh(Sample::figure));
    ASSERT_TRUE(IsDone(MergeSecondFigure(edit, 2)));
    EXPECT_EQ(WorldObjectCount(scene), count - 1);
    const ObjectRef merged = *CurrentObject(scene);
    EXPECT_EQ(VertexCount(Mesh(merged)), vertices + figureVertices);
    EXPECT_EQ(CountBones(*scene.worldSkeletons[merged.index]), 6);
    EXPECT_EQ(CollectSkeletonBones(*scene.worldSkeletons[merged.index], 0).size(), 6u);
    EXPECT_EQ(FindSceneFaults(scene), "");
}

TEST_F(Rigging, MergedFiguresStayWhereTheirPosesShowThem) {
    auto mesh = DuplicateObject3D(Mesh(Sample::figure));
    PutObject(*mesh, {{-2, 1, 4}, {0, 50, 0}});
    const ObjectRef second = {false, AddWorldObject(scene, std::move(mesh), MakeUprightBones())};
    for (const ObjectRef figure : {Sample::figure, second}) {
        SkeletonOf(scene, figure)->skinned = 1;
        SkeletonOf(scene, figure)->bones[1].euler = {20, 0, 70};
    }
    const auto seen = [&](ObjectRef figure) {
        const std::vector<Mat4> pose = PoseInWorld(scene, figure);
        std::vector<Vec3> places;
        for (const ObjectVertex& vertex : Mesh(figure).vertices) {
            places.push_back(Transformed(Position(vertex), BlendedBoneMatrix(vertex, pose)));
        }
        return places;
    };
    std::vector<Vec3> before = seen(Sample::figure);
    const std::vector<Vec3> added = seen(second);
    before.insert(before.end(), added.begin(), added.end());
    scene.selectedObjectIndex = {Sample::figure.index, second.index};
    ASSERT_TRUE(IsDone(MergeSecondFigure(edit, 1)));
    const std::vector<Vec3> after = seen(*CurrentObject(scene));
    ASSERT_EQ(after.size(), before.size());
    for (size_t i = 0; i < after.size(); i++) {
        EXPECT_LT(Vec3Length(after[i] - before[i]), 1e-4f);
    }
}

TEST_F(Rigging, PosesBecomeObjects) {
    MakeCurrent(scene, Sample::figure);
    EXPECT_EQ(CompileMorphing(edit, 2, true).message, "Generating poses must be single.");
    for (int i = WorldObjectCount(scene) - 1; i >= 0; i--) {
        if (scene.worldSkeletons[i] == nullptr) {
            DeleteWorldObject(scene, i);
        }
    }
    MakeCurrent(scene, {false, 0});
    ASSERT_TRUE(IsDone(CompileMorphing(edit, 2, true)));
    ASSERT_EQ(WorldObjectCount(scene), 3);
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(scene.worldObjects[i]->name, "Morph" + std::to_string(i));
        EXPECT_EQ(scene.worldSkeletons[i], nullptr);
    }
}

TEST_F(Rigging, AStickStandsForEachLink) {
    const ObjectRef box = AddBox({5, 0, 0});
    const int count = WorldObjectCount(scene);
    std::unique_ptr<Skeleton>& nodes = scene.worldStates[box.index].boneList;
    EXPECT_FALSE(IsDone(ReplaceByStickPuppet(edit, boxSticks)));
    for (const Vec3& pivot : {Vec3{0, 0, 0}, Vec3{0, 2, 0}, Vec3{0, 3, 0}}) {
        AddNode(nodes, pivot);
    }
    nodes->bones[0].children = {1};
    nodes->bones[1].children = {2};
    const int addedCount = AddedObjectCount(scene);
    auto marker = std::make_unique<Object3D>();
    marker->name = "NAV" + std::to_string(box.index);
    AddAddedObject(scene, std::move(marker));
    LinkNavigationMarkers(scene);
    ASSERT_TRUE(IsDone(ReplaceByStickPuppet(edit, boxSticks)));
    EXPECT_EQ(WorldObjectCount(scene), count + 1);
    EXPECT_EQ(AddedObjectCount(scene), addedCount) << "games would show its navigation mesh";
    const Object3D& first = *scene.worldObjects[count];
    EXPECT_NEAR(first.x, 5, 1e-4f);
}

// From the bank through nodes to a tree: a solid is seen from outside all the way.
TEST_F(Rigging, ReplacedSkinsKeepTheirOutside) {
    MakeCurrent(scene, Sample::block);
    ASSERT_TRUE(IsDone(StoreIntoBank(edit, 0)));
    const ObjectRef skin = AddBox({5, 0, 0});
    AddNode(scene.worldStates[skin.index].boneList, {});
    ASSERT_TRUE(IsDone(ReplaceSkinByBank(edit, 0)));
    EXPECT_FALSE(IsStoredInsideOut(scene, skin));
    EXPECT_GT(EnclosedVolume(Mesh(skin)), 0);
}

TEST_F(Rigging, PointsOfCloudsKeepTheirColours) {
    MakeCurrent(scene, Sample::cloud);
    SetVertexColour(Mesh(Sample::cloud).vertices[0], {0.25f, 0.5f, 0.75f, 1});
    EXPECT_EQ(NewBiped(edit).kind, OutcomeKind::Refused);
    scene.selectedObjectIndex = {Sample::cloud.index, Sample::figure.index};
    EXPECT_EQ(HangOnSecondsNode(edit, 1).kind, OutcomeKind::Refused);
    EXPECT_EQ(TakeBonesOfSecond(edit, {}).kind, OutcomeKind::Refused);
    EXPECT_FLOAT_EQ(VertexColour(Mesh(Sample::cloud).vertices[0]).z, 0.75f);
}

TEST_F(Rigging, NewBipedsStandInFiguresThatWereSetUpright) {
    const ObjectRef box = AddBox({1, 2, 3});
    for (ObjectVertex& vertex : Mesh(box).vertices) {
        vertex.z *= 10; // it lies
    }
    PutObject(Mesh(box), {{1, 2, 3}, {90, 0, 0}});
    const std::vector<Vec3> places = WorldPlaces(box);
    MakeCurrent(scene, box);
    ASSERT_TRUE(IsDone(NewBiped(edit)));
    const std::vector<Vec3> after = WorldPlaces(box);
    for (size_t i = 0; i < places.size(); i++) {
        EXPECT_NEAR(Vec3Length(after[i] - places[i]), 0, 1e-4f);
    }
    const Skeleton& tree = *scene.worldSkeletons[box.index];
    const Vec3 &head = tree.bones[15].pivot, &foot = tree.bones[14].pivot;
    EXPECT_GT(Transformed(foot, StandingPlacement(Mesh(box))).y, 5);
    EXPECT_LT(Transformed(head, StandingPlacement(Mesh(box))).y, 0);
}

// However cloth and figure are turned, the cloth begins where it hangs.
TEST_F(Rigging, ClothKeepsItsRotation) {
    const ObjectRef body = AddBox({3, 0, 0}), cloth = AddBox({3, 4, 0});
    MakeCurrent(scene, body);
    ASSERT_TRUE(IsDone(NewBiped(edit)));
    for (ObjectVertex& vertex : Mesh(cloth).vertices) {
        vertex.x *= 5; // a strip
        vertex.keyFlag = vertex.x < 0;
    }
    scene.selectedObjectIndex = {body.index, cloth.index};
    for (const auto& [turnOfBody, turnOfCloth] :
         {std::pair<Vec3, Vec3>{}, {{}, {0, 0, 90}}, {{0, 90, 0}, {}}}) {
        PutObject(Mesh(body), {PlaceOf(Mesh(body)).position, turnOfBody});
        PutObject(Mesh(cloth), {PlaceOf(Mesh(cloth)).position, turnOfCloth});
        ASSERT_TRUE(
            IsDone(RunToEnd(edit, [](Edit& edit) { return AnimateSecondAsCloth(edit, {}); })));
        const ObjectRef morph = {false, WorldObjectCount(scene) - 1};
        const std::vector<Vec3> hanging = WorldPlaces(cloth), copied = WorldPlaces(morph);
        const Vec3 shift = copied[0] - hanging[0];
        for (size_t i = 0; i < hanging.size(); i++) {
            EXPECT_NEAR(Vec3Length(copied[i] - hanging[i] - shift), 0, 1e-4f);
        }
        scene.selectedObjectIndex = {body.index, cloth.index};
    }
}

TEST_F(Rigging, BothLightsShowTheChosenKey) {
    MakeCurrent(scene, Sample::morph);
    ASSERT_TRUE(IsDone(TakeVertexKey(edit, 1)));
    EXPECT_FALSE(IsDone(MakeSwayKeys(edit, {})));
    EXPECT_EQ(StateOf(scene, Sample::morph).morphKey1, 1);
    ASSERT_TRUE(IsDone(DuplicateObjects(edit, {})));
    SceneObjectState& copy = StateOf(scene, *CurrentObject(scene));
    TakeShapesIntoBakedLight(scene);
    EXPECT_EQ(copy.morphKey1, 1);
    copy.morphKey1 = 0;
    TakeShapesOutOfBakedLight(scene);
    EXPECT_EQ(FindShownKey(Mesh(*CurrentObject(scene))), 0);

    Mesh(*CurrentObject(scene)).keys.push_back(Mesh(*CurrentObject(scene)).keys[0]);
    copy.morphKey1 = 2;
    TakeShapesIntoBakedLight(scene);
    EXPECT_EQ(copy.morphKey1, 2) << "new keys have the shape of another one at first";
}
