#include "editor/tools/map_point_picking.h"

#include <utility>

#include "editor/viewport/face_overlays.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/modeller/mapping/map_points.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

// The selected faces that are connected with this one in its plane.
std::vector<int> FlatPart(Object3D& mesh, int face) {
    for (ObjectFace& other : mesh.faces) {
        other.tag = 0;
        ComputeFaceNormal(other, mesh);
    }
    FloodTagCoplanar(mesh, face, face, 1);
    mesh.faces[face].tag = 1;
    std::vector<int> part;
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (mesh.faces[i].tag == 1 && mesh.faces[i].mark != 0) {
            part.push_back(i);
        }
    }
    return part;
}

} // namespace

bool IsPickingMapPoints(const MousePass& pass) {
    return pass.modes.mapperEditMode && (IsClick(pass) || IsKeyDown(pass, 'F'));
}

PassGoes PickMapPoints(MousePass& pass) {
    std::vector<int> faces = SelectedFacesUnderCursor(pass.program);
    if (faces.empty()) {
        return PassGoes::On;
    }
    const bool isKey = std::exchange(Keys(pass.program).keyStates['F'], 0) != 0;
    Object3D& mesh = ObjectOf(pass.scene, *CurrentObject(pass.scene));
    if (isKey && IsKeyDown(pass, Key::Ctrl)) {
        for (ObjectVertex& vertex : mesh.vertices) {
            vertex.keyFlag = 0;
        }
    } else if (IsKeyDown(pass, Key::Shift)) {
        faces = FlatPart(mesh, faces.front());
    }
    SelectPointsOfFaces(mesh, faces);
    mesh.changed = true;
    if (!isKey) {
        ConsumeClick(pass);
    }
    return PassGoes::NoFurther;
}
