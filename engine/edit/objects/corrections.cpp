#include "engine/edit/objects/corrections.h"

#include <algorithm>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/math/axes.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"

namespace {

void InvertSelectedFaceWinding(Object3D& mesh) {
    for (ObjectFace& face : mesh.faces) {
        if (face.mark != 0) {
            std::swap(face.n1, face.n2);
        }
    }
    ComputeVertexNormals(mesh);
}

std::vector<ObjectRef> SingleWorldTarget(const SceneRecord& scene) {
    return scene.editTargetAdded ? std::vector<ObjectRef>() : SingleTarget(scene);
}

std::string InSmallLetters(std::string_view text) {
    std::string small(text);
    for (char& c : small) {
        c = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    }
    return small;
}

// Small letters, but for the side in "L_hand".
std::string FormatNodeName(std::string_view text) {
    std::string name = InSmallLetters(text);
    if (name.size() > 1 && name[1] == '_' && name[0] >= 'a' && name[0] <= 'z') {
        name[0] = static_cast<char>(name[0] - 'a' + 'A');
    }
    return name;
}

} // namespace

Outcome InvertNormals(Edit& edit) {
    JournalLine(edit, "INVNORMALS");
    const auto invert = [&](Object3D& mesh) {
        // Whole objects keep the smoothness that their normals have.
        const bool isWhole = edit.scene.multiSelectMode || !HasSelectedFaces(mesh);
        (isWhole ? InvertFaceOrientationAndNormals : InvertSelectedFaceWinding)(mesh);
    };
    return ChangeMeshes(edit, Targets(edit.scene), invert, "INVERT ORIENTATION");
}

Outcome SmoothNormals(Edit& edit) {
    JournalLine(edit, "SMOOTHNORMALS");
    return ChangeMeshes(edit, Targets(edit.scene), ComputeSmoothVertexNormals, "SMOOTH NORMALS");
}

Outcome InvertVertexCoordinate(Edit& edit, int axis) {
    const Vec3 mirror = Vec3{1, 1, 1} - UnitAxis(axis) * 2;
    const auto invert = [&](Object3D& mesh) {
        for (ObjectVertex& vertex : mesh.vertices) {
            SetPosition(vertex, ScaledBy(Position(vertex), mirror));
        }
        for (ObjectFace& face : mesh.faces) {
            ComputeFaceNormal(face, mesh);
        }
        for (VertexKey& key : mesh.keys) {
            for (KeyVertex& vertex : key.vertices) {
                vertex.position = ScaledBy(vertex.position, mirror);
            }
        }
    };
    const std::vector<ObjectRef> target = SingleWorldTarget(edit.scene);
    for (const ObjectRef object : target) {
        for (Skeleton* bones : {SkeletonOf(edit.scene, object), BoneListOf(edit.scene, object)}) {
            if (bones != nullptr) {
                TransformSkeleton(*bones, ScaleMatrix(mirror));
            }
        }
    }
    return ChangeMeshes(edit, target, invert, std::string("INV VERTICES ") + "XYZ"[axis]);
}

Outcome InvertNormalCoordinate(Edit& edit, int axis) {
    const auto invert = [axis](Object3D& mesh) {
        for (ObjectVertex& vertex : mesh.vertices) {
            AxisValue(vertex.normal, axis) *= -1;
        }
        for (VertexKey& key : mesh.keys) {
            for (KeyVertex& vertex : key.vertices) {
                AxisValue(vertex.normal, axis) *= -1;
            }
        }
    };
    return ChangeMeshes(edit, SingleWorldTarget(edit.scene), invert,
                        std::string("INV NORMS ") + "XYZ"[axis]);
}

Outcome SetDimensions(Edit& edit, float x, float z) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty() || ObjectOf(edit.scene, target.front()).vertices.empty()) {
        return NothingToDo();
    }
    const ObjectBounds bounds = VertexBounds(ObjectOf(edit.scene, target.front()));
    const Vec3 size = bounds.max - bounds.min, middle = (bounds.min + bounds.max) * 0.5f;
    const Vec3 factors = {size.x > TINY_EPSILON ? x / size.x : 1, 1,
                          size.z > TINY_EPSILON ? z / size.z : 1};
    if (!(factors.x > 0 && factors.z > 0)) {
        return Refused(badParametersMessage);
    }
    TransformShape(edit, target.front(),
                   Chained(ShiftMatrix({-middle.x, 0, -middle.z}), ScaleMatrix(factors)));
    return Done();
}

Outcome RenameBones(Edit& edit, std::string_view oldName, std::string_view newName) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    const Skeleton* current = target.empty() ? nullptr : SkeletonOf(edit.scene, target.front());
    if (current == nullptr || newName.empty()) {
        return NothingToDo();
    }
    for (const std::unique_ptr<Skeleton>& skeleton : edit.scene.worldSkeletons) {
        if (skeleton == nullptr || CountBones(*skeleton) != CountBones(*current)) {
            continue;
        }
        for (Bone& bone : skeleton->bones) {
            if (InSmallLetters(bone.name) == InSmallLetters(oldName)) {
                bone.name = FormatNodeName(newName);
            }
        }
    }
    return Done();
}
