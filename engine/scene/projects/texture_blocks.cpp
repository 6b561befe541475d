#include "engine/scene/projects/texture_blocks.h"

#include <algorithm>

#include "engine/image/jp2.h"
#include "engine/io/delta_blocks.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_loading.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int endOfSlots = -1;
constexpr int emptyEntry = -2; // nothing follows it
constexpr uint32_t unknownColour = 0xff707070;

// How a picture is encoded: in the upper half of a texture's word, and before each height map.
constexpr int asJpeg2000 = 2; // else a texture is a PNG file, and heights are packed
constexpr int asPackedHeights = 1;

// Smaller height maps show nothing, and are left out beside JPEG 2000 textures.
constexpr int smallestJpeg2000Heights = 32;

// ---- Reading

bool IsRaw(const ProjectReader& reader) {
    return reader.project.header.rawTextures != 0;
}

// Where the picture of a slot lies in the file.
struct PicturePlace {
    SharedBytes SceneTextureSlot::*field = nullptr; // that gets it; null: the pixels do
    size_t position = 0, size = 0;                  // 0: there is none
};

PicturePlace StepOverPicture(ProjectReader& reader, SharedBytes SceneTextureSlot::*field,
                             size_t size) {
    MemoryReadStream& file = reader.file;
    const PicturePlace place = {field, file.position, size};
    file.failed |= size > BytesLeft(file);
    file.position += file.failed ? 0 : size;
    return place;
}

PicturePlace StepOverEncodedPicture(ProjectReader& reader, SharedBytes SceneTextureSlot::*field) {
    const auto size = static_cast<uint32_t>(ReadInt32(reader.file));
    return StepOverPicture(reader, field, size);
}

// Of the size that the slot has. Pictures that were let go before the project was saved have none:
// their slots stay free.
PicturePlace StepOverPixels(ProjectReader& reader, SceneTextureSlot& slot, size_t pixelSize) {
    if (slot.picture->width == 0 || slot.picture->height == 0) {
        slot = {};
        return {};
    }
    if (!IsPictureSize(slot.picture->width, slot.picture->height)) {
        reader.file.failed = true;
        return {};
    }
    return StepOverPicture(reader, nullptr, pixelSize * slot.picture->width * slot.picture->height);
}

PicturePlace ReadTexture(ProjectReader& reader, SceneTextureSlot& texture) {
    const ProjectHeader& header = reader.project.header;
    MemoryReadStream& file = reader.file;
    int form = 0;
    if (IsRaw(reader)) {
        texture.storedFlags = ReadInt32(file);
    } else if (header.texturesVersion == 2) {
        const auto word = static_cast<uint32_t>(ReadInt32(file));
        texture.storedFlags = static_cast<int>(word & 0xffff);
        form = static_cast<int>(word >> 16);
    }
    texture.opacity = ReadU8(file);
    texture.glowMode = ReadU8(file);
    texture.glowParam = ReadU16(file);
    texture.averageColor = unknownColour;
    texture.used = true;
    if (IsRaw(reader)) {
        texture.picture.EditHeld().width = ReadInt32(file);
        texture.picture.EditHeld().height = ReadInt32(file);
        return StepOverPixels(reader, texture, 4);
    }
    const bool isJpeg2000 = form == 0 ? header.jpeg2000Textures != 0 : form == asJpeg2000;
    texture.storedForm = isJpeg2000 ? asJpeg2000 : form;
    return StepOverEncodedPicture(
        reader, isJpeg2000 ? &SceneTextureSlot::jp2Data : &SceneTextureSlot::encodedData);
}

