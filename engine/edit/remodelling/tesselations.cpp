#include "engine/edit/remodelling/tesselations.h"

#include <algorithm>

#include "engine/edit/meshes/volume_booleans.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/remodelling/remodelled_meshes.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/modelling/bevel.h"
#include "engine/modeller/modelling/mesh_cleaning.h"
#include "engine/modeller/modelling/quick_nurbs.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/updating/scene_update.h"

namespace {

struct TesselationText {
    const char *keyword, *tip;
    bool hasAmount = false;
    ShapeIs shape = ShapeIs::Same;
};

constexpr TesselationText tesselationTexts[] = {
    {"TESSELATE", "TESSELATE"},
    {"TESSELATE2X", "TESSELATE 2X"},
    {"TESSELATELENGTH", "TESSELATE LENGTH", true},
    {"TESSELATEROUND", "TESSELATE ROUND", true, ShapeIs::Other},
    {"RTPATCH", "RTPATCH", false, ShapeIs::Other}};

std::unique_ptr<Object3D> Divide(Object3D& mesh, const TesselateOptions& options) {
    const float amount = options.amount;
    const bool takesSome = CopyFaceMarksToTags(mesh) > 0;
    for (ObjectFace& face : mesh.faces) {
        face.tag = face.mark != 0 ? 1 : 0;
    }
    switch (options.kind) {
        case Tesselation::Plain:
            return takesSome ? TesselateSelected(mesh, 1) : Tesselate(mesh);
        case Tesselation::Twice: {
            const auto once = takesSome ? TesselateSelected(mesh, 1) : Tesselate(mesh);
            return takesSome ? TesselateSelected(*once, 1) : Tesselate(*once);
        }
        case Tesselation::LongEdges:
            return takesSome ? TesselateLongEdgesTagged(mesh, 1, amount)
                             : TesselateLongEdges(mesh, amount);
        case Tesselation::Round:
            if (options.followsCurve) {
                return BulgeEvenly(mesh, -amount, takesSome);
            }
            return takesSome ? TesselateRoundSelected(mesh, -amount)
                             : TesselateRound(mesh, -amount);
        case Tesselation::RtPatch:
            return options.followsCurve ? PatchAlongCurve(mesh, takesSome ? 1 : -1)
                                        : RtPatchObject(mesh, takesSome ? 1 : -1, -1);
    }
    return nullptr;
}

// Where each object is taken whole, its selection doesn't count.
Remodel OnWhole(const Remodel& remodel) {
    return [remodel](Object3D& copy) {
        ClearMeshSelection(copy);
        return remodel(copy);
    };
}

} // namespace

Outcome TesselateObjects(Edit& edit, const TesselateOptions& options) {
    const TesselationText& text = tesselationTexts[static_cast<int>(options.kind)];
    if (options.kind == Tesselation::LongEdges && !(options.amount > 0)) {
        return NothingToDo();
    }
    const bool takesWhole = options.allMarked && edit.scene.multiSelectMode;
    JournalLine(edit, text.keyword +
                          (text.hasAmount ? " " + JournalNumber(options.amount) : std::string()) +
                          WordIf(options.followsCurve, followCurveWord) +
                          WordIf(options.allMarked, menuWord));
    const Remodel divide = [options](Object3D& copy) {
        return copy.faces.empty() ? nullptr : Divide(copy, options);
    };
    return RemodelObjects(edit, takesWhole ? Targets(edit.scene) : CurrentTarget(edit.scene),
                          text.shape, takesWhole ? OnWhole(divide) : divide,
                          {options.tip != nullptr ? options.tip : text.tip});
}

Outcome RoundOutward(Edit& edit, float amount) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    const bool isInward = current && IsTurnedInward(edit.scene, *current);
    return TesselateObjects(
        edit,
        {.kind = Tesselation::Round, .amount = isInward ? -amount : amount, .followsCurve = true});
}

Outcome QuickNurbs(Edit& edit, const NurbsOptions& options) {
    const NurbsDivision division = options.simple ? NurbsDivision::Four : NurbsDivision::Nine;
    JournalLine(edit, (options.simple ? "NURBSLOW" : "NURBS") +
                          WordIf(options.followsCurve, followCurveWord) +
                          WordIf(options.fromMenu, menuWord));
    const Remodel smooth = [division, followsCurve = options.followsCurve](Object3D& copy) {
        return QuickNurbsSmooth(copy, division, followsCurve);
    };
    const Remodel smoothSelected = [smooth](Object3D& copy) {
        return RemodelSelectedFaces(copy, smooth);
    };
    const std::vector<ObjectRef> objects = Targets(edit.scene);
    return Then(edit,
                RemodelObjects(edit, objects, ShapeIs::Other,
                               options.fromMenu ? smoothSelected : smooth, {"NURBS"}),
                [objects](Edit& later, Outcome outcome) {
                    for (const ObjectRef object : objects) { // else they are smoothed once more
                        ObjectOf(later.scene, object).derivedMode = 0;
                    }
                    return outcome;
                });
}

Outcome ToggleNurbsPreview(Edit& edit, bool simple) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty() || target.front().added) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    const int mode = simple ? simpleSmoothPreview : fullSmoothPreview;
    mesh.derivedMode = mesh.derivedMode == mode ? 0 : mode;
    mesh.changed = true;
    return Done();
}

Outcome OptimizeObjects(Edit& edit, Optimizing kind, bool fromMenu) {
    const SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects = Targets(scene);
    const bool takesSelected = fromMenu && scene.faceSelectMode && !scene.multiSelectMode;
    if (takesSelected && !objects.empty() && !HasSelectedFaces(ObjectOf(scene, objects[0]))) {
        return Refused("You must selct faces in order to optimize.");
    }
    const bool merges = kind == Optimizing::Coplanars;
    JournalLine(edit, (merges ? "COPLANARS" : "OPTIMIZE") + WordIf(fromMenu, menuWord));
    const Remodel optimize = [merges](Object3D& copy) {
        return merges ? MergeCoplanarFaces(copy) : OptimizeObject(copy);
    };
    const Remodel optimizeSelected = [optimize](Object3D& copy) {
        return RemodelSelectedFaces(copy, optimize);
    };
    return RemodelObjects(
        edit, objects, ShapeIs::Same, takesSelected ? optimizeSelected : OnWhole(optimize),
        {merges ? "COPLANARS" : "OPTIMIZE", merges ? "Coplanars..." : "Optimize..."});
}

Outcome BevelObjects(Edit& edit, const BevelOptions& options) {
    constexpr float usualSize = 0.4f, partOfSize = 0.2f;
    JournalLine(edit,
                "BEVEL" + WordIf(options.fromMenu, menuWord) + WordIf(options.bySize, "SHIFT"));
    const Remodel bevel = [bySize = options.bySize](Object3D& copy) -> std::unique_ptr<Object3D> {
        if (copy.faces.empty()) {
            return nullptr;
        }
        const ObjectBounds bounds = VertexBounds(copy);
        const Vec3 size = bounds.max - bounds.min;
        InvertFaceOrientationAndNormals(copy);
        const auto bevelled =
            Bevel(copy, bySize ? std::min({size.x, size.y, size.z}) * partOfSize : usualSize);
        const auto welded = MergeCloseVerticesDefault(*bevelled);
        return welded != nullptr ? OptimizeObject(*welded) : nullptr;
    };
    return RemodelObjects(edit, options.fromMenu ? Targets(edit.scene) : CurrentTarget(edit.scene),
                          ShapeIs::Other, OnWhole(bevel), {"BEVEL"});
}
