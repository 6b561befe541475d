#include "engine/edit/files/element_files.h"

#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/creation.h"
#include "engine/formats/others/own_mesh_files.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/modelling/bevel.h"
#include "engine/scene/scene_record.h"
#include "platform/files/files.h"

namespace {

// Null: the file can't be read, or has no object.
std::unique_ptr<Object3D> ReadElement(const std::string& path) {
    const std::vector<uint8_t> bytes = ReadWholeFile(path).value_or(std::vector<uint8_t>());
    ModelSource source;
    source.bytes = bytes;
    const ModelResult model = Load3Dv10(source);
    const std::vector<const ModelNode*> nodes = NodesWithObjects(model.scene);
    if (model.Refused() || nodes.empty()) {
        return nullptr;
    }
    std::unique_ptr<Object3D> mesh = DuplicateObject3D(*nodes.front()->object);
    const auto turned = [](const Vec3& p) { return Vec3{p.x, -p.y, -p.z}; };
    for (ObjectVertex& vertex : mesh->vertices) {
        SetPosition(vertex, turned(Position(vertex)));
    }
    for (VertexKey& key : mesh->keys) {
        for (KeyVertex& vertex : key.vertices) {
            vertex.position = turned(vertex.position);
        }
    }
    InvertFaceOrientationAndNormals(*mesh); // solids are stored inside out
    ClearObjectTags(*mesh);
    ComputeVertexNormals(*mesh);
    return mesh;
}

void BevelElement(std::unique_ptr<Object3D>& mesh) {
    constexpr float bevelSize = 0.1f;
    if (const auto welded = MergeCloseVerticesDefault(*Bevel(*mesh, bevelSize))) {
        mesh = WeldAndCleanFaces(*welded);
        InvertFaceOrientationAndNormals(*mesh); // bevelling has turned the faces round
        ResetFaceMarks(*mesh);
        ComputeVertexNormals(*mesh);
    }
}

} // namespace

Outcome CreateElement(Edit& edit, const std::string& path) {
    std::unique_ptr<Object3D> mesh = ReadElement(path);
    if (mesh == nullptr) {
        return Refused("The file " + path + " holds no object that can be read.");
    }
    if (edit.bench.generateParameters.style == 1) {
        BevelElement(mesh);
    }
    PutObject(*mesh, {GetPrimitivePlacementPoint(edit), {}});
    mesh->status = solidStatus;
    if (!AddNewObject(edit.scene, false, std::move(mesh))) {
        return TooManyObjects(false);
    }
    edit.scene.orbitAngles.distance = newObjectOrbitDistance;
    return Done("CREATE ELEMENT");
}
