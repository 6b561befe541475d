// The matrices that place objects, and the further places that added objects store.

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scriptapi/arguments/object_fields.h"
#include "engine/scriptapi/objects/shown_meshes.h"

namespace {

template <auto matrix, ObjectFinder objectAt>
int32_t GetStoredMatrix(ScriptCall& call) {
    const Object3D* object = objectAt(call, 0);
    if (object == nullptr) {
        return -1;
    }
    call.SetMatrix(1, object->*matrix);
    return 0;
}

template <ObjectFinder find, bool ofRotation>
int32_t GetMatrixVector(ScriptCall& call) {
    if (const Object3D* object = find(call, 0)) {
        Vec3 value = TranslationOf(object->placementMatrix);
        if (ofRotation) {
            Mat4ToEulerDegrees(object->placementMatrix, value.x, value.y, value.z);
        }
        call.SetVector(1, value);
    }
    return 0;
}

template <ObjectFinder find>
int32_t SetMatrix(ScriptCall& call) {
    if (Object3D* object = find(call, 0)) {
        object->placementMatrix = call.Matrix(1);
        Mat4RotationPart(object->placementMatrix, object->placementRotation);
    }
    return 0;
}

int32_t SetBothMatrices(ScriptCall& call) {
    Object3D* object = AddedObjectAt(call, 0);
    if (object == nullptr) {
        return -1;
    }
    object->placementMatrix = call.Matrix(1);
    object->placementRotation = call.Matrix(2);
    return 0;
}

int32_t ToggleMatrices(ScriptCall& call) {
    Object3D* object = AddedObjectAt(call, 0);
    if (object == nullptr) {
        return -1;
    }
    object->placedByMatrix = call.Int(1) != 0;
    return 0;
}

template <bool withPosition>
int32_t GetFieldMatrix(ScriptCall& call) {
    if (const Object3D* object = FindAddedObject(call, 0)) {
        const Mat4 placement = FieldMatrixOf(*object);
        Mat4 rotation;
        call.SetMatrix(1, withPosition ? placement : Mat4RotationPart(placement, rotation));
    }
    return 0;
}

template <ObjectFinder calculate>
int32_t Calculate(ScriptCall& call) {
    if (Object3D* mesh = calculate(call, 0)) {
        ComputeFaceCentres(*mesh);
    }
    return 0;
}

template <int slotFromOne, Vec3 AddedTransformSlot::*value>
int32_t GetStoredPlacement(ScriptCall& call) {
    const AddedObjectState* state = ElementAt(call, 0, CurrentScene(call).addedStates);
    if (state == nullptr || !state->transformSlots[slotFromOne - 1]) {
        return call.Fail("Pointer to unreferenced variable.");
    }
    call.SetVector(1, (*state->transformSlots[slotFromOne - 1]).*value);
    return 0;
}

// Old games still call these two, whose values nothing sets.
int32_t GetOrigin(ScriptCall& call) {
    call.SetVector(0, {});
    return 0;
}

int32_t ScaleVertices(ScriptCall& call) {
    if (Object3D* object = FindAddedMeshToChange(call, 0)) {
        const Vec3 scale = VectorFrom(call, 1);
        for (ObjectVertex& vertex : object->vertices) {
            SetPosition(vertex, {vertex.x * scale.x, vertex.y * scale.y, vertex.z * scale.z});
        }
        object->changed = true;
    }
    return 0;
}

constexpr auto position = &AddedTransformSlot::position;
constexpr auto rotation = &AddedTransformSlot::rotation;
constexpr auto scaling = &AddedTransformSlot::scaling;

constexpr ScriptHandler handlers[] = {
    {"getWorldMatrix", GetStoredMatrix<&Object3D::placementMatrix, WorldObjectAt>},
    {"getAddedMatrix", GetStoredMatrix<&Object3D::placementMatrix, AddedObjectAt>},
    {"getWorldOrientationMatrix", GetStoredMatrix<&Object3D::placementRotation, WorldObjectAt>},
    {"getAddedOrientationMatrix", GetStoredMatrix<&Object3D::placementRotation, AddedObjectAt>},
    {"getWorldMatrixXYZ", GetMatrixVector<FindWorldObject, false>},
    {"getAddedMatrixXYZ", GetMatrixVector<FindAddedObject, false>},
    {"getWorldMatrixRXYZ", GetMatrixVector<FindWorldObject, true>},
    {"getAddedMatrixRXYZ", GetMatrixVector<FindAddedObject, true>},
    {"setWorldMatrix", SetMatrix<FindWorldObject>},
    {"setAddedMatrix", SetMatrix<FindAddedObject>},
    {"setAddedMatrices", SetBothMatrices},
    {"toggleAddedMatrices", ToggleMatrices},
    {"addedMatrix", GetFieldMatrix<true>},
    {"addedOrientationMatrix", GetFieldMatrix<false>},
    {"worldCalculate", Calculate<FindCalculatedWorldMesh>},
    {"addedCalculate", Calculate<FindCalculatedAddedMesh>},
    {"getPositionAdded1", GetStoredPlacement<1, position>},
    {"getPositionAdded2", GetStoredPlacement<2, position>},
    {"getPositionAdded3", GetStoredPlacement<3, position>},
    {"getPositionAdded4", GetStoredPlacement<4, position>},
    {"getRotationAdded1", GetStoredPlacement<1, rotation>},
    {"getRotationAdded2", GetStoredPlacement<2, rotation>},
    {"getRotationAdded3", GetStoredPlacement<3, rotation>},
    {"getRotationAdded4", GetStoredPlacement<4, rotation>},
    {"getScalingAdded1", GetStoredPlacement<1, scaling>},
    {"getScalingAdded2", GetStoredPlacement<2, scaling>},
    {"getScalingAdded3", GetStoredPlacement<3, scaling>},
    {"getScalingAdded4", GetStoredPlacement<4, scaling>},
    {"getPosition", GetOrigin},
    {"getRotation", GetOrigin},
    {"scaleAdded", ScaleVertices},
};

} // namespace

void BindObjectsObjectMatrixFunctions(Session& session) {
    BindHandlers(session, handlers);
}
