#include "engine/scene/projects/opening_blocks.h"

#include <algorithm>
#include <limits>
#include <map>

#include "engine/io/finite_numbers.h"
#include "platform/basics/utf8.h"

namespace {

constexpr size_t descriptionSize = 4096;
constexpr int restMark = 2033;
constexpr int shapePathMark = 2035;

// ---- Scripts

// Versions with the texts in fields of this size; then come those with their length before them.
constexpr size_t firstScriptSize = 8192;
constexpr size_t secondScriptSize = 131072;
constexpr int firstSizedScripts = 4;

bool ReadSizedText(ProjectReader& reader, std::string& text) {
    const int size = ReadInt32(reader.file);
    if (!CheckStoredCount(reader, reader.file, size, 1, std::numeric_limits<int>::max(),
                          "characters of a script")) {
        return false;
    }
    text = ToScriptText(ReadFixedText(reader.file, size));
    return true;
}

bool WriteSizedText(ProjectWriter& writer, std::string_view text) {
    text = text.substr(0, text.find('\0'));
    if (text.size() >= std::numeric_limits<int>::max()) {
        return FailSaving(writer, "A script is too long to be stored.");
    }
    WriteInt32(writer.file, text.empty() ? 0 : static_cast<int>(text.size()) + 1);
    if (!text.empty()) {
        WriteString(writer.file, text);
    }
    return true;
}

// ---- Links
//
//     i16 parent | i16 first child | i16 n | i16 sign | n i16 children | n i16 unused | n offsets
//
// The sign is 0 for added objects. The first version has neither signs nor offsets.

constexpr size_t mostLinks = maximumLinkParents; // further ones are in the rest

struct StoredLink {
    int parent = 0;
    int sign = 0;
    std::vector<const ObjectLink*> children;
};

// Parents with more children than a stored link holds get several.
std::vector<StoredLink> LinksToStore(const SceneLinks& scene) {
    std::vector<StoredLink> stored;
    std::map<std::pair<int, int>, size_t> lastOf; // by parent and sign
    const auto add = [&](const ObjectLink& link, int sign) {
        const auto [last, isNew] = lastOf.try_emplace({link.parent, sign}, stored.size());
        if (isNew || stored[last->second].children.size() == maximumLinkChildren) {
            last->second = stored.size();
            stored.push_back({link.parent, sign, {}});
        }
        stored[last->second].children.push_back(&link);
    };
    for (const ObjectLink& link : scene.addedLinks) {
        add(link, 0);
    }
    for (const WorldObjectLink& link : scene.worldLinks) {
        add(link, link.sign < 0 ? -1 : 1);
    }
    return stored;
}

bool ReadLink(ProjectReader& reader) {
    constexpr size_t childSize = 4;
    MemoryReadStream& file = reader.file;
    SceneLinks& scene = *reader.project.scene;
    const bool isFirstVersion = reader.project.header.linksVersion == 1;
    const int parent = ReadU16(file);
    ReadU16(file);
    const int count = ReadU16(file);
    const int sign = isFirstVersion ? (ReadU16(file), 0) : static_cast<int16_t>(ReadU16(file));
    if (!CheckStoredCount(reader, file, count, childSize, maximumLinkChildren,
                          "children of a link")) {
        return false;
    }
    std::vector<ObjectLink> links(count);
    for (ObjectLink& link : links) {
        link.parent = parent;
        link.child = ReadU16(file);
    }
    for (int i = 0; i < count; i++) {
        ReadU16(file);
    }
    for (ObjectLink& link : links) {
        link.offset = isFirstVersion ? Vec3() : ReadFiniteVec3(file);
        if (sign == 0) {
            scene.addedLinks.push_back(link);
        } else {
            scene.worldLinks.push_back({link, sign < 0 ? -1 : 1});
        }
    }
    return true;
}

// At most so many.
bool ReadStoredLinks(ProjectReader& reader, size_t most) {
    constexpr size_t headSize = 8;
    const int count = ReadInt32(reader.file);
    if (!CheckStoredCount(reader, reader.file, count, headSize, static_cast<int>(most), "links")) {
        return false;
    }
    for (int i = 0; i < count; i++) {
        if (!ReadLink(reader)) {
            return false;
        }
    }
    return true;
}

void WriteStoredLinks(MemoryWriteStream& file, std::span<const StoredLink> links) {
    WriteInt32(file, std::ssize(links));
    for (const StoredLink& link : links) {
        const int count = static_cast<int>(link.children.size());
        WriteInt16(file, link.parent);
        WriteInt16(file, link.children[0]->child);
        WriteInt16(file, count);
        WriteInt16(file, link.sign);
        for (const ObjectLink* child : link.children) {
            WriteInt16(file, child->child);
        }
        for (int i = 0; i < count; i++) {
            WriteInt16(file, 0);
        }
        for (const ObjectLink* child : link.children) {
            WriteVec3(file, child->offset);
        }
    }
}

} // namespace

