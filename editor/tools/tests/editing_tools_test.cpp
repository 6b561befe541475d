#include "editor/history/typed_lines.h"
#include "editor/tools/click_pickers.h"
#include "editor/tools/command_line.h"
#include "editor/tools/group_tabs.h"
#include "editor/tools/object_list.h"
#include "editor/tools/selection_regions.h"
#include "editor/tools/tests/view_fixture.h"
#include "editor/viewport/bone_overlay.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/objects/path_keys.h"
#include "engine/scene/plants/vegetation_generator.h"

namespace {

class EditingTools : public MouseTest {
protected:
    void Press(int key, std::u32string text = {}) {
        EXPECT_TRUE(HandleCommandLineKey(program, {.key = key, .down = true, .text = text}));
    }
    void ClickListRow(bool added, int row) {
        const ObjectListHalf half = LayOutObjectList(program, added);
        program.input.mouseX = static_cast<int>(half.box.x) + 20;
        program.input.mouseY =
            static_cast<int>(half.box.y + (static_cast<float>(row) + 1.5f) * half.rowHeight);
        program.input.pressed[leftButton] = true;
        UpdateObjectList(program);
        Frame();
    }
    Vec2 PixelOf(const Vec3& point) {
        const ScreenPoint seen = FindScreenPoint(program.device, point, {});
        return {seen.x, seen.y};
    }
};

} // namespace

TEST_F(EditingTools, TypedLinesAreCompletedRunAndRecalled) {
    const std::string& text = program.shares.Get<CommandLine>().commandLineText;
    ToggleCommandLine(program);
    Press(0, U" mapper/ s");
    Press(Key::Right);
    EXPECT_EQ(text, "MAPPER SPHERICAL");
    Press(Key::Home);
    Press(Key::Delete);
    Press(Key::Backspace); // at the start it goes to the end
    Press(Key::Backspace);
    EXPECT_EQ(text, "APPER SPHERICA");
    Press(Key::Return);
    EXPECT_TRUE(program.shares.Get<TypedLines>().commandLineError);

    Scene().selectedObjectIndex = {0, 1};
    Press(0, U"alignx");
    Press(Key::Return);
    EXPECT_EQ(UndoStepIds(program).size(), 1u); // the wrong line is none
    Press(Key::Up);
    EXPECT_EQ(text, "ALIGNX");

    // Many people write numbers with a comma.
    Press(Key::Return);
    Press(0, U"rot, x 22,5");
    EXPECT_EQ(text, "ROT X 22.5");

    Hold({Key::Ctrl, Key::LeftCtrl});
    Press('A');
    ReleaseKeys(Keys(program));
    Press(0, U"b");
    EXPECT_EQ(text, "B");
}

TEST_F(EditingTools, LinesThatCannotBeTypedSaySo) {
    ToggleCommandLine(program);
    const ScopedValue bulb(Scene().lightEditMode, true);
    EXPECT_FALSE(HandleCommandLineKey(program, {.key = 'A', .down = true, .text = U"a"}));
    EXPECT_THAT(program.statusTip.statusTipText, testing::HasSubstr("F8"));
}

TEST_F(EditingTools, TheListSelectsAndKeepsMarksInOneTable) {
    ToggleObjectList(program);
    Hold({Key::Ctrl, Key::LeftCtrl});
    ClickListRow(false, 1);
    EXPECT_EQ(Targets(Scene()), (std::vector{left, right}));
    ClickListRow(true, 3); // below the last one
    EXPECT_EQ(Targets(Scene()), std::vector{crate});
    EXPECT_FALSE(StateOf(Scene(), left).selected);
}

TEST_F(EditingTools, GroupsRememberWhatWasSelected) {
    const auto click = [&](float x, float y) {
        program.input.mouseX = static_cast<int>(x);
        program.input.mouseY = static_cast<int>(y);
        program.input.pressed[leftButton] = true;
        DrawGroupTabs(program);
        EXPECT_FALSE(program.input.pressed[leftButton]);
    };
    const auto middle = [&](int group) {
        const PixelBox box = LayOutGroupTabs(program)[group].box;
        return box.y + box.height - 4;
    };
    MakeCurrent(Scene(), crate);
    click(5, middle(2));
    EXPECT_EQ(Scene().currentGroup, 2);
    EXPECT_EQ(CurrentObject(Scene()), left);
    const PixelBox cell = LayOutGroupTabs(program)[2].cells[3];
    click(cell.x + 3, cell.y + 3);
    EXPECT_EQ(Scene().partitionCells[2], 7);
    click(5, middle(0));
    EXPECT_EQ(CurrentObject(Scene()), crate);

    program.input.panelMouseCapture = true; // a window lies over them
    program.input.mouseY = static_cast<int>(middle(2));
    program.input.pressed[leftButton] = true;
    DrawGroupTabs(program);
    EXPECT_TRUE(program.input.pressed[leftButton]);
    program.input.panelMouseCapture = false;
    Hold({Key::Space}); // a rectangle begins there
    DrawGroupTabs(program);
    EXPECT_TRUE(program.input.pressed[leftButton]);
    EXPECT_EQ(Scene().currentGroup, 0);
}

