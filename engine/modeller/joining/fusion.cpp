#include "engine/modeller/joining/fusion.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <initializer_list>

#include "engine/geometry/boolean_operations.h"
#include "engine/geometry/close_faces.h"
#include "engine/geometry/filled_holes.h"
#include "engine/geometry/junction.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/weld.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

constexpr int keptTag = -1, removedTag = 666;
constexpr float anyMapDistance = 100;
// Faces this near to the other object go, too: the band needs room. Of the smaller radius.
constexpr float marginOfRadius = 0.03f;

// Welded, with the maps kept in the corners. Null: no face is left.
Mesh PrepareCopy(const Object3D& object) {
    const Mesh copy = DuplicateObject3D(object);
    TagObjectFaces(*copy, tagFaces | tagFaceMarks);
    CopyVertexMapsToFaces(*copy);
    return MergeCloseVerticesWith(*copy, TINY_EPSILON, anyMapDistance);
}

// So that the borders of both have edges of about the same length.
Mesh WithFinerFaces(Mesh mesh, const Object3D& other) {
    const float edge = ShortestEdgeLength(other);
    if (ObjectRadius(*mesh) > 2 * ObjectRadius(other) && ShortestEdgeLength(*mesh) > 3 * edge) {
        mesh = Tesselate(*mesh);
    }
    return LongestEdgeLength(*mesh) > 2 * edge ? TesselateLongEdges(*mesh, edge) : std::move(mesh);
}

// Calls use(face, edge) for the edges between kept faces and others.
template <typename Use>
void ForBorderEdges(Object3D& mesh, Use use) {
    for (ObjectFace& face : mesh.faces) {
        for (int edge = 0; edge < 3 && face.tag == keptTag; edge++) {
            const int neighbour = face.neighbour[edge];
            if (neighbour >= 0 && mesh.faces[neighbour].tag != keptTag) {
                use(face, edge);
            }
        }
    }
}

// Selects the vertices on the border of the kept faces.
void SelectBorder(Object3D& mesh) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.tag = vertex.keyFlag = 0;
    }
    ForBorderEdges(mesh, [&](const ObjectFace& face, int edge) {
        mesh.vertices[Corner(face, edge)].keyFlag = 1;
        mesh.vertices[Corner(face, (edge + 1) % 3)].keyFlag = 1;
    });
}

// Removes the kept faces that touch the other object, then those around all that goes, until the
// border has no spikes.
void MarkFacesTouching(Object3D& mesh, const Object3D& other, float margin) {
    BuildFaceNeighbours(mesh);
    for (const FacePair& pair : FindClosePairs(MakeSurface(mesh), MakeSurface(other), margin)) {
        if (pair.face < FaceCount(mesh) && mesh.faces[pair.face].tag == keptTag) {
            mesh.faces[pair.face].tag = removedTag;
        }
    }
    for (bool removesMore = true; removesMore;) {
        removesMore = false;
        for (ObjectFace& face : mesh.faces) {
            const bool isBesideInner = std::ranges::any_of(face.neighbour, [&](int neighbour) {
                return neighbour >= 0 && mesh.faces[neighbour].tag != keptTag &&
                       mesh.faces[neighbour].tag != removedTag;
            });
            if (face.tag == keptTag && isBesideInner) {
                face.tag = removedTag;
            }
        }
        SelectBorder(mesh);
        for (ObjectFace& face : mesh.faces) {
            if (face.tag == keptTag && mesh.vertices[face.n0].keyFlag != 0 &&
                mesh.vertices[face.n1].keyFlag != 0 && mesh.vertices[face.n2].keyFlag != 0) {
                face.tag = removedTag;
                removesMore = true;
            }
        }
    }
    SelectBorder(mesh);
}

// Of the box around the removed faces, as they lie.
float RemovedRegionVolume(const Object3D& mesh) {
    const Mesh copy = DuplicateObject3D(mesh);
    for (ObjectFace& face : copy->faces) {
        face.tag = face.tag != keptTag ? 1 : 0;
    }
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(*copy, 1);
    float volume = 1;
    for (int axis = 0; axis < 3; axis++) {
        volume *= std::abs(box->maxExtent[axis]) + std::abs(box->minExtent[axis]);
    }
    return volume;
}

