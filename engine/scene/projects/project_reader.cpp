#include "engine/scene/projects/project_reader.h"

#include <algorithm>
#include <utility>

#include "engine/render/lightmap_atlas.h"
#include "engine/scene/projects/added_object_block.h"
#include "engine/scene/projects/baked_light_blocks.h"
#include "engine/scene/projects/closing_blocks.h"
#include "engine/scene/projects/keyframe_block.h"
#include "engine/scene/projects/object_extras_blocks.h"
#include "engine/scene/projects/object_fields_block.h"
#include "engine/scene/projects/opening_blocks.h"
#include "engine/scene/projects/project_seal.h"
#include "engine/scene/projects/settings_blocks.h"
#include "engine/scene/projects/texture_blocks.h"
#include "engine/scene/projects/world_object_block.h"
#include "platform/basics/utf8.h"

namespace {

struct BlockReader {
    const char* name; // for refusals
    bool (*read)(ProjectReader& reader);
    const char* progressText = nullptr; // null: it takes no time
    float progress = 0;
};

bool GiveWorldObjectsTheirData(ProjectReader& reader);

constexpr BlockReader summaryBlocks[] = {
    {"description", ReadDescription},
    {"thumbnail", ReadThumbnail},
};
constexpr BlockReader objectBlocks[] = {
    {"scripts", ReadScripts},
    {"smoothing table", ReadSmoothing},
    {"links", ReadLinks},
    {"keyframes", ReadKeyframes, "keyframes...", 0},
    {"settings", ReadSettings},
    {"view", ReadView},
    {"plants", ReadVegetals, "vegetals...", 0.05f},
    {"baked light", ReadWorldPrecalc, "world precalc...", 0.1f},
    {"lightmaps", ReadLightmaps, "lightmaps...", 0.15f},
    {"world objects", ReadWorldObjects, "world objects...", 0.2f},
    {"world objects", GiveWorldObjectsTheirData},
    {"added objects", ReadAddedObjects, "objects added...", 0.25f},
    {"tag table", ReadTagTable},
    {"lights", ReadLights, "misc stuffs...", 0.3f},
    {"skeletons", ReadSkeletons},
    {"bones", ReadBoneLists},
    {"vertex keys", ReadVertexKeys},
    {"levels of detail", ReadLodObjects},
    {"vertex bones", ReadBoneWeights},
    {"textures", ReadTextures, "textures...", 0.35f},
    {"bump maps", ReadBumpMaps, "bump maps...", 0.5f},
    {"journal", ReadLegacyBuffer, "...", 0.65f},
};
constexpr BlockReader closingBlocks[] = {
    {"packed files", ReadPackedFiles},        {"colours", ReadColourTail},
    {"objects' fields", ReadFieldsOfObjects}, {"further links", ReadRest},
    {"shape path", ReadStoredShapePath},      {"view's focus", ReadFocus},
};

bool ReadBlocks(ProjectReader& reader, std::span<const BlockReader> blocks) {
    for (const BlockReader& block : blocks) {
        if (reader.soundBlocks == reader.mostBlocks) {
            return true;
        }
        if (IsCancelled(reader.options.control)) {
            return RefuseProject(reader, "Loading was stopped.");
        }
        if (block.progressText != nullptr && reader.options.progress) {
            reader.options.progress(block.progressText, block.progress);
        }
        const size_t start = reader.file.position;
        if (!block.read(reader) || reader.file.failed) {
            return RefuseProject(reader, "The project is damaged: its " + std::string(block.name) +
                                             ", from byte " + std::to_string(start) +
                                             " on, can't be read.");
        }
        reader.soundBlocks++;
    }
    return true;
}

bool GiveWorldObjectsTheirData(ProjectReader& reader) {
    Project& project = reader.project;
    std::vector<WorldObjectState>& states = project.scene->worldStates;
    for (size_t i = 0; i < states.size(); i++) {
        states[i].smoothing = i < project.smoothing.size() ? project.smoothing[i] : 0;
        if (i < project.precalculated.size()) {
            states[i].precalculated = std::move(project.precalculated[i]);
        }
        if (i < project.precalculatedBump.size()) {
            states[i].precalculatedBump = std::move(project.precalculatedBump[i]);
        }
    }
    project.smoothing.clear();
    project.precalculated.clear();
    project.precalculatedBump.clear();
    return true;
}

// Thumbnails are small pictures, and scripts short beside the objects behind them.
constexpr uint64_t usualBeginning = 512 << 10;
constexpr uint64_t longestBeginning = 16 << 20;

bool OpenBeginning(ProjectReader& reader, std::string_view path, uint64_t beginningSize) {
    std::optional<ByteSource> source = OpenFileSource(path);
    return (source && MemoryReadStreamLoadFile(reader.file, *source,
                                               std::min(BytesLeft(*source), beginningSize))) ||
           RefuseProject(reader, "The file " + std::string(path) + " can't be read.");
}

bool ReadHeader(ProjectReader& reader, ProjectPart part = ProjectPart::Whole) {
    std::array<uint8_t, projectHeaderSize> bytes = {};
    ReadBytes(reader.file, bytes);
    std::string error;
    if (!ReadProjectHeader(reader.project.header, bytes, error, part)) {
        return RefuseProject(reader, error);
    }
    reader.project.scene->header = bytes;
    TakeHeaderSettings(*reader.project.scene, reader.project.header);
    // Only told on: that of the open scene belongs to the program's tolerances.
    reader.project.scene->precisionMode = reader.project.header.highPrecision;
    return true;
}

std::optional<Project> TakeProject(ProjectReader& reader, bool complete, std::string& error) {
    if (!complete) {
        error = reader.error;
        return std::nullopt;
    }
    return std::move(reader.project);
}

bool ReadWhole(ProjectReader& reader) {
    return ReadHeader(reader) && ReadBlocks(reader, summaryBlocks) &&
           ReadBlocks(reader, objectBlocks) &&
           (reader.options.stopBehindTextures || ReadBlocks(reader, closingBlocks));
}

std::optional<Project> ReadSummary(std::string_view path, uint64_t size, std::string& error) {
    ProjectReader reader;
    const bool complete = OpenBeginning(reader, path, size) && ReadHeader(reader) &&
                          ReadBlocks(reader, summaryBlocks);
    return TakeProject(reader, complete, error);
}

// Where the next stored block begins in the file, and its size with its two lengths. The size may
// be wrong until the block was unpacked.
struct BlockPlace {
    size_t position = 0, size = 0;
};

std::optional<BlockPlace> StepOverBlock(ProjectReader& reader) {
    MemoryReadStream& file = reader.file;
    const size_t position = file.position;
    const auto packedLength = static_cast<uint32_t>(ReadInt32(file));
    const auto size = static_cast<uint32_t>(ReadInt32(file));
    const size_t length = reader.project.header.rawStoredBlocks != 0 ? size : packedLength;
    if (file.failed || length > BytesLeft(file)) {
        return std::nullopt;
    }
    file.position += length;
    return BlockPlace{position, file.position - position};
}

bool Unpack(const ProjectReader& reader, const BlockPlace& place, MemoryReadStream& block) {
    block.compressedFlag = reader.project.header.rawStoredBlocks == 0;
    return MemoryReadStreamFromBlock(
               block, std::span(reader.file.data).subspan(place.position, place.size)) != 0;
}

struct ItemBlock {
    int item = 0;
    BlockPlace place;
};

bool ReadInParallel(ProjectReader& reader, std::span<const ItemBlock> blocks,
                    std::string_view ofWhat, const ReadItem& read) {
    std::vector<uint8_t> sound(blocks.size());
    ParallelFor(static_cast<int>(blocks.size()), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            MemoryReadStream block;
            sound[i] = Unpack(reader, blocks[i].place, block) && read(blocks[i].item, block) &&
                       !block.failed;
        }
    });
    const auto damaged = std::ranges::find(sound, 0);
    return damaged == sound.end() ||
           RefuseProject(reader, "The project is damaged: number " +
                                     std::to_string(blocks[damaged - sound.begin()].item) +
                                     " of its " + std::string(ofWhat) + " can't be read.");
}

} // namespace

