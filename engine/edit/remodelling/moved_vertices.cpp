#include "engine/edit/remodelling/moved_vertices.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "engine/edit/core/losses.h"
#include "engine/edit/remodelling/remodelled_meshes.h"
#include "engine/math/axes.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/vertex_places.h"
#include "engine/modeller/modelling/raised_vertices.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"
#include "platform/basics/random_table.h"

namespace {

// Vertices at one place move as one, along the normal of the first.
void RandomizeVertices(Object3D& mesh, float strength, RandomCursor& random) {
    constexpr float partOfSize = 1 / 60.0f;
    constexpr int steps = 10000;
    const ObjectBounds bounds = VertexBounds(mesh);
    const Vec3 size = bounds.max - bounds.min;
    const auto [smallest, largest] = std::minmax({size.x, size.y, size.z});
    const float reach = (2 * smallest + largest) * partOfSize * strength;
    const std::vector<int> places = FindVertexPlaces(mesh);
    std::vector<Vec3> shifts;
    for (const ObjectVertex& vertex : mesh.vertices) {
        const auto part = static_cast<float>(NextTableRandom(random) % steps) / steps;
        shifts.push_back(vertex.normal * (part * reach));
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        const Vec3& shift = shifts[places[i]];
        SetPosition(mesh.vertices[i], Position(mesh.vertices[i]) + shift);
        for (VertexKey& key : mesh.keys) {
            key.vertices[i].position += shift;
        }
    }
    ComputeNormalsKeepingSeams(mesh);
}

// Whole steps of a power of two, so that a second time changes nothing.
template <typename Vertices, typename PositionOf>
void SnapToSteps(Vertices& vertices, PositionOf positionOf) {
    constexpr float steps = 65535, room = 1.01f;
    for (int axis = 0; axis < 3 && !vertices.empty(); axis++) {
        float least = AxisValue(positionOf(vertices[0]), axis), most = least;
        for (auto& vertex : vertices) {
            least = std::min(least, AxisValue(positionOf(vertex), axis));
            most = std::max(most, AxisValue(positionOf(vertex), axis));
        }
        const float step = std::exp2(std::ceil(std::log2((most - least) * room / steps)));
        for (auto& vertex : vertices) {
            if (std::isnormal(step)) {
                Vec3 position = positionOf(vertex);
                AxisValue(position, axis) = std::round(AxisValue(position, axis) / step) * step;
                positionOf(vertex, position);
            }
        }
    }
}

struct VertexPosition {
    Vec3 operator()(const ObjectVertex& vertex) const { return Position(vertex); }
    void operator()(ObjectVertex& vertex, const Vec3& to) const { SetPosition(vertex, to); }
};

struct KeyPosition {
    Vec3 operator()(const KeyVertex& vertex) const { return vertex.position; }
    void operator()(KeyVertex& vertex, const Vec3& to) const { vertex.position = to; }
};

} // namespace

Outcome RandomizeObjects(Edit& edit, float strength) {
    constexpr std::array<std::pair<float, const char*>, 4> lines = {
        {{0.5f, "RANDOMIZE05"}, {1, "RANDOMIZE"}, {2, "RANDOMIZE2"}, {4, "RANDOMIZE4"}}};
    for (const auto& [lineStrength, line] : lines) {
        if (lineStrength == strength) {
            JournalLine(edit, line);
        }
    }
    RandomCursor random;
    return ChangeMeshes(
        edit, Targets(edit.scene),
        [&](Object3D& mesh) { RandomizeVertices(mesh, strength, random); }, "RANDOMIZE");
}

Outcome NormalizeObject(Edit& edit) {
    JournalLine(edit, "NORMALIZE");
    return RebuildMeshes(edit, SingleTarget(edit.scene), ShapeIs::Other, [](Object3D& copy) {
        std::unique_ptr<Object3D> sphere = ProjectVerticesOnSphere(copy);
        ComputeVertexNormals(*sphere);
        return sphere;
    });
}

Outcome InvertRadii(Edit& edit) {
    JournalLine(edit, "NORMALIZE NEGATIVE");
    return RebuildMeshes(edit, SingleTarget(edit.scene), ShapeIs::Other, [](Object3D& copy) {
        std::unique_ptr<Object3D> inverted = DuplicateObjectFlipped(copy);
        float least = INFINITY, most = 0;
        for (const ObjectVertex& vertex : inverted->vertices) {
            least = std::min(least, Vec3Length(Position(vertex)));
            most = std::max(most, Vec3Length(Position(vertex)));
        }
        const auto invertedPlace = [&](const Vec3& place) {
            const float distance = Vec3Length(place);
            return distance > 0 ? place * ((least + most - distance) / distance) : place;
        };
        for (ObjectVertex& vertex : inverted->vertices) {
            SetPosition(vertex, invertedPlace(Position(vertex)));
        }
        for (VertexKey& key : inverted->keys) {
            for (KeyVertex& vertex : key.vertices) {
                vertex.position = invertedPlace(vertex.position);
            }
        }
        return inverted;
    });
}

Outcome PackPositions(Edit& edit) {
    std::vector<ObjectRef> empty;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(edit.scene, added)) {
            Object3D& mesh = ObjectOf(edit.scene, object);
            if (mesh.vertices.empty() && mesh.impostorIndex < 0) {
                empty.push_back(object);
                continue;
            }
            SnapToSteps(mesh.vertices, VertexPosition());
            for (VertexKey& key : mesh.keys) {
                SnapToSteps(key.vertices, KeyPosition());
            }
            mesh.changed = true;
        }
    }
    return DeleteEmptied(edit.scene, empty, Done());
}

Outcome RaiseByPicture(Edit& edit, const ImageBuffer& heights, float strength) {
    if (!heights.grey || heights.pixels.empty()) {
        return NothingToDo();
    }
    // The picture repeats beyond its borders.
    const auto cell = [](float place, int size) {
        const float part = place - std::floor(place);
        return std::clamp(TruncateToInt(part * static_cast<float>(size)), 0, size - 1);
    };
    return ChangeMeshes(edit, SingleTarget(edit.scene), [&](Object3D& mesh) {
        std::vector<std::optional<float>> raises;
        for (const ObjectVertex& vertex : mesh.vertices) {
            const int x = cell(vertex.u, heights.width), y = cell(vertex.v, heights.height);
            const float height =
                static_cast<float>(heights.pixels[size_t{1} * y * heights.width + x]) / 255;
            raises.emplace_back(strength * (height - 0.5f));
        }
        MoveAlongNormals(mesh, raises);
        ComputeVertexNormals(mesh);
    });
}