TEST_F(EditingTools, ARectangleTogglesWithinAMultipleSelection) {
    Scene().multiSelectMode = StateOf(Scene(), left).selected = true;
    Hold({Key::Space});
    Drag({-4.5f, -2, 0}, {1.5f, 2, 0});
    EXPECT_EQ(Targets(Scene()), std::vector{right});
}

TEST_F(EditingTools, ClicksPlaceAndSelectLamps) {
    Scene().lightEditMode = true;
    program.layout.viewTop = 60;
    Frame();
    Click(PlaceOf(ObjectOf(Scene(), right)).position);
    EXPECT_EQ(Scene().lightCount, 0);
    EXPECT_EQ(program.statusTip.statusTipText, "New lamps go on the selected object: click there.");
    Click({0, 0, 0});
    ASSERT_EQ(Scene().lightCount, 1);
    const Vec3 lamp = Scene().lights[0].fixed.position;
    EXPECT_NEAR(std::abs(lamp.z), 1.25f, 0.01f);
    Click(lamp);
    EXPECT_EQ(Scene().lightCount, 1);
    EXPECT_EQ(Scene().selectedLightIndex, 0);
    // From afar its icon counts.
    Scene().orbitAngles.distance = 60;
    Frame();
    Click({lamp.x, lamp.y - 0.8f, lamp.z});
    EXPECT_EQ(Scene().lightCount, 1);
    EXPECT_EQ(Scene().selectedLightIndex, 0);
    // But not through what stands before it.
    Scene().orbitAngles.yaw += 2048;
    Frame();
    Click({lamp.x, lamp.y - 0.8f, -lamp.z});
    EXPECT_EQ(Scene().lightCount, 2);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Scene().lightCount, 0);
}

TEST_F(EditingTools, ReplicatesStackSnapAndGroup) {
    Workbench& bench = *CurrentSession(program).workbench;
    bench.banks->replicateObject = std::make_unique<Object3D>();
    CreateBoxMeshShared(*bench.banks->replicateObject, 1, 1, 1);
    Edit edit = {Scene(), bench};
    // The crate reaches from 2 to 4 in x, and its top is at -1.
    EXPECT_EQ(ReplicatePlace(edit, {3.04f, 1, 0.35f}, {.stands = true}), (Vec3{3, -1.5f, 0.3f}));
    EXPECT_EQ(ReplicatePlace(edit, {1, 1, 0}, {.snapsX = true}), (Vec3{1.5f, 1, 0}));
    EXPECT_EQ(ReplicatePlace(edit, {3, 1, 0}, {.minds = false}), (Vec3{3, 1, 0}));

    CurrentEditor(program).modes.poseAddedMode = true;
    bench.shares.Get<PlacingSettings>().groupToSingle = true;
    Click({0, 0, 0});
    Click({-3, 0, 0});
    ASSERT_EQ(AddedObjectCount(Scene()), 2);
    EXPECT_EQ(FaceCount(*Scene().addedObjects[1]), 24);
    EXPECT_EQ(CurrentObject(Scene()), left);
    EXPECT_EQ(UndoStepIds(program).size(), 2u);
}

TEST_F(EditingTools, RegionsCombineWithTheSavedSelection) {
    using enum SelectionCombine;
    Object3D& mesh = ObjectOf(Scene(), left);
    VertexMarking marking;
    for (const ObjectVertex& vertex : mesh.vertices) {
        marking.savedMarks.push_back(vertex.y < 0);
    }
    // Around the side with x = 1.
    const SelectionRegion region = {RegionShape::Rectangle, PixelOf({0.2f, -2, 0}),
                                    PixelOf({2, 2, 0})};
    BeginFrame(program.device);
    SetEditorView(program);
    for (const auto& [combine, count] :
         {std::pair{Replace, 12}, {Intersect, 6}, {Add, 18}, {Remove, 6}}) {
        marking.combine = combine;
        MarkVerticesInRegion(program, left, region, marking);
        EXPECT_EQ(std::ranges::count(mesh.vertices, 1, &ObjectVertex::keyFlag), count);
    }
    PresentFrame(program.device);

    const RegionTest circle({RegionShape::Circle, {0, 0}, {20, 10}}, 0);
    EXPECT_TRUE(circle(19, 5));
    EXPECT_FALSE(circle(19, 9));
    EXPECT_FALSE(RegionTest({RegionShape::Circle, {0, 5}, {20, 5}}, 0)(10, 5));
}