// ---- Texts and pictures

bool ReadDescription(ProjectReader& reader) {
    if (reader.project.header.descriptionPresent != 0) {
        reader.project.scene->description = ReadFixedText(reader.file, descriptionSize);
    }
    return true;
}

bool WriteDescription(ProjectWriter& writer) {
    if (writer.header.descriptionPresent != 0) {
        WriteFixedText(writer.file, writer.scene.description, descriptionSize);
    }
    return true;
}

bool ReadThumbnail(ProjectReader& reader) {
    if (reader.project.header.thumbnailPresent == 0) {
        return true;
    }
    const int size = ReadInt32(reader.file);
    if (!CheckStoredCount(reader, reader.file, size, 1, std::numeric_limits<int>::max(),
                          "bytes of the thumbnail")) {
        return false;
    }
    reader.project.scene->thumbnailPng = ReadBytesAlloc(reader.file, size);
    return true;
}

bool WriteThumbnail(ProjectWriter& writer) {
    if (writer.header.thumbnailPresent != 0) {
        const std::vector<uint8_t>& picture = writer.scene.thumbnailPng;
        WriteInt32(writer.file, static_cast<int64_t>(picture.size()));
        WriteBytes(writer.file, picture);
    }
    return true;
}

bool ReadScripts(ProjectReader& reader) {
    SceneProject& scene = *reader.project.scene;
    const int version = reader.project.header.scriptsVersion;
    if (version == 0) {
        return true;
    }
    if (version < firstSizedScripts) {
        scene.scripts[0] = ToScriptText(
            ReadFixedText(reader.file, version == 1 ? firstScriptSize : secondScriptSize));
    } else if (!ReadSizedText(reader, scene.scripts[0])) {
        return false;
    }
    if (version >= 3) {
        for (int& parameter : scene.scriptParameters) {
            parameter = ReadInt32(reader.file);
        }
    }
    for (size_t i = 1; version >= 5 && i < scene.scripts.size(); i++) {
        if (!ReadSizedText(reader, scene.scripts[i])) {
            return false;
        }
    }
    return true;
}

bool WriteScripts(ProjectWriter& writer) {
    if (writer.header.scriptsVersion == 0) {
        return true;
    }
    const SceneProject& scene = writer.scene;
    if (!WriteSizedText(writer, scene.scripts[0])) {
        return false;
    }
    for (const int parameter : scene.scriptParameters) {
        WriteInt32(writer.file, parameter);
    }
    return std::all_of(scene.scripts.begin() + 1, scene.scripts.end(),
                       [&](const std::string& text) { return WriteSizedText(writer, text); });
}

// ---- Objects

bool ReadSmoothing(ProjectReader& reader) {
    constexpr size_t firstVersionSize = 2048;
    const int version = reader.project.header.smoothingVersion;
    if (version == 1 || version == 2) {
        reader.project.smoothing =
            ReadBytesAlloc(reader.file, version == 1 ? firstVersionSize : maximumSceneObjects);
    }
    return true;
}

