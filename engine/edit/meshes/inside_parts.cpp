#include "engine/edit/meshes/inside_parts.h"

#include <algorithm>
#include <cmath>

#include "engine/edit/core/instances.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

float RandomFactor(Edit& edit) {
    constexpr int steps = 1000;
    constexpr float least = 0.5f, step = 0.0005f;
    return least + step * static_cast<float>(NextRandom(edit.bench.random) % steps);
}

// ---- The parts of one object

struct Parts {
    int count = 0;                          // with part 0, which holds what stays
    std::vector<int> ofVertex;              // the part of each vertex
    std::vector<std::vector<int>> vertices; // of each part
};

// Selected faces get vertices of their own, unless all are selected.
Parts FindParts(Object3D& mesh) {
    const auto selected =
        std::ranges::count_if(mesh.faces, [](const ObjectFace& face) { return face.mark != 0; });
    if (selected == FaceCount(mesh)) {
        for (ObjectFace& face : mesh.faces) {
            face.mark = 0;
        }
    } else if (selected > 0) {
        for (ObjectFace& face : mesh.faces) {
            face.tag = face.mark != 0 ? 1 : 0;
        }
        SeparateTaggedFaces(mesh);
    }
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(mesh);
    Parts parts = {.count = TagConnectedPartsWelded(*copy)};
    parts.ofVertex.resize(mesh.vertices.size());
    for (int i = 0; i < FaceCount(mesh); i++) {
        const ObjectFace& face = mesh.faces[i];
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            parts.ofVertex[vertex] = std::max(copy->faces[i].tag, 0);
        }
    }
    parts.vertices.resize(parts.count);
    for (int i = 0; i < VertexCount(mesh); i++) {
        parts.vertices[parts.ofVertex[i]].push_back(i);
    }
    return parts;
}

Vec3 MeanPlace(const Object3D& mesh, const std::vector<int>& vertices) {
    Vec3 mean;
    for (const int vertex : vertices) {
        mean += Position(mesh.vertices[vertex]) * (1.0f / static_cast<float>(vertices.size()));
    }
    return mean;
}

// The direction in which the vertices spread most, downwards.
Vec3 LongestWay(const Object3D& mesh, const std::vector<int>& vertices) {
    constexpr int rounds = 30;
    const Vec3 middle = MeanPlace(mesh, vertices);
    Vec3 way = {0.1f, 1, 0.2f};
    for (int round = 0; round < rounds; round++) {
        Vec3 next;
        for (const int vertex : vertices) {
            const Vec3 offset = Position(mesh.vertices[vertex]) - middle;
            next += offset * Vec3Dot(offset, way);
        }
        if (Vec3Normalize(next) == 0) {
            break;
        }
        way = next;
    }
    return way.y < 0 ? -way : way;
}

// How high each vertex lies on the upright texture of its part, from 0 to 1 in each tile.
std::vector<float> UprightMap(const Object3D& mesh, const Parts& parts, PartCentre centre) {
    std::vector<float> heights;
    for (const ObjectVertex& vertex : mesh.vertices) {
        heights.push_back(vertex.v);
    }
    for (int part = 1; part < parts.count && centre == PartCentre::FurRoot; part++) {
        const std::vector<int>& vertices = parts.vertices[part];
        if (vertices.empty()) { // other parts have them all
            continue;
        }
        const Vec3 way = LongestWay(mesh, vertices);
        const auto along = [&](int vertex) {
            return Vec3Dot(Position(mesh.vertices[vertex]), way);
        };
        const auto [first, last] = std::ranges::minmax_element(vertices, {}, along);
        const float low = along(*first), length = along(*last) - low;
        for (const int vertex : vertices) {
            heights[vertex] = length > 0 ? (along(vertex) - low) / length : 0;
        }
    }
    return heights;
}

// The vertices at the end of the texture, for each part.
std::vector<std::vector<int>> FindBases(const Object3D& mesh, const Parts& parts,
                                        PartCentre centre) {
    constexpr float borderOfTile = 0.94f;
    const std::vector<float> heights = UprightMap(mesh, parts, centre);
    std::vector<char> isBase(mesh.vertices.size());
    for (const ObjectFace& face : mesh.faces) {
        const float tile = std::trunc((heights[face.n0] + heights[face.n1] + heights[face.n2]) / 3);
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            isBase[vertex] = heights[vertex] - tile > borderOfTile ? 1 : 0;
        }
    }
    std::vector<std::vector<int>> bases(parts.count);
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (isBase[i] != 0) {
            bases[parts.ofVertex[i]].push_back(i);
        }
    }
    return bases;
}

// Nothing: the part has no such place, and stays as it is.
std::vector<std::optional<Vec3>> FindCentres(const Object3D& mesh, const Parts& parts,
                                             PartCentre centre) {
    const bool byMap = centre == PartCentre::MapTop || centre == PartCentre::FurRoot;
    const std::vector<std::vector<int>> bases =
        byMap ? FindBases(mesh, parts, centre) : parts.vertices;
    std::vector<std::optional<Vec3>> centres(parts.count);
    for (int part = 1; part < parts.count; part++) {
        if (bases[part].empty()) {
            continue;
        }
        Vec3 place = MeanPlace(mesh, bases[part]);
        const auto height = [&](int vertex) { return mesh.vertices[vertex].y; };
        if (centre == PartCentre::Lower) {
            place.y = height(std::ranges::max(bases[part], {}, height)); // up is -y
        } else if (centre == PartCentre::Upper) {
            place.y = height(std::ranges::min(bases[part], {}, height));
        }
        centres[part] = place;
    }
    if (centre == PartCentre::Corners) {
        std::vector<Vec3> sums(parts.count);
        std::vector<float> counts(parts.count);
        for (const ObjectFace& face : mesh.faces) {
            const auto [a, b, c] = FaceCorners(mesh, face);
            sums[parts.ofVertex[face.n0]] += a + b + c;
            counts[parts.ofVertex[face.n0]] += 3;
        }
        for (int part = 1; part < parts.count; part++) {
            centres[part] = sums[part] * (1 / std::max(counts[part], 1.0f));
        }
    }
    return centres;
}

