#include "engine/scene/projects/closing_blocks.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "engine/animation/skeleton_storage.h"
#include "engine/io/delta_blocks.h"
#include "engine/io/finite_numbers.h"
#include "engine/mesh/own_normals.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/projects/mesh_forms.h"
#include "platform/basics/utf8.h"

namespace {

// Marks in front of what follows.
constexpr int packedFileMark = 666;
constexpr int coloursMark = 1992;
constexpr int pointSizeMark = 1997;  // then the points
constexpr int onlyPointsMark = 1994; // without their size
// In older projects, in the place of the objects' fields.
constexpr int groupNormalsMark = 2027;
constexpr int keyNamesMark = 2028;
constexpr int takesMark = 2029;
constexpr int endOfList = -1;

constexpr uint32_t unusedSlotColour = 0xFF707070;

// ---- Packed files: the name with a zero | i32 size | bytes | u32 checksumBeside
//
// The checksum is missing in projects of earlier versions, which step over it.

// In front of files that lie in the project's own folder. Projects of earlier versions have names
// without any folder, wherever the files lay.
constexpr std::string_view topmostFolder = "./";

bool TakePackedFile(ProjectReader& reader, MemoryReadStream& stream) {
    PackedFile& file = reader.project.scene->packedFiles.emplace_back();
    file.path = ToUtf8(ReadString(stream));
    file.fromAnyFolder = file.path.find_first_of("/\\") == file.path.npos;
    if (file.path.starts_with(topmostFolder)) {
        file.path.erase(0, topmostFolder.size());
    }
    const int size = ReadInt32(stream);
    if (!CheckStoredCount(reader, stream, size, 1, std::numeric_limits<int>::max(),
                          "bytes of a packed file")) {
        return false;
    }
    file.data = ReadBytesAlloc(stream, size);
    return !stream.failed;
}

bool ReadPackedFile(ProjectReader& reader) {
    if (reader.project.header.packedFilesVersion == 1) {
        MemoryReadStream block;
        return ReadStoredBlock(reader, block) && TakePackedFile(reader, block);
    }
    MemoryReadStream& file = reader.file;
    const int size = ReadInt32(file);
    if (!CheckStoredCount(reader, file, size, 1, std::numeric_limits<int>::max(),
                          "bytes of a packed file")) {
        return false;
    }
    const size_t end = file.position + size;
    if (!TakePackedFile(reader, file) || file.position > end) {
        return false;
    }
    if (end - file.position == sizeof(uint32_t)) {
        reader.project.scene->packedFiles.back().checksumBeside = ReadLittleEndian<4>(file);
    }
    file.position = end;
    return true;
}

// ---- Points: those of world objects without faces have a normal and a colour. Older projects also
// list objects whose normals aren't those that readers compute.

bool ReadPoints(ProjectReader& reader) {
    const SceneRecord& scene = *reader.project.scene;
    MemoryReadStream& file = reader.file;
    for (int i = ReadInt32(file); i >= 0 && !file.failed; i = ReadInt32(file)) {
        // Banks of textures may name points of objects that they don't hold. Nothing follows them.
        if (!IsWorldObject(scene, i)) {
            file.position = file.data.size();
            return true;
        }
        const bool isCloud = scene.worldObjects[i]->faces.empty();
        for (ObjectVertex& point : scene.worldObjects[i]->vertices) {
            ReadNormal(file, point.normal);
            for (int weight = 0; weight < 3; weight++) {
                point.weights[weight] = ReadFinite(file);
            }
            if (isCloud && scene.worldSkeletons[i] == nullptr) {
                point.weights[3] = 1; // these are colours
            }
        }
    }
    return true;
}

void WritePoints(ProjectWriter& writer) {
    MemoryWriteStream& file = writer.file;
    const int count = writer.header.worldObjectsVersion != 0 ? WorldObjectCount(writer.scene) : 0;
    for (int i = 0; i < count; i++) {
        const Object3D& object = *writer.scene.worldObjects[i];
        if (!object.faces.empty()) {
            continue;
        }
        WriteInt32(file, i);
        for (int v = 0; v < VertexCount(object); v++) {
            const std::array<float, 4> weights = BonesToStore(writer.scene, i, v).weights;
            WriteVec3(file, object.vertices[v].normal);
            WriteVec3(file, {weights[0], weights[1], weights[2]});
        }
        FlushToDisk(writer);
    }
    WriteInt32(file, endOfList);
}

// ---- Lists of older projects: normals that have no place among the points, which are those of
// keys, added objects and their levels of detail; which figures have smooth normals only within
// each texture; the names of vertex keys; imported animations.

std::vector<Object3D*> ObjectsWithoutPoints(const SceneRecord& scene) {
    std::vector<Object3D*> objects;
    for (const auto& object : scene.worldObjects) {
        objects.push_back(object->keys.empty() ? nullptr : object.get());
    }
    for (const auto& object : scene.addedObjects) {
        objects.push_back(object.get());
        const bool isStoredWhole = object->lod != nullptr && object->lod->keys.empty();
        objects.push_back(isStoredWhole ? object->lod.get() : nullptr);
    }
    return objects;
}

bool ReadFurtherNormals(ProjectReader& reader) {
    const std::vector<Object3D*> objects = ObjectsWithoutPoints(*reader.project.scene);
    if (!ReadOwnNormals(reader.file, objects)) {
        return false;
    }
    for (Object3D* object : objects) {
        // Clouds of points have read theirs. Nobody computes them for their keys.
        if (object != nullptr && !object->keys.empty() && !object->faces.empty()) {
            ApplyAnimationKey(*object, 0);
        }
    }
    return true;
}

std::vector<Object3D*> AllObjectsOf(const SceneRecord& scene) {
    std::vector<Object3D*> objects;
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const std::unique_ptr<Object3D>& object : *table) {
            objects.push_back(object.get());
        }
    }
    return objects;
}

