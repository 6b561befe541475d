#pragma once

// Reads projects into scenes of their own. Nothing that is open changes: see project_loading.h
// for how a scene takes a project.
//
//     std::string error;
//     std::optional<Project> project = ReadProjectFile(path, {}, error);
//
// Needs no device, and may run on any thread.
//
// Each block of the file has a function `bool ReadX(ProjectReader& reader)`. It returns at once if
// reader.project.header says that the block is missing. It takes fields that lie in the file itself
// from reader.file, and the others from stored blocks, and puts them into reader.project. Numbers
// of objects, textures and lights stay those of the file.

#include <array>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/io/memory_stream.h"
#include "engine/scene/projects/project.h"
#include "platform/jobs/jobs.h"

struct ProjectReadOptions {
    bool withTextures = true;        // false: pictures are stepped over
    bool stopBehindTextures = false; // packed files and colours aren't needed
    // On the reading thread, before each longer step; the fraction of the whole load. It may fall.
    std::function<void(std::string_view text, float fraction)> progress;
    const JobControl* control = nullptr; // ends the reading early; or null
};

// No value: the error says why the file was refused.
std::optional<Project> ReadProjectFile(std::string_view path, const ProjectReadOptions& options,
                                       std::string& error);
// The same for a project that is stored in another one, or was sent.
std::optional<Project> ReadProject(const SharedBytes& bytes, const ProjectReadOptions& options,
                                   std::string& error);

// What stands in front of the first damage, whatever the seal says. `lost` tells where that is;
// empty: nowhere. No value: nothing can be read.
std::optional<Project> RescueProject(const SharedBytes& bytes, std::string& lost);

// The header and what stands in front of the scripts: for lists of files. The scene has no more
// than its description and thumbnail. The seal isn't checked.
std::optional<Project> ReadProjectSummary(std::string_view path, std::string& error);
std::optional<Project> ReadPackedProjectSummary(const SharedBytes& bytes, std::string& error);

// The settings of a scene that its project keeps in the header.
void TakeHeaderSettings(SceneRecord& scene, const ProjectHeader& header);

// The scripts of a project, the main one first, without reading the rest. No value: the error says
// why.
std::optional<std::array<std::string, 4>> ReadProjectScripts(std::string_view path,
                                                             std::string& error);

// ---- For the functions that read blocks

struct ProjectReader {
    MemoryReadStream file; // the whole project
    Project project;       // what was read of it
    ProjectReadOptions options;
    std::string error;                    // empty: all is well
    int soundBlocks = 0, mostBlocks = -1; // read so far, and when to stop; -1: at the end
};

// Keeps the first reason. Always false: `return RefuseProject(reader, "...");`
bool RefuseProject(ProjectReader& reader, std::string reason);

// For counts, before they size anything: false, and the project is refused, if the count is
// negative, above the limit, or more than the rest of the stream can hold at this size each.
[[nodiscard]] bool CheckStoredCount(ProjectReader& reader, const MemoryReadStream& stream,
                                    int64_t count, size_t bytesEach, int64_t limit,
                                    std::string_view ofWhat);

// Whether this mark comes next; then it is read. Older projects end earlier, or go on with another.
[[nodiscard]] bool TakeMark(MemoryReadStream& file, int mark);

// The next stored block, unpacked.
[[nodiscard]] bool ReadStoredBlock(ProjectReader& reader, MemoryReadStream& block);

// Blocks that follow each other, each with an object or the like: they are found first, then
// unpacked and read on all processors. read(item, block) writes to its own item alone and returns
// false if the block is damaged; that what it reads is there is checked afterwards.
using ReadItem = std::function<bool(int item, MemoryReadStream& block)>;
[[nodiscard]] bool ReadItemBlocks(ProjectReader& reader, int count, std::string_view ofWhat,
                                  const ReadItem& read);
// Blocks behind the numbers of their items; a negative number ends the list. Those of items from
// itemCount on are stepped over, and of several blocks for one item the last one counts.
[[nodiscard]] bool ReadNumberedBlocks(ProjectReader& reader, int itemCount, std::string_view ofWhat,
                                      const ReadItem& read);

// A text in a field of fixed size, up to its first zero. It becomes UTF-8.
std::string ReadFixedText(MemoryReadStream& stream, size_t size);
