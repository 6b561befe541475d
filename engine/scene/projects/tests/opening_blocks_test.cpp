#include "engine/scene/projects/opening_blocks.h"

#include "engine/scene/projects/tests/project_fixture.h"
#include "engine/scene/tests/scene_fixture.h"

namespace {

constexpr std::initializer_list<ReadBlockFunction> readBlocks = {
    ReadDescription, ReadThumbnail, ReadScripts, ReadSmoothing, ReadLinks};

WrittenBlocks WriteAll(const SceneRecord& scene) {
    return WriteBlocksOf(
        scene, {WriteDescription, WriteThumbnail, WriteScripts, WriteSmoothing, WriteLinks});
}

} // namespace

TEST(OpeningBlocks, RoundTrip) {
    SceneRecord scene;
    AddNumberedObjects(scene, 3, 40);
    scene.description = "Ein schönes Haus\nSPLITPAD";
    scene.thumbnailPng = {1, 0, 2};
    scene.scripts = {"", std::string(200000, 'x'), "", "OPEN { }"}; // the main one is empty
    scene.scriptParameters[15] = -7;
    scene.worldStates[1].smoothing = 0;
    scene.worldStates[2].smoothing = 3;
    for (int i = 1; i < 35; i++) { // more than a stored link has room for
        scene.addedLinks.push_back({0, i, {static_cast<float>(i), 0, 0.5f}});
    }
    scene.worldLinks = {{{0, 1, {1, 2, 3}}, 1}, {{2, 0, {4, 5, 6}}, -1}, {{0, 2, {}}, 1}};

    const WrittenBlocks written = WriteAll(scene);
    ASSERT_TRUE(written.error.empty()) << written.error;
    ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
    ASSERT_TRUE(reader.error.empty()) << reader.error;
    EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
    EXPECT_EQ(reader.project.smoothing[1], 0);
    EXPECT_EQ(reader.project.smoothing[2], 3);

    SceneRecord opened;
    AddNumberedObjects(opened, 3, 40);
    PlaceTexts(opened, reader.project, {});
    PlaceLinks(opened, reader.project, {});
    EXPECT_EQ(opened.description, scene.description);
    EXPECT_EQ(opened.thumbnailPng, scene.thumbnailPng);
    EXPECT_EQ(opened.scripts, scene.scripts);
    EXPECT_EQ(opened.scriptParameters, scene.scriptParameters);
    ASSERT_EQ(opened.addedLinks.size(), scene.addedLinks.size());
    EXPECT_EQ(opened.addedLinks[33].child, 34);
    EXPECT_EQ(opened.addedLinks[33].offset, scene.addedLinks[33].offset);
    ASSERT_EQ(opened.worldLinks.size(), 3u); // those of a parent stand together
    EXPECT_EQ(opened.worldLinks[1].child, 2);
    EXPECT_EQ(opened.worldLinks[2].parent, 2);
    EXPECT_EQ(opened.worldLinks[2].sign, -1);
    ExpectCutsRefused(written, readBlocks);
}

TEST(OpeningBlocks, ProjectsWithoutTextsEmptyThoseOfTheScene) {
    for (const bool merge : {false, true}) {
        SceneRecord scene;
        scene.scripts[2] = "LOOP { }";
        scene.thumbnailPng = {1};
        Project project;
        project.scene->scripts[0] = merge ? "OPEN { }" : "";
        PlaceTexts(scene, project, {.options = {.merge = merge}});
        EXPECT_EQ(scene.scripts[2], merge ? "LOOP { }" : "");
        EXPECT_EQ(scene.scripts[0], "");
        EXPECT_EQ(scene.thumbnailPng.empty(), !merge);
    }
}

TEST(OpeningBlocks, OlderScripts) {
    struct Case {
        int version;
        size_t textSize; // 0: its length stands before it
        bool parameters;
    };
    for (const Case& c :
         {Case{1, 8192, false}, {2, 131072, false}, {3, 131072, true}, {4, 0, true}}) {
        MemoryWriteStream file;
        if (c.textSize == 0) {
            WriteInt32(file, 7);
        }
        WriteFixedText(file, "OPEN{}", c.textSize == 0 ? 7 : c.textSize);
        for (int i = 0; c.parameters && i < 16; i++) {
            WriteInt32(file, i);
        }
        const WrittenBlocks written = {{.scriptsVersion = c.version}, file.bytes, {}};
        const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, {ReadScripts});
        EXPECT_TRUE(reader.error.empty()) << reader.error;
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
        EXPECT_EQ(reader.project.scene->scripts[0], "OPEN{}");
        EXPECT_EQ(reader.project.scene->scriptParameters[5], c.parameters ? 5 : 0);
        ExpectCutsRefused(written, {ReadScripts});
    }
}

// However a project stores it: the editor of scripts shows each byte as a character.
TEST(OpeningBlocks, ScriptsAreInTheWesternCodePage) {
    const std::pair<std::string, std::string> texts[] = {
        {"caf\xE9", "caf\xE9"}, {"caf\xC3\xA9", "caf\xE9"}, {"\xD0\x96", "\xD0\x96"}};
    for (const auto& [stored, read] : texts) {
        MemoryWriteStream file;
        WriteInt32(file, static_cast<int>(stored.size()) + 1);
        WriteFixedText(file, stored, stored.size() + 1);
        for (int i = 0; i < 16; i++) {
            WriteInt32(file, i);
        }
        const ProjectReader reader =
            ReadBlocksFrom({.scriptsVersion = 4}, file.bytes, {ReadScripts});
        EXPECT_TRUE(reader.error.empty()) << reader.error;
        EXPECT_EQ(reader.project.scene->scripts[0], read);
    }
}

// Without offsets. The children's field has unused bytes behind them.
TEST(OpeningBlocks, OlderLinks) {
    MemoryWriteStream file;
    WriteInt32(file, 1);
    for (const int value : {1, 2, 2, 99, 2, 0, 77, 77}) {
        WriteInt16(file, value);
    }
    ProjectReader reader = ReadBlocksFrom({.linksVersion = 1}, file.bytes, {ReadLinks});
    EXPECT_TRUE(reader.error.empty()) << reader.error;
    EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
    ASSERT_EQ(reader.project.scene->addedLinks.size(), 2u);
    EXPECT_EQ(reader.project.scene->addedLinks[1].parent, 1);
    EXPECT_EQ(reader.project.scene->addedLinks[1].child, 0);

    // Objects that don't exist have no links.
    SceneRecord scene;
    AddNumberedObjects(scene, 3, 2);
    PlaceLinks(scene, reader.project, {});
    EXPECT_EQ(scene.addedLinks.size(), 1u);
}

TEST(OpeningBlocks, CountsBeyondTheTables) {
    for (const auto& [links, children] : {std::pair{257, 0}, {1, 33}, {-1, 0}}) {
        MemoryWriteStream file;
        WriteInt32(file, links);
        WriteInt32(file, 0);
        WriteInt16(file, children);
        file.bytes.resize(10000);
        EXPECT_FALSE(ReadBlocksFrom({.linksVersion = 2}, file.bytes, {ReadLinks}).error.empty());
    }
}
