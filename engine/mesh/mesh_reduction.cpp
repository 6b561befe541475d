#include "engine/mesh/mesh_reduction.h"

#include <cassert>
#include <utility>

#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/weld.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr float samePlace = 1e-5f, sameMap = 0.001f;

void ClearTagsAndMarks(Object3D& object) {
    TagObjectFaces(object, tagFaces | tagFaceMarks);
}

std::unique_ptr<Object3D> ReduceOnce(Object3D& object) {
    ClearTagsAndMarks(object);
    std::unique_ptr<Object3D> welded = MergeCloseVertices(object, samePlace, sameMap, true);
    if (welded == nullptr) {
        return std::make_unique<Object3D>();
    }
    ClearTagsAndMarks(*welded);
    ComputeVertexNormals(*welded);
    std::unique_ptr<Object3D> merged = MergeCoplanarFaces(*welded);
    const bool isBetter = merged != nullptr && FaceCount(*merged) <= FaceCount(object);
    return std::move(isBetter ? merged : welded);
}

} // namespace

void LabelConnectedFaceGroups(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.mark = 0; // marked faces would be the only ones that count
    }
    TagConnectedPartsWelded(object);
    for (ObjectFace& face : object.faces) {
        face.index = std::exchange(face.tag, 0);
    }
}

std::unique_ptr<Object3D> ReduceObjectUntilStable(const Object3D& object,
                                                  const JobControl* control) {
    std::unique_ptr<Object3D> reduced = DuplicateObject3D(object);
    for (int before = FaceCount(object) + 1;
         FaceCount(*reduced) < before && !IsCancelled(control);) {
        before = FaceCount(*reduced);
        reduced = ReduceOnce(*reduced);
    }
    static_cast<ObjectBasics&>(*reduced) = object;
    assert(FaceCount(*reduced) <= FaceCount(object));
    return reduced;
}

std::unique_ptr<Object3D> WeldVerticesWithinGroups(const Object3D& object, float distance,
                                                   float mapDistance) {
    assert(distance >= 0 && mapDistance >= 0);
    WeldRules rules;
    rules.distanceSquared = distance * distance;
    rules.mapDistanceSquared = mapDistance * mapDistance;
    const std::vector<int> places = FindWeldTargets(object, rules);
    rules.groups.resize(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        rules.groups[face.n0] = rules.groups[face.n1] = rules.groups[face.n2] = face.tag;
    }
    const std::vector<int> targets = FindWeldTargets(object, rules);

    std::unique_ptr<Object3D> welded = DuplicateObject3D(object);
    CopyObjectHeader(*welded, object);
    for (int i = 0; i < VertexCount(object); i++) {
        SetPosition(welded->vertices[i], Position(object.vertices[places[i]]));
    }
    for (ObjectFace& face : welded->faces) {
        SetFaceIndices(face, targets[face.n0], targets[face.n1], targets[face.n2]);
        face.mark = 0;
        face.map = {};
    }
    std::erase_if(welded->faces, [](const ObjectFace& face) {
        return face.n0 == face.n1 || face.n1 == face.n2 || face.n2 == face.n0;
    });
    welded->hasNeighbours = false;
    CompactObjectVertices(*welded);
    ComputeVertexNormals(*welded);
    return welded;
}

std::unique_ptr<Object3D> ReduceAndWeldObject(const Object3D& object, const JobControl* control) {
    const std::unique_ptr<Object3D> reduced = ReduceObjectUntilStable(object, control);
    for (ObjectFace& face : reduced->faces) {
        face.tag = face.index;
    }
    return WeldVerticesWithinGroups(*reduced, samePlace, sameMap);
}
