#include "editor/viewport/sculpt_object.h"

#include "engine/mesh/normals.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/transforms.h"

bool StartSculptObject(SculptTool& tool, const SceneObjects& scene, int worldObject) {
    SculptTool started = {.sculptObject = std::make_unique<Object3D>(), .sculptMode = 1};
    if (worldObject >= 0) {
        if (!IsWorldObject(scene, worldObject) ||
            !EnsureObjectLoaded(*scene.worldObjects[worldObject]) ||
            FaceCount(*scene.worldObjects[worldObject]) > maximumSculptFaces) {
            return false;
        }
        const Object3D& source = *scene.worldObjects[worldObject];
        Object3D& copy = *started.sculptObject;
        copy.vertices = source.vertices;
        copy.faces = source.faces;
        for (ObjectFace& face : copy.faces) {
            face.index = -1;
        }
        const Mat4 placement = ObjectPlacement(source);
        BakeMatricesIntoObject(copy, placement, placement);
        ComputeVertexNormals(copy);
        started.sculptSourceIndex = worldObject;
        started.sculptSourceStatus = source.status;
        started.sculptTexture = source.faces.empty() ? 0 : source.faces[0].nt;
        started.sculptSourcePosition = {source.x, source.y, source.z};
    }
    tool = std::move(started);
    return true;
}
