#include "engine/scriptapi/meshes/added_meshes.h"

#include "engine/game/secondary_scenes.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/bodies/physics_arguments.h"

namespace {

// If the old mesh had buffers, the new one gets some.
void PutMesh(const ScriptCall& call, int object, std::unique_ptr<Object3D> mesh) {
    SceneRecord& scene = CurrentScene(call);
    const bool wasShown = scene.addedStates[object].buffer != nullptr;
    ReplaceAddedObject(scene, object, std::move(mesh));
    if (wasShown) {
        ShowAdded(call, object, object);
    }
}

} // namespace

bool HasRoomForAdded(const ScriptCall& call, int count) {
    return AddedObjectCount(CurrentScene(call)) + count <= maximumSceneObjects ||
           call.Fail(noSuchAddedObject, false);
}

int AppendAdded(const ScriptCall& call, std::unique_ptr<Object3D> mesh) {
    if (!HasRoomForAdded(call, 1)) {
        return -1;
    }
    SceneRecord& scene = CurrentScene(call);
    const int object = AddAddedObject(scene, std::move(mesh));
    scene.addedStates[object].createdInRun = true;
    scene.addedAnimated[object] = 0; // it has no keys
    return object;
}

int AppendDuplicate(const ScriptCall& call, int object) {
    SceneRecord& scene = CurrentScene(call);
    const Object3D& source = *scene.addedObjects[object];
    std::unique_ptr<Object3D> mesh = DuplicateObject3D(source);
    PutObjectWhere(*mesh, source); // also if it is scaled there
    const int copy = AppendAdded(call, std::move(mesh));
    if (copy >= 0) {
        static_cast<TaggedAddedState&>(scene.addedStates[copy]) = scene.addedStates[object];
    }
    return copy;
}

void ShowAdded(const ScriptCall& call, int first, int last) {
    SceneRecord& scene = CurrentScene(call);
    const SceneLightsScope lights(*call.session, scene);
    for (int object = first; object <= last; object++) {
        CreateAddedVertexBufferDefault(scene, object);
    }
    UpdateAddedObjectsFrom(scene, first);
}

void ReplaceAdded(const ScriptCall& call, int object, std::unique_ptr<Object3D> mesh) {
    SceneRecord& scene = CurrentScene(call);
    ReleaseObjectBody(scene, PhysicsOf(call), object);
    scene.addedProps[object] = nullptr;
    scene.addedStates[object].impostor.reset();
    PutMesh(call, object, std::move(mesh));
}

void RebuildAdded(const ScriptCall& call, int object, std::unique_ptr<Object3D> mesh) {
    KeepShownShape(CurrentScene(call), {true, object}); // an instance becomes an object of its own
    static_cast<KeptObject&>(*mesh) = *CurrentScene(call).addedObjects[object];
    PutMesh(call, object, std::move(mesh));
}

void ClearSelections(Object3D& object) {
    TagObjectFaces(object, tagFaces | tagFaceMarks | tagVertices);
    for (ObjectVertex& vertex : object.vertices) {
        vertex.keyFlag = 0;
    }
}