TEST_F(EditingTools, TheNearestVertexMayBeOfTheSecondObject) {
    Scene().selectedObjectIndex = {0, 1};
    const Vec2 pixel = PixelOf({-2, 1, 1}), reach = {60, 60};
    const std::optional<int> pick = PickVertexNearBoxCentre(program, pixel - reach, pixel + reach);
    ASSERT_TRUE(pick && *pick < 0);
    EXPECT_EQ(Position(ObjectOf(Scene(), right).vertices[~*pick]), (Vec3{1, 1, 1}));
}

TEST_F(EditingTools, APlacedPlantSharesTheMeshesOfItsSource) {
    VegetationObject plant;
    plant.params.depth = 1;
    plant.position = {0, 0, -50};
    Scene().vegetals.push_back(NewVegetal(plant));
    GrowVegetals(Scene());
    CurrentEditor(program).modes.poseVegetalMode = true;
    CurrentEditor(program).modes.poseVegetalIndex = 0;
    Click({3, 0, 1});
    ASSERT_EQ(Scene().vegetals.size(), 2u);
    const VegetationObject& placed = *Scene().vegetals[1].displayed;
    EXPECT_NEAR(placed.position.x, 3, 1);
    EXPECT_EQ(placed.levelMeshes[0], Scene().vegetals[0].displayed->levelMeshes[0]);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Scene().vegetals.size(), 1u);
}

TEST_F(EditingTools, AClickSelectsABoneBeforeAnObject) {
    auto skeleton = std::make_unique<Skeleton>();
    InitBone(*skeleton, -1, 0).children = {1};
    InitBone(*skeleton, 0, 1).pivot = {0, -2, 0};
    skeleton->root = 0;
    Scene().worldSkeletons[left.index] = std::move(skeleton);
    Scene().boneMarkerSize = 3;
    Click({0, -2, 0});
    EXPECT_EQ(ViewOf(program).selectedBoneId, 1);
    EXPECT_EQ(program.statusTip.statusTipText, "node1");
    Click({-3, 0, 0});
    EXPECT_EQ(ViewOf(program).selectedBoneId, -1);
    EXPECT_EQ(CurrentObject(Scene()), right);
}

TEST_F(EditingTools, ARectangleSelectsKeysOfThePath) {
    KeyframeTrack& track = Scene().keyframeTrack;
    ASSERT_TRUE(ResizeAnimationKeys(track, AnimatedSceneOf(Scene()), 3));
    track.worldObjects[left.index].keys[2].position = {3, 0, 0};
    CurrentEditor(program).modes.pathSelectMode = true;
    Drag({-1, -1, 0}, {1, 1, 0}); // turns the camera
    const PathKeySelection& selected =
        CurrentSession(program).workbench->shares.Get<PathKeySelection>();
    EXPECT_TRUE(selected.worldKeys.empty());
    Scene().orbitAngles = {0, 0, 6};
    Frame();
    Hold({Key::Space});
    Drag({1, 1, 0}, {-1, -1, 0});
    EXPECT_EQ(selected.worldKeys, (std::set{0, 1, 3}));
    EXPECT_TRUE(selected.addedKeys.empty());
}

TEST_F(EditingTools, ClicksLinkTemporaryNodes) {
    Scene().worldStates[left.index].boneList = std::make_unique<Skeleton>();
    Skeleton& nodes = *Scene().worldStates[left.index].boneList;
    for (const Vec3& pivot : {Vec3{0, -2, 0}, Vec3{2, -2, 0}}) {
        InitBone(nodes, -1, CountBones(nodes)).pivot = pivot;
    }
    nodes.root = 0;
    Click({0, -2, 0});
    EXPECT_EQ(ViewOf(program).currentBoneId, 0);
    BoneTools& tools = CurrentEditor(program).shares.Get<BoneTools>();
    for (const size_t links : {1, 1}) { // the second time it is refused
        tools.createLinkPending = true;
        Click({2, -2, 0});
        EXPECT_EQ(Scene().worldStates[left.index].boneList->bones[0].children.size(), links);
        Click({0, -2, 0});
    }
    EXPECT_EQ(TakeMessages(), "You can not link this bone twice.");
    tools.linkEditPending = true;
    Click({2, -2, 0});
    EXPECT_TRUE(Scene().worldStates[left.index].boneList->bones[0].children.empty());
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_FALSE(Scene().worldStates[left.index].boneList->bones[0].children.empty());
}
