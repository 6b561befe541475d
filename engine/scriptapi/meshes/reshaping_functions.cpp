// Changes to a whole added object: its map, a matrix, welding.

#include "engine/mesh/face_tags.h"
#include "engine/mesh/mapping.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/mapping/map_relaxation.h"
#include "engine/modeller/mapping/region_mapping.h"
#include "engine/scriptapi/bodies/physics_arguments.h"
#include "engine/scriptapi/meshes/added_meshes.h"

namespace {

// ---- Maps, always of all faces

template <auto map>
int32_t Map(ScriptCall& call) {
    if (Object3D* object = FindAddedMeshToChange(call, 0)) {
        TagObjectFaces(*object, tagFaces | tagFaceMarks);
        if constexpr (std::is_invocable_v<decltype(map), Object3D&>) {
            map(*object);
        } else {
            map(call, *object);
        }
        object->changed = true;
    }
    return 0;
}

// For maps that begin anew within a mesh, and then need more vertices there: scripts number those
// that they know, and move them. So a vertex at the seam takes the map of its last face.
template <void (*map)(Object3D&)>
void MapVerticesThatExist(Object3D& object) {
    const std::unique_ptr<Object3D> mapped = DuplicateObject3D(object);
    map(*mapped);
    for (size_t i = 0; i < object.faces.size(); i++) {
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex& from = mapped->vertices[Corner(mapped->faces[i], corner)];
            ObjectVertex& vertex = object.vertices[Corner(object.faces[i], corner)];
            vertex.u = from.u;
            vertex.v = from.v;
        }
    }
}

void MapOntoBox(const ScriptCall& call, Object3D& object) {
    TransformObjectVertices(object);
    MapPlanarBoundsBox(object, call.Vector(1), call.Vector(2));
}

void InvertMap(const ScriptCall& call, Object3D& object) {
    if (call.Int(1) == 1) {
        MapInvertU(object);
    }
    if (call.Int(2) == 1) {
        MapInvertV(object);
    }
}

void ScaleMap(const ScriptCall& call, Object3D& object) {
    MapScaleTagged(object, call.Float(1), call.Float(2));
}

// ---- The mesh

int32_t ApplyMatrix(ScriptCall& call) {
    if (Object3D* object = FindAddedMeshToChange(call, 0)) {
        BakeMatricesIntoObject(*object, call.Matrix(1), call.Matrix(1));
        ComputeVertexNormals(*object);
        ClearSelections(*object);
        object->changed = true;
    }
    return 0;
}

template <bool keepsSeams>
int32_t Weld(ScriptCall& call) {
    constexpr float anyMap = 100;
    const Object3D* object = FindAddedMesh(call, 0);
    const float mapDistance = keepsSeams ? SMALL_EPSILON / 10 : anyMap;
    auto welded =
        object != nullptr ? MergeCloseVerticesWith(*object, TINY_EPSILON, mapDistance) : nullptr;
    if (welded != nullptr) {
        ClearSelections(*welded);
        RebuildAdded(call, call.Int(0), std::move(welded));
    }
    return 0;
}

int32_t SetReference(ScriptCall& call) {
    if (Object3D* object = FindAddedMeshToChange(call, 0)) {
        TagObjectFaces(*object, tagFaceRefs | static_cast<uint8_t>(call.Int(1)));
        ClearSelections(*object);
        object->changed = true;
    }
    return 0;
}

// Those that an environment still collides with stay.
int32_t DeletePhysicsCopies(ScriptCall& call) {
    std::erase_if(PhysicsOf(call).copies,
                  [](const auto& copy) { return copy.second.mesh.use_count() == 1; });
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"mappingPlanar", Map<MapVerticesThatExist<MapPlanar>>},
    {"mappingPlanarBounds", Map<MapPlanarBoundsByVertices>},
    {"mappingPlanarBoundsOrtho", Map<MapPlanarBoundsOrtho>},
    {"mappingPlanarBoundsXYZ", Map<MapOntoBox>},
    {"mappingCylindrical", Map<MapVerticesThatExist<MapCylindrical>>},
    {"mappingSpherical", Map<MapVerticesThatExist<MapSpherical>>},
    {"mappingParadize", Map<MappingParadize>},
    {"mappingInvert", Map<InvertMap>},
    {"mappingRotateLeft", Map<MapRotateTagged90>},
    {"mappingRotateRight", Map<MapRotateTagged270>},
    {"mappingScale", Map<ScaleMap>},
    {"meshApply", ApplyMatrix},
    {"meshLinear", Weld<true>, Gate::Device},
    {"meshLinearFull", Weld<false>, Gate::Device},
    {"meshSetRef", SetReference},
    {"deleteDuplicates", DeletePhysicsCopies},
};

} // namespace

void BindMeshesReshapingFunctions(Session& session) {
    BindHandlers(session, handlers);
}
