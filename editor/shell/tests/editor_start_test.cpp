#include "editor/shell/editor_start.h"

#include <gtest/gtest.h>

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
    EditorProgram program;
    program.folders = FindProgramFolders();
    std::string messages;
    program.device.options = {.programFolder = program.folders.program,
                              .cacheFolder = program.folders.cache,
                              .gpu = {.validation = true, .softwareDriver = true},
                              .onMessage = [&](std::string_view text) { messages += text; }};
    ASSERT_TRUE(StartDevice(program, 1000, 700)) << program.device.error;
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
    EXPECT_NE(program.buffers.sky, nullptr);
    EXPECT_TRUE(TextureExists(program.device, discTexture));
}

TEST(EditorStart, TroubleshootingNamesTheCardTwice) {
    const std::string page = TroubleshootingPage("Some card");
    const size_t first = page.find("<i>Some card</i>");
    ASSERT_NE(first, page.npos);
    EXPECT_NE(page.find("<i>Some card</i>", first + 1), page.npos);
}
