#include "engine/mesh/object3d.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <tuple>
#include <utility>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"

namespace {

// On all processors: each edit copies the object at least once, to draw it.
template <typename T>
std::vector<T> CopyLarge(const std::vector<T>& items) {
    std::vector<T> copy;
    ResizeLarge(copy, items.size());
    ParallelFor(static_cast<int>(items.size()), parallelGrain, [&](int begin, int end) {
        std::copy(items.begin() + begin, items.begin() + end, copy.begin() + begin);
    });
    return copy;
}

// With what was found out about the order of its vertices and faces.
std::unique_ptr<Object3D> CopyGeometry(const Object3D& source) {
    auto copy = std::make_unique<Object3D>();
    copy->vertices = CopyLarge(source.vertices);
    copy->faces = CopyLarge(source.faces);
    copy->keys = source.keys;
    copy->textureGroupNormals = source.textureGroupNormals;
    copy->hasNeighbours = source.hasNeighbours;
    copy->sortWindow = source.sortWindow;
    copy->edgeList = source.edgeList;
    copy->swapped = source.swapped;
    copy->swapBuffer = source.swapBuffer;
    return copy;
}

// Whatever has placed the source, the target gets a position and a rotation, which callers change.
template <typename Settings>
void CopySettings(Object3D& target, const Object3D& source) {
    static_cast<Settings&>(target) = source;
    if (source.placedByMatrix) {
        const Vec3 position = StandingPosition(source), rotation = StandingRotation(source);
        std::tie(target.x, target.y, target.z) = std::tie(position.x, position.y, position.z);
        std::tie(target.rx, target.ry, target.rz) = std::tie(rotation.x, rotation.y, rotation.z);
    }
}

void FlipFace(ObjectFace& face) {
    std::swap(face.n1, face.n2);
    // Edge 0 was corner 0 to 1 and is now corner 0 to the former corner 2.
    std::swap(face.neighbour[0], face.neighbour[2]);
}

// Turns the faces round and changes each of them further. All at once and on all processors: each
// edit of an object that is seen from outside does this to draw it.
template <typename Change>
void TurnFaces(Object3D& object, Change change) {
    assert(!IsLeftAsleep(object)); // it would wake up as it was
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            FlipFace(object.faces[i]);
            change(object.faces[i]);
        }
    });
    object.rayCache = object.storedRayCache = nullptr;
}

void TurnVertexNormals(Object3D& object) {
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            object.vertices[i].normal = -object.vertices[i].normal;
        }
    });
    for (VertexKey& key : object.keys) {
        for (KeyVertex& vertex : key.vertices) {
            vertex.normal = -vertex.normal;
        }
    }
}

// Builds the object of the faces that the test takes, with the vertices and keys that they use.
template <typename Test>
std::unique_ptr<Object3D> ExtractFaces(const Object3D& object, Test takes) {
    assert(IsSoundMesh(object));
    std::vector<char> isUsed(object.vertices.size());
    size_t faceCount = 0;
    for (const ObjectFace& face : object.faces) {
        if (takes(face)) {
            for (int corner = 0; corner < 3; corner++) {
                isUsed[Corner(face, corner)] = 1;
            }
            faceCount++;
        }
    }

    std::vector<int> taken;
    std::vector<int> newNumbers(object.vertices.size(), -1);
    for (int i = 0; i < VertexCount(object); i++) {
        if (isUsed[i]) {
            newNumbers[i] = static_cast<int>(taken.size());
            taken.push_back(i);
        }
    }
    auto result = std::make_unique<Object3D>();
    CopyVertices(*result, object, taken);
    for (ObjectVertex& vertex : result->vertices) {
        vertex.tag = 0;
    }

    result->faces.reserve(faceCount);
    for (const ObjectFace& face : object.faces) {
        if (takes(face)) {
            ObjectFace& copy = result->faces.emplace_back(face);
            SetFaceIndices(copy, newNumbers[face.n0], newNumbers[face.n1], newNumbers[face.n2]);
            copy.neighbour = {-1, -1, -1};
        }
    }
    return result;
}

} // namespace

uint64_t ChangeFlag::NewStamp() {
    static std::atomic<uint64_t> lastStamp = 0;
    return lastStamp.fetch_add(1, std::memory_order_relaxed) + 1;
}

void SetFaceIndices(ObjectFace& face, int a, int b, int c) {
    face.n0 = a;
    face.n1 = b;
    face.n2 = c;
}

std::array<Vec3, 3> FaceCorners(const Object3D& object, const ObjectFace& face) {
    return {Position(object.vertices[face.n0]), Position(object.vertices[face.n1]),
            Position(object.vertices[face.n2])};
}

