// Objects that go from one scene to another, or through a string.

#include "engine/animation/skeleton_storage.h"
#include "engine/game/scene_switches.h"
#include "engine/game/secondary_scenes.h"
#include "engine/mesh/object_storage.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_fields.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/updating/still_buffers.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

namespace {

enum Table : bool { world, added };

constexpr int atEnd = -1;

bool CheckObject(const ScriptCall& call, int argument, const SceneRecord& scene, Table table) {
    return (table == added ? CheckAddedObject : CheckWorldObject)(call, argument, scene);
}

// In the place of an object that exists, or at the end. Returns its number; -1: the table is full.
int PutMesh(const ScriptCall& call, SceneRecord& scene, Table table, int place,
            std::unique_ptr<Object3D> mesh) {
    ForgetOtherObjects(*mesh); // they have stayed behind
    if (place != atEnd) {
        (table == added ? ReplaceAddedObject : ReplaceWorldObject)(scene, place, std::move(mesh));
        return place;
    }
    const int number = table == added ? AddAddedObject(scene, std::move(mesh))
                                      : AddWorldObject(scene, std::move(mesh));
    if (number < 0) {
        return call.Fail(table == added ? noSuchAddedObject : noSuchWorldObject);
    }
    (table == added ? scene.addedAnimated : scene.worldAnimated)[number] = 0; // it has no keys
    if (table == added) {
        scene.addedStates[number].createdInRun = true;
    }
    return number;
}

int PutObject(const ScriptCall& call, SceneRecord& scene, Table table, int place,
              std::unique_ptr<Object3D> mesh) {
    const int number = PutMesh(call, scene, table, place, std::move(mesh));
    if (table == added && number >= 0) {
        std::string& text = scene.addedObjects[number]->objectText;
        text = TextWithoutSource(text);
        ParseObjectNameTags(scene, number); // what else it says, such as its lamps
    }
    return number;
}

void MakeBuffers(const ScriptCall& call, SceneRecord& scene, Table table, int number) {
    if (table == added) {
        const SceneLightsScope lights(*call.session, scene);
        CreateAddedVertexBufferDefault(scene, number);
        UpdateAddedObjectsFrom(scene, number);
    } else if (scene.worldSkeletons[number] != nullptr) {
        CreateWorldVertexBuffer(scene, number);
    } else if (!scene.worldObjects[number]->keys.empty()) {
        CreateWorldBumpVertexBuffer(scene, number);
    } else {
        UpdateStillBuffers(scene);
    }
    if (table == world) {
        UpdateWorldObjectBounds(scene, {&number, 1});
    }
}

// ---- Between the main scene and the current one

enum class Way { Download, Upload, Replace };

template <Way way, Table from, Table to>
int32_t CopyObject(ScriptCall& call) {
    constexpr int litByDaylight = 2; // of status2
    SceneRecord& main = *call.session->scenes->mainScene;
    SceneRecord& source = way == Way::Download ? main : CurrentScene(call);
    SceneRecord& target = way == Way::Download ? CurrentScene(call) : main;
    if (!CheckObject(call, 0, source, from)) {
        return -1;
    }
    const int place = way == Way::Replace ? call.Int(1) : atEnd;
    if (way == Way::Replace && !ObjectExists(target, {to, place})) {
        return 0;
    }
    std::unique_ptr<Object3D> copy = from == added
                                         ? CopyShownMesh(source, call.Int(0))
                                         : DuplicateObject3D(ObjectOf(source, {from, call.Int(0)}));
    copy->status = 0;
    copy->status2 = to == added ? litByDaylight : 0;
    copy->envMapped = false;
    const int number = PutObject(call, target, to, place, std::move(copy));
    if (number >= 0) {
        MakeBuffers(call, target, to, number);
    }
    return way == Way::Replace ? 1 : number;
}

// ---- Strings: an int that tells whether more follows, the object, and then the lower detail of an
// added one, or the size and the bytes of a world object's skeleton. Behind that stand the further
// fields of the object and of the lower detail, if they have any; see object_fields.h. A large
// skeleton is among them.

bool WriteObject(SceneRecord& scene, ObjectRef object, MemoryWriteStream& stream) {
    const Object3D& shown = MeshOf(scene, object);
    const bool isInstance = ShownObject(scene, object) != object;
    const auto copy = isInstance ? CopyShownMesh(scene, object.index) : nullptr;
    const Object3D& mesh = copy != nullptr ? *copy : shown;
    const Object3D* lod = object.added ? shown.lod.get() : nullptr;
    const ObjectBelongings belongings = CopyBelongings(scene, object);
    MemoryWriteStream bones;
    const bool hasBones =
        belongings.skeleton != nullptr && WriteSkeleton(*belongings.skeleton, bones);
    WriteInt32(stream, lod != nullptr || hasBones);
    if (!WriteObject3D(mesh, stream) || (lod != nullptr && !WriteObject3D(*lod, stream))) {
        return false;
    }
    if (hasBones) {
        WriteInt32(stream, std::ssize(bones.bytes));
        WriteBytes(stream, bones.bytes);
    }
    MemoryWriteStream fields;
    bool hasFields = WriteObjectFields(fields, mesh, belongings, plainMesh);
    hasFields |= lod != nullptr && WriteObjectFields(fields, *lod, {}, plainMesh);
    if (hasFields) {
        WriteInt32(stream, objectFieldsMark);
        WriteBytes(stream, fields.bytes);
    }
    return true;
}

struct StoredObject {
    std::unique_ptr<Object3D> mesh = std::make_unique<Object3D>();
    ObjectBelongings belongings;
};

std::unique_ptr<Skeleton> ReadBones(MemoryReadStream& stream) {
    const auto size = static_cast<uint32_t>(ReadInt32(stream));
    if (stream.failed || size > BytesLeft(stream)) {
        return nullptr;
    }
    const std::span<const uint8_t> bytes = std::span(stream.data).subspan(stream.position, size);
    stream.position += size;
    // The bytes don't tell their version, and games may have kept them in files.
    constexpr int olderVersion = 1004;
    auto bones = std::make_unique<Skeleton>();
    const bool isRead =
        std::ranges::any_of(std::array{skeletonVersion, olderVersion}, [&](int version) {
            ByteSource source = MakeMemorySource(bytes);
            return ReadSkeleton(*bones, source, version) && BytesLeft(source) == 0;
        });
    return isRead ? std::move(bones) : nullptr;
}

bool ReadObject(std::span<const uint8_t> bytes, Table table, StoredObject& object) {
    MemoryReadStream stream = {.data = std::vector<uint8_t>(bytes.begin(), bytes.end())};
    const bool hasMore = ReadInt32(stream) != 0;
    if (!ReadObject3D(*object.mesh, stream)) {
        return false;
    }
    Object3D* lod = nullptr;
    if (hasMore && table == added) {
        object.mesh->lod = std::make_unique<Object3D>();
        lod = object.mesh->lod.get();
        if (!ReadObject3D(*lod, stream)) {
            return false;
        }
    } else if (hasMore) {
        object.belongings.skeleton = ReadBones(stream);
        if (object.belongings.skeleton == nullptr) {
            return false;
        }
    }
    if (BytesLeft(stream) < sizeof(int32_t) || ReadInt32(stream) != objectFieldsMark) {
        return true; // without further fields, or of an older program
    }
    ObjectBelongings none;
    return ReadObjectFields(stream, *object.mesh, object.belongings, plainMesh) &&
           (lod == nullptr || ReadObjectFields(stream, *lod, none, plainMesh));
}

template <Table table>
int32_t StoreObject(ScriptCall& call) {
    if (!CheckObject(call, 0, CurrentScene(call), table)) {
        return 0;
    }
    const ScriptValue variable = NamedVariable(call, 1);
    MemoryWriteStream stream;
    if (variable.kind != ScriptKind::String || variable.text == nullptr ||
        !WriteObject(CurrentScene(call), {table, call.Int(0)}, stream)) {
        return -1;
    }
    ScriptHeap& heap = call.context.state.heap;
    ScriptBuffer* buffer = heap.Allocate(std::ssize(stream.bytes));
    if (buffer == nullptr) {
        return -1;
    }
    ReplaceBuffer(heap, *variable.text, buffer);
    return static_cast<int32_t>(CopyAtMost(BytesOf(call, variable), stream.bytes));
}

template <Table table, bool replaces>
int32_t ReadObjectFromText(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const int first = replaces ? 1 : 0;
    const ScriptValue variable = NamedVariable(call, first);
    if (variable.kind != ScriptKind::String) {
        return variable.kind == ScriptKind::None ? -1 : 0;
    }
    const std::span<const uint8_t> bytes = BytesOf(call, variable);
    const int64_t offset = call.Int(first + 1), size = call.Int(first + 2);
    StoredObject object;
    if ((replaces && !CheckObject(call, 0, scene, table)) || offset < 0 || size < 0 ||
        offset + size > std::ssize(bytes) ||
        !ReadObject(bytes.subspan(offset, size), table, object)) {
        return -1;
    }
    const int shift =
        static_cast<int16_t>(ThreadShare<BufferObjectOptions>(call).bufferTextureOffset);
    for (Object3D* mesh = object.mesh.get(); mesh != nullptr; mesh = mesh->lod.get()) {
        for (ObjectFace& face : mesh->faces) {
            face.nt = static_cast<int16_t>(face.nt + shift);
        }
    }
    if (replaces && table == world) {
        ReplaceWorldSkeleton(scene, call.Int(0), nullptr); // notes the vertices that it moved
    }
    const int number =
        PutObject(call, scene, table, replaces ? call.Int(0) : atEnd, std::move(object.mesh));
    if (number < 0) {
        return -1;
    }
    if (!replaces) {
        GiveBelongings(scene, {table, number}, std::move(object.belongings));
    } else if (table == world) { // what isn't of the mesh stays with the place
        scene.worldSkeletons[number] = std::move(object.belongings.skeleton);
    }
    MakeBuffers(call, scene, table, number);
    return replaces && table == added ? 1 : number;
}

constexpr ScriptHandler handlers[] = {
    {"downloadWorldToScene", CopyObject<Way::Download, world, world>},
    {"downloadWorldToSceneAdditionnals", CopyObject<Way::Download, world, added>},
    {"downloadAddedToScene", CopyObject<Way::Download, added, world>},
    {"downloadAddedToSceneAdditionnals", CopyObject<Way::Download, added, added>},
    {"uploadAddedToScene", CopyObject<Way::Upload, added, world>},
    {"uploadAddedToSceneAdditionnals", CopyObject<Way::Upload, added, added>},
    {"replaceAddedToScene", CopyObject<Way::Replace, added, world>},
    {"replaceAddedToSceneAdditionnals", CopyObject<Way::Replace, added, added>},
    {"bufferStoreObjectWorld", StoreObject<world>},
    {"bufferStoreObjectAdded", StoreObject<added>},
    {"bufferReadObjectWorld", ReadObjectFromText<world, false>},
    {"bufferReadObjectWorldNum", ReadObjectFromText<world, true>},
    {"bufferReadObjectAdded", ReadObjectFromText<added, false>},
    {"bufferReadObjectAddedNum", ReadObjectFromText<added, true>},
};

} // namespace

void BindScenesObjectTransferFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
