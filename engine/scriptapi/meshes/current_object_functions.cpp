// The current object as a whole. Without one, all of these answer -1.

#include <algorithm>
#include <map>

#include "engine/mesh/face_tags.h"
#include "engine/mesh/facing_side.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/transforms.h"
#include "engine/runtime/sculpting/edge_relaxation.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/meshes/added_meshes.h"
#include "platform/basics/utf8.h"

namespace {

// What scripts have recorded of an object. It holds while the object has as many vertices or faces.
struct ShapeRecord {
    std::vector<Vec3> backup;
    std::vector<EdgeLengths> edgeRestLengths;
};

// A run share.
struct ShapeRecords {
    std::map<ObjectId, ShapeRecord> ofObject;
};

ShapeRecord& RecordOfCurrent(const ScriptCall& call) {
    return RunShare<ShapeRecords>(call).ofObject[ThreadShare<CurrentObject>(call).currentObject];
}

template <int (*count)(const Object3D&)>
int32_t Count(ScriptCall& call) {
    const Object3D* object = CurrentMeshOf(call);
    return object != nullptr ? count(*object) : -1;
}

// Of what `find` gives: the object itself, or its mesh.
template <void (*change)(const ScriptCall&, Object3D&), auto find = CurrentMeshToChange>
int32_t Change(ScriptCall& call) {
    Object3D* object = find(call);
    if (object == nullptr) {
        return -1;
    }
    change(call, *object);
    object->changed = true;
    return 0;
}

void SetName(const ScriptCall& call, Object3D& object) {
    constexpr size_t longestName = 127;
    object.name = CutUtf8(ToUtf8(call.Text(0)), longestName);
}

void ClearStatus(const ScriptCall&, Object3D& object) {
    object.status2 = 0;
}

void SetDefaults(const ScriptCall&, Object3D& object) {
    PutObject(object, {});
    ClearObjectTags(object);
}

void Prepare(const ScriptCall&, Object3D& object) {
    ComputeVertexNormals(object);
    object.radius = ObjectRadius(object);
}

void SmoothNormals(const ScriptCall&, Object3D& object) {
    ComputeSmoothVertexNormals(object);
}

void Centre(const ScriptCall&, Object3D& object) {
    Vec3 centre;
    CenterObjectOnBounds(object, centre);
}

void CentreOnCentroid(const ScriptCall&, Object3D& object) {
    Vec3 centre;
    CenterObjectOnCentroid(object, centre);
}

void SetPlace(const ScriptCall& call, Object3D& object) {
    PutObject(object, {VectorFrom(call, 0), PlaceOf(object).rotation});
}

void SetTurn(const ScriptCall& call, Object3D& object) {
    PutObject(object, {PlaceOf(object).position, VectorFrom(call, 0)});
}

void Backup(const ScriptCall& call, Object3D& object) {
    std::vector<Vec3>& backup = RecordOfCurrent(call).backup;
    backup.resize(object.vertices.size());
    std::ranges::transform(object.vertices, backup.begin(), Position);
}

void Retrieve(const ScriptCall& call, Object3D& object) {
    const std::vector<Vec3>& backup = RecordOfCurrent(call).backup;
    for (size_t i = 0; i < backup.size() && backup.size() == object.vertices.size(); i++) {
        SetPosition(object.vertices[i], backup[i]);
    }
    ComputeVertexNormals(object);
}

int32_t InitKeys(ScriptCall& call) {
    constexpr int64_t mostKeyVertices = 16 * int64_t{maximumScriptElements};
    Object3D* object = CurrentMeshToChange(call);
    const int64_t count = call.Int(0);
    if (object == nullptr || count < 0 || count > maximumVertexKeys ||
        count * VertexCount(*object) > mostKeyVertices) {
        return -1;
    }
    VertexKey key;
    for (const ObjectVertex& vertex : object->vertices) {
        key.vertices.push_back({Position(vertex), vertex.normal});
    }
    object->keys.assign(count, key);
    object->changed = true;
    return 0;
}

template <bool coplanar>
int32_t Flood(ScriptCall& call) {
    Object3D* object = CurrentMeshToChange(call);
    if (object == nullptr || ElementAt(call, 0, object->faces) == nullptr) {
        return -1;
    }
    if (coplanar) {
        FloodTagCoplanar(*object, call.Int(0), call.Int(0), call.Int(1));
    } else {
        FloodMarkFacingSide(*object, call.Int(0), call.Int(0), call.Int(1));
    }
    return 0;
}

// ---- Finer faces

enum class Division { All, Tagged, Curved };

template <Division division>
int32_t Divide(ScriptCall& call) {
    constexpr int isWorldObject = -666;
    const std::optional<PlacedObject> current = FindCurrentObject(call);
    if (!current || !current->object.added) {
        return current ? isWorldObject : -1;
    }
    const Object3D& object = MeshOf(current->scene, current->object);
    if (FaceCount(object) > maximumScriptElements / 4) {
        return call.Fail("The object has too many faces.");
    }
    const ScopedValue scene(call.session->scenes->currentScene, &current->scene);
    RebuildAdded(call, current->object.index,
                 division == Division::All ? Tesselate(object)
                 : division == Division::Tagged
                     ? TesselateSelected(object, call.Int(0))
                     : RtPatchObjectDefault(object, static_cast<float>(call.Int(0))));
    return 0;
}

// ---- Relaxation

void RelaxPasses(const ScriptCall& call, Object3D& object, std::span<const EdgeLengths> lengths,
                 float step) {
    for (int pass = 0; pass < call.Int(0) && ScriptGoesOn(call.context); pass++) {
        if (!RelaxEdges(object, lengths, step)) {
            return;
        }
    }
}

void RelaxEvenly(const ScriptCall& call, Object3D& object) {
    const float rest = std::max(0.0f, 2 * call.Float(1));
    RelaxPasses(call, object, std::vector(object.faces.size(), EdgeLengths{rest, rest, rest}),
                clothStep);
}

template <bool melts>
void RelaxToRecord(const ScriptCall& call, Object3D& object) {
    std::vector<EdgeLengths>& lengths = RecordOfCurrent(call).edgeRestLengths;
    if (call.Int(0) < 0) {
        lengths = MeasureEdges(object);
    } else if (lengths.size() == object.faces.size()) {
        RelaxPasses(call, object, lengths, melts ? meltStep : clothStep);
    }
}

constexpr ScriptHandler handlers[] = {
    {"getnbVertices", Count<VertexCount>},
    {"getnbFaces", Count<FaceCount>},
    {"setName", Change<SetName, CurrentObjectOf>},
    {"setStatus", Change<ClearStatus, CurrentObjectOf>},
    {"default", Change<SetDefaults>},
    {"prepareObject", Change<Prepare>},
    {"calculateNormals", Change<SmoothNormals>},
    {"boundCentered", Change<Centre>},
    {"centered", Change<CentreOnCentroid>},
    {"setCoo", Change<SetPlace, CurrentObjectOf>},
    {"setRot", Change<SetTurn, CurrentObjectOf>},
    {"backupObject", Change<Backup>},
    {"retrieveObject", Change<Retrieve>},
    {"initKeys", InitKeys},
    {"tagCoplanar", Flood<true>},
    {"tagRecurs", Flood<false>},
    {"tesselate", Divide<Division::All>, Gate::Device},
    {"tesselateSelected", Divide<Division::Tagged>, Gate::Device},
    {"RTPatch", Divide<Division::Curved>, Gate::Device},
    {"relaxation", Change<RelaxEvenly>},
    {"relaxationMesh", Change<RelaxToRecord<false>>},
    {"relaxationMeshMelt", Change<RelaxToRecord<true>>},
};

} // namespace

void BindMeshesCurrentObjectFunctions(Session& session) {
    BindHandlers(session, handlers);
}
