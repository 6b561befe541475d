#include "engine/scene/projects/project_reader.h"

#include <gtest/gtest.h>

#include "engine/scene/projects/opening_blocks.h"
#include "engine/scene/projects/tests/project_fixture.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"

namespace {

std::vector<uint8_t> EmptyProject() {
    const auto header = WriteProjectHeader({});
    return {header.begin(), header.end()};
}

bool WriteThreeItems(ProjectWriter& writer) {
    const int items[] = {1, 4, 2};
    return WriteNumberedBlocks(writer, items, [](int item, MemoryWriteStream& block) {
        WriteInt32(block, item * 10);
        return true;
    });
}

std::array<int, 4> readItems; // of four; the fifth doesn't exist

bool ReadThreeItems(ProjectReader& reader) {
    readItems = {};
    return ReadNumberedBlocks(reader, 4, "items", [](int item, MemoryReadStream& block) {
        readItems[item] = ReadInt32(block);
        return true;
    });
}

} // namespace

TEST(ProjectReader, RefusesWhatIsNoProject) {
    std::string error;
    EXPECT_TRUE(ReadProject(EmptyProject(), {}, error)) << error;
    EXPECT_FALSE(ReadProject({}, {}, error));
    EXPECT_EQ(error, "This is not a project.");
    EXPECT_FALSE(ReadProjectFile("/there is no such file", {}, error));
    EXPECT_NE(error.find("no such file"), std::string::npos);
    JobControl control;
    control.cancelled = true;
    EXPECT_FALSE(ReadProject(EmptyProject(), {.control = &control}, error));
    EXPECT_EQ(error, "Loading was stopped.");
}

TEST(ProjectReader, ScriptsAlone) {
    const TemporaryFolder folder(testing::TempDir());
    const std::string path = folder.Path() + "/game.ovq";
    SceneRecord scene;
    scene.description = "a game";
    scene.thumbnailPng.resize(1000);
    scene.scripts = {"OPEN { }", "", "", "x"};
    const WrittenBlocks written =
        WriteBlocksOf(scene, {WriteDescription, WriteThumbnail, WriteScripts});
    const auto header = WriteProjectHeader(written.header);
    std::vector<uint8_t> bytes(header.begin(), header.end());
    bytes.insert(bytes.end(), written.bytes.begin(), written.bytes.end());
    ASSERT_TRUE(SaveWholeFile(path, bytes));
    std::string error;
    EXPECT_EQ(ReadProjectScripts(path, error)->front(), "OPEN { }");
    bytes.pop_back();
    ASSERT_TRUE(SaveWholeFile(path, bytes));
    EXPECT_FALSE(ReadProjectScripts(path, error).has_value());
}

TEST(ProjectReader, BlocksBehindNumbers) {
    for (const bool unpacked : {false, true}) {
        SceneRecord scene;
        const WrittenBlocks written =
            WriteBlocksOf(scene, {WriteThreeItems}, {.unpackedBlocks = unpacked});
        ASSERT_TRUE(written.error.empty()) << written.error;
        const ProjectReader reader =
            ReadBlocksFrom(written.header, written.bytes, {ReadThreeItems});
        EXPECT_TRUE(reader.error.empty()) << reader.error;
        EXPECT_EQ(readItems, (std::array{0, 10, 20, 0}));
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
        ExpectCutsRefused(written, {ReadThreeItems});
    }
}

TEST(ProjectReader, CountsThatCannotBe) {
    ProjectReader reader;
    reader.file.data = std::vector<uint8_t>(100);
    EXPECT_TRUE(CheckStoredCount(reader, reader.file, 25, 4, 30, "things"));
    for (const auto& [count, reason] :
         {std::pair{-1, "-1 things are announced, and there is room for 30."},
          {26, "it ends before all things are read."},
          {31, "31 things are announced, and there is room for 30."}}) {
        reader.error.clear();
        EXPECT_FALSE(CheckStoredCount(reader, reader.file, count, 4, 30, "things")) << count;
        EXPECT_EQ(reader.error, std::string("The project is damaged: ") + reason);
    }
}