// The corner of the face across from its edge between two vertices; -1: it has no such edge.
int OppositeVertexOfEdge(const ObjectFace& face, int a, int b) {
    for (int edge = 0; edge < 3; edge++) {
        const int from = Corner(face, edge), to = Corner(face, (edge + 1) % 3);
        if ((from == a && to == b) || (from == b && to == a)) {
            return Corner(face, (edge + 2) % 3);
        }
    }
    return -1;
}

int CountOpenEdges(const ObjectFace& face) {
    return static_cast<int>(std::ranges::count(face.neighbour, -1));
}

// Where two nearly coplanar border faces share a border vertex, one face takes the place of both.
void CollapseBorderNotches(Object3D& mesh) {
    constexpr float sameDirection = 0.9f;
    constexpr int absorbedTag = 1;
    BuildFaceNeighboursWelded(mesh);
    for (ObjectFace& face : mesh.faces) {
        if (face.tag != 0 || CountOpenEdges(face) != 1) {
            continue;
        }
        int shared = -1, candidates = 0;
        for (int edge = 0; edge < 3; edge++) {
            const int neighbour = face.neighbour[edge];
            if (neighbour >= 0 && CountOpenEdges(mesh.faces[neighbour]) == 1) {
                shared = edge;
                candidates++;
            }
        }
        if (candidates != 1) {
            continue;
        }
        ObjectFace& other = mesh.faces[face.neighbour[shared]];
        if (other.tag != 0 || Vec3Dot(face.normal, other.normal) <= sameDirection) {
            continue;
        }
        // The open edge follows the shared one, or comes before it.
        const int corner = face.neighbour[(shared + 1) % 3] < 0 ? (shared + 1) % 3 : shared;
        const int a = Corner(face, shared), b = Corner(face, (shared + 1) % 3);
        const int dropped = Corner(face, corner), apex = OppositeVertexOfEdge(other, a, b);
        // The vertex has to be on the border of the other face, too.
        const bool isShared = std::ranges::any_of(std::array{0, 1, 2}, [&](int edge) {
            return other.neighbour[edge] < 0 &&
                   (Corner(other, edge) == dropped || Corner(other, (edge + 1) % 3) == dropped);
        });
        if (apex < 0 || apex == dropped || !isShared) {
            continue;
        }
        for (int i = 0; i < 3; i++) {
            if (Corner(other, i) == apex) {
                face.map[corner] = other.map[i];
            }
        }
        mesh.vertices[dropped].keyFlag = 0;
        Corner(face, corner) = apex;
        other.tag = absorbedTag;
        face.tag = removedTag; // it takes part once
    }
    std::erase_if(mesh.faces, [](const ObjectFace& face) { return face.tag == absorbedTag; });
    mesh.hasNeighbours = false;
    TagObjectFaces(mesh, tagFaces);
    CompactObjectVertices(mesh);
    ComputeVertexNormals(mesh);
}

// Null, with the reason: too little would be left.
Mesh TakeKeptPart(Object3D& mesh, const Object3D& other, float margin, FusionFailure& failure) {
    const Mesh filled = WithFilledHoles(other);
    FacePartitionTree tree;
    MarkFacesOutsideVolume(tree, mesh, filled ? *filled : other, -1);
    MarkFacesTouching(mesh, other, margin);
    failure = FusionFailure::Insufficient;
    Mesh kept = ExtractTaggedFaces(mesh, keptTag);
    if (kept == nullptr) {
        return nullptr;
    }
    if (RemovedRegionVolume(mesh) > 2 * BoundingBoxVolume(mesh)) {
        failure = FusionFailure::TooNear;
        return nullptr;
    }
    TagObjectFaces(*kept, tagFaces | tagFaceMarks);
    CollapseBorderNotches(*kept);
    return kept;
}