std::optional<Project> ReadProjectFile(std::string_view path, const ProjectReadOptions& options,
                                       std::string& error) {
    const std::optional<SharedBytes> bytes = ReadLargeFile(path);
    if (!bytes) {
        error = "The file " + std::string(path) + " can't be read.";
        return std::nullopt;
    }
    return ReadProject(*bytes, options, error);
}

std::optional<Project> ReadProject(const SharedBytes& bytes, const ProjectReadOptions& options,
                                   std::string& error) {
    if (!CheckProjectSeal(bytes, error)) {
        return std::nullopt;
    }
    ProjectReader reader;
    reader.file.data = bytes;
    reader.options = options;
    return TakeProject(reader, ReadWhole(reader), error);
}

std::optional<Project> RescueProject(const SharedBytes& bytes, std::string& lost) {
    ProjectReader reader = {.file = {.data = bytes}};
    if (!ReadWhole(reader)) {
        lost = reader.error;
        const int soundBlocks = reader.soundBlocks;
        reader = {.file = {.data = bytes}, .mostBlocks = soundBlocks}; // without half of a block
        if (soundBlocks == 0 || !ReadWhole(reader)) {
            return std::nullopt;
        }
    }
    return std::move(reader.project);
}

std::optional<Project> ReadProjectSummary(std::string_view path, std::string& error) {
    std::string ignored;
    std::optional<Project> summary = ReadSummary(path, usualBeginning, ignored);
    return summary ? std::move(summary) : ReadSummary(path, longestBeginning, error);
}