PicturePlace ReadBumpMap(ProjectReader& reader, SceneTextureSlot& bump) {
    const ProjectHeader& header = reader.project.header;
    MemoryReadStream& file = reader.file;
    bump.used = true;
    bump.picture.EditHeld().grey = true;
    bump.picture.EditHeld().width = ReadInt32(file);
    bump.picture.EditHeld().height = ReadInt32(file);
    const bool hasForm = !IsRaw(reader) && header.bumpMapsVersion == 2;
    const int form = hasForm ? ReadInt32(file) : asPackedHeights;
    if (IsRaw(reader) || header.streamMode == 0) {
        return StepOverPixels(reader, bump, 1);
    }
    if (header.jpeg2000Textures != 0 || form == asJpeg2000) {
        const PicturePlace heights = StepOverEncodedPicture(reader, &SceneTextureSlot::jp2Data);
        if (header.jpeg2000Textures != 0 &&
            std::max(bump.picture->width, bump.picture->height) < smallestJpeg2000Heights) {
            bump = {};
            return {};
        }
        return heights;
    }
    bump.packedWidth = bump.picture->width;
    bump.packedHeight = bump.picture->height;
    return StepOverEncodedPicture(reader, &SceneTextureSlot::encodedData);
}

// Where encoded pictures are much of the file, they stay where they were read: copies would make
// loading a quarter slower. A few of them don't keep a large file in memory.
void ReadPictures(const ProjectReader& reader, std::vector<SceneTextureSlot>& slots,
                  std::span<const PicturePlace> places) {
    size_t total = 0;
    for (const PicturePlace& place : places) {
        total += place.size;
    }
    const bool staysInFile = total >= reader.file.data.size() / 3;
    ParallelFor(textureSlotCount, 1, [&](int i, int) {
        const PicturePlace& place = places[i];
        if (place.size == 0) {
            return;
        }
        const SharedBytes picture = reader.file.data.Part(place.position, place.size);
        SceneTextureSlot& slot = slots[i];
        if (place.field != nullptr) {
            slot.*place.field = staysInFile ? picture : std::vector(picture.begin(), picture.end());
        } else {
            slot.picture.EditHeld().pixels.assign(picture.begin(), picture.end());
            // Only the A bytes tell whether raw pixels have alpha of their own.
            slot.picture.EditHeld().hasAlpha = !slot.picture->grey && !HasPlainAlpha(slot);
        }
    });
}

bool ReadSlots(ProjectReader& reader, std::vector<SceneTextureSlot>& slots, std::string_view name,
               PicturePlace (*read)(ProjectReader&, SceneTextureSlot&)) {
    std::vector<PicturePlace> places(textureSlotCount);
    for (int i = ReadInt32(reader.file); i >= 0 || i == emptyEntry; i = ReadInt32(reader.file)) {
        if (i == emptyEntry) {
            continue;
        }
        SceneTextureSlot slot;
        const PicturePlace place = read(reader, slot);
        if (reader.file.failed || !IsTextureSlot(i)) {
            return RefuseProject(reader, "The project is damaged: its " + std::string(name) + " " +
                                             std::to_string(i) + " can't be read.");
        }
        if (reader.options.withTextures) {
            slots[i] = std::move(slot);
            places[i] = place;
        }
    }
    ReadPictures(reader, slots, places);
    return true;
}

// ---- Writing

// The whole picture: that of the stored copy, as the slot's own may have been made smaller.
bool FullTexture(const SceneTextureSlot& texture, ImageBuffer& picture) {
    if (!LoadStoredPicture(texture, AlphaOfOpacity(texture.opacity), picture)) {
        picture = *texture.picture.Held();
    }
    return !picture.pixels.empty();
}

// What the file holds of a slot: fields, then a picture. Without one the slot is left out.
struct SlotEntry {
    MemoryWriteStream fields;
    std::span<const uint8_t> picture; // the slot's stored copy, or `made`
    std::vector<uint8_t> made;
};

void WriteStoredCopy(SlotEntry& entry, std::span<const uint8_t> bytes) {
    WriteInt32(entry.fields, static_cast<int64_t>(bytes.size()));
    entry.picture = bytes;
}

void WritePixels(SlotEntry& entry, ImageBuffer&& picture) {
    entry.made = std::move(picture.pixels);
    entry.picture = entry.made;
}

bool WriteJpeg2000(SlotEntry& entry, const ImageBuffer& picture, int quality) {
    entry.made = EncodeJp2Memory(picture, quality);
    WriteStoredCopy(entry, entry.made);
    return !entry.made.empty();
}

