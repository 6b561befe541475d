#include "engine/scene/projects/project_header.h"

#include <algorithm>
#include <limits>
#include <string_view>

namespace {

constexpr std::array<uint8_t, 4> magic = {'O', 'V', 'Q', 0};
constexpr size_t bannerOffset = 4, bannerSize = 256;
constexpr size_t reservedOffset = 345;
constexpr int anyValue = std::numeric_limits<int>::max();

// Where a field lies. What no field covers is written as zeros.
struct HeaderField {
    int ProjectHeader::*value;
    int offset;
    int size;
    int highest; // that can be read
    const char* name;
};

using H = ProjectHeader;
constexpr HeaderField fields[] = {
    {&H::worldObjectsVersion, 260, 4, anyValue, "world objects"},
    {&H::addedObjectsVersion, 264, 4, anyValue, "added objects"},
    {&H::lightsVersion, 268, 4, anyValue, "lights"},
    {&H::contentsWritten, 272, 4, anyValue, "contents"},
    {&H::texturesVersion, 276, 4, 2, "textures"},
    {&H::legacyBufferPresent, 280, 4, anyValue, "journal"},
    {&H::bumpMapsVersion, 288, 4, 2, "bump maps"},
    {&H::settingsVersion, 292, 2, 4, "settings"},
    {&H::extraCodePresent, 294, 2, anyValue, "codes"},
    {&H::skeletonsVersion, 296, 4, 9, "skeletons"},
    {&H::worldPrecalcVersion, 300, 4, 3, "baked light"},
    {&H::lightmapsVersion, 304, 4, 5, "lightmaps"},
    {&H::boneLinksVersion, 308, 4, anyValue, "bones"},
    {&H::extrasVersion, 312, 2, anyValue, "vertex bones"},
    {&H::lodObjectsPresent, 314, 1, anyValue, "levels of detail"},
    {&H::reflectionsPresent, 315, 1, anyValue, "reflections"},
    {&H::streamMode, 320, 4, 2, "blocks"},
    {&H::jpeg2000Textures, 324, 1, anyValue, "JPEG 2000 textures"},
    {&H::rgbLightmaps, 325, 1, anyValue, "RGB lightmaps"},
    {&H::precalcCopyMode, 326, 1, anyValue, "relief maps"},
    {&H::tagTextsPresent, 327, 1, anyValue, "tags"},
    {&H::miscVersion, 328, 1, anyValue, "tag table"},
    {&H::vegetalsVersion, 329, 1, 3, "plants"},
    {&H::viewVersion, 330, 1, 3, "view"},
    {&H::packMode, 332, 1, 4, "packed meshes"},
    {&H::treeShadows, 334, 1, anyValue, "shadows of plants"},
    {&H::highPrecision, 335, 1, anyValue, "precision"},
    {&H::descriptionPresent, 336, 1, anyValue, "description"},
    {&H::keyframesVersion, 337, 1, 8, "keyframes"},
    {&H::scriptsVersion, 338, 1, 5, "scripts"},
    {&H::thumbnailPresent, 339, 1, anyValue, "thumbnail"},
    {&H::runFlags, 340, 1, anyValue, "run flags"},
    {&H::environmentFacesVersion, 341, 1, anyValue, "environment maps"},
    {&H::lightAge, 342, 1, anyValue, "light"},
    {&H::lightmapSize, 343, 1, anyValue, "lightmap size"},
    {&H::vertexKeysPresent, 344, 1, anyValue, "vertex keys"},
    {&H::smoothingVersion, 348, 1, anyValue, "smoothing"},
    {&H::secondaryStatusPresent, 349, 1, anyValue, "states"},
    {&H::rawStoredBlocks, 350, 1, anyValue, "unpacked blocks"},
    {&H::linksVersion, 351, 1, 2, "links"},
    {&H::rawTextures, 352, 1, anyValue, "unpacked textures"},
    {&H::fullTexturesForGlow, 353, 1, anyValue, "glow textures"},
    {&H::shadersMethod, 354, 2, anyValue, "shading method"},
    {&H::packedFilesVersion, 356, 2, 2, "packed files"},
    {&H::viewerOptions, 358, 1, anyValue, "viewer options"},
    {&H::shownShadows, 359, 1, anyValue, "shown shadows"},
};

// Fields of two and four bytes have a sign.
int ReadField(std::span<const uint8_t> bytes, const HeaderField& field) {
    uint32_t value = 0;
    for (int i = 0; i < field.size; i++) {
        value |= static_cast<uint32_t>(bytes[field.offset + i]) << (8 * i);
    }
    return field.size == 2 ? static_cast<int16_t>(value) : static_cast<int>(value);
}

} // namespace

std::array<uint8_t, projectHeaderSize> WriteProjectHeader(const ProjectHeader& header) {
    std::array<uint8_t, projectHeaderSize> bytes = {};
    std::ranges::copy(magic, bytes.begin());
    std::copy_n(header.banner.begin(), std::min(header.banner.size(), bannerSize - 1),
                bytes.begin() + bannerOffset);
    for (const HeaderField& field : fields) {
        for (int i = 0; i < field.size; i++) {
            bytes[field.offset + i] = static_cast<uint8_t>(header.*field.value >> (8 * i));
        }
    }
    std::ranges::copy(header.reserved, bytes.begin() + reservedOffset);
    return bytes;
}

bool ReadProjectHeader(ProjectHeader& header, std::span<const uint8_t> bytes, std::string& error,
                       ProjectPart part) {
    if (bytes.size() < projectHeaderSize ||
        !std::equal(magic.begin(), magic.end(), bytes.begin())) {
        error = "This is not a project.";
        return false;
    }
    ProjectHeader read;
    for (const HeaderField& field : fields) {
        const int value = ReadField(bytes, field);
        const bool skipped = field.value == &H::lightmapsVersion && value == 4; // never existed
        const bool isUsed = part == ProjectPart::Whole || field.value == &H::scriptsVersion;
        if (isUsed && (value < 0 || value > field.highest || skipped)) {
            error = "The project's " + std::string(field.name) + " have the version " +
                    std::to_string(value) + ", which this program can't read.";
            return false;
        }
        read.*field.value = value;
    }
    const std::string_view banner(reinterpret_cast<const char*>(bytes.data()) + bannerOffset,
                                  bannerSize);
    read.banner = banner.substr(0, banner.find('\0'));
    std::copy_n(bytes.begin() + reservedOffset, read.reserved.size(), read.reserved.begin());
    header = std::move(read);
    return true;
}