std::optional<Project> ReadPackedProjectSummary(const SharedBytes& bytes, std::string& error) {
    ProjectReader reader = {.file = {.data = bytes}};
    return TakeProject(reader, ReadHeader(reader) && ReadBlocks(reader, summaryBlocks), error);
}

std::optional<std::array<std::string, 4>> ReadProjectScripts(std::string_view path,
                                                             std::string& error) {
    ProjectReader reader;
    const bool complete =
        OpenBeginning(reader, path, longestBeginning) && ReadHeader(reader, ProjectPart::Scripts) &&
        ReadBlocks(reader, summaryBlocks) && ReadScripts(reader) &&
        (!reader.file.failed || RefuseProject(reader, "The project ends within its scripts."));
    std::optional<Project> project = TakeProject(reader, complete, error);
    return project ? std::optional(std::move(project->scene->scripts)) : std::nullopt;
}

void TakeHeaderSettings(SceneRecord& scene, const ProjectHeader& header) {
    // With a method that doesn't exist nothing would be drawn.
    scene.shadersMethod.fill(std::clamp(static_cast<int>(header.shadersMethod), 0, 3));
    scene.glowTextures = header.fullTexturesForGlow != 0;
    scene.runFlags = header.runFlags;
    if (header.lightmapSize > 0 && header.lightmapSize <= lightmapPageSize) {
        scene.lightmapSize = header.lightmapSize;
    }
    scene.bumpMode = header.precalcCopyMode;
    scene.bumpFromTexture = header.viewerOptions & 15;
    scene.keepTexturePixels = header.viewerOptions >> 4 != 0 ? keepAllPixels : 0;
    // Options of the program have larger values, which hold for all projects.
    if (scene.vegetalSunShadows <= 1) {
        scene.vegetalSunShadows = header.treeShadows;
    }
}

bool TakeMark(MemoryReadStream& file, int mark) {
    const size_t start = file.position;
    if (BytesLeft(file) >= sizeof(int32_t) && ReadInt32(file) == mark) {
        return true;
    }
    file.position = start;
    return false;
}

bool RefuseProject(ProjectReader& reader, std::string reason) {
    if (reader.error.empty()) {
        reader.error = std::move(reason);
    }
    return false;
}

bool CheckStoredCount(ProjectReader& reader, const MemoryReadStream& stream, int64_t count,
                      size_t bytesEach, int64_t limit, std::string_view ofWhat) {
    if (!stream.failed && count >= 0 && count <= limit &&
        static_cast<uint64_t>(count) <= BytesLeft(stream) / std::max<size_t>(bytesEach, 1)) {
        return true;
    }
    if (stream.failed || (count >= 0 && count <= limit)) {
        return RefuseProject(reader, "The project is damaged: it ends before all " +
                                         std::string(ofWhat) + " are read.");
    }
    return RefuseProject(
        reader, "The project is damaged: " + std::to_string(count) + " " + std::string(ofWhat) +
                    " are announced, and there is room for " + std::to_string(limit) + ".");
}

bool ReadStoredBlock(ProjectReader& reader, MemoryReadStream& block) {
    const std::optional<BlockPlace> place = StepOverBlock(reader);
    return place && Unpack(reader, *place, block);
}

bool ReadItemBlocks(ProjectReader& reader, int count, std::string_view ofWhat,
                    const ReadItem& read) {
    constexpr size_t lengthsSize = 8;
    if (!CheckStoredCount(reader, reader.file, count, lengthsSize, count, ofWhat)) {
        return false;
    }
    std::vector<ItemBlock> blocks(count);
    for (int i = 0; i < count; i++) {
        const std::optional<BlockPlace> place = StepOverBlock(reader);
        if (!place) {
            return false;
        }
        blocks[i] = {i, *place};
    }
    return ReadInParallel(reader, blocks, ofWhat, read);
}

bool ReadNumberedBlocks(ProjectReader& reader, int itemCount, std::string_view ofWhat,
                        const ReadItem& read) {
    std::vector<std::optional<BlockPlace>> places(itemCount);
    for (int item = ReadInt32(reader.file); item >= 0; item = ReadInt32(reader.file)) {
        const std::optional<BlockPlace> place = StepOverBlock(reader);
        if (!place) {
            return false;
        }
        if (item < itemCount) {
            places[item] = place;
        }
    }
    std::vector<ItemBlock> blocks;
    for (int item = 0; item < itemCount; item++) {
        if (places[item]) {
            blocks.push_back({item, *places[item]});
        }
    }
    return !reader.file.failed && ReadInParallel(reader, blocks, ofWhat, read);
}

std::string ReadFixedText(MemoryReadStream& stream, size_t size) {
    const std::vector<uint8_t> bytes = ReadBytesAlloc(stream, size);
    return ToUtf8(std::string(bytes.begin(), std::ranges::find(bytes, uint8_t{0})));
}