bool WriteTexture(const ProjectWriter& writer, const SceneTextureSlot& texture, SlotEntry& entry) {
    const bool isRaw = writer.header.rawTextures != 0;
    const bool isJpeg2000 = writer.header.jpeg2000Textures != 0 &&
                            (writer.options.jpeg2000 || !texture.jp2Data.empty());
    const int form = writer.header.jpeg2000Textures == 0 ? 0 : isJpeg2000 ? asJpeg2000 : 1;
    WriteInt32(entry.fields,
               isRaw ? texture.storedFlags : (texture.storedFlags & 0xffff) | form << 16);
    WriteU8(entry.fields, texture.opacity);
    WriteU8(entry.fields, texture.glowMode);
    WriteInt16(entry.fields, texture.glowParam);
    if (!isRaw && (!isJpeg2000 || !texture.jp2Data.empty())) {
        WriteStoredCopy(entry, isJpeg2000 ? texture.jp2Data : texture.encodedData);
        return true;
    }
    ImageBuffer picture;
    if (!FullTexture(texture, picture)) {
        return false;
    }
    if (!isRaw) {
        return WriteJpeg2000(entry, picture, writer.options.smaller ? 10 : 50);
    }
    WriteInt32(entry.fields, picture.width);
    WriteInt32(entry.fields, picture.height);
    WritePixels(entry, std::move(picture));
    return true;
}

// Without heights there is no entry: the texture gets flat ones when it is needed.
bool WriteBumpMap(const ProjectWriter& writer, const SceneTextureSlot& bump, SlotEntry& entry) {
    const bool isRaw = writer.header.rawTextures != 0;
    const bool onlyJpeg2000 = !isRaw && writer.header.jpeg2000Textures != 0;
    const auto writeHead = [&](int width, int height, int form) {
        WriteInt32(entry.fields, width);
        WriteInt32(entry.fields, height);
        if (!isRaw) {
            WriteInt32(entry.fields, form);
        }
    };
    if (onlyJpeg2000 &&
        std::max(bump.picture->width, bump.picture->height) < smallestJpeg2000Heights) {
        return true;
    }
    if (!isRaw && !bump.jp2Data.empty()) {
        writeHead(bump.picture->width, bump.picture->height, asJpeg2000);
        WriteStoredCopy(entry, bump.jp2Data);
        return true;
    }
    if (!isRaw && !onlyJpeg2000 && !bump.encodedData.empty()) {
        writeHead(bump.packedWidth, bump.packedHeight, asPackedHeights);
        WriteStoredCopy(entry, bump.encodedData);
        return true;
    }
    ImageBuffer heights;
    if (!LoadStoredHeights(bump, heights)) {
        return true;
    }
    writeHead(heights.width, heights.height, onlyJpeg2000 ? asJpeg2000 : asPackedHeights);
    if (onlyJpeg2000) {
        // One texture of this kind is enough for it: then nobody asked for smaller heights.
        const int quality = !writer.options.jpeg2000 ? 100 : writer.options.smaller ? 10 : 35;
        return WriteJpeg2000(entry, heights, quality);
    }
    if (isRaw) {
        WritePixels(entry, std::move(heights));
    } else {
        entry.made = CompressDelta1Block(heights.pixels).data;
        WriteStoredCopy(entry, entry.made);
    }
    return true;
}

// The entries are made on all processors, some at a time: all pictures together may not fit into
// memory.
bool WriteSlots(ProjectWriter& writer, std::span<const SceneTextureSlot> slots,
                std::string_view name,
                bool (*write)(const ProjectWriter&, const SceneTextureSlot&, SlotEntry&)) {
    std::vector<int> used;
    for (int i = 0; i < textureSlotCount; i++) {
        if (slots[i].used) {
            used.push_back(i);
        }
    }
    const size_t atOnce = size_t{2} * WorkerCount();
    for (size_t first = 0; first < used.size(); first += atOnce) {
        const int count = static_cast<int>(std::min(atOnce, used.size() - first));
        std::vector<SlotEntry> entries(count);
        std::vector<uint8_t> written(count);
        ParallelFor(count, 1, [&](int i, int) {
            WriteInt32(entries[i].fields, used[first + i]);
            written[i] = write(writer, slots[used[first + i]], entries[i]);
        });
        std::vector<std::span<const uint8_t>> pieces;
        for (int i = 0; i < count; i++) {
            const int slot = used[first + i];
            if (!written[i]) {
                return FailSaving(writer, "The " + std::string(name) + " " + std::to_string(slot) +
                                              " is damaged and can't be stored.");
            }
            if (!entries[i].picture.empty()) {
                pieces.insert(pieces.end(), {entries[i].fields.bytes, entries[i].picture});
            }
        }
        WritePieces(writer, pieces);
    }
    WriteInt32(writer.file, endOfSlots);
    return true;
}

} // namespace

