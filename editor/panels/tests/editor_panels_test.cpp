#include "editor/panels/editor_panels.h"

#include <gtest/gtest.h>

#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialogs/object_info.h"
#include "editor/history/undo_history.h"
#include "editor/panels/floating_windows.h"
#include "editor/panels/panel_parts.h"
#include "editor/panels/texture_gallery.h"
#include "editor/panels/texture_strip.h"
#include "editor/projects/tests/editor_fixture.h"
#include "editor/state/impostor_modes.h"
#include "engine/game/secondary_scenes.h"
#include "engine/image/texture_slots.h"
#include "engine/mesh/face_tags.h"
#include "engine/modeller/deforming/brush_sculpting.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_run.h"
#include "platform/ui/dialog.h"

namespace {

class EditorPanels : public EditorTest {
protected:
    EditorPanel& Panel(std::string_view title) { return *FindPanelByTitle(Panels(program), title); }

    void Build(const std::function<bool(int)>& commandExists = [](int) { return true; }) {
        BuildEditorPanels(program, commandExists);
        SyncEditorPanels(program);
    }
};

} // namespace

TEST_F(EditorPanels, ButtonsWithoutCommandsAreLeftOutAndTheOthersKeepTheirs) {
    constexpr int tunnel = 40071;
    Build([](int id) { return id == CommandId::Cube || id == tunnel; });
    EditorPanel& panel = Panel("Create Objects");
    ASSERT_EQ(panel.items.size(), 2u);
    EXPECT_EQ(panel.items[1].label.Text(), "Cube;Tunnel");
    EXPECT_EQ(panel.items[1].icons[1], "tunnel.png");
    panel.click(program, PanelButtonCode(1, 2));
    ASSERT_EQ(program.postedCommands.size(), 1u);
    EXPECT_EQ(program.postedCommands.front().id, tunnel);
}

// A button without a row in its panel's table doesn't appear.
TEST_F(EditorPanels, EveryItemAppears) {
    Build();
    for (const auto& [title, rows] :
         {std::pair{scriptOptionsTitle, ScriptOptionsItems()},
          {optionsViewerTitle, OptionsViewerItems()},
          {std::string_view("Create Objects"), CreateObjectsItems()},
          {modesTitle, ModesItems()},
          {std::string_view("Object Functions"), ObjectFunctionsItems()},
          {paintingTitle, MapperPaintingItems()},
          {bonesEditTitle, BonesEditItems()},
          {bonesAndPropsTitle, BonesAndPropsItems()},
          {attributesTitle, AttributesItems()},
          {metaballsTitle, MetaballsItems()},
          {animationTitle, AnimationItems()}}) {
        SCOPED_TRACE(title);
        ASSERT_EQ(Panel(title).items.size(), rows.size());
        for (size_t i = 0; i < rows.size(); i++) {
            if (rows[i].label.line == nullptr) {
                EXPECT_EQ(Panel(title).items[i].label.Text(), rows[i].label.text);
            }
        }
    }
    EXPECT_TRUE(ItemOf(program, bonesEditTitle, 2).repeats); // "X-;Y-;Z-"
}

TEST_F(EditorPanels, AnAttributeIsShownAndCanBeUndone) {
    Build();
    MakeCurrent(Scene(), {true, 0});
    const int before = Mesh({true, 0}).status;
    Panel(attributesTitle).click(program, PanelButtonCode(13, 2));
    SyncEditorPanels(program);
    EXPECT_EQ(Mesh({true, 0}).status, 5);
    EXPECT_TRUE(IsLatched(ItemOf(program, attributesTitle, 13), 2));
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Mesh({true, 0}).status, before);
    Panel(attributesTitle).click(program, PanelButtonCode(14, 2));
    EXPECT_EQ(Scene().addedStates[0].scriptTag, 5);
    EXPECT_EQ(Journal().back(), "SETMESH"); // a replay chooses it again
}

// Solids are stored inside out, rooms are not.
TEST_F(EditorPanels, AnotherKindKeepsTheSideThatIsSeen) {
    Build();
    const ObjectRef object = {false, 1};
    MakeCurrent(Scene(), object);
    const auto seenNormal = [&] {
        const Vec3 normal = Mesh(object).faces[0].normal;
        return IsStoredInsideOut(Scene(), object) ? -normal : normal;
    };
    const Vec3 before = seenNormal();
    for (const int button : {1, 2, 3, 1}) { // "Empty;Plain;Exterior"
        Panel(attributesTitle).click(program, PanelButtonCode(10, button));
        EXPECT_EQ(Mesh(object).status, button - 1);
        EXPECT_EQ(seenNormal(), before);
    }
}

