#pragma once

// Blocks of a project on their own: written from a scene, and read back into another one.

#include <gtest/gtest.h>

#include "engine/scene/projects/project_reader.h"
#include "engine/scene/projects/project_writer.h"

struct WrittenBlocks {
    ProjectHeader header;
    std::vector<uint8_t> bytes;
    std::string error; // empty: all were written
};

using WriteBlockFunction = bool (*)(ProjectWriter&);
using ReadBlockFunction = bool (*)(ProjectReader&);

inline WrittenBlocks WriteBlocksOf(const SceneRecord& scene,
                                   std::initializer_list<WriteBlockFunction> blocks,
                                   const ProjectSaveOptions& options = {},
                                   const ProjectLightmaps& lightmaps = {}) {
    ProjectWriter writer = {.scene = scene,
                            .lightmaps = lightmaps,
                            .options = options,
                            .header = MakeProjectHeader(scene, options)};
    for (const WriteBlockFunction write : blocks) {
        if (!write(writer)) {
            FailSaving(writer, "A block can't be written.");
        }
    }
    return {writer.header, std::move(writer.file.bytes), writer.error};
}

// reader.error tells whether they were refused.
inline ProjectReader ReadBlocksFrom(const ProjectHeader& header, std::vector<uint8_t> bytes,
                                    std::initializer_list<ReadBlockFunction> blocks) {
    ProjectReader reader;
    reader.project.header = header;
    reader.file.data = std::move(bytes);
    for (const ReadBlockFunction read : blocks) {
        if (!read(reader) || reader.file.failed) {
            RefuseProject(reader, "A block can't be read.");
            break;
        }
    }
    return reader;
}

// Reads every shortened copy: none may be taken for a whole one. Long ones are tried at some
// places.
inline void ExpectCutsRefused(const WrittenBlocks& written,
                              std::initializer_list<ReadBlockFunction> blocks) {
    const size_t step = written.bytes.size() / 500 + 1;
    for (size_t size = 0; size < written.bytes.size(); size += step) {
        const std::vector<uint8_t> cut(written.bytes.begin(), written.bytes.begin() + size);
        EXPECT_FALSE(ReadBlocksFrom(written.header, cut, blocks).error.empty())
            << size << " of " << written.bytes.size() << " bytes";
    }
}
