#include "engine/geometry/boolean_operations.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <utility>

#include "engine/geometry/open_cutters.h"
#include "engine/geometry/surface_crossing.h"
#include "engine/geometry/surface_pieces.h"
#include "engine/geometry/touching_faces.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/transforms.h"

namespace {

CrossingRules MakeRules(const Surface& surface, const Surface& cutter, MovedSurface moved,
                        int direction, float scale) {
    assert(direction == 1 || direction == -1);
    const double rounding = std::max(RoundingTolerance(surface), RoundingTolerance(cutter));
    return {.moved = moved,
            .direction = direction,
            .distance = std::max(std::fabs(double{scale}) * TINY_EPSILON, rounding),
            .tolerance = std::max<double>(TINY_EPSILON, rounding)};
}

// Whether to keep what lies behind the cutter's own normals.
bool KeepsBehind(const BooleanRequest& request) {
    return (request.mode == 1) == (request.orientation >= 0);
}

// The cutter alone moves, so that each part of the object lies on one side of it.
CrossingRules SplitRules(const Surface& surface, const Surface& cutter,
                         const BooleanRequest& request, float leastScale) {
    return MakeRules(surface, cutter, MovedSurface::Cutter,
                     (request.scale >= 0) == (request.orientation >= 0) ? 1 : -1,
                     std::max(std::fabs(request.scale), leastScale));
}

CrossingRules MergeRules(const Surface& surface, const Surface& cutter,
                         const BooleanRequest& request) {
    if (IsFlat(surface)) {
        return MakeRules(surface, cutter, MovedSurface::Surface,
                         (request.scale < 0) == (request.orientation >= 0) ? 1 : -1, 1);
    }
    // What keeps the faces that both share grows where two objects are joined, and shrinks where
    // only their common part is kept. So what touches back to back meets, or stays apart.
    const bool keepsShared = (request.mode == 1) == (request.scale >= 0);
    return MakeRules(surface, cutter, keepsShared ? MovedSurface::Surface : MovedSurface::Cutter,
                     KeepsBehind(request) ? -1 : 1, request.scale);
}

CrossingRules ClosedRules(const Surface& surface, const Surface& cutter,
                          const BooleanRequest& request, bool isSplit) {
    if (!isSplit) {
        return MergeRules(surface, cutter, request);
    }
    const bool byMatter = request.scale == 0 && !IsFlat(surface);
    return byMatter ? MakeRules(surface, cutter, MovedSurface::Surface, -1, 1)
                    : SplitRules(surface, cutter, request, 0);
}

// Gives the piece that the mode asks for and, if there is a second one, the rest.
BooleanOutcome CutObject(FacePartitionTree& tree, const Object3D& object, const Object3D& cutter,
                         const BooleanRequest& request, std::unique_ptr<Object3D>& first,
                         std::unique_ptr<Object3D>* second) {
    assert(IsSoundMesh(object) && IsSoundMesh(cutter) && request.orientation != 0);
    const Object3D& source = cutter.booleanSource ? *cutter.booleanSource : cutter;
    const Surface surface = MakeSurface(object);
    const Surface cutterSurface = MakeSurface(source);
    ReportProgress(request.control, 0.2f);
    const auto cut = [&](const Surface& closedCutter, const CrossingRules& rules) {
        const SurfaceCrossing crossing =
            FindCrossing(surface, closedCutter, rules, request.control);
        if (IsCancelled(request.control)) {
            return BooleanOutcome::Cancelled;
        }
        ReportProgress(request.control, 0.6f);
        first = BuildPiece(object, surface, crossing, KeepsBehind(request));
        if (second != nullptr) {
            *second = BuildPiece(object, surface, crossing, !KeepsBehind(request));
        }
        return crossing.seams.empty() ? BooleanOutcome::Apart : BooleanOutcome::Cut;
    };
    if (cutterSurface.isClosed) {
        return cut(cutterSurface, ClosedRules(surface, cutterSurface, request, second != nullptr));
    }

    if (const std::optional<Surface> halfSpace = MakeHalfSpace(cutterSurface, surface)) {
        if (FindTouchingFaces(surface, cutterSurface, true).anyTouch) {
            // The plane moves far enough to leave edges that may lie in it: the cap that closes a
            // cut then has the same corners.
            return cut(*halfSpace, SplitRules(surface, *halfSpace, request, 1));
        }
    } else {
        BooleanRequest sheetRequest = request;
        if (request.scale == 0) { // else rounding would scatter what lies on the sheet
            const double rounding =
                std::max(RoundingTolerance(surface), RoundingTolerance(cutterSurface));
            sheetRequest.scale = static_cast<float>(std::max(1.0, rounding / TINY_EPSILON));
        }
        const BooleanOutcome outcome =
            CutByFacePlanes(tree, object, source, sheetRequest, first, second);
        if (outcome != BooleanOutcome::Apart) {
            return outcome;
        }
    }
    // Nothing lies behind an open surface that is somewhere else.
    if (request.mode != 1) {
        first = CopyWholeObject(object);
    } else if (second != nullptr) {
        *second = CopyWholeObject(object);
    }
    return BooleanOutcome::Apart;
}

} // namespace

BooleanPiece BooleanMergeObjects(FacePartitionTree& tree, const Object3D& object,
                                 const Object3D& cutter, int mode, float orientation, float scale,
                                 bool exact, JobControl* control) {
    BooleanPiece piece;
    piece.outcome = CutObject(tree, object, cutter, {mode, orientation, scale, exact, control},
                              piece.object, nullptr);
    return piece;
}

BooleanOutcome SplitObjectByObject(FacePartitionTree& tree, const Object3D& object,
                                   const Object3D& cutter, int mode, float orientation, float scale,
                                   std::unique_ptr<Object3D>& first,
                                   std::unique_ptr<Object3D>& second, JobControl* control) {
    first = nullptr;
    second = nullptr;
    return CutObject(tree, object, cutter, {mode, orientation, scale, true, control}, first,
                     &second);
}

void MarkFacesOutsideVolume(FacePartitionTree& tree, Object3D& object, const Object3D& volume,
                            float orientation) {
    assert(IsSoundMesh(object) && IsSoundMesh(volume));
    TransformObjectVertices(object);
    const auto mark = [&](auto isInside) {
        for (ObjectFace& face : object.faces) {
            face.tag = isInside(face.n0) || isInside(face.n1) || isInside(face.n2) ? 0 : -1;
        }
    };
    const Surface volumeSurface = MakeSurface(volume);
    if (volumeSurface.isClosed) {
        const Surface surface = MakeSurface(object);
        const SurfaceCrossing crossing = FindCrossing(
            surface, volumeSurface,
            SplitRules(surface, volumeSurface, {.orientation = orientation, .scale = -1}, 0));
        mark([&](int vertex) {
            return (crossing.behind[surface.places[vertex]] > 0) == (orientation >= 0);
        });
        return;
    }
    const auto planes = WeldAndCleanFaces(volume);
    BuildFacePartitionTree(tree, *planes, orientation, tree.buildScale);
    mark([&](int vertex) {
        return IsPointInsidePartition(tree, object.vertices[vertex].calcPosition);
    });
    ClearFacePartitionTree(tree);
}