// Holes in the texture of new objects would show on all of them.
TEST_F(EditorPanels, TheAlphaLassoAsksForATextureOfTheObjectsOwn) {
    constexpr int shared = 7, alphaLassoLatch = 60;
    Build();
    const ObjectRef object = {false, 1};
    ASSERT_TRUE(TextureImageBlank(Scene(), shared, 16));
    SetAllFaceTextures(Mesh(object), shared);
    MakeCurrent(Scene(), object);
    const int& state = CurrentEditor(program).modes.alphaPaintSelectState;
    SetButtonPressed(ItemOf(program, paintingTitle, alphaLassoLatch), 0, true);
    SyncEditorPanels(program);
    EXPECT_LT(state, 0);
    ASSERT_NE(TopDialog(), nullptr);
    (void)LeaveDialogs(LeaveBy::Ok);
    EXPECT_GE(state, 0);
    EXPECT_NE(Mesh(object).faces[0].nt, shared);
    SyncEditorPanels(program);
    EXPECT_TRUE(IsLatched(ItemOf(program, paintingTitle, alphaLassoLatch), 0));
}

TEST_F(EditorPanels, LatchesOfModesExcludeEachOther) {
    Build();
    const ImpostorModes& modes = program.shares.Get<ImpostorModes>();
    const auto latch = [&](int row, int part) {
        SetButtonPressed(ItemOf(program, modesTitle, row), part, true);
        SyncEditorPanels(program);
    };
    latch(4, 3);
    EXPECT_EQ(modes.impostorTextureMode, ImpostorMode::Inflate);
    latch(9, 3);
    EXPECT_EQ(modes.patchMode, 0);
    EXPECT_EQ(program.statusTip.statusTipText, "NEEDS SILLY IMPOSTORS");
    latch(7, 3);
    latch(7, 1);
    EXPECT_EQ(modes.cutMode, 1);
    EXPECT_FALSE(IsLatched(ItemOf(program, modesTitle, 7), 3));

    // "Segment Pose" ends with the mode that it belongs to.
    for (const bool isPasting : {true, false}) {
        CurrentEditor(program).modes.poseAddedMode = isPasting;
        latch(26, 0);
        EXPECT_EQ(modes.segmentPoseMode, isPasting ? 1 : 0);
    }
}

TEST_F(EditorPanels, ToolsHaveTheirOwnKeysAndTexts) {
    Build();
    const PanelTexts& texts = program.shares.Get<PanelTexts>();
    const auto firstKey = [&] {
        SyncEditorPanels(program);
        return texts.shortcutLines[0];
    };
    const std::string general = firstKey();
    EditorModes& modes = CurrentEditor(program).modes;
    for (bool* mode : {&Scene().lightEditMode, &Scene().vegetalEditMode, &modes.shapeSelectMode,
                       &modes.poseVegetalMode, &modes.commandLineOpen}) {
        const ScopedValue on(*mode, true);
        EXPECT_NE(firstKey(), general);
    }

    Scene().lightEditMode = true;
    Scene().lightCount = 1;
    Scene().lights[0].fixed.range = 7;
    Scene().selectedLightIndex = 0;
    Panel(contextualTitle).open = true;
    SyncEditorPanels(program);
    EXPECT_TRUE(texts.contextualInfoText.find("Range=7.000") != std::string::npos)
        << texts.contextualInfoText;
}

// A game's script may give them another size, which isn't the project's.
TEST_F(EditorPanels, PointsHaveTheSizeOfTheSlider) {
    Build();
    PanelItem& slider = ItemOf(program, optionsViewerTitle, 100);
    slider.value = 400;
    slider.changed = true;
    SyncEditorPanels(program);
    EXPECT_EQ(Scene().pointCloudSize, 400);
    EXPECT_TRUE(CurrentSession(program).project.hasChanges);
    CurrentSession(program).game->gameRunActive = true;
    Scene().pointCloudSize = 7;
    SyncEditorPanels(program);
    EXPECT_EQ(Scene().pointCloudSize, 7);
    EXPECT_EQ(slider.value, 400);
    CurrentSession(program).game->gameRunActive = false;
}

TEST_F(EditorPanels, TheActionListIsDraggedAndClosed) {
    program.layout = {.screenWidth = 1000, .screenHeight = 800, .viewportWidth = 700};
    bool& isShown = CurrentEditor(program).modes.actionListShown = true;
    const FloatingWindows& windows = program.shares.Get<FloatingWindows>();
    const auto frame = [&](int x, int y, bool pressed) {
        program.input = {.mouseX = x, .mouseY = y, .mouseButtons = {pressed}, .pressed = {pressed}};
        BeginFrame(program.device);
        DrawFloatingWindows(program);
        PresentFrame(program.device);
    };
    frame(0, 799, false);
    const Vec2 first = windows.positions[actionListWindow];
    EXPECT_GT(first.x, 400) << "beside the windows that open at the left";
    const int x = static_cast<int>(first.x), title = static_cast<int>(first.y) - 10;
    frame(x + 20, title, true);
    frame(x - 80, title, false);
    EXPECT_EQ(windows.positions[actionListWindow].x, first.x - 100);
    frame(x + 85, title, true); // the body is 190 pixels wide
    frame(x + 85, title, false);
    EXPECT_FALSE(isShown);
    EXPECT_EQ(windows.floatingWindowOrder.front(), noFloatingWindow);
}

