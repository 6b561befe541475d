#include "editor/projects/editor_start.h"

#include <gtest/gtest.h>

#include "editor/projects/scene_tab_bar.h"
#include "editor/projects/scene_tabs.h"
#include "editor/viewport/editor_buffers.h"
#include "engine/render/program_fonts.h"
#include "engine/scene/secondary_scene.h"
#include "platform/ui/application.h"

TEST(EditorStart, MainTargetIsLargerThanTheView) {
    struct Case {
        float needed;
        int side;
    };
    for (const Case& c : {Case{0, 1024}, Case{1000 * 1.2222222f, 1536}, Case{1023, 1024},
                          Case{1024, 1536}, Case{5026 * 1.2222222f, 6144}, Case{20000, 6144}}) {
        EXPECT_EQ(MainTargetSide(c.needed), c.side) << c.needed;
    }
}

TEST(EditorStart, DeviceHasItsTargetsAndPictures) {
    const Application application("Brackfen");
    EditorProgram program;
    program.folders = FindProgramFolders();
    std::string messages;
    program.device.options = {.programFolder = program.folders.program,
                              .cacheFolder = program.folders.cache,
                              .gpu = {.validation = true, .softwareDriver = true},
                              .onMessage = [&](std::string_view text) { messages += text; }};
    ASSERT_TRUE(InitEditor(program, 1000, 700)) << program.device.error;
    EXPECT_EQ(messages, "");
    struct Case {
        int id, width, height;
    };
    for (const Case& c : {Case{50038, 128, 128}, Case{50044, 1536, 1024}, Case{50045, 512, 512},
                          Case{50046, 2048, 2048}, Case{50058, 128, 128}}) {
        const RenderTarget& target = program.device.renderTargets[RenderTargetIndex(c.id)];
        EXPECT_NE(target.target, nullptr) << c.id;
        EXPECT_EQ(target.width, c.width) << c.id;
        EXPECT_EQ(target.height, c.height) << c.id;
    }
    EXPECT_NE(program.buffers->arrow, nullptr);
    EXPECT_TRUE(TextureExists(program.device, discTexture));
    EXPECT_EQ(program.device.projectionDistance, 400);
    EXPECT_EQ(GetRenderState(program.device, cachedEnvironmentStages), 0);

    // Each tab has the fonts and a first texture, which has smaller versions like all of projects.
    DoNewSceneTab(program);
    for (const int tab : {1, 0}) {
        ShowSceneTab(program, tab);
        EXPECT_TRUE(TextureExists(program.device, 1010) && TextureExists(program.device, 1014));
        ASSERT_TRUE(TextureExists(program.device, 0));
        EXPECT_GT(program.device.textures->slots[0].pixels->size(), 1);
        const SceneRecord& scene = *CurrentSession(program).scenes->mainScene;
        EXPECT_EQ(scene.shadersMethod[0], 2);
        EXPECT_EQ(scene.shadowVolumeExtent, 25);
        EXPECT_TRUE(scene.prelitTextures);
    }
    EXPECT_GT(MeasureFontTextScaled(program.fonts->defaultTextFont, "Wi", 1),
              3 * MeasureFontTextScaled(program.fonts->smallFont, "Wi", 1));
    EXPECT_EQ(messages, "");
}

TEST(EditorStart, TroubleshootingNamesTheCardTwice) {
    const std::string page = TroubleshootingPage("Some card");
    const size_t first = page.find("<i>Some card</i>");
    ASSERT_NE(first, page.npos);
    EXPECT_NE(page.find("<i>Some card</i>", first + 1), page.npos);
}
