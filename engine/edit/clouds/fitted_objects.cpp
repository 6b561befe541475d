#include "engine/edit/clouds/fitted_objects.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "engine/edit/objects/object_motion.h"
#include "engine/math/near_angles.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/clouds/view_frustum.h"

namespace {

using ChooseFace = std::function<bool(const ObjectFace&)>;

// The vertices of the chosen faces, once each.
std::vector<Vec3> PointsOfFaces(const Object3D& mesh, const ChooseFace& isChosen) {
    std::vector<char> isUsed(mesh.vertices.size(), mesh.faces.empty());
    for (const ObjectFace& face : mesh.faces) {
        if (isChosen(face)) {
            isUsed[face.n0] = isUsed[face.n1] = isUsed[face.n2] = 1;
        }
    }
    std::vector<Vec3> points;
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (isUsed[i]) {
            points.push_back(Position(mesh.vertices[i]));
        }
    }
    return points;
}

bool IsAnyFace(const ObjectFace&) {
    return true;
}

// Coarse meshes get points between their own, to be about as dense as the other object.
std::vector<Vec3> FittedPoints(const Object3D& mesh, const Object3D& other, bool onlySelected) {
    const int count = VertexCount(mesh), otherCount = VertexCount(other);
    const int rounds = count < otherCount / 8 ? 2 : count < otherCount / 4 ? 1 : 0;
    if (rounds == 0 || mesh.faces.empty()) {
        return PointsOfFaces(
            mesh, [&](const ObjectFace& face) { return !onlySelected || face.mark != 0; });
    }
    std::unique_ptr<Object3D> finer = DuplicateObject3D(mesh);
    if (onlySelected) {
        std::erase_if(finer->faces, [](const ObjectFace& face) { return face.mark == 0; });
        finer->hasNeighbours = false;
    }
    for (int round = 0; round < rounds; round++) {
        finer = Tesselate(*finer);
    }
    return finer->faces.empty() ? std::vector<Vec3>() : PointsOfFaces(*finer, IsAnyFace);
}

// What only shifts an object keeps its rotation, so its points are compared as it stands turned.
void TurnIntoSpaceOf(const Object3D& target, const Object3D& object, std::vector<Vec3>& points) {
    const Vec3 rotation = StandingRotation(object);
    const Vec3 targetRotation = StandingRotation(target);
    if (rotation == targetRotation) {
        return;
    }
    const Mat4 turn = Chained(TurnMatrix(rotation), Inverted(TurnMatrix(targetRotation)));
    for (Vec3& point : points) {
        point = Transformed(point, turn);
    }
}

ObjectPlace ShiftedPlace(const Object3D& object, const Object3D& target, const CloudFit& fit) {
    return {Transformed(TranslationOf(fit.motion), StandingPlacement(target)),
            StandingRotation(object)};
}

} // namespace

std::optional<ObjectPlace> FitToCloudIcp(const Object3D& object, const Object3D& target,
                                         const ObjectFitOptions& options) {
    const std::optional<CloudFit> fit =
        FitToSurface(FittedPoints(object, target, options.onlySelectedFaces),
                     FittedPoints(target, object, options.onlySelectedFaces),
                     {.mustOverlap = options.mustOverlap, .control = options.control});
    if (!fit) {
        return std::nullopt;
    }
    const Mat4 motion = Chained(fit->motion, StandingPlacement(target));
    return ObjectPlace{TranslationOf(motion), EulerDegreesNear(motion, StandingRotation(object))};
}

std::optional<ObjectPlace> FitTranslationToCloudIcp(const Object3D& object, const Object3D& target,
                                                    const ObjectFitOptions& options) {
    std::vector<Vec3> points = FittedPoints(object, target, options.onlySelectedFaces);
    TurnIntoSpaceOf(target, object, points);
    const std::optional<CloudFit> fit =
        FitByTranslation(points, FittedPoints(target, object, options.onlySelectedFaces),
                         {.control = options.control});
    return fit ? std::optional(ShiftedPlace(object, target, *fit)) : std::nullopt;
}

std::optional<ObjectPlace> FitTranslationFrustum(const Object3D& object, const Object3D& target,
                                                 JobControl* control) {
    const std::array<Vec3, 5> frustum = ObjectViewFrustum(target);
    const Mat4 placement = StandingPlacement(object);
    const auto steepness = [](const ObjectFace& face) { return std::abs(face.normal.y); };
    const auto isSeen = [&](const ObjectFace& face) {
        std::array<Vec3, 3> corners = FaceCorners(object, face);
        std::ranges::transform(corners, corners.begin(),
                               [&](const Vec3& corner) { return Transformed(corner, placement); });
        return IsFaceInFrustum(corners, frustum);
    };
    const std::array<ChooseFace, 4> choices = {
        [&](const ObjectFace& face) { return steepness(face) > 0.7f && isSeen(face); },
        [&](const ObjectFace& face) { return steepness(face) > 0.7f; },
        [&](const ObjectFace& face) { return steepness(face) < 0.2f || steepness(face) > 0.8f; },
        [&](const ObjectFace& face) { return steepness(face) < 0.4f; },
    };
    const std::vector<Vec3> targetPoints = PointsOfFaces(target, IsAnyFace);
    std::optional<CloudFit> best;
    for (const ChooseFace& choice : choices) {
        std::vector<Vec3> points = PointsOfFaces(object, choice);
        TurnIntoSpaceOf(target, object, points);
        const std::optional<CloudFit> fit =
            FitByTranslation(points, targetPoints, {.control = control});
        if (fit && (!best || fit->error < best->error)) {
            best = fit;
        }
    }
    return best && !IsCancelled(control) ? std::optional(ShiftedPlace(object, target, *best))
                                         : std::nullopt;
}

std::optional<ColourFit> FitColorTranslation(const ColourLevels& object, const ColourLevels& target,
                                             const ObjectPlace& place, bool isRefined,
                                             JobControl* control) {
    constexpr int coarsest = 2, rounds = 100, roundsOfRefinement = 50;
    const std::optional<CloudFit> ofObject = FitByColours(
        object[coarsest], target[coarsest], {.mostRounds = rounds, .control = control});
    const std::optional<CloudFit> ofTarget = FitByColours(
        target[coarsest], object[coarsest], {.mostRounds = rounds, .control = control});
    if (!ofObject && !ofTarget) {
        return std::nullopt;
    }
    ColourFit fit;
    fit.movesTarget = ofTarget && (!ofObject || ofTarget->error <= ofObject->error);
    Vec3 shift = TranslationOf(fit.movesTarget ? ofTarget->motion : ofObject->motion);
    const ColourLevels& moved = fit.movesTarget ? target : object;
    const ColourLevels& fixed = fit.movesTarget ? object : target;
    for (int level = coarsest; isRefined && level >= 0; level--) {
        ColouredCloud shifted = moved[level];
        for (Vec3& point : shifted.points) {
            point += shift;
        }
        const std::optional<CloudFit> finer = FitByColours(
            shifted, fixed[level], {.mostRounds = roundsOfRefinement, .control = control});
        shift += finer ? TranslationOf(finer->motion) : Vec3();
    }
    if (IsCancelled(control)) {
        return std::nullopt;
    }
    fit.place = {place.position + Transformed(shift, TurnMatrix(place.rotation)), place.rotation};
    return fit;
}