TEST_F(EditorPanels, ColoursFitBesideEnlargedPanels) {
    program.settings.rightPanelScale = 2;
    program.layout = {.screenWidth = 1024, .screenHeight = 523, .viewportWidth = 424};
    EXPECT_LT(PaintWindowSize(program).x, 424);
    program.layout.viewportWidth = 1300;
    EXPECT_EQ(PaintWindowSize(program).x, 700) << "as large as the panels' texts";
}

TEST_F(EditorPanels, TheInformationOnAnObjectNamesItsLightsAndRoom) {
    MakeCurrent(Scene(), {true, 0});
    Object3D& mesh = Mesh({true, 0});
    mesh.worldIndex = WorldObjectCount(Scene());
    mesh.lightSlots = {daylightNumber, 3};
    EXPECT_NE(BuildObjectInfoText(Scene()).text.find("\nTag:(NO REFERENCE) [DAYLIGHT,LIGHT3]\n"),
              std::string::npos);
    Scene().selectedObjectIndex[0] = -1;
    EXPECT_EQ(BuildObjectInfoText(Scene()).name, "(null)");
}

TEST_F(EditorPanels, WaysToSculptExcludeEachOther) {
    constexpr int slideLatch = 35, twistLatch = 42, symmetryRow = 33;
    Build();
    const SculptBrushState& brush = program.shares.Get<SculptBrushState>();
    SetButtonPressed(ItemOf(program, paintingTitle, twistLatch), 0, true);
    SyncEditorPanels(program);
    EXPECT_TRUE(brush.twist && brush.joinedFaces);
    SetButtonPressed(ItemOf(program, paintingTitle, slideLatch), 0, true);
    SetButtonPressed(ItemOf(program, paintingTitle, symmetryRow), 3, true);
    SyncEditorPanels(program);
    EXPECT_TRUE(brush.slideMode && !brush.twist);
    EXPECT_EQ(brush.symmetry, 3);
    Panel(paintingTitle).click(program, PanelButtonCode(46, 2));
    EXPECT_NEAR(brush.force, 0.01f, 1e-6f);
}

TEST_F(EditorPanels, TheTextureStripGlidesByTheWheelAndByADrag) {
    const TextureStrip& strip = program.shares.Get<TextureStrip>();
    program.layout.textureStripShown = true;
    program.input.cursorRegion = CursorRegion::TextureStrip;
    program.input.wheelStep = 1;
    for (int i = 0; i < 100; i++) {
        ScrollTextureStrip(program);
    }
    EXPECT_NEAR(strip.textureStripOffset, -150, 2);
    program.input.mouseButtons[rightButton] = true;
    program.input.mouseX += 10;
    for (int i = 0; i < 100; i++) {
        ScrollTextureStrip(program);
    }
    EXPECT_NEAR(strip.textureStripOffset, -100, 3);

    program.input.mouseButtons[rightButton] = false;
    for (const bool opensMenu : {false, true}) { // after the drag, and after a click
        program.input.released[rightButton] = true;
        ScrollTextureStrip(program);
        EXPECT_EQ(program.input.released[rightButton], opensMenu);
    }
}

TEST_F(EditorPanels, TheTextureGalleryShowsEachSceneFromItsOwnTable) {
    const std::shared_ptr<TextureManager> own = program.device.textures;
    SecondaryScene& secondary = InitSecondaryScene(CurrentSession(program), 0);
    secondary.scene = std::make_shared<SceneRecord>();
    secondary.textureTable = std::make_shared<TextureManager>();
    secondary.textureTable->slots.resize(textureTableSize);
    {
        const SceneTablesScope tables(program.device, secondary);
        InitEditorDefaults(*secondary.scene, program.device);
        ImageBuffer green;
        ASSERT_TRUE(CreateImage(green, 512, 512));
        for (size_t i = 0; i < green.pixels.size(); i += 4) {
            green.pixels[i + 1] = green.pixels[i + 3] = 255;
        }
        ASSERT_TRUE(TextureImageSet(*secondary.scene, 3, green, {}));
    }
    ToggleTextureGallery(program);
    BeginFrame(program.device);
    DrawTextureGallery(program);
    EXPECT_EQ(program.device.textures, own);
    ImageBuffer screen;
    ASSERT_TRUE(ReadBackBuffer(program.device, screen));
    int greenPixels = 0;
    for (size_t i = 0; i < screen.pixels.size(); i += 4) {
        greenPixels += screen.pixels[i] == 0 && screen.pixels[i + 1] == 255 ? 1 : 0;
    }
    EXPECT_EQ(greenPixels, 20 * 20);
}