bool ReadGroupNormals(ProjectReader& reader) {
    SceneRecord& scene = *reader.project.scene;
    int object = ReadInt32(reader.file);
    for (; IsWorldObject(scene, object) && !reader.file.failed; object = ReadInt32(reader.file)) {
        scene.worldStates[object].textureGroupNormals = true;
    }
    return object == endOfList && !reader.file.failed;
}

bool ReadKeyNames(ProjectReader& reader) {
    const std::vector<Object3D*> objects = AllObjectsOf(*reader.project.scene);
    int object = ReadInt32(reader.file);
    while (object >= 0 && object < std::ssize(objects) && !reader.file.failed) {
        for (VertexKey& key : objects[object]->keys) {
            key.name = ReadString(reader.file);
        }
        object = ReadInt32(reader.file);
    }
    return object == endOfList && !reader.file.failed;
}

bool ReadListOfTakes(ProjectReader& reader) {
    SceneRecord& scene = *reader.project.scene;
    int object = ReadInt32(reader.file);
    for (; IsWorldObject(scene, object) && !reader.file.failed; object = ReadInt32(reader.file)) {
        std::vector<AnimationTake> takes = ReadTakes(reader.file);
        if (Skeleton* skeleton = scene.worldSkeletons[object].get()) {
            skeleton->takes = std::move(takes);
        }
    }
    return object == endOfList && !reader.file.failed;
}

// The mark of what follows. Older projects end earlier.
int NextMark(MemoryReadStream& file) {
    return MemoryReadStreamAtEnd(file) ? endOfList : ReadInt32(file);
}

} // namespace

bool ReadLegacyBuffer(ProjectReader& reader) {
    if (reader.project.header.legacyBufferPresent == 0) {
        return true;
    }
    const auto size = static_cast<uint32_t>(ReadInt32(reader.file));
    const int packedSize = ReadInt32(reader.file);
    if (!CheckStoredCount(reader, reader.file, packedSize, 1, std::numeric_limits<int>::max(),
                          "bytes of the journal")) {
        return false;
    }
    const std::optional<std::vector<uint8_t>> journal =
        InflateDeltaBlock({Prefilter::Delta1, size, ReadBytesAlloc(reader.file, packedSize)});
    if (!journal) {
        return false;
    }
    reader.project.scene->legacyBuffer =
        ToUtf8(std::string(journal->begin(), std::ranges::find(*journal, uint8_t{0})));
    return true;
}