// Where they are in the world.
Mesh Together(std::initializer_list<const Object3D*> objects) {
    MeshMerger merger;
    for (const Object3D* object : objects) {
        const Mesh copy = DuplicateObject3D(*object);
        TransformObjectVertices(*copy);
        MeshMergerAddObjectWorld(merger, *copy);
    }
    return MeshMergerToObject(merger);
}

// Also where an edge of one face lies along two shorter ones.
int CountOpenEdges(Mesh mesh) {
    BuildFaceNeighboursWelded(*mesh);
    int count = 0;
    for (const ObjectFace& face : mesh->faces) {
        count += CountOpenEdges(face);
    }
    return count;
}

// Fewer faces where the parts are flat, unless something would no longer fit.
void RefineParts(Fusion& fusion) {
    const auto refined = [](const Object3D& part) {
        return MergeCloseVerticesDefault(*MergeCoplanarFacesExactly(part, 1, true));
    };
    Mesh first = refined(*fusion.first), second = refined(*fusion.second);
    const Object3D* band = fusion.junction.get();
    if (first != nullptr && second != nullptr &&
        CountOpenEdges(Together({first.get(), second.get(), band})) <=
            CountOpenEdges(Together({fusion.first.get(), fusion.second.get(), band}))) {
        fusion.first = std::move(first);
        fusion.second = std::move(second);
    }
}

// Of objects that are large enough for the tolerances.
Fusion FuseLarge(const Object3D& first, const Object3D& second, bool refines,
                 const JobControl* control) {
    Fusion fusion;
    const Mesh a = PrepareCopy(first);
    Mesh b = PrepareCopy(second);
    if (a == nullptr || b == nullptr) {
        fusion.failure = FusionFailure::Insufficient;
        return fusion;
    }
    b = WithFinerFaces(std::move(b), *a);
    const float margin = marginOfRadius * std::min(ObjectRadius(*a), ObjectRadius(*b));

    fusion.second = TakeKeptPart(*b, *a, margin, fusion.failure);
    if (fusion.second != nullptr) {
        fusion.first = TakeKeptPart(*a, *b, margin, fusion.failure);
    }
    if (fusion.first == nullptr || fusion.second == nullptr) {
        return fusion;
    }
    fusion.junction = BuildJunction(*fusion.first, *fusion.second, control);
    if (fusion.junction == nullptr && !IsCancelled(control)) {
        fusion.junction = BuildJunction(*fusion.second, *fusion.first, control);
    }
    const auto isClosed = [](const Mesh& mesh) { return MakeSurface(*mesh).isClosed; };
    const bool fits =
        fusion.junction != nullptr &&
        (!isClosed(Together({&first, &second})) ||
         isClosed(Together({fusion.first.get(), fusion.second.get(), fusion.junction.get()})));
    fusion.failure = fits ? FusionFailure::None : FusionFailure::NoJunction;
    if (!fits) {
        return fusion;
    }
    for (Mesh* part : {&fusion.first, &fusion.second}) {
        SplitVerticesByFaceMaps(**part);
        ComputeVertexNormals(**part);
    }
    if (refines) {
        RefineParts(fusion);
    }
    return fusion;
}

// About the world's origin.
void Resize(Object3D& object, float factor) {
    ScaleVertexPositions(object, factor);
    for (float* const coordinate : {&object.x, &object.y, &object.z}) {
        *coordinate *= factor;
    }
}

} // namespace

Fusion FuseObjects(const Object3D& first, const Object3D& second, bool refines,
                   const JobControl* control) {
    assert(IsSoundMesh(first) && IsSoundMesh(second));
    const std::array copies = {DuplicateObject3D(first), DuplicateObject3D(second)};
    const float scale = ScaleToJoin(copies);
    for (const Mesh& copy : copies) {
        Resize(*copy, scale);
    }
    Fusion fusion = FuseLarge(*copies[0], *copies[1], refines, control);
    for (const Mesh* part : {&fusion.first, &fusion.second, &fusion.junction}) {
        if (*part != nullptr) {
            Resize(**part, 1 / scale);
        }
    }
    return fusion;
}
