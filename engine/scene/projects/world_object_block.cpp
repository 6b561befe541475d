#include "engine/scene/projects/world_object_block.h"

#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/mesh_forms.h"

namespace {

constexpr int groupFlagBit = 1024;

// What the object has in another form, or not at all.
struct WorldHead {
    int vertexCount = 0, faceCount = 0;
    int group = 0; // sceneId, and the bit above for groupFlag
    ObjectPlace place;
};

template <class Fields, class Object, class Head>
void HeadFields(Fields& fields, Object& object, Head& head, const ProjectHeader& header) {
    const bool isRaw = fields.form == MeshForm::Raw;
    fields.Name(object.name);
    fields.Index(head.vertexCount);
    fields.Index(head.faceCount);
    if (!isRaw && header.settingsVersion >= 2) {
        fields.Int(head.group);
    }
    if (!isRaw && header.extraCodePresent != 0) {
        fields.Int(object.booleanValue);
    }
    fields.Vector(head.place.position);
    fields.Vector(head.place.rotation);
    fields.ByteOrInt(object.status3);
    for (auto& plane : object.planes) {
        fields.Float(plane.x);
        fields.Float(plane.y);
        fields.Float(plane.z);
        fields.Float(plane.w);
    }
    if (isRaw) {
        fields.Unused(32);
    } else if (header.reflectionsPresent != 0) {
        for (int i = 0; i < maximumObjectPlanes; i++) {
            fields.Int(object.planeReflectionCount[i]);
            fields.Float(object.planeReflectionStep[i]);
        }
    }
    fields.Short(object.planeCount);
    fields.Short(object.status);
    if (header.worldObjectsVersion > 1) {
        fields.Unused(IsQuantised(fields.form) ? 2 : 4); // a mark of frames
    }
}

bool ReadWorldObject(FieldReader& fields, const ProjectHeader& header, Object3D& object,
                     WorldObjectState& state) {
    WorldHead head;
    HeadFields(fields, object, head, header);
    if (!AllocateStoredMesh(fields, object, head.vertexCount, head.faceCount)) {
        return false;
    }
    PutObject(object, head.place);
    object.planeCount = std::clamp(object.planeCount, 0, maximumObjectPlanes);
    state.groupFlag = head.group >= groupFlagBit && head.group < 2 * groupFlagBit;
    object.sceneId = head.group - (state.groupFlag ? groupFlagBit : 0);

    VertexFields(fields, object);
    for (ObjectFace& face : object.faces) {
        WorldFaceFields(fields, face, false);
        fields.Short(face.tag);
        if (fields.form == MeshForm::Raw) {
            face.tag = 0;
            face.ref = face.ref > 1 ? 0 : face.ref;
        }
    }
    if (fields.stream.failed || !AllCornersExist(object)) {
        return false;
    }
    ComputeVertexNormals(object);
    object.radius = ObjectRadius(object);
    return true;
}

// The second default lightmap holds the ambient light under water.
void ShowUnderwaterLight(Object3D& bakedCopy) {
    for (ObjectFace& face : bakedCopy.faces) {
        face.index = face.index == 0 ? 1 : face.index;
    }
}

} // namespace

bool ReadWorldObjects(ProjectReader& reader) {
    Project& project = reader.project;
    SceneRecord& scene = *project.scene;
    if (project.header.worldObjectsVersion == 0) {
        return true;
    }
    const auto create = [&](int count) {
        for (int i = 0; i < count; i++) {
            AddWorldObject(scene, std::make_unique<Object3D>());
        }
    };
    const auto read = [&](int i, FieldReader& fields) {
        Object3D& object = *scene.worldObjects[i];
        if (!ReadWorldObject(fields, project.header, object, scene.worldStates[i])) {
            return false;
        }
        if (!IsQuantised(fields.form) || object.name.find("UNDERWATER") == std::string::npos) {
            return true;
        }
        for (auto* copies : {&project.precalculated, &project.precalculatedBump}) {
            if (static_cast<size_t>(i) < copies->size()) {
                ShowUnderwaterLight(*(*copies)[i]);
            }
        }
        return true;
    };
    return ReadMeshes(reader, project.header.worldObjectsVersion > 2, "world objects", create,
                      read);
}

bool WriteWorldObjects(ProjectWriter& writer) {
    if (writer.header.worldObjectsVersion == 0) {
        return true;
    }
    const SceneRecord& scene = writer.scene;
    const auto write = [&](int i, FieldWriter& fields) {
        const Object3D& object = *scene.worldObjects[i];
        const WorldHead head = {
            .vertexCount = VertexCount(object),
            .faceCount = FaceCount(object),
            .group = object.sceneId + (scene.worldStates[i].groupFlag ? groupFlagBit : 0),
            .place = PlaceToStore(scene, i)};
        HeadFields(fields, object, head, writer.header);
        VertexFields(fields, object);
        for (const ObjectFace& face : object.faces) {
            WorldFaceFields(fields, face, false);
            fields.Short(face.tag);
        }
        return true;
    };
    return WriteMeshes(writer, writer.header.worldObjectsVersion > 2, WorldObjectCount(scene),
                       write);
}
