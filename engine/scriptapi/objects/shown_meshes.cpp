#include "engine/scriptapi/objects/shown_meshes.h"

#include <map>

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scriptapi/arguments/calculated_places.h"

namespace {

// Where its position and rotation put the object.
Object3D* FindCalculated(const ScriptCall& call, int argument, Table table) {
    SceneRecord& scene = CurrentScene(call);
    UseCalculatedPlaces(*call.session, scene); // else the next reader would undo it
    Object3D* mesh = (table == Table::Added ? FindAddedMesh : FindWorldMesh)(call, argument);
    if (mesh != nullptr) {
        const Mat4 placement = StandingPlacement(ObjectOf(scene, table, call.Int(argument)));
        Mat4 rotation;
        TransformObjectByMatrices(*mesh, placement, Mat4RotationPart(placement, rotation));
        NoteCalculated(scene, RefOf(table, call.Int(argument)), placement);
    }
    return mesh;
}

// Each scene has its own: the bytes by which scripts have hidden objects, unless it was 0.
struct HidingBytes {
    std::map<ObjectId, uint8_t> ofObject;
};

} // namespace

Object3D* FindCalculatedWorldMesh(const ScriptCall& call, int argument) {
    return FindCalculated(call, argument, Table::World);
}

Object3D* FindCalculatedAddedMesh(const ScriptCall& call, int argument) {
    return FindCalculated(call, argument, Table::Added);
}

float CachedRadius(Object3D& object) {
    if (object.radius < 0) {
        object.radius = ObjectRadius(object);
    }
    return object.radius;
}

const VertexKey* FindVertexKey(const ScriptCall& call, int argument, const Object3D& object) {
    return FindElement(call, argument, object.keys);
}

uint8_t VisibleByte(SceneRecord& scene, const SceneObjectState& state) {
    const auto& bytes = SceneRunShare<HidingBytes>(scene).ofObject;
    const auto found = state.visible ? bytes.end() : bytes.find(state.id);
    return found != bytes.end() ? found->second : state.visible;
}

void SetVisibleByte(SceneRecord& scene, SceneObjectState& state, uint8_t value) {
    state.visible = value == 1;
    auto& bytes = SceneRunShare<HidingBytes>(scene).ofObject;
    if (value > 1) {
        bytes[state.id] = value;
    } else {
        bytes.erase(state.id);
    }
}
