#include "engine/edit/remodelling/shape_fitting.h"

#include <algorithm>

#include "engine/edit/objects/evening_out.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/geometry/boundary_loops.h"
#include "engine/geometry/followed_surface.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/modeller/deforming/tile_borders.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

namespace {

// In the object's space.
std::unique_ptr<Object3D> BoxAround(const Object3D& part, bool isOriented) {
    BoundingTreeNode box = std::move(*ComputeTaggedFacesBox(part, 1));
    if (!isOriented) {
        const ObjectBounds bounds = VertexBounds(part);
        const Vec3 half = (bounds.max - bounds.min) * 0.5f;
        box = {};
        box.centre = bounds.min + half;
        box.maxExtent = {half.x, half.y, half.z};
    }
    auto result = std::make_unique<Object3D>();
    const auto& [x, y, z] = box.maxExtent;
    CreateBoxMeshShared(*result, 2 * x, 2 * y, 2 * z);
    for (ObjectVertex& vertex : result->vertices) {
        SetPosition(vertex, box.centre + box.axes[0] * vertex.x + box.axes[1] * vertex.y +
                                box.axes[2] * vertex.z);
    }
    const bool isMirrored = Vec3Dot(Cross(box.axes[0], box.axes[1]), box.axes[2]) < 0;
    if (isMirrored) {
        InvertFaceOrientation(*result, false);
    }
    return result;
}

} // namespace

Outcome FitTileBorders(Edit& edit, TileFit fit) {
    constexpr const char* lines[] = {"BORDER FIT", "BORDERING STRAIGHT", "BORDERING"};
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (!target.empty() && !HasOuterBorder(MeshOf(edit.scene, target.front()))) {
        return Refused(noTerrainMessage);
    }
    JournalLine(edit, lines[static_cast<int>(fit)]);
    return ChangeMeshes(
        edit, target,
        [&](Object3D& mesh) {
            if (fit == TileFit::MeanHeights) {
                MakeBordersFit(mesh);
            } else {
                FitBordersToBounds(mesh, fit == TileFit::KeptBorder);
            }
            ComputeVertexNormals(mesh);
        },
        "BORDER FIT");
}

Outcome WarpAroundCylinder(Edit& edit, const WarpOptions& options) {
    std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (Outcome checked = LeaveOutFigures(edit.scene, target, "bend"); !IsDone(checked)) {
        return checked;
    }
    bool isBent = false;
    Outcome outcome = ChangeMeshes(
        edit, target, [&](Object3D& mesh) { isBent = CylindricalWarp(mesh, options); });
    return IsDone(outcome) && !isBent ? NothingToDo() : outcome;
}

Outcome ReplaceFacesByBox(Edit& edit, bool isOriented) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    const Object3D& mesh = ObjectOf(edit.scene, target.front());
    if (!HasSelectedFaces(mesh)) {
        return NoFacesSelected();
    }
    const bool isInsideOut = IsStoredInsideOut(edit.scene, target.front());
    const bool isFigure = IsFigure(edit.scene, target.front());
    return RebuildMeshes(edit, target, ShapeIs::Other, [&](Object3D& copy) {
        for (ObjectFace& face : copy.faces) {
            face.tag = face.mark != 0 ? 1 : 0;
        }
        const std::unique_ptr<Object3D> part = ExtractTaggedFaces(copy, 1);
        std::unique_ptr<Object3D> box = BoxAround(*part, isOriented);
        if (isFigure) {
            FollowBones(*box, *part);
        }
        if (isInsideOut) {
            InvertFaceOrientation(*box, false);
        }
        std::unique_ptr<Object3D> result = ExtractTaggedFaces(copy, 0);
        if (result != nullptr) {
            MergeObjectInto(*result, box.get());
        } else {
            result = std::move(box);
        }
        ComputeVertexNormals(*result);
        return result;
    });
}