bool WriteSmoothing(ProjectWriter& writer) {
    if (writer.header.smoothingVersion == 0) {
        return true;
    }
    std::vector<uint8_t> table(maximumSceneObjects);
    std::ranges::transform(writer.scene.worldStates, table.begin(), &WorldObjectState::smoothing);
    WriteBytes(writer.file, table);
    return true;
}

bool ReadLinks(ProjectReader& reader) {
    return reader.project.header.linksVersion == 0 || ReadStoredLinks(reader, mostLinks);
}

bool WriteLinks(ProjectWriter& writer) {
    if (writer.header.linksVersion != 0) {
        const std::vector<StoredLink> links = LinksToStore(writer.scene);
        const size_t count = std::min(links.size(), mostLinks);
        WriteStoredLinks(writer.file, std::span(links).first(count));
        MemoryWriteStream further;
        WriteStoredLinks(further, std::span(links).subspan(count));
        writer.furtherLinks = std::move(further.bytes);
    }
    return true;
}

// ---- The rest: i32 mark | the whole description | links. Most projects have none.

bool ReadRest(ProjectReader& reader) {
    MemoryReadStream& file = reader.file;
    if (!TakeMark(file, restMark)) {
        return true;
    }
    reader.project.scene->description = ReadString(file);
    return ReadStoredLinks(reader, std::numeric_limits<uint16_t>::max());
}

bool WriteRest(ProjectWriter& writer) {
    const std::string& description = writer.scene.description;
    const bool hasObjects = writer.header.worldObjectsVersion != 0;
    if (hasObjects &&
        (writer.furtherLinks.size() > sizeof(int32_t) || description.size() >= descriptionSize)) {
        WriteInt32(writer.file, restMark);
        WriteString(writer.file, description);
        WriteBytes(writer.file, writer.furtherLinks);
    }
    return true;
}

// ---- The shape path: i32 mark | i32 count | its points

bool ReadStoredShapePath(ProjectReader& reader) {
    MemoryReadStream& file = reader.file;
    if (!TakeMark(file, shapePathMark)) {
        return true;
    }
    const int count = ReadInt32(file);
    if (!CheckStoredCount(reader, file, count, sizeof(Vec3), std::numeric_limits<int>::max(),
                          "points of the shape path")) {
        return false;
    }
    std::vector<Vec3>& path = reader.project.scene->shapePath.emplace(count);
    std::ranges::generate(path, [&] { return ReadFiniteVec3(file); });
    return true;
}

bool WriteStoredShapePath(ProjectWriter& writer) {
    const std::optional<std::vector<Vec3>>& path = writer.scene.shapePath;
    if (path && writer.header.worldObjectsVersion != 0) {
        WriteInt32(writer.file, shapePathMark);
        WriteInt32(writer.file, std::ssize(*path));
        for (const Vec3& point : *path) {
            WriteVec3(writer.file, point);
        }
    }
    return true;
}

// ---- Into the scene

void PlaceTexts(SceneRecord& scene, Project& project, const ProjectPlacement& placement) {
    if (placement.options.merge) {
        return;
    }
    SceneProject& read = *project.scene;
    scene.description = std::move(read.description);
    scene.thumbnailPng = std::move(read.thumbnailPng);
    scene.scripts = std::move(read.scripts);
    scene.scriptParameters = read.scriptParameters;
    scene.legacyBuffer = std::move(read.legacyBuffer);
    scene.shapePath = std::move(read.shapePath);
}

void PlaceLinks(SceneRecord& scene, Project& project, const ProjectPlacement&) {
    for (const ObjectLink& link : project.scene->addedLinks) {
        if (IsAddedObject(scene, link.parent) && IsAddedObject(scene, link.child)) {
            scene.addedLinks.push_back(link);
        }
    }
    for (const WorldObjectLink& link : project.scene->worldLinks) {
        if (IsWorldObject(scene, link.parent) && IsWorldObject(scene, link.child)) {
            scene.worldLinks.push_back(link);
        }
    }
}
