#include "engine/scene/projects/added_object_block.h"

#include "engine/mesh/normals.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/mesh_forms.h"
#include "engine/scene/texture_storage_tags.h"

namespace {

using TransformSlots = std::array<std::optional<AddedTransformSlot>, 4>;

// What the object has in another form, or elsewhere.
struct AddedHead {
    int vertexCount = 0, faceCount = 0, keyCount = 0;
    ObjectPlace place;
    TransformSlots slots;
};

template <class Fields, class Slot>
void SlotFields(Fields& fields, Slot& slot) {
    fields.Vector(slot.position);
    fields.Vector(slot.rotation);
    fields.Vector(slot.scaling);
}

// Each behind its number; -1 ends the list. Numbers of slots that don't exist are damage.
void SlotListFields(FieldReader& fields, TransformSlots& slots) {
    for (int i = ReadInt32(fields.stream); i != -1; i = ReadInt32(fields.stream)) {
        if (fields.stream.failed || i < 0 || static_cast<size_t>(i) >= slots.size()) {
            fields.stream.failed = true;
            return;
        }
        SlotFields(fields, slots[i].emplace());
    }
}
void SlotListFields(FieldWriter& fields, const TransformSlots& slots) {
    for (size_t i = 0; i < slots.size(); i++) {
        if (slots[i]) {
            fields.Int(static_cast<int>(i));
            SlotFields(fields, *slots[i]);
        }
    }
    fields.Int(-1);
}

template <class Fields, class Object, class Head>
void HeadFields(Fields& fields, Object& object, Head& head, const ProjectHeader& header) {
    const bool isRaw = fields.form == MeshForm::Raw;
    fields.Name(object.name);
    if (header.secondaryStatusPresent != 0) {
        fields.Int(object.status2);
    }
    fields.Index(head.vertexCount);
    fields.Index(head.faceCount);
    if (!isRaw && header.settingsVersion >= 2) {
        fields.Int(object.sceneId);
    }
    fields.Vector(head.place.position);
    fields.Vector(head.place.rotation);
    fields.Short(object.status);
    fields.Short(head.keyCount);
    if (!isRaw && header.environmentFacesVersion != 0) {
        fields.Flag(object.envMapped);
    }
    if (header.tagTextsPresent != 0) {
        fields.Text(object.objectText);
        SlotListFields(fields, head.slots);
    }
}

// With keys, the vertices have no positions of their own: they stand as in the first one. In the
// raw form the texture coordinates are repeated for each key.
template <class Fields, class Object>
void KeyedVertexFields(Fields& fields, Object& object) {
    for (size_t i = 0; i < object.keys.size(); i++) {
        if (i == 0 || fields.form == MeshForm::Raw) {
            for (auto& vertex : object.vertices) {
                fields.Float(vertex.u);
                fields.Float(vertex.v);
            }
        }
        fields.Box(object.keys[i].vertices);
        for (auto& vertex : object.keys[i].vertices) {
            fields.Position(vertex);
        }
    }
}

template <class Fields, class Object>
void MeshFields(Fields& fields, Object& object, const ProjectHeader& header) {
    object.keys.empty() ? VertexFields(fields, object) : KeyedVertexFields(fields, object);
    const bool isRaw = fields.form == MeshForm::Raw;
    const bool hasSecondTexture =
        isRaw || (header.environmentFacesVersion != 0 && object.envMapped);
    for (auto& face : object.faces) {
        CornerFields(fields, face);
        fields.Texture(face.nt);
        if (hasSecondTexture) {
            fields.Texture(face.nt2);
        }
        if (!isRaw && header.environmentFacesVersion == 2) {
            fields.Byte(face.ref);
        }
    }
}

bool ReadAddedObject(FieldReader& fields, const ProjectHeader& header, Object3D& object,
                     AddedObjectState& state) {
    AddedHead head;
    HeadFields(fields, object, head, header);
    if (!AllocateStoredMesh(fields, object, head.vertexCount, head.faceCount) ||
        !AllocateStoredKeys(fields, object, head.keyCount)) {
        return false;
    }
    PutObject(object, head.place);
    state.transformSlots = head.slots;

    MeshFields(fields, object, header);
    TakeShapeOfFirstKey(object);
    if (fields.stream.failed || !AllCornersExist(object)) {
        return false;
    }
    ComputeVertexNormals(object);
    return true;
}

} // namespace

bool ReadAddedObjects(ProjectReader& reader) {
    SceneRecord& scene = *reader.project.scene;
    const ProjectHeader& header = reader.project.header;
    if (header.addedObjectsVersion == 0) {
        return true;
    }
    const auto create = [&](int count) {
        for (int i = 0; i < count; i++) {
            AddAddedObject(scene, std::make_unique<Object3D>());
        }
    };
    const auto read = [&](int i, FieldReader& fields) {
        return ReadAddedObject(fields, header, *scene.addedObjects[i], scene.addedStates[i]);
    };
    if (!ReadMeshes(reader, header.addedObjectsVersion > 1, "added objects", create, read)) {
        return false;
    }
    if (!reader.options.stopBehindTextures) {
        for (const auto& object : scene.addedObjects) {
            ApplyTextureStorageTags(scene, object->objectText, *object);
        }
    }
    return true;
}

bool WriteAddedObjects(ProjectWriter& writer) {
    if (writer.header.addedObjectsVersion == 0) {
        return true;
    }
    const SceneRecord& scene = writer.scene;
    const auto write = [&](int i, FieldWriter& fields) {
        const Object3D& object = *scene.addedObjects[i];
        const AddedHead head = {.vertexCount = VertexCount(object),
                                .faceCount = FaceCount(object),
                                .keyCount = KeyCount(object),
                                .place = PlaceOf(object),
                                .slots = scene.addedStates[i].transformSlots};
        HeadFields(fields, object, head, writer.header);
        MeshFields(fields, object, writer.header);
        return KeysFitVertices(object);
    };
    return WriteMeshes(writer, writer.header.addedObjectsVersion > 1, AddedObjectCount(scene),
                       write);
}
