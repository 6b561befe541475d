#include "engine/edit/objects/pivots.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "engine/edit/core/instances.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/vertex_motion.h"
#include "engine/math/axes.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/shown_shapes.h"
#include "platform/basics/text_numbers.h"

namespace {

struct Texts {
    std::string_view line, tip;
};

// In the order of Pivot.
constexpr Texts pivotTexts[] = {{"APPLY", "APPLY"},
                                {"APPLY ROTATION", "APPLY ROTATION"},
                                {"APPLY ORIGIN", "APPLY TO ORIGIN"},
                                {"GROUND", "APPLY TO GROUND"},
                                {"TOP", "APPLY TO TOP"},
                                {"CENTER", "CENTER"},
                                {"BOUNDING CENTER", "BOUND CENTER"},
                                {"BOUNDING CENTER HORIZONTAL", "BOUND CENTER"}};

// In the order of Centre.
constexpr Texts samePivotTexts[] = {{"CENTERSIMILI", "CENTER SIMILI"},
                                    {"BOUNDCENTERSIMILI", "BOUND CENTER SIMILI"},
                                    {"", "BOUND CENTER SIMILI"},
                                    {"", "GROUND SIMILI"},
                                    {"", "UPPER SIMILI"}};

std::optional<Vec3> CentreOfPoints(const std::vector<Vec3>& points, Centre centre) {
    if (points.empty()) {
        return std::nullopt;
    }
    Vec3 result;
    for (int axis = 0; axis < 3; axis++) {
        double sum = 0;
        float low = AxisValue(points.front(), axis), high = low;
        for (const Vec3& point : points) {
            sum += AxisValue(point, axis);
            low = std::min(low, AxisValue(point, axis));
            high = std::max(high, AxisValue(point, axis));
        }
        float& value = AxisValue(result, axis);
        value = centre == Centre::Mean
                    ? static_cast<float>(sum / static_cast<double>(points.size()))
                    : (low + high) / 2;
        if (axis == 1 && centre >= Centre::BoxBottom) {
            value = centre == Centre::BoxBottom ? high : low;
        }
    }
    return result;
}

// Those that the pivot goes by, in the world.
std::vector<Vec3> PointsFor(const SceneRecord& scene, const Object3D& mesh, Pivot pivot,
                            bool fromMenu) {
    const bool takesSelected =
        !scene.multiSelectMode && (pivot == Pivot::Center || (fromMenu && pivot > Pivot::Center));
    const Mat4 placement = StandingPlacement(mesh);
    std::vector<Vec3> points;
    if (takesSelected && scene.faceSelectMode && !scene.vertexSelectMode &&
        pivot != Pivot::Center) {
        for (const ObjectFace& face : mesh.faces) {
            for (int corner = 0; corner < 3 && face.mark != 0; corner++) {
                points.push_back(
                    Transformed(Position(mesh.vertices[Corner(face, corner)]), placement));
            }
        }
        return points;
    }
    for (const ObjectVertex& vertex : mesh.vertices) {
        if (!takesSelected || !scene.vertexSelectMode || vertex.keyFlag != 0) {
            points.push_back(Transformed(Position(vertex), placement));
        }
    }
    return points;
}

ObjectPlace PlaceOfPivot(SceneRecord& scene, ObjectRef object, Pivot pivot, bool fromMenu) {
    const Object3D& mesh = ObjectOf(scene, object);
    const ObjectPlace old = PlaceOf(mesh);
    const bool isAnimated = !mesh.keys.empty() || SkeletonOf(scene, object) != nullptr;
    if (pivot == Pivot::Origin) {
        return SkeletonOf(scene, object) != nullptr ? old : ObjectPlace();
    }
    if (pivot == Pivot::Ground || pivot == Pivot::Top) {
        const float y = pivot == Pivot::Ground ? MaxVertexY(mesh) : MinVertexY(mesh);
        return {Transformed({0, mesh.vertices.empty() ? 0 : y, 0}, StandingPlacement(mesh)),
                old.rotation};
    }
    if (pivot == Pivot::ApplyRotation || (pivot == Pivot::Apply && isAnimated)) {
        return {old.position, {}};
    }
    Vec3 centre = CentreOfPoints(PointsFor(scene, mesh, pivot, fromMenu),
                                 pivot >= Pivot::Bound ? Centre::Box : Centre::Mean)
                      .value_or(old.position);
    centre.y = pivot == Pivot::BoundHorizontal ? old.position.y : centre.y;
    return {centre, {}};
}

// What a coordinate in the world is rounded to where the object stands, if that is much compared to
// the distances between its vertices, as for scans at the coordinates of a map; else 0.
float CoarsenessInWorld(const Object3D& mesh) {
    constexpr float partOfDistance = 0.1f;
    const Vec3 position = StandingPosition(mesh);
    const float farthest =
        std::max({std::abs(position.x), std::abs(position.y), std::abs(position.z)});
    const float step = std::nextafter(farthest, std::numeric_limits<float>::infinity()) - farthest;
    const auto [low, high] = VertexBounds(mesh);
    std::array<float, 3> sides = {high.x - low.x, high.y - low.y, high.z - low.z};
    std::ranges::sort(sides, std::greater());
    const auto count = static_cast<float>(VertexCount(mesh));
    const float distance = std::max(std::sqrt(sides[0] * sides[1] / count), sides[0] / count);
    return distance > 0 && step > partOfDistance * distance ? step : 0;
}

// Its rows are the axes of the mesh's box, the longest first; it mirrors nothing.
Mat4 PrincipalAxes(const Object3D& mesh) {
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(mesh, 0);
    std::array<int, 3> order = {0, 1, 2};
    std::ranges::stable_sort(order, std::greater(), [&](int axis) { return box->maxExtent[axis]; });
    const Vec3 &x = box->axes[order[0]], &y = box->axes[order[1]], z = Cross(x, y);
    return {{x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, 0, 0, 0, 1}};
}

} // namespace

