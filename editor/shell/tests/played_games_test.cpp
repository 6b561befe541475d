#include "editor/commands/tests/command_fixture.h"
#include "editor/history/typed_lines.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/panels/item_tables.h"
#include "editor/panels/panel_parts.h"
#include "editor/panels/public_parameters.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/game_pointer.h"
#include "editor/projects/scene_baking.h"
#include "editor/projects/scene_tabs.h"
#include "editor/shell/editor_frame.h"
#include "editor/shell/window_input.h"
#include "editor/state/active_modes.h"
#include "engine/animation/skeleton.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/screen_points.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_textures.h"
#include "engine/script/context.h"
#include "engine/session/game_run.h"

namespace {

constexpr const char* setQuadEffect =
    "createShaderFromStringQuads(0, \"[DEFINES] MATRIX PROJ; [TECHNIQUE] Plain [PASS0] "
    "[POSITION] oPos = iPos *4 PROJ; [DIFFUSE] oDiffuse = iDiffuse; [SHADER] Out = Diffuse; "
    "[END]\"); setQuadShader(0);";

// Games in whole frames of the editor, with its keys.
class PlayedGames : public CommandTest {
protected:
    void Frame(int width = 640, int height = 480) {
        ASSERT_TRUE(DrawEditorFrame(program, width, height));
    }
    void PressPlay() {
        constexpr int playKey = Key::F1 + 2;
        for (const bool down : {true, false}) {
            const KeyEvent event = {.key = playKey, .down = down};
            TakeKeyEvent(program, event);
        }
        Frame();
    }
    // With this in its OPEN and its LOOP.
    void Play(const std::string& open, const std::string& loop = "") {
        Scene().scripts[0] =
            "void OPEN() { " + open + " }\nvoid LOOP() { " + loop + " }\nvoid CLOSE() {}\n";
        PressPlay();
    }
    bool IsPlaying() { return InAnyMode(program, Mode::Game); }
    std::vector<uint8_t> Picture() {
        ImageBuffer picture;
        EXPECT_TRUE(ReadBackBuffer(program.device, picture));
        return picture.pixels;
    }

    // Returns the new object.
    Object3D& Build(const std::vector<std::string>& lines) {
        for (const std::string& line : lines) {
            ExecuteCommandLine(program, line);
            FinishCommands();
        }
        return ObjectOf(Scene(), *CurrentObject(Scene()));
    }
    void CalculateLight() {
        StartBakingLight(program, -1, [&](bool) { PlaceBakedLight(program); });
        while (IsBakingLight(program)) {
            HandleWaitingEvents();
        }
        EXPECT_TRUE(ShowBakedLight(program));
    }
};

} // namespace

TEST_F(PlayedGames, PanelsStayAsTheirAuthorHasThem) {
    constexpr int distanceSlider = 1, chosen = 500;
    AddEditorPanels(program);
    ASSERT_TRUE(CreateScene(program));
    Frame();
    PanelItem& slider = ItemOf(program, animationTitle, distanceSlider);
    slider.value = chosen;
    slider.changed = true;
    Frame();
    Frame();
    EXPECT_EQ(program.device.projectionDistance, chosen);
    const PlayOptions& options = CurrentSession(program).game->options;
    ASSERT_TRUE(options.showEnvironment);
    Play("setParam(1, 0);");
    EXPECT_FALSE(options.showEnvironment);
    PressPlay();
    EXPECT_TRUE(options.showEnvironment);

    ShowSceneTab(program, 1);
    Frame();
    EXPECT_NE(program.device.projectionDistance, chosen);
    ShowSceneTab(program, 0);
    Frame();
    EXPECT_EQ(program.device.projectionDistance, chosen);
}

// A slow frame has shown the tab and heard the key.
TEST_F(PlayedGames, LookTheSameInATabThatWasNeverDrawn) {
    Frame();
    const float usual = program.device.projectionDistance;
    Play("setFov(30);");
    ASSERT_NE(program.device.projectionDistance, usual);
    ASSERT_TRUE(CreateScene(program));
    ShowSceneTab(program, 1);
    PressPlay();
    ASSERT_TRUE(IsPlaying());
    EXPECT_EQ(program.device.projectionDistance, usual);
}

