#pragma once

// Saves projects. The old file stays until the new one is complete and on disk.
//
// Each block of the file has a function `bool WriteX(ProjectWriter& writer)`. It returns at once if
// writer.header says that the block is left out. It puts fields that lie in the file itself into
// writer.file, and the others into stored blocks. Only the newest form of each block is written,
// apart from those that the options ask for.

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/animation/keyframe_track.h"
#include "engine/io/memory_stream.h"
#include "engine/scene/projects/project.h"
#include "engine/scene/projects/project_seal.h"
#include "platform/files/file_streams.h"

constexpr float savingDone = 65535; // what `progress` gets at the end

struct ProjectSaveOptions {
    // Contents.
    bool textureBank = false; // textures without objects, lights and plants
    bool objectsOnly = false; // no textures and bump maps
    bool bakedLight = true;   // if the scene has it
    bool lightmaps = true;    // with the baked light; without them, loading computes them
    bool keyframes = true;
    bool smoothing = true;
    std::optional<int> shownShadows; // in the editor; none: as the scene's file had it

    // Forms.
    bool smaller = false;          // packs more slowly
    bool unpackedBlocks = false;   // stored blocks as they are
    bool quantised16 = false;      // meshes with 16-bit coordinates, and with indices of 16 bits
    bool quantised32 = false;      // or 32
    bool olderObjectForms = false; // one stored block for all objects
    bool packedLightmaps = false;
    bool rawTextures = false; // as pixels
    bool jpeg2000 = false;    // textures that aren't encoded yet

    std::string backupFolder; // gets the old file, if it differs (old_versions.h); empty: none
    // If that has no room for the copy, a folder of this name beside the project gets it. Without
    // any copy, nothing is saved.
    bool needsBackup = false;
    std::function<void(float)> progress; // on the calling thread; or empty
};

// Saves what the device shows of the scene with it. The scene gets white textures where faces have
// none, and flat bump maps where a texture has none. False: the error says why, and the old file is
// as it was.
[[nodiscard]] bool SaveProjectFile(SceneRecord& scene, std::string_view path,
                                   const ProjectSaveOptions& options, std::string& error);
// The same for a project that no device shows.
[[nodiscard]] bool SaveProjectFile(Project& project, std::string_view path,
                                   const ProjectSaveOptions& options, std::string& error);

// ---- For the functions that write blocks

struct ProjectWriter {
    const SceneRecord& scene;
    const ProjectLightmaps& lightmaps;
    const ProjectSaveOptions& options;
    ProjectHeader header;
    MemoryWriteStream file;            // what isn't on disk yet
    FileWriter* target = nullptr;      // null: all stays in `file`
    ProjectSeal seal;                  // of what is on disk
    std::vector<uint8_t> furtherLinks; // for WriteRest: their count, and those without room before
    std::string error;                 // empty: all is well
};

// What the header tells of the scene with these options. Textures must be prepared.
ProjectHeader MakeProjectHeader(const SceneRecord& scene, const ProjectSaveOptions& options);

// Keeps the first reason. Always false: `return FailSaving(writer, "...");`
bool FailSaving(ProjectWriter& writer, std::string reason);
// Sends what `file` holds to the disk. The frame does it behind each block; blocks with much data
// do it themselves.
void FlushToDisk(ProjectWriter& writer);
// Adds large pieces to the project. On their way to the disk they aren't copied into `file`.
void WritePieces(ProjectWriter& writer, std::span<const std::span<const uint8_t>> pieces);

// Packs the block as the header and the options say.
[[nodiscard]] bool WriteStoredBlock(ProjectWriter& writer, MemoryWriteStream& block);

// A stored block for each item, filled and packed on all processors. write(item, block) only reads
// the scene; false: the item can't be stored.
using WriteItem = std::function<bool(int item, MemoryWriteStream& block)>;
[[nodiscard]] bool WriteItemBlocks(ProjectWriter& writer, int count, const WriteItem& write);
// For these items, each behind its number, and the end of the list.
[[nodiscard]] bool WriteNumberedBlocks(ProjectWriter& writer, std::span<const int> items,
                                       const WriteItem& write);

// Cut at a whole character if it is too long; always with a zero behind it.
void WriteFixedText(MemoryWriteStream& stream, std::string_view text, size_t size);

// Objects are stored as they were when the game began: while a script's skeleton poses a world
// object, its own one is kept aside.
ObjectPlace PlaceToStore(const SceneRecord& scene, int worldObject);
const Skeleton* SkeletonToStore(const SceneRecord& scene, int worldObject); // or null
WorldObjectState::VertexBones BonesToStore(const SceneRecord& scene, int worldObject, int vertex);