std::optional<Vec3> CommonCentre(SceneRecord& scene, const std::vector<ObjectRef>& objects,
                                 Centre centre) {
    std::vector<Vec3> points;
    for (const ObjectRef object : objects) {
        std::ranges::copy(PointsInWorld(scene, object), std::back_inserter(points));
    }
    return CentreOfPoints(points, centre);
}

Outcome SetPivots(Edit& edit, Pivot pivot, bool fromMenu) {
    const std::vector<ObjectRef> targets = Targets(edit.scene);
    if (Outcome checked = CheckOwnMeshes(edit.scene, targets); !IsDone(checked)) {
        return checked;
    }
    float coarseness = 0;
    for (const ObjectRef object : targets) {
        if (pivot == Pivot::Origin && SkeletonOf(edit.scene, object) == nullptr) {
            coarseness = std::max(coarseness, CoarsenessInWorld(ObjectOf(edit.scene, object)));
        }
    }
    if (coarseness > 0) {
        const std::optional<int> answer = TakeAnswer(edit);
        if (!answer) {
            return Question("So far from the world's origin coordinates are rounded to " +
                                FormatShortest(coarseness) + ": details would get lost.",
                            {"Apply", "Forget"});
        }
        if (*answer != 0) {
            return Cancelled();
        }
    }
    const bool isCentre = pivot >= Pivot::Center;
    for (const ObjectRef object : targets) {
        MovePivot(edit, object, PlaceOfPivot(edit.scene, object, pivot, fromMenu));
        if (pivot != Pivot::Origin && (fromMenu || !isCentre)) {
            ResetFaceMarks(ObjectOf(edit.scene, object));
        }
    }
    const Texts& texts = pivotTexts[static_cast<int>(pivot)];
    JournalLine(edit, std::string(texts.line) + WordIf(fromMenu && isCentre, menuWord));
    return Done(texts.tip);
}

Outcome SetSamePivot(Edit& edit, Centre centre, bool atCurrent) {
    const std::vector<ObjectRef> objects = MarkedObjects(edit.scene);
    std::optional<Vec3> point = CommonCentre(edit.scene, objects, centre);
    if (!point) {
        return NothingToDo();
    }
    const Texts& texts = samePivotTexts[static_cast<int>(centre)];
    if (const std::optional<ObjectRef> current = CurrentObject(edit.scene); current && atCurrent) {
        point = PlaceOf(ObjectOf(edit.scene, *current)).position;
    } else if (!texts.line.empty()) {
        JournalLine(edit, texts.line);
    }
    if (Outcome checked = CheckOwnMeshes(edit.scene, objects); !IsDone(checked)) {
        return checked;
    }
    for (const ObjectRef object : objects) {
        MovePivot(edit, object, {*point, {}});
    }
    return Done(texts.tip);
}

Outcome RecenterOnVertices(Edit& edit, bool staysInPlace) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty() || !edit.scene.vertexSelectMode) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    const std::optional<Vec3> centre = SelectedVerticesCentroid(mesh);
    if (!centre) {
        return NoVerticesSelected();
    }
    if (Outcome checked = CheckOwnMeshes(edit.scene, target); !IsDone(checked)) {
        return checked;
    }
    if (staysInPlace) {
        MovePivot(edit, target.front(),
                  {Transformed(*centre, StandingPlacement(mesh)), PlaceOf(mesh).rotation});
    } else {
        TransformShape(edit, target.front(), ShiftMatrix(-*centre));
    }
    JournalLine(edit, staysInPlace ? "RECENTERVERTICESCLOSE" : "RECENTERVERTICES");
    return Done();
}

Outcome ReorientToPrincipalAxes(Edit& edit) {
    const std::vector<ObjectRef> targets = Targets(edit.scene);
    for (const ObjectRef object : targets) {
        Object3D& mesh = ObjectOf(edit.scene, object);
        const std::optional<Vec3> centre = CommonCentre(edit.scene, {object}, Centre::Mean);
        MovePivot(edit, object, {centre.value_or(PlaceOf(mesh).position), {}});
        for (ObjectFace& face : mesh.faces) {
            face.tag = 0;
        }
        ObjectPlace place = PlaceOf(mesh);
        Mat4ToEulerDegrees(PrincipalAxes(mesh), place.rotation.x, place.rotation.y,
                           place.rotation.z);
        MovePivot(edit, object, place);
    }
    return targets.empty() ? NothingToDo() : Done("RE-ORIENTATION");
}
