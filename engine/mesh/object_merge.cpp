#include "engine/mesh/object_merge.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numeric>

#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/weld.h"

namespace {

// The vertices of a key; of an object that lacks the key, as they stand.
std::vector<KeyVertex> KeyVertices(const Object3D& object, size_t key) {
    if (key < object.keys.size()) {
        return object.keys[key].vertices;
    }
    std::vector<KeyVertex> vertices;
    vertices.reserve(object.vertices.size());
    for (const ObjectVertex& vertex : object.vertices) {
        vertices.push_back({Position(vertex), vertex.normal});
    }
    return vertices;
}

// Adds the geometry of another object, which is not the same one.
void Append(Object3D& object, const Object3D& other) {
    assert(&object != &other && IsSoundMesh(object) && IsSoundMesh(other));
    for (size_t i = 0; i < std::max(object.keys.size(), other.keys.size()); i++) {
        if (i == object.keys.size()) {
            object.keys.push_back({other.keys[i].name, KeyVertices(object, i)});
        }
        const std::vector<KeyVertex> added = KeyVertices(other, i);
        std::vector<KeyVertex>& vertices = object.keys[i].vertices;
        vertices.insert(vertices.end(), added.begin(), added.end());
    }

    const int firstVertex = VertexCount(object);
    const int firstFace = FaceCount(object);
    object.vertices.insert(object.vertices.end(), other.vertices.begin(), other.vertices.end());
    object.faces.insert(object.faces.end(), other.faces.begin(), other.faces.end());
    for (int i = firstFace; i < FaceCount(object); i++) {
        ObjectFace& face = object.faces[i];
        SetFaceIndices(face, face.n0 + firstVertex, face.n1 + firstVertex, face.n2 + firstVertex);
        for (int& neighbour : face.neighbour) {
            neighbour = neighbour < 0 ? -1 : neighbour + firstFace;
        }
    }
    object.hasNeighbours = object.hasNeighbours && other.hasNeighbours;
}

bool IsUnit(const Vec3& normal) {
    constexpr float rounding = 0.01f;
    return std::abs(Vec3LengthSquared(normal) - 1) < rounding;
}

bool HasAllNormals(const Object3D& object) {
    const auto isUnit = [](const auto& part) { return IsUnit(part.normal); };
    return std::ranges::all_of(object.vertices, isUnit) &&
           std::ranges::all_of(object.faces, isUnit) &&
           std::ranges::all_of(object.keys, [&](const VertexKey& key) {
               return std::ranges::all_of(key.vertices, isUnit);
           });
}

// Nothing has moved: what has a normal keeps it. But where a scaled placement was baked, the
// normals are stretched and tilted: all of that object are made anew. The vertices of the first
// object end at secondBegin.
void ComputeMissingNormals(Object3D& object, int secondBegin) {
    if (HasAllNormals(object)) {
        return;
    }
    const PackedArray<Vec3> normals = RememberSurface(object).normals;
    const std::vector<VertexKey> keys = object.keys;
    ComputeNormalsKeepingSeams(object);
    const auto keep = [](Vec3& normal, const Vec3& own) { normal = own == Vec3() ? normal : own; };
    const auto keepUnlessScaled = [&](int begin, int end) {
        const auto isScaled = [](const Vec3& own) { return own != Vec3() && !IsUnit(own); };
        if (std::any_of(normals.begin() + begin, normals.begin() + end, isScaled)) {
            return;
        }
        for (int i = begin; i < end; i++) {
            keep(object.vertices[i].normal, normals[i]);
            for (size_t key = 0; key < keys.size(); key++) {
                keep(object.keys[key].vertices[i].normal, keys[key].vertices[i].normal);
            }
        }
    };
    keepUnlessScaled(0, secondBegin);
    keepUnlessScaled(secondBegin, VertexCount(object));
}

void FinishRebuild(Object3D& object) {
    ComputeVertexNormals(object);
    object.sortWindow = -1;
    object.changed = true;
}

// For each vertex of the other object the first of these of the object that stands at its place;
// -1: none.
std::vector<int> FindAtPlaces(const Object3D& object, const std::vector<int>& vertices,
                              const Object3D& other) {
    Object3D both;
    for (const int vertex : vertices) {
        both.vertices.push_back(object.vertices[vertex]);
    }
    both.vertices.insert(both.vertices.end(), other.vertices.begin(), other.vertices.end());

    // Small objects ask for more precision.
    const float radius = ObjectRadius(object);
    WeldRules rules;
    rules.distanceSquared = std::min(TINY_EPSILON, radius * radius / (256 * 256));
    rules.looks.assign(both.vertices.size(), 1);
    std::fill_n(rules.looks.begin(), vertices.size(), 0);
    const std::vector<int> targets = FindWeldTargets(both, rules);

    std::vector<int> found(other.vertices.size(), -1);
    for (size_t i = 0; i < found.size(); i++) {
        const size_t target = targets[vertices.size() + i];
        if (target < vertices.size()) {
            found[i] = vertices[target];
        }
    }
    return found;
}

} // namespace