bool ReadPackedFiles(ProjectReader& reader) {
    if (reader.project.header.packedFilesVersion == 0) {
        return true;
    }
    int mark = ReadInt32(reader.file);
    while (mark == packedFileMark) {
        if (!ReadPackedFile(reader)) {
            return false;
        }
        mark = ReadInt32(reader.file);
    }
    return mark == endOfList;
}

bool WritePackedFiles(ProjectWriter& writer) {
    if (writer.header.packedFilesVersion == 0) {
        return true;
    }
    for (const PackedFile& packed : writer.scene.packedFiles) {
        std::string name = StoredPathOf(packed);
        if (!packed.fromAnyFolder && name.find('/') == name.npos) {
            name.insert(0, topmostFolder);
        }
        const size_t checksumSize = packed.checksumBeside ? sizeof(uint32_t) : 0;
        const size_t size = name.size() + 1 + sizeof(int32_t) + packed.data.size() + checksumSize;
        if (size > std::numeric_limits<int32_t>::max()) {
            return FailSaving(writer, "The packed file " + name + " is too large to be stored.");
        }
        WriteInt32(writer.file, packedFileMark);
        WriteInt32(writer.file, static_cast<int64_t>(size));
        WriteString(writer.file, name);
        WriteInt32(writer.file, static_cast<int64_t>(packed.data.size()));
        WriteBytes(writer.file, packed.data);
        if (packed.checksumBeside) {
            WriteInt32(writer.file, *packed.checksumBeside);
        }
        FlushToDisk(writer);
    }
    WriteInt32(writer.file, endOfList);
    return true;
}

bool ReadColourTail(ProjectReader& reader) {
    SceneRecord& scene = *reader.project.scene;
    MemoryReadStream& file = reader.file;
    int mark = NextMark(file);
    if (mark == coloursMark) {
        ReadInt32(file);
        for (SceneTextureSlot& slot : scene.textureSlots) {
            slot.averageColor = static_cast<uint32_t>(ReadInt32(file));
        }
        mark = NextMark(file);
    }
    if (mark == pointSizeMark) {
        scene.pointCloudSize = ReadInt32(file);
        reader.project.storedSettings.pointCloudSize = true;
    }
    if (mark != pointSizeMark && mark != onlyPointsMark) {
        return true;
    }
    if (!ReadPoints(reader) || !ReadFurtherNormals(reader)) {
        return false;
    }
    struct List {
        int mark;
        bool (*read)(ProjectReader&);
    };
    for (const List& list : {List{groupNormalsMark, ReadGroupNormals},
                             {keyNamesMark, ReadKeyNames},
                             {takesMark, ReadListOfTakes}}) {
        const size_t start = file.position;
        if (NextMark(file) != list.mark) {
            file.position = start;
        } else if (!list.read(reader)) {
            return false;
        }
    }
    return true;
}

bool WriteColourTail(ProjectWriter& writer) {
    const SceneRecord& scene = writer.scene;
    WriteInt32(writer.file, coloursMark);
    WriteInt32(writer.file, textureSlotCount);
    for (const SceneTextureSlot& slot : scene.textureSlots) {
        WriteInt32(writer.file, slot.used ? slot.averageColor : unusedSlotColour);
    }
    WriteInt32(writer.file, pointSizeMark);
    WriteInt32(writer.file, scene.pointCloudSize);
    WritePoints(writer);
    return true;
}

void PlacePackedFiles(SceneRecord& scene, Project& project, const ProjectPlacement& placement) {
    if (!placement.options.merge) {
        scene.packedFiles = std::move(project.scene->packedFiles);
    }
}
