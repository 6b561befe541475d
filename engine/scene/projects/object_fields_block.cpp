#include "engine/scene/projects/object_fields_block.h"

#include "engine/mesh/vertex_keys.h"
#include "engine/scene/object_fields.h"

namespace {

ObjectRef ObjectOfNumber(const SceneRecord& scene, int number) {
    const int worldObjects = WorldObjectCount(scene);
    return number < worldObjects ? ObjectRef{false, number}
                                 : ObjectRef{true, number - worldObjects};
}

int CountObjects(const SceneRecord& scene) {
    return WorldObjectCount(scene) + AddedObjectCount(scene);
}

PlainRecords PlainRecordsOf(const Object3D& mesh, bool added) {
    const bool isCloud = mesh.faces.empty() && mesh.keys.empty();
    return added ? plainAddedObject : isCloud ? plainPoints : plainWorldObject;
}

ObjectBelongings BelongingsToStore(const SceneRecord& scene, ObjectRef object) {
    ObjectBelongings belongings = CopyBelongings(scene, object);
    const Skeleton* skeleton = object.added ? nullptr : SkeletonToStore(scene, object.index);
    if (skeleton != SkeletonOf(scene, object)) {
        belongings.skeleton = std::make_unique<Skeleton>(*skeleton);
    }
    return belongings;
}

} // namespace

bool ReadFieldsOfObjects(ProjectReader& reader) {
    SceneRecord& scene = *reader.project.scene;
    if (!TakeMark(reader.file, objectFieldsMark)) {
        return true;
    }
    const auto read = [&](int number, MemoryReadStream& block) {
        const ObjectRef object = ObjectOfNumber(scene, number);
        Object3D& mesh = ObjectOf(scene, object);
        ObjectBelongings belongings = CopyBelongings(scene, object);
        if (!ReadObjectFields(block, mesh, belongings, PlainRecordsOf(mesh, object.added))) {
            return false;
        }
        GiveBelongings(scene, object, std::move(belongings));
        if (!mesh.keys.empty() && !mesh.faces.empty()) {
            ApplyAnimationKey(mesh, 0); // it was stored in this shape
        }
        return true;
    };
    return ReadNumberedBlocks(reader, CountObjects(scene), "objects' fields", read);
}

bool WriteFieldsOfObjects(ProjectWriter& writer) {
    if (writer.header.worldObjectsVersion == 0) {
        return true;
    }
    const SceneRecord& scene = writer.scene;
    std::vector<MemoryWriteStream> fields(CountObjects(scene));
    std::vector<uint8_t> hasFields(fields.size());
    ParallelFor(CountObjects(scene), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectRef object = ObjectOfNumber(scene, i);
            const Object3D& mesh = ObjectOf(scene, object);
            hasFields[i] = WriteObjectFields(fields[i], mesh, BelongingsToStore(scene, object),
                                             PlainRecordsOf(mesh, object.added));
        }
    });
    std::vector<int> objects;
    for (int i = 0; i < std::ssize(fields); i++) {
        if (hasFields[i]) {
            objects.push_back(i);
        }
    }
    WriteInt32(writer.file, objectFieldsMark);
    return WriteNumberedBlocks(writer, objects, [&](int i, MemoryWriteStream& block) {
        block.bytes = std::move(fields[i].bytes);
        return true;
    });
}