void MergeObjectInto(Object3D& object, const Object3D* other) {
    if (other == nullptr) {
        return;
    }
    const int firstCount = VertexCount(object);
    if (other == &object) {
        Append(object, *DuplicateObject3D(object));
    } else {
        Append(object, *other);
    }
    ComputeMissingNormals(object, firstCount);
    object.sortWindow = -1;
    object.changed = true;
}

void TakeGeometry(Object3D& object, Object3D&& other) {
    object.vertices = std::move(other.vertices);
    object.faces = std::move(other.faces);
    object.keys = std::move(other.keys);
    object.edgeList.clear();
    object.hasNeighbours = false;
    object.sortWindow = -1;
    object.changed = true;
}

void ReplaceFacesByObject(Object3D& object, const Object3D& other, int keepTag) {
    auto kept = ExtractTaggedFaces(object, keepTag);
    std::vector<char> isKept(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        if (face.tag == keepTag) {
            isKept[face.n0] = isKept[face.n1] = isKept[face.n2] = 1;
        }
    }
    std::vector<int> candidates(object.vertices.size()); // removed ones first
    std::iota(candidates.rbegin(), candidates.rend(), 0);
    std::stable_partition(candidates.begin(), candidates.end(),
                          [&](int vertex) { return !isKept[vertex]; });
    const std::vector<int> places = FindAtPlaces(object, candidates, other);

    if (kept == nullptr) {
        kept = std::make_unique<Object3D>();
    }
    const int firstVertex = VertexCount(*kept);
    Append(*kept, other);
    for (size_t i = 0; i < places.size(); i++) {
        if (places[i] >= 0) {
            kept->vertices[firstVertex + i].bones = object.vertices[places[i]].bones;
            kept->vertices[firstVertex + i].weights = object.vertices[places[i]].weights;
        }
    }
    TakeGeometry(object, std::move(*kept));
    FinishRebuild(object);
}

void AppendFace(Object3D& object, int a, int b, int c) {
    ObjectFace& face = object.faces.emplace_back();
    SetFaceIndices(face, a, b, c);
    ComputeFaceNormal(face, object);
    object.hasNeighbours = false;
    object.changed = true;
}

std::unique_ptr<Object3D> ProjectVerticesOnSphere(const Object3D& object) {
    const float radius = ObjectRadius(object);
    const auto project = [radius](const Vec3& position) {
        const float length = Vec3Length(position);
        return length > 0 ? position * (radius / length) : position;
    };
    auto result = std::make_unique<Object3D>();
    CopyObjectHeader(*result, object);
    result->vertices = object.vertices;
    result->faces = object.faces;
    result->keys = object.keys;
    result->hasNeighbours = object.hasNeighbours;
    for (ObjectVertex& vertex : result->vertices) {
        SetPosition(vertex, project(Position(vertex)));
    }
    for (VertexKey& key : result->keys) {
        for (KeyVertex& vertex : key.vertices) {
            vertex.position = project(vertex.position);
        }
    }
    return result;
}

void SeparateTaggedFaces(Object3D& object) {
    if (object.faces.empty()) {
        return;
    }
    for (ObjectFace& face : object.faces) {
        face.tag = face.tag == 1 ? 1 : 0;
        face.mark = static_cast<int16_t>(face.tag);
    }
    Object3D parts;
    for (const int tag : {0, 1}) {
        if (const auto part = ExtractTaggedFaces(object, tag)) {
            ComputeNormalsKeepingSeams(*part);
            Append(parts, *part);
        }
    }
    assert(FaceCount(parts) == FaceCount(object));
    for (ObjectFace& face : parts.faces) {
        face.tag = 0;
    }
    TakeGeometry(object, std::move(parts));
}
