#pragma once

// The first 360 bytes of a project file. The blocks behind them have no names and no lengths of
// their own: only the header tells which of them are there, and in which form.

#include <array>
#include <cstdint>
#include <span>
#include <string>

constexpr size_t projectHeaderSize = 360;

// Whether baked light still fits what it shines on. Older programs write that it isn't known.
enum LightAge : int { lightOfUnknownAge, lightUpToDate, lightOutdated };

// Versions are 0 where the block is missing. The defaults are those of an empty file.
struct ProjectHeader {
    std::string banner; // for people; the end of its field holds the seal (project_seal.h)

    // Blocks, in the order of the file.
    int descriptionPresent = 0;
    int thumbnailPresent = 0;
    int scriptsVersion = 0;      // up to 5
    int smoothingVersion = 0;    // 1: of 2,048 world objects, 2: of 8,192
    int linksVersion = 0;        // 2: with offsets
    int keyframesVersion = 0;    // up to 8; from 7 on a stored block
    int settingsVersion = 0;     // 4 as 3, with smooth trunks of plants
    int viewVersion = 0;         // up to 3
    int vegetalsVersion = 0;     // up to 3
    int worldPrecalcVersion = 0; // 1: tile numbers of the first lightmaps
    int lightmapsVersion = 0;    // 1, 2, 3 or 5
    int worldObjectsVersion = 0; // from 3 on a stored block for each object, also of the precalc
                                 // block and the extras
    int addedObjectsVersion = 0; // from 2 on a stored block for each object
    int miscVersion = 0;         // tags of 1,024, 2,048 or 8,192 added objects
    int lightsVersion = 0;       // up to 5
    int skeletonsVersion = 0;    // up to 9
    int boneLinksVersion = 0;    // lists of bones
    int vertexKeysPresent = 0;   // of world objects
    int lodObjectsPresent = 0;   // of added objects
    int extrasVersion = 0;       // bones of vertices; 1: their numbers are four times as large, 2:
                                 // they have one byte, 3: two
    int texturesVersion = 0;     // 2: with a word on how each one is stored
    int bumpMapsVersion = 0;     // the same
    int legacyBufferPresent = 0; // journal of operations
    int packedFilesVersion = 0;  // 1: packed, 2: as they are
    int contentsWritten = 0;     // 1, but 0 for a bank of textures; nothing reads it

    // Forms.
    int rawStoredBlocks = 0;  // stored blocks are not packed
    int packMode = 0;         // meshes: 0 floats, 1 and 2 older forms, 3 and 4 quantised with 16 or
                              // 32 bits an index
    int streamMode = 0;       // if packMode is 0: not 0 stored blocks, 0 fields in the file itself;
                              // and how lightmaps were filtered
    int extraCodePresent = 0; // of world objects
    int reflectionsPresent = 0;      // of their planes
    int tagTextsPresent = 0;         // and further places, of added objects
    int secondaryStatusPresent = 0;  // the same
    int environmentFacesVersion = 0; // the same: 1 environment maps, 2 also reference bytes
    int rgbLightmaps = 0;            // else RGBA
    int rawTextures = 0;             // textures and bump maps are not encoded
    int jpeg2000Textures = 0;        // they may be JPEG 2000, else PNG

    // Settings of the scene.
    int precalcCopyMode = 0;
    int treeShadows = 0;
    int highPrecision = 0;
    int runFlags = 0;
    int fullTexturesForGlow = 0;
    int shadersMethod = 0;
    int viewerOptions = 0; // bits 0 to 3: heights from textures; 4 to 7: pixels stay in memory
    int shownShadows = 0;  // that the editor's user has chosen; older programs write 0
    int lightmapSize = 0;  // texels a side of a whole tile; older programs write 0
    int lightAge = lightOfUnknownAge;

    std::array<uint8_t, 3> reserved = {}; // kept as they are
};

std::array<uint8_t, projectHeaderSize> WriteProjectHeader(const ProjectHeader& header);

// What of a project is going to be read. The scripts are near its beginning, so that those of newer
// programs can be read, too.
enum class ProjectPart { Whole, Scripts };

// False: it isn't a project's header, or one of a version that nothing here can read. The error
// says so, and the header is left as it was.
[[nodiscard]] bool ReadProjectHeader(ProjectHeader& header, std::span<const uint8_t> bytes,
                                     std::string& error, ProjectPart part = ProjectPart::Whole);
