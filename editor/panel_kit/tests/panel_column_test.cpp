#include "editor/panel_kit/panel_column.h"

#include "editor/panel_kit/panel_dispatch.h"
#include "editor/projects/scene_tabs.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"
#include "platform/ui/tests/window_test.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class PanelColumnTest : public WindowTest {
protected:
    static constexpr int width = 640, height = 900;

    void SetUp() override {
        program.folders.program = program.device.options.programFolder = ShippedFolder();
        program.device.options.gpu.softwareDriver = true;
        CreateScene(program);
        ASSERT_TRUE(CreateOrResizeDevice(program.device, width, height));
        program.layout = {width, height, width, height};
        program.input.cursorRegion = CursorRegion::PanelColumn;
        SetPanelTitle(panel, "Bones Edit",
                      [this](EditorProgram&, int code) { codes.push_back(code); });
        panel.open = true;
        panel.openProgress = noPanelAnimation;
    }

    void Frames(int count = 1) {
        for (int i = 0; i < count; i++) {
            BeginFrame(program.device);
            UpdatePanels(program);
            EndInputFrame(program.input);
        }
    }

    PanelLayout Layout() {
        return LayOutPanel(panel, CurrentPanelMetrics(program), column.panelScrollY,
                           program.shares.Get<Canvas>());
    }

    void PointAt(const PixelBox& box, float share = 0.5f) {
        program.input.mouseX = static_cast<int>(box.x + box.width * share);
        program.input.mouseY = static_cast<int>(box.y + box.height / 2);
    }

    void Hold(int frames) {
        program.input.pressed[leftButton] = program.input.mouseButtons[leftButton] = true;
        Frames(frames);
    }

    void Click(int frames = 1) {
        Hold(frames);
        program.input.mouseButtons[leftButton] = false;
        Frames();
    }

    RgbColour ColourAt(float x, float y) {
        ImageBuffer picture;
        EXPECT_TRUE(ReadBackBuffer(program.device, picture));
        const uint8_t* pixel =
            &picture.pixels[4 * (static_cast<int>(y) * width + static_cast<int>(x))];
        return {pixel[0], pixel[1], pixel[2]};
    }

    EditorProgram program;
    EditorPanel& panel = NewPanel(Panels(program));
    PanelColumn& column = program.shares.Get<PanelColumn>();
    std::vector<int> codes;
};

TEST_F(PanelColumnTest, EachDrawnButtonGivesItsOwnCodeAtEveryZoom) {
    AddPanelItem(panel, "A text of\nthree\nlines", PROP_TEXTBLOCK);
    AddPanelItem(panel, "Smooth Attrib Posed;Posed Selected;Posed Half", PROP_3BUTTONS).id = 143;
    AddPanelItem(panel, "Size+;Size-", PROP_2BUTTONS).icons = {"size+.png", "size-.png"};
    AddPanelItem(panel, "Reset", PROP_BUTTON);
    AddPanelItem(panel, "Off;On", PROP_SWITCH);
    AddPanelItemMasked(panel, "Needs an object", PROP_BUTTON, PANEL_OBJ);
    for (const float zoom : {1.0f, 1.5f, 2.0f}) {
        SCOPED_TRACE(zoom);
        program.settings.rightPanelScale = zoom;
        codes.clear();
        for (const PanelRow& row : Layout().rows) {
            for (const PanelPart& part : row.parts) {
                PointAt(part.box);
                const size_t before = codes.size();
                Click();
                const RgbColour expected =
                    codes.size() > before ? RgbColour{255, 153, 153} : RgbColour{166, 166, 166};
                EXPECT_EQ(ColourAt(part.box.x + 12, part.box.y + 2), expected) << part.text;
            }
        }
        EXPECT_THAT(codes, ElementsAre(36609, 36610, 36611, 513, 514, 768, 1024));
    }
}

TEST_F(PanelColumnTest, OnlyAPressClicksAndOnlySteppersRepeat) {
    PanelItem& button = AddPanelItem(panel, "Apply", PROP_BUTTON);
    PointAt(Layout().rows[0].parts[0].box);
    program.input.mouseButtons[leftButton] = true;
    Frames(2);
    EXPECT_THAT(codes, IsEmpty()) << "a drag from the 3D view";
    Click(40);
    EXPECT_EQ(codes.size(), 1U);
    button.repeats = true;
    Click(40);
    EXPECT_EQ(codes.size(), 4U);

    program.input.cursorRegion = CursorRegion::Viewport;
    Frames(10);
    EXPECT_EQ(button.value, buttonReleased);
    EXPECT_FALSE(column.isMoving) << "a column at rest asks for no frames";

    program.input.cursorRegion = CursorRegion::PanelColumn;
    program.workerDone = false;
    Click();
    EXPECT_EQ(codes.size(), 4U) << "locked during long work";
    program.workerDone = true;

    button.kind = PROP_BUTTON_CHECK;
    Click(30);
    EXPECT_EQ(button.value, buttonPressed);
    Click();
    EXPECT_EQ(button.value, buttonHovered);
}

