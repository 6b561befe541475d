#include "engine/scriptapi/objects/shown_meshes.h"

#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"

namespace {

Object3D* Calculated(Object3D* mesh, const Object3D* placed) {
    if (mesh != nullptr) {
        const Mat4 placement = ObjectPlacement(*placed);
        Mat4 rotation;
        TransformObjectByMatrices(*mesh, placement, Mat4RotationPart(placement, rotation));
    }
    return mesh;
}

} // namespace

Object3D* FindCalculatedWorldMesh(const ScriptCall& call, int argument) {
    return Calculated(FindWorldMesh(call, argument), WorldObjectAt(call, argument));
}

Object3D* FindCalculatedAddedMesh(const ScriptCall& call, int argument) {
    return Calculated(FindShownAddedMesh(call, argument), AddedObjectAt(call, argument));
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