TEST_F(PlayedGames, TabsKeepTheirViews) {
    const float& distance = program.device.projectionDistance;
    ASSERT_TRUE(CreateScene(program));
    Play("setFov(30);", "Quad(0, 50, 50, 40, 40, 0, 0, 1, 1);");
    ASSERT_TRUE(IsPlaying()) << TakeMessages();
    const float chosen = distance;
    Frame();
    const std::vector<uint8_t> picture = Picture();
    ShowSceneTab(program, 1);
    Frame();
    EXPECT_NE(distance, chosen);
    Play(setQuadEffect,
         "setFov(15); setNearFar(1, 2); setRenderTarget(SECONDARY4, LOWQUALITY); setCullOFF();"
         "renderSetReflectionPlane(0, 1, 0, 3, 1);");
    ASSERT_TRUE(IsPlaying()) << TakeMessages();
    ShowSceneTab(program, 0);
    for (int i = 0; i < 3; i++) {
        Frame();
        EXPECT_EQ(distance, chosen);
        EXPECT_EQ(Picture(), picture);
    }

    Frame(1280, 960);
    EXPECT_FLOAT_EQ(distance, 2 * chosen);
    ShowSceneTab(program, 1);
    PressPlay();
    ShowSceneTab(program, 0);
    PressPlay();
    EXPECT_FALSE(IsPlaying());
}

// Those of the background and of the interface are the editor's.
TEST_F(PlayedGames, ChooseAnEffectForTheirOwnQuads) {
    Frame();
    Play("");
    Frame();
    const std::vector<uint8_t> picture = Picture();
    PressPlay();
    Play(setQuadEffect);
    ASSERT_TRUE(IsPlaying()) << TakeMessages();
    Frame();
    EXPECT_EQ(Picture(), picture);
    PressPlay();
}

// They steer on from the middle of the view, wherever the user has left the pointer.
TEST_F(PlayedGames, LeaveThePointerToWhatLiesOverThem) {
    const int32_t& seen = NamedInt(CurrentSession(program).script->names, "MESSAGE_ID");
    struct Case {
        const char* name;
        std::function<void()> toggle;
    };
    const auto toggleValues = [&] {
        for (const bool down : {true, false}) {
            for (const int key : {int{Key::LeftCtrl}, int{Key::LeftShift}, int{Key::Space}}) {
                TakeKeyEvent(program, {.key = key, .down = down});
            }
        }
    };
    ASSERT_TRUE(CreateScene(program));
    const auto changeTab = [&] { ShowSceneTab(program, 1 - program.tabs.current); };
    bool& codeEditorOpen = CurrentEditor(program).modes.codeEditorOpen;
    for (const Case& c : {Case{"tuned values", toggleValues},
                          Case{"code editor", [&] { codeEditorOpen = !codeEditorOpen; }},
                          Case{"another tab", changeTab}}) {
        SCOPED_TRACE(c.name);
        Play("", "MESSAGE_ID = xMouse(); mouseCenter();");
        Frame();
        Frame();
        const int middle = program.input.mouseX;
        EXPECT_EQ(seen, middle);
        for (const bool isCovered : {true, false}) {
            c.toggle();
            program.input.mouseX = 50;
            Frame();
            EXPECT_EQ(seen, middle);
            EXPECT_EQ(program.input.mouseX, isCovered ? 50 : middle);
        }
        PressPlay();
    }
}

TEST_F(PlayedGames, GetNoClicksOnTunedValues) {
    const int32_t& clicks = NamedInt(CurrentSession(program).script->names, "MESSAGE_ID");
    Scene().scripts[0] =
        "int lives;\nvoid OPEN() { lives = 3; MESSAGE_ID = 0; setPublicInt(\"lives\"); }\n"
        "void LOOP() { MESSAGE_ID += mouseButton(0); }\nvoid CLOSE() {}\n";
    PressPlay();
    TogglePublicParameters(program, false);
    Frame();
    const PixelBox values = RunShare<GamePointer>(CurrentSession(program)).tunedValues;
    for (const bool isOverValues : {true, false}) {
        const float y = values.y + values.height + (isOverValues ? -10 : 50);
        for (const MouseAction action : {MouseAction::Press, MouseAction::Release}) {
            TakeMouseEvent(
                program,
                {.action = action, .x = static_cast<int>(values.x) + 30, .y = static_cast<int>(y)});
            Frame();
        }
        EXPECT_EQ(clicks == 0, isOverValues);
    }
    PressPlay();
}

