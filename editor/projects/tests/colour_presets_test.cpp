#include "editor/state/colour_presets.h"

#include <gtest/gtest.h>

#include "editor/projects/scene_tabs.h"
#include "editor/state/editor_program.h"
#include "engine/scene/secondary_scene.h"
#include "platform/files/files.h"

namespace {

struct ColourPresetsTest : ::testing::Test {
    ColourPresetsTest() {
        program.folders.settings = folder.Path();
        CreateScene(program);
        InitColourPresets(program);
        lighting = CurrentSession(program).scenes->mainScene.get();
    }
    std::string ReadFile() { return ReadTextFile(file).value_or("none"); }

    const TemporaryFolder folder{testing::TempDir()};
    const std::string file = JoinPath(folder.Path(), "color_vector_presets.cfg");
    EditorProgram program;
    SceneLighting* lighting;
};

} // namespace

TEST_F(ColourPresetsTest, AreStoredAndAppliedAgain) {
    const LightingPreset atStart = LightingOf(*lighting);
    lighting->ambient = {12.5f, -0.25f, 0.00004f, 0.5f};
    lighting->lightDirection = {0, 1, 0};
    SaveColourPreset(program, 1);
    EXPECT_NE(ReadFile().find("PRESET2\nAMBIENT 12.5000 -0.2500 0.0000\nINTERIOR 0.1000"),
              std::string::npos)
        << ReadFile();

    ApplyColourPreset(program, colourPresetAtStart, true);
    EXPECT_EQ(LightingOf(*lighting), atStart);
    program.colourPresets = {};
    ApplyColourPreset(program, 1, false);
    EXPECT_EQ(lighting->ambient.x, 12.5f);
    EXPECT_EQ(lighting->lightDirection, atStart.lightDirection);
    ApplyColourPreset(program, 1, true);
    EXPECT_EQ(lighting->lightDirection, (Vec3{0, 1, 0}));
    ApplyColourPreset(program, 4, true);
    EXPECT_EQ(lighting->ambient.x, 12.5f);
}

// Words count by their place, and what is missing or no number stays.
TEST_F(ColourPresetsTest, ReadsFilesOfOthers) {
    ASSERT_TRUE(SaveTextFile(file, "one a 1 2 3 b 4 x 6\r\nc 7 8 9\td 0 1 0 two a 0.5"));
    program.colourPresets = {};
    program.colourPresets[0].ambient2.y = 5;
    program.colourPresets[1].ambient.y = 7;
    ASSERT_TRUE(ReadColourPresets(program.colourPresets, folder.Path()));
    const LightingPreset& first = program.colourPresets[0];
    EXPECT_EQ(first.ambient, (Vec4{1, 2, 3, 0}));
    EXPECT_EQ(first.ambient2, (Vec4{4, 5, 6, 0}));
    EXPECT_EQ(first.lightDirection, (Vec3{0, 1, 0}));
    EXPECT_EQ(program.colourPresets[1].ambient, (Vec4{0.5f, 7, 0, 0}));
}
