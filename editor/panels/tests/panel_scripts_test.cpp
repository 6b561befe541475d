#include "editor/panels/panel_scripts.h"

#include "editor/panel_kit/panel_dispatch.h"
#include "editor/panel_kit/panels.h"
#include "editor/panels/public_parameters.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/tests/editor_fixture.h"
#include "engine/edit/core/targets.h"
#include "engine/game/project_scripts.h"

namespace {

using PanelScriptsTest = EditorTest;

TEST_F(PanelScriptsTest, ButtonsRunLoop) {
    StartWithSample();
    MakeCurrent(Scene(), Sample::crate);
    Mesh(Sample::crate).objectText.clear();
    AddPanelScript(program,
                   R"(
        void OPEN() {
            init("Tags )"
                   "\xE9"
                   R"(");
            add("Tag", PROP_BUTTON, PANEL_ADDED);
            add("Size", PROP_SLIDER, 3, 1, 9, 7);
            add("Cube;Upside down", PROP_2BUTTONS, PANEL_VOID);
        }
        void LOOP() {
            if (COMMAND == 0) { AddAddedString("A"); AddAddedString("B"); }
            if (COMMAND == 2) { if (PARAM == 1) {
                modify(1, 5, getValue(1, 1), getValue(1, 2), getValue(1, 3)); SendMessage(40086);
            } }
            if (COMMAND == 2) { if (PARAM == 0) {
                newCube(1, 1, 1); GenScriptClean(); GenScriptAdd("ALIGNX"); GenScriptDo();
            } }
            ok();
        }
        void CLOSE() {})",
                   "tags.panel");
    EditorPanel& panel = Panels(program).back();
    EXPECT_EQ(panel.title, "Tags \u00e9");
    PanelButtonDispatch(program, panel, PanelButtonCode(0));
    EXPECT_EQ(Mesh(Sample::crate).objectText, "A\r\n\r\nB");
    PanelButtonDispatch(program, panel, PanelButtonCode(2, 2));
    const PanelItem& slider = *FindPanelItem(panel, 1);
    EXPECT_EQ(std::tuple(slider.value, slider.param1, slider.param2, slider.param3),
              std::tuple(5, 1, 9, 7));
    ASSERT_EQ(program.postedCommands.size(), 1U);
    EXPECT_EQ(program.postedCommands.front().id, 40086);
    PanelButtonDispatch(program, panel, PanelButtonCode(2, 1));
    EXPECT_EQ(TakeMessages(), "");
}

TEST_F(PanelScriptsTest, ErrorsStandInThePanel) {
    StartWithSample();
    AddPanelScript(program, "void OPEN() { nothing(); } void LOOP() {} void CLOSE() {}", "a.panel");
    const EditorPanel& panel = Panels(program).back();
    EXPECT_EQ(panel.title, "a.panel");
    ASSERT_FALSE(panel.items.empty());
    EXPECT_NE(panel.items[0].label.Text().find("nothing"), std::string::npos);
}

TEST_F(PanelScriptsTest, PublishedValuesBecomeLinesOfScript) {
    StartWithSample();
    Scene().scripts[0] =
        "int lives; float speed; vector place;\n"
        "void OPEN() { lives = 3; speed = 1.5; place.Init(1, 2, 3);\n"
        "setPublicInt(\"lives\"); setPublicFloat(\"speed\"); "
        "setPublicVector(\"place\"); }\nvoid LOOP() {}\nvoid CLOSE() {}";
    for (WorldObjectState& state : Scene().worldStates) {
        state.boneList.reset(); // games refuse temporary nodes
    }
    ASSERT_TRUE(CompileProjectScript(CurrentSession(program), compileAllScripts));
    DoPlayGame(program);
    EXPECT_EQ(TakeMessages(), "");
    EXPECT_EQ(PublicParametersAsScript(program),
              "\tlives=3;\n\tspeed=1.500000;\n\tplace.Init(1.000000,2.000000,3.000000);\n");
    StopGame(program);
    EXPECT_EQ(PublicParametersAsScript(program), "");
}

} // namespace