TEST_F(PlayedGames, TheWheelReachesAllTunedValues) {
    std::string globals, open;
    for (int i = 0; i < 60; i++) {
        const std::string name = "lives" + std::to_string(i);
        globals += "int " + name + ";\n";
        open += "setPublicInt(\"" + name + "\");";
    }
    const int32_t& last = NamedInt(CurrentSession(program).script->names, "MESSAGE_ID");
    Scene().scripts[0] = globals + "void OPEN() {" + open +
                         "}\nvoid LOOP() { MESSAGE_ID = lives59; }\nvoid CLOSE() {}\n";
    PressPlay();
    TogglePublicParameters(program, false);
    Frame();
    const PixelBox& values = RunShare<GamePointer>(CurrentSession(program)).tunedValues;
    const auto send = [&](MouseAction action, float y) {
        TakeMouseEvent(program, {.action = action,
                                 .x = static_cast<int>(values.x + values.width) - 4,
                                 .y = static_cast<int>(values.y + values.height + y),
                                 .wheel = action == MouseAction::Wheel ? -50.0f : 0.0f});
        Frame();
    };
    send(MouseAction::Wheel, -20);
    constexpr float upperArrowOfLastRow = -33;
    send(MouseAction::Press, upperArrowOfLastRow);
    send(MouseAction::Release, upperArrowOfLastRow);
    EXPECT_EQ(last, 1);
    PressPlay();
}

TEST_F(PlayedGames, DontTurnWhenTheirWindowChangesOrWasLeft) {
    const int32_t& turned = NamedInt(CurrentSession(program).script->names, "MESSAGE_ID");
    Play("",
         "MESSAGE_ID = xMouse() - getScreenX() / 2 + yMouse() - getScreenY() / 2;"
         "mouseCenter();");
    for (const int width : {640, 640, 900, 700}) {
        Frame(width, width / 2);
        EXPECT_EQ(turned, 0) << width;
    }
    program.input.mouseX = 50;
    program.input.hasLeftWindow = true;
    Frame(700, 350);
    EXPECT_EQ(turned, 0) << "back from another window";
    PressPlay();
}

TEST_F(PlayedGames, GetTheFirstFunctionKey) {
    const int32_t& seen = NamedInt(CurrentSession(program).script->names, "MESSAGE_ID");
    Play("MESSAGE_ID = 0;", "MESSAGE_ID += pad(18);");
    const auto press = [&](CursorRegion pointer) {
        for (const bool down : {true, false}) {
            program.input.cursorRegion = pointer;
            TakeKeyEvent(program, {.key = Key::F1, .down = down});
            Frame();
        }
    };
    press(CursorRegion::Viewport);
    EXPECT_EQ(seen, 1);
    EXPECT_FALSE(program.layout.textureStripShown);
    press(CursorRegion::PanelColumn);
    EXPECT_TRUE(program.layout.textureStripShown);
    PressPlay();
}

TEST_F(PlayedGames, ScrollTheirListsInPlaceOfTheView) {
    Play(
        "initWindowing(1023, 2, \"tahoma.ttf\"); newDialog(\"a\", 20, 60, 200, 200);"
        "newListBox(0, 1, 0, 10, 10, 180, 150);",
        "drawAndManageWindowing();");
    ASSERT_TRUE(IsPlaying()) << TakeMessages();
    const float& distance = Scene().orbitAngles.distance;
    const float before = distance;
    for (const auto& [x, isOverList] : {std::pair{100, true}, {300, false}}) {
        TakeMouseEvent(program, {.action = MouseAction::Wheel, .x = x, .y = 200, .wheel = -0.5f});
        Frame();
        Frame();
        EXPECT_EQ(distance == before, isOverList);
    }
    PressPlay();
}

// Whatever was compiled last.
TEST_F(PlayedGames, RunTheScriptAsItIs) {
    const int32_t& told = NamedInt(CurrentSession(program).script->names, "MESSAGE_ID");
    Play("MESSAGE_ID = 7;");
    EXPECT_EQ(told, 7);
    PressPlay();
    Play("MESSAGE_ID = 8;");
    EXPECT_EQ(told, 8);
    PressPlay();

    for (int i = 0; i < 2; i++) {
        Play("", "walk();");
        EXPECT_FALSE(IsPlaying());
        EXPECT_EQ(TakeMessages(), "Error(s) in script.");
        Frame();
        EXPECT_EQ(CurrentEditor(program).scriptErrors.firstErrorLine, 2);
    }
    Scene().scripts[0].clear();
    PressPlay();
    EXPECT_TRUE(IsPlaying());
    EXPECT_EQ(CurrentSession(program).game->scripts.programs[0], nullptr);
    EXPECT_EQ(TakeMessages(), "");
}