bool ReadTextures(ProjectReader& reader) {
    SceneRecord& scene = *reader.project.scene;
    if (reader.project.header.texturesVersion == 0) {
        return true;
    }
    // Raw textures are always shown in full.
    if (IsRaw(reader)) {
        for (TextureSlotExtra& extra : scene.slotExtras) {
            extra.textureDetailsRequest = extra.bumpDetailsRequest = 0;
        }
    }
    return ReadSlots(reader, scene.textureSlots, "texture", ReadTexture);
}

bool WriteTextures(ProjectWriter& writer) {
    return writer.header.texturesVersion == 0 ||
           WriteSlots(writer, writer.scene.textureSlots, "texture", WriteTexture);
}

bool ReadBumpMaps(ProjectReader& reader) {
    return reader.project.header.bumpMapsVersion == 0 ||
           ReadSlots(reader, reader.project.scene->bumpSlots, "bump map", ReadBumpMap);
}

bool WriteBumpMaps(ProjectWriter& writer) {
    return writer.header.bumpMapsVersion == 0 ||
           WriteSlots(writer, writer.scene.bumpSlots, "bump map", WriteBumpMap);
}

void PlaceTextures(SceneRecord& scene, Project& project, const ProjectPlacement& placement) {
    const ProjectLoadOptions& options = placement.options;
    if (options.objectsOnly || (options.flags & withoutTextures) != 0) {
        return;
    }
    SceneRecord& read = *project.scene;
    for (int i = 0; i + placement.textures < textureSlotCount; i++) {
        const int slot = i + placement.textures;
        if (read.textureSlots[i].used || read.bumpSlots[i].used) {
            scene.slotExtras[slot] = read.slotExtras[i];
        }
        if (read.textureSlots[i].used) {
            scene.textureSlots[slot] = std::move(read.textureSlots[i]);
        }
        if (read.bumpSlots[i].used) {
            scene.bumpSlots[slot] = std::move(read.bumpSlots[i]);
        }
    }
}

bool PrepareTexturesForSaving(SceneRecord& scene, const ProjectSaveOptions& options,
                              std::string& error) {
    // Objects that are saved without any textures are opened with those of a bank.
    if (!options.objectsOnly && std::ranges::any_of(scene.textureSlots, &SceneTextureSlot::used)) {
        CreateMissingTextures(scene);
    }
    for (SceneTextureSlot& texture : scene.textureSlots) {
        FinishPngEncoding(texture);
        if (texture.used) {
            UpdateAverageColor(texture);
        }
    }
    if (options.objectsOnly) {
        return true;
    }
    for (int i = 0; i < textureSlotCount; i++) {
        const SceneTextureSlot& texture = scene.textureSlots[i];
        if (texture.used && !texture.picture.HoldsPixels() && !HasStoredCopy(texture)) {
            error = "Texture " + std::to_string(i) +
                    " has no picture. Load one into it or delete it, then save again.";
            return false;
        }
    }
    CreateMissingBumpMaps(scene);
    ParallelFor(textureSlotCount, 1, [&](int i, int) {
        SceneTextureSlot& texture = scene.textureSlots[i];
        if (texture.used && !HasStoredCopy(texture) && !options.rawTextures) {
            texture.encodedData = EncodeStoredPicture(*texture.picture.Held());
        }
    });
    return true;
}