TEST_F(PanelColumnTest, SlidersAreDraggedSteppedAndSentToTheirEnds) {
    PanelItem& slider = AddPanelValueItem(panel, "Ang", PROP_SLIDER, 90, -20, 100, 0);
    const PixelBox track = Layout().rows[0].parts[0].box;
    PointAt(SliderKnob(slider, track), 0.8f);
    Click();
    EXPECT_EQ(slider.value, 91);
    EXPECT_TRUE(slider.changed);

    PointAt(track);
    Hold(1);
    EXPECT_NEAR(slider.value, 40, 1);
    program.input.mouseX = program.input.mouseY = 0;
    program.input.cursorRegion = CursorRegion::Viewport;
    Frames();
    EXPECT_EQ(slider.value, -20);

    program.input.cursorRegion = CursorRegion::PanelColumn;
    PointAt(track, 0.6f);
    Click();
    program.input.doubleClicked = true;
    Click();
    EXPECT_EQ(slider.value, 100);

    slider.param1 = slider.param2 = 0;
    Click();
    EXPECT_EQ(slider.value, 0);
}

TEST_F(PanelColumnTest, AHeldKnobStepsToThePointerAndRests) {
    PanelItem& slider = AddPanelValueItem(panel, "Ang", PROP_SLIDER, 40, -20, 100, 0);
    PointAt(SliderKnob(slider, Layout().rows[0].parts[0].box), 0.9f);
    Hold(150);
    const int reached = slider.value;
    EXPECT_GT(reached, 41);
    Frames(11);
    EXPECT_EQ(slider.value, reached);
}

TEST_F(PanelColumnTest, TitleBarTabAndWheel) {
    for (int i = 0; i < 12; i++) {
        AddPanelItemMasked(panel, "Section", PROP_CSTEXT, i % 5 == 0 ? PANEL_TABSTOP : PANEL_VOID);
    }
    for (const float scroll : {30.0f - 5 * 19, 30.0f - 10 * 19, 30.0f - 10 * 19}) {
        Keys(program).keyStates[Key::Tab] = 1;
        Frames();
        EXPECT_EQ(column.panelScrollY, scroll);
    }
    program.input.wheelStep = -5;
    Frames(20);
    EXPECT_EQ(column.panelScrollY, highestPanelScroll);

    PointAt(Layout().titleBar);
    Click(10);
    EXPECT_FALSE(panel.open);
    EXPECT_THAT(Layout().rows, IsEmpty());
}

// The second press of a double click would meet a button that has come under the pointer.
TEST_F(PanelColumnTest, AnOpenedPanelScrollsIntoView) {
    for (int i = 0; i < 30; i++) {
        AddPanelItem(panel, "Above", PROP_TEXT);
    }
    EditorPanel& lower = NewPanel(Panels(program));
    SetPanelTitle(lower, "Lower", [this](EditorProgram&, int code) { codes.push_back(code); });
    for (int i = 0; i < 30; i++) {
        AddPanelItem(lower, "Button", PROP_BUTTON);
    }
    Frames();
    const auto layout = [&] {
        return LayOutPanel(lower, CurrentPanelMetrics(program), lower.top,
                           program.shares.Get<Canvas>());
    };
    PointAt(layout().titleBar);
    Click();
    program.input.doubleClicked = true;
    Click(20);
    EXPECT_TRUE(lower.open);
    EXPECT_THAT(codes, IsEmpty());
    EXPECT_LE(layout().bottom, height);
}

TEST_F(PanelColumnTest, ScrollingStopsAtTheColumnsEnd) {
    const auto scrollDown = [this] {
        program.input.wheelStep = 30;
        Frames(60);
        return column.panelScrollY;
    };
    EXPECT_EQ(scrollDown(), highestPanelScroll) << "all of it is seen";
    for (int i = 0; i < 80; i++) {
        AddPanelItem(panel, "Text", PROP_TEXT);
    }
    EXPECT_LT(scrollDown(), -500);
    EXPECT_EQ(Layout().bottom, height);
    panel.open = false;
    Frames();
    EXPECT_EQ(column.panelScrollY, highestPanelScroll);
}

TEST_F(PanelColumnTest, AScriptRunsForEachMarkedObject) {
    SceneRecord& scene = CurrentScene(program);
    for (int i = 0; i < 3; i++) {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, 1, 1, 1);
        StateOf(scene, AddNewObject(scene, true, std::move(box)).value()).selected = i != 1;
    }
    scene.multiSelectMode = true;
    scene.selectedObjectIndex[0] = 1;
    EXPECT_EQ(PanelContext(program, {}), PANEL_ALWAYS | PANEL_EDITING | PANEL_OBJ | PANEL_ADDED);
    EXPECT_EQ(PanelContext(program, {.moduleRuns = true}), PANEL_ALWAYS);

    panel.scriptPanel = true;
    panel.scriptLoop = [&](int command, int param) {
        codes.insert(codes.end(), {scene.selectedObjectIndex[0], command, param});
    };
    PanelButtonDispatch(program, panel, PanelButtonCode(300, 2));
    EXPECT_THAT(codes, ElementsAre(0, 300, 2, 2, 300, 2));
    EXPECT_EQ(scene.selectedObjectIndex[0], 1);
}

} // namespace