// What they add to the finished scene isn't hidden by a wall behind it, also after they have drawn
// into a picture of their own.
TEST_F(PlayedGames, DrawBeforeWallsAfterPicturesOfTheirOwn) {
    StartEmpty();
    Frame();
    Build({"ADD CUBE 20 20 1", "INVNORMALS"});
    struct Case {
        std::string back;
        bool hasWater; // which mirrors what is added, before the scene is drawn
    };
    for (const auto& [back, hasWater] :
         {Case{"setRenderTarget(PRIMARY, 0);", false}, Case{"restoreRenderTarget();", false},
          Case{"restoreRenderTarget();", true}}) {
        SCOPED_TRACE(back + (hasWater ? " with water" : ""));
        if (hasWater) {
            Object3D& pond = Build({"ADD CUBE 12 1 8", "SET EXTERIOR"});
            pond.y = 3;
            pond.z = -5;
            for (ObjectFace& face : pond.faces) {
                face.ref = 1;
            }
            pond.planes[0] = {0, 1, 0, -2.5f};
            pond.planeCount = 1;
            pond.planesRole = planesOfWater;
            pond.changed = true;
            Scene().superRender = true;
            Frame();
        }
        Play("setPostRenderFunction(\"Add\");",
             "setCamera(0, 0, -20); setTarget(0, 0, 0); } void Add() { vector a, b, c, d; "
             "setRenderTarget(SECONDARY4, 0); " +
                 back +
                 " setTexture(0, TEXTURE_WHITE); setCullOFF(); a.Init(-5, -5, -1); "
                 "b.Init(5, -5, -1); c.Init(5, 5, -1); d.Init(-5, 5, -1); "
                 "draw3DQuad(a, b, c, d, 0, 1, 0, 1); setCCW();");
        ASSERT_TRUE(IsPlaying()) << TakeMessages();
        Frame();
        const std::vector<uint8_t> picture = Picture();
        const size_t middle = size_t{4} * (640 * 240 + 320);
        EXPECT_GT(picture[middle + 1], picture[middle] + 100);
        EXPECT_EQ(Scene().reflectionPlaneIndex >= 0, hasWater);
        PressPlay();
    }
    // Another view, in which no water is seen, leaves it what it mirrors.
    program.device.renderTargetsEnabled = true;
    Play("setWaterEffect(1); setPostRenderFunction(\"Add\");",
         "setCamera(0, 0, -20); setTarget(0, 0, 0); } void Add() { vector eye, target; "
         "eye.Init(0, 0, -40); target.Init(0, 0, -80); setRenderTarget(SECONDARY5, 0); "
         "setViewForRendering(eye, target, 0); renderDrawScene(1); resetViewForRendering(); "
         "restoreRenderTarget();");
    ASSERT_TRUE(IsPlaying()) << TakeMessages();
    Frame();
    EXPECT_TRUE(CurrentSession(program).drawing->waterPictures.contains(Scene().waterSource));
}

// A ready-made sky or landscape is seen while one works, too, and objects stand in front of it.
TEST_F(PlayedGames, DrawWhatLiesBehindTheScene) {
    StartEmpty();
    Frame();
    Build({"ADD CUBE 4 4 1", "INVNORMALS", "SET EXTERIOR"});
    for (const bool isLit : {false, true}) {
        SCOPED_TRACE(isLit);
        Scene().superRender = isLit;
        Play("setPreRenderFunction(\"Behind\");",
             "setCamera(0, 0, -20); setTarget(0, 0, 0); } void Behind() { vector a, b, c, d; "
             "setTexture(0, TEXTURE_WHITE); setCullOFF(); a.Init(-9, -9, 5); b.Init(9, -9, 5); "
             "c.Init(9, 9, 5); d.Init(-9, 9, 5); draw3DQuad(a, b, c, d, 0, 1, 0, 1); setCCW();");
        ASSERT_TRUE(IsPlaying()) << TakeMessages();
        Frame();
        const std::vector<uint8_t> picture = Picture();
        const auto isGreen = [&](int x) {
            const size_t pixel = size_t{4} * (640 * 240 + x);
            return picture[pixel + 1] > picture[pixel] + 100;
        };
        EXPECT_FALSE(isGreen(320));
        EXPECT_TRUE(isGreen(260));
        PressPlay();
    }
}