void TransformVertex(Object3D& mesh, int vertex, const Mat4& matrix) {
    SetPosition(mesh.vertices[vertex], Transformed(Position(mesh.vertices[vertex]), matrix));
    for (VertexKey& key : mesh.keys) {
        Vec3& position = key.vertices[vertex].position;
        position = Transformed(position, matrix);
    }
}

void FinishParts(Object3D& mesh) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 0;
    }
    for (ObjectFace& face : mesh.faces) {
        face.mark = 0;
        face.tag = 0;
    }
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
}

// nextMatrix() gives one for each part, about its centre.
template <typename NextMatrix>
void TransformParts(Object3D& mesh, PartCentre centre, NextMatrix nextMatrix) {
    const Parts parts = FindParts(mesh);
    const std::vector<std::optional<Vec3>> centres = FindCentres(mesh, parts, centre);
    for (int part = 1; part < parts.count; part++) {
        const Mat4 matrix = nextMatrix();
        for (const int vertex : parts.vertices[part]) {
            if (centres[part]) {
                TransformVertex(mesh, vertex, AboutPoint(matrix, *centres[part]));
            }
        }
    }
    FinishParts(mesh);
}

// ---- Whole objects

// The origin comes to the object's middle, or to its end.
void CentrePivot(Edit& edit, ObjectRef object, PartCentre centre) {
    const Object3D& mesh = ObjectOf(edit.scene, object);
    Vec3 middle;
    ObjectVertexCentroid(mesh, middle);
    middle.y = centre == PartCentre::Lower   ? MaxVertexY(mesh)
               : centre == PartCentre::Upper ? MinVertexY(mesh)
                                             : middle.y;
    ObjectPlace place = PlaceOf(mesh);
    place.position = Transformed(middle, StandingPlacement(mesh));
    MovePivot(edit, object, place);
}

template <typename NextMatrix>
Outcome TransformInside(Edit& edit, PartCentre centre, std::string_view tip,
                        NextMatrix nextMatrix) {
    std::vector<ObjectRef> objects = Targets(edit.scene);
    std::erase_if(objects,
                  [&](ObjectRef object) { return ObjectOf(edit.scene, object).vertices.empty(); });
    if (Outcome checked = CheckOwnMeshes(edit.scene, objects); !IsDone(checked)) {
        return checked;
    }
    if (!edit.scene.multiSelectMode) {
        if (Outcome checked = CheckLooseParts(edit.scene, objects, "deform"); !IsDone(checked)) {
            return checked;
        }
        TransformParts(ObjectOf(edit.scene, objects.front()), centre, nextMatrix);
        return Done(tip);
    }
    for (const ObjectRef object : objects) {
        CentrePivot(edit, object, centre);
        TransformShape(edit, object, nextMatrix());
    }
    return Done(tip);
}

} // namespace

Outcome ScaleObjectsInside(Edit& edit, const PartScaling& scaling) {
    if (!(scaling.factor > 0)) {
        return NothingToDo();
    }
    return TransformInside(edit, scaling.centre, "SCALE INSIDE", [&] {
        const float factor = scaling.factor * (scaling.isRandom ? RandomFactor(edit) : 1);
        return ScaleMatrix({factor, factor, factor});
    });
}

Outcome RotateObjectsInside(Edit& edit, float degrees) {
    if (!(degrees > 0)) {
        return NothingToDo();
    }
    return TransformInside(edit, PartCentre::Middle, "ROTATION INSIDE", [&] {
        return TurnMatrix({0, degrees * RandomFactor(edit), 0});
    });
}

Outcome LevelObjectsInside(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (Outcome checked = CheckOwnMeshes(edit.scene, target); !IsDone(checked)) {
        return checked;
    }
    if (Outcome checked = CheckLooseParts(edit.scene, target, "deform"); !IsDone(checked)) {
        return checked;
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    const Parts parts = FindParts(mesh);
    const std::vector<std::optional<Vec3>> centres = FindCentres(mesh, parts, PartCentre::Middle);
    for (int i = 0; i < VertexCount(mesh); i++) {
        const Vec3 normal = mesh.vertices[i].normal;
        Vec3 level = {normal.x, 0, normal.z};
        Vec3Normalize(level);
        Vec3 axis = Cross(normal, level);
        if (!centres[parts.ofVertex[i]] || Vec3Normalize(axis) == 0) {
            continue;
        }
        Mat4 turn;
        Mat4RotateAxisRadians(turn, axis,
                              std::acos(std::clamp(Vec3Dot(normal, level), -1.0f, 1.0f)));
        TransformVertex(mesh, i, AboutPoint(turn, *centres[parts.ofVertex[i]]));
    }
    FinishParts(mesh);
    return Done("ROTATION INSIDE");
}

Outcome RotateMarkedObjects(Edit& edit, float degrees) {
    if (!edit.scene.multiSelectMode || !(degrees > 0)) {
        return NothingToDo();
    }
    std::vector<ObjectMove> moves;
    for (const ObjectRef object : MarkedObjects(edit.scene)) {
        const float part = (1 + NextRandomFraction(edit.bench.random)) / 2;
        moves.push_back({object, PlaceOf(ObjectOf(edit.scene, object))});
        moves.back().place.rotation.y += degrees * part;
    }
    PlaceObjects(edit, moves);
    return Done("ROTATION RANDOM");
}
