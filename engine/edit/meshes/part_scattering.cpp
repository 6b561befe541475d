#include "engine/edit/meshes/part_scattering.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/meshes/grid_snapping.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/pivots.h"
#include "engine/math/axes.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_bounds.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/random.h"
#include "platform/basics/random_table.h"

namespace {

// Another start for each shape, and the same one whenever the line is replayed.
RandomCursor CursorFor(const Object3D& mesh) {
    uint32_t sum = 0;
    for (const ObjectVertex& vertex : mesh.vertices) {
        sum = std::rotl(sum, 1) ^ std::bit_cast<uint32_t>(vertex.x) ^
              std::bit_cast<uint32_t>(vertex.y) ^ std::bit_cast<uint32_t>(vertex.z);
    }
    return {static_cast<uint16_t>(sum ^ sum >> 16)};
}

// From -10 to 9. All are drawn again when each is 0, so that something changes.
template <typename Draw>
std::vector<int> DrawSteps(size_t count, const Draw& draw) {
    std::vector<int> steps(count);
    const auto isZero = [](int step) { return step == 0; };
    while (std::ranges::all_of(steps, isZero) && !steps.empty()) {
        for (size_t i = 0; i < count; i++) {
            steps[i] = draw(i) % 20 - 10;
        }
    }
    return steps;
}

int ShortestAxis(const Vec3& size) {
    const int axis = size.x <= size.y ? 0 : 1;
    return size.z < AxisValue(size, axis) ? 2 : axis;
}

float ShortestSide(const Vec3& size) {
    return std::min({size.x, size.y, size.z});
}

Outcome ScatterMarked(Edit& edit, const ScatterOptions& options) {
    constexpr float partOfAmount = 0.1f;
    const std::vector<ObjectRef> objects = MarkedObjects(edit.scene);
    int axis = options.axis;
    bool isScattered = false;
    std::vector<ObjectMove> moves;
    std::vector<Vec3> stepsOfMoves;
    std::vector<RandomCursor> randoms;
    for (const ObjectRef object : objects) {
        const std::unique_ptr<Object3D> mesh = CopyOfShown(edit.scene, object);
        if (mesh->vertices.empty()) {
            continue;
        }
        const ObjectBounds box =
            options.scales ? ComputeObjectLocalBounds(*mesh) : ComputeObjectWorldBounds(*mesh);
        const Vec3 size = box.max - box.min;
        axis = axis < 0 ? ShortestAxis(size) : axis;
        const float step = ShortestSide(size) * options.amount; // 0 for flat ones
        isScattered |= step != 0;
        if (options.scales) {
            Vec3 factors = {1, 1, 1};
            AxisValue(factors, axis) = std::max(1 + step * partOfAmount, SMALL_EPSILON);
            TransformShape(edit, object, ScaleMatrix(factors));
            ObjectOf(edit.scene, object).changed = true;
        } else {
            RandomCursor random = CursorFor(*mesh);
            random.position = static_cast<uint16_t>(random.position + object.index);
            randoms.push_back(random);
            stepsOfMoves.push_back(UnitAxis(axis) * step);
            moves.push_back({object, PlaceOf(ObjectOf(edit.scene, object))});
        }
    }
    const std::vector<int> steps =
        DrawSteps(moves.size(), [&](size_t i) { return NextTableRandom(randoms[i]); });
    for (size_t i = 0; i < moves.size(); i++) {
        moves[i].place.position += stepsOfMoves[i] * static_cast<float>(steps[i]);
    }
    PlaceObjects(edit, moves);
    return isScattered ? Done() : NothingToDo();
}

// The vertices of each connected part, by the numbers of the parts.
std::vector<std::vector<int>> VerticesOfParts(const Object3D& mesh) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(mesh);
    ResetFaceMarks(*copy);
    std::vector<std::vector<int>> parts(TagConnectedPartsWelded(*copy));
    std::vector<bool> isTaken(mesh.vertices.size());
    for (int i = 0; i < FaceCount(mesh); i++) {
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = Corner(mesh.faces[i], corner);
            if (!isTaken[vertex]) {
                isTaken[vertex] = true;
                parts[copy->faces[i].tag].push_back(vertex);
            }
        }
    }
    return parts;
}

// By -10 to 9 times the amount. Scaled ones stretch away from the object's origin. False: nothing
// moved but for rounding, as when a sheet lies across the direction in which it is scaled.
bool ScatterParts(Object3D& mesh, float amount, const Vec3& direction, bool scales) {
    constexpr float leastScale = 0.1f; // none is turned inside out
    constexpr float rounding = 1e-6f;
    const float radius = ObjectRadius(mesh);
    float farthest = 0;
    RandomCursor random = CursorFor(mesh);
    std::vector<std::vector<int>> parts = VerticesOfParts(mesh);
    std::erase_if(parts, [](const std::vector<int>& part) { return part.empty(); });
    const std::vector<int> steps =
        DrawSteps(parts.size(), [&](size_t) { return NextTableRandom(random); });
    for (size_t i = 0; i < parts.size(); i++) {
        const float change = amount * static_cast<float>(steps[i]);
        for (const int vertex : parts[i]) {
            const Vec3 place = Position(mesh.vertices[vertex]);
            const float length =
                scales ? Vec3Dot(place, direction) * std::max(change, leastScale - 1) : change;
            farthest = std::max(farthest, std::abs(length));
            SetPosition(mesh.vertices[vertex], place + direction * length);
            for (VertexKey& key : mesh.keys) {
                key.vertices[vertex].position += direction * length;
            }
        }
    }
    ComputeVertexNormals(mesh);
    return farthest > rounding * radius;
}

Vec3 MeanNormal(Object3D& mesh) {
    ComputeVertexNormals(mesh);
    Vec3 sum;
    for (const ObjectFace& face : mesh.faces) {
        sum += face.normal;
    }
    return Vec3NormalizeReturnLength(sum) > SMALL_EPSILON ? sum : UnitAxis(1);
}

} // namespace

Outcome ScatterObjects(Edit& edit, const ScatterOptions& options) {
    constexpr float largest = 1e6f;
    if (!(std::abs(options.amount) < largest)) {
        return Refused(badParametersMessage);
    }
    if (edit.scene.multiSelectMode) {
        return ScatterMarked(edit, options);
    }
    bool isScattered = false;
    Outcome outcome = ChangeMeshes(edit, CurrentTarget(edit.scene), [&](Object3D& mesh) {
        const ObjectBounds box = VertexBounds(mesh);
        const bool isShare = options.isRelative && !options.scales;
        const float amount = options.amount * (isShare ? ShortestSide(box.max - box.min) : 1);
        isScattered |=
            !mesh.faces.empty() &&
            ScatterParts(mesh, amount, options.axis < 0 ? MeanNormal(mesh) : UnitAxis(options.axis),
                         options.scales);
    });
    return IsDone(outcome) && !isScattered ? NothingToDo() : outcome;
}

Outcome SetToCalculated(Edit& edit) {
    if (edit.scene.multiSelectMode) {
        return SetPivots(edit, Pivot::Origin);
    }
    return RebuildMeshes(edit, CurrentTarget(edit.scene), ShapeIs::Other, [](Object3D& mesh) {
        return SnapMeshToEdgeGrid(mesh) ? DuplicateObject3D(mesh) : nullptr;
    });
}