std::array<Vec3, 3> FaceCalcCorners(const Object3D& object, const ObjectFace& face) {
    return {object.vertices[face.n0].calcPosition, object.vertices[face.n1].calcPosition,
            object.vertices[face.n2].calcPosition};
}

void AllocateVerticesAndFaces(Object3D& object, int vertexCount, int faceCount) {
    assert(vertexCount >= 0 && faceCount >= 0);
    object.vertices.assign(vertexCount, ObjectVertex());
    object.faces.assign(faceCount, ObjectFace());
    object.keys.clear();
    object.edgeList.clear();
    object.hasNeighbours = false;
    object.rayCache = object.storedRayCache = nullptr;
    object.sortWindow = -1;
    object.swapped = false;
    object.swapBuffer = nullptr;
}

void CopyObjectHeader(Object3D& target, const Object3D& source) {
    CopySettings<ObjectHeader>(target, source);
}

void CopyVertices(Object3D& target, const Object3D& source, const std::vector<int>& vertices) {
    assert(&target != &source && HasWholeKeys(source) && AreBelow(vertices, VertexCount(source)));
    const auto copy = [&](auto& to, const auto& from) {
        to.clear();
        ResizeLarge(to, vertices.size());
        ParallelFor(static_cast<int>(vertices.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                to[i] = from[vertices[i]];
            }
        });
    };
    copy(target.vertices, source.vertices);
    target.keys.resize(source.keys.size());
    for (size_t i = 0; i < source.keys.size(); i++) {
        target.keys[i].name = source.keys[i].name;
        copy(target.keys[i].vertices, source.keys[i].vertices);
    }
}

std::unique_ptr<Object3D> CopyWholeObject(const Object3D& source) {
    std::unique_ptr<Object3D> copy = CopyGeometry(source);
    static_cast<KeptObject&>(*copy) = source;
    for (const auto version : objectVersions) {
        if (source.*version != nullptr) {
            *copy.*version = CopyWholeObject(*(source.*version));
        }
    }
    return copy;
}

std::unique_ptr<Object3D> DuplicateObject3D(const Object3D& source) {
    std::unique_ptr<Object3D> copy = CopyGeometry(source);
    CopySettings<ObjectBasics>(*copy, source);
    copy->impostorIndex = source.impostorIndex;
    return copy;
}

void DuplicateObjectInto(const Object3D& source, Object3D& target) {
    target = std::move(*DuplicateObject3D(source));
}

std::unique_ptr<Object3D> DuplicateObjectFlipped(const Object3D& source) {
    auto copy = DuplicateObject3D(source);
    EnsureObjectLoaded(*copy);
    copy->impostorIndex = -1;
    TurnFacesRound(*copy);
    return copy;
}

void InvertFaceOrientation(Object3D& object, bool withNormals) {
    TurnFaces(object, [withNormals](ObjectFace& face) {
        if (withNormals) {
            face.normal = -face.normal;
        }
    });
    if (withNormals) {
        TurnVertexNormals(object);
    }
}

void InvertFaceOrientationAndNormals(Object3D& object) {
    InvertFaceOrientation(object, true);
}

void TurnFacesRound(Object3D& object) {
    TurnFaces(object, [](ObjectFace& face) {
        face.normal = -face.normal;
        std::swap(face.map[1], face.map[2]);
    });
    TurnVertexNormals(object);
}

std::unique_ptr<Object3D> ExtractTaggedFaces(const Object3D& object, int tag) {
    auto result = ExtractFaces(object, [tag](const ObjectFace& face) { return face.tag == tag; });
    if (result->faces.empty()) {
        return nullptr;
    }
    CopySettings<ObjectBasics>(*result, object);
    return result;
}

std::unique_ptr<Object3D> ExtractFacesByTexture(const Object3D& object, int texture) {
    return ExtractFaces(object, [texture](const ObjectFace& face) {
        return texture >= 0 ? face.nt == texture : face.nt != -texture - 1;
    });
}

void CompactObjectVertices(Object3D& object) {
    auto compact = ExtractFaces(object, [](const ObjectFace&) { return true; });
    object.changed = true;
    if (compact->faces.empty()) {
        return;
    }
    // Faces keep their order and number, so their neighbours stay true.
    for (size_t i = 0; i < object.faces.size(); i++) {
        compact->faces[i].neighbour = object.faces[i].neighbour;
        compact->faces[i].tag = 0;
    }
    object.vertices = std::move(compact->vertices);
    object.faces = std::move(compact->faces);
    object.keys = std::move(compact->keys);
    object.edgeList.clear();
    object.sortWindow = -1;
}