// One of each kind stands under a lamp. Its light is the only one, but for that of the sun's row.
TEST_F(PlayedGames, LightAllKindsOfThings) {
    const std::vector<std::string> box = {"ADD CUBE 1 1 1", "INVNORMALS", "SET EXTERIOR"};
    StartEmpty();
    Frame();
    std::vector<uint8_t> black;
    for (int i = 0; i < 16 * 16; i++) {
        black.insert(black.end(), {0, 0, 0, 255});
    }
    ASSERT_TRUE(SetTextureSlotPixels(Scene(), 1, black, 16, 16));
    Build({"ADD GRID 20 20 4", "SET EXTERIOR", "TEXTURE 1"});
    std::vector<std::pair<std::string, float>> things; // and their x
    const auto put = [&](const std::string& name, const std::vector<std::string>& lines) {
        const float x = 1.5f * static_cast<float>(things.size()) - 3.75f;
        things.emplace_back(name, x);
        Build(lines);
        return &Build({"MOVETO " + std::to_string(x) + " -0.5 0"});
    };
    put("box", box);
    put("ball", {"ADD SPHERE 0.5 12"});
    Object3D* figure = put("figure", box);
    for (ObjectVertex& vertex : figure->vertices) {
        vertex.weights = {1, 0, 0, 0};
    }
    auto bones = std::make_unique<Skeleton>();
    InitBone(*bones, -1, 0);
    bones->root = 0;
    bones->skinned = 1;
    Scene().worldSkeletons.back() = std::move(bones);
    Object3D* morph = put("object with keys", box);
    morph->keys.resize(2);
    for (VertexKey& key : morph->keys) {
        for (const ObjectVertex& vertex : morph->vertices) {
            key.vertices.push_back({Position(vertex), vertex.normal});
        }
    }
    Object3D* cloud = put("cloud of points", box);
    cloud->vertices.clear();
    cloud->faces.clear();
    for (int i = 0; i < 1600; i++) {
        ObjectVertex& point = cloud->vertices.emplace_back();
        SetPosition(point, {0.025f * static_cast<float>(i % 40 - 20), -0.5f,
                            0.025f * static_cast<float>(i / 40 - 20)});
        SetVertexColour(point, {0.4f, 0.4f, 0.4f, 1});
    }
    put("added box", box);
    Build({"CONVERT TO ADDED"});
    RebuildObjectBuffersAll(Scene());
    SessionShare<ViewSwitches>(CurrentSession(program)).shadowsEnabled = 1;

    const auto playWith = [&](const std::string& draw, const std::string& loop = "") {
        Play("setPostRenderFunction(\"Lamp\");",
             "setCamera(0, -9, -6); setTarget(0, -1, 0); " + loop +
                 " } void Lamp() { vector p; vector c; vector d; p.y = -4; p.z = -1; "
                 "c.x = 1; c.y = 1; c.z = 1; d.y = 1; d.z = 0.01; " +
                 draw);
        ASSERT_TRUE(IsPlaying()) << TakeMessages();
        Frame();
    };
    struct Light {
        const char* name;
        const char* line; // typed before the light is calculated
        const char* draw; // by the script
    };
    for (const Light& light :
         {Light{"sun", "DAYLIGHT 1 1 1", ""},
          Light{"script", "DAYLIGHT 0 0 0", "drawLightWithRange(p, c, 0.2, 30, 1);"},
          Light{"spot", "", "drawSpotLightWithRange(p, c, 0.2, 30, d, 1);"},
          Light{"picture", "", "drawSpotMapWithRange(p, c, 0.2, 30, d, 1023, 1);"},
          Light{"lamp", "ADDLIGHT 0 POSITION -2 -4 -1 COLOR 1 1 1 AR 0.2 30", ""}}) {
        SCOPED_TRACE(light.name);
        Build({light.line});
        CalculateLight();
        playWith(light.draw);
        const std::vector<uint8_t> picture = Picture();
        for (const auto& [name, x] : things) {
            const ScreenPoint top = FindScreenPoint(program.device, {x, -1, 0}, {});
            int darkest = 255, brightest = 0;
            for (int i = 0; i < 25; i++) {
                const int column = static_cast<int>(top.x) + i % 5 - 2;
                const int row = static_cast<int>(top.y) + i / 5 - 2;
                const int red = picture[4 * (640 * row + column)];
                darkest = std::min(darkest, red);
                brightest = std::max(brightest, red);
            }
            const bool isLit = light.name != std::string("sun") || name != "ball"; // a room's thing
            EXPECT_EQ(darkest > 60, isLit) << name << " " << darkest;
            EXPECT_LT(brightest - darkest, 30) << name; // once by each light
        }
        PressPlay();

        // The view in which one works has its own light.
        RunCommand(CommandId::Rendering);
        playWith("");
        const std::vector<uint8_t> plain = Picture();
        PressPlay();
        playWith(light.draw, "Lamp();");
        EXPECT_EQ(Picture(), plain);
        PressPlay();
    }
}
