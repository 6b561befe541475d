#include "engine/modeller/rigging/face_group_bones.h"

#include <algorithm>
#include <cassert>
#include <map>
#include <vector>

#include "engine/math/joined_items.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/rigging/bone_weights.h"
#include "engine/modeller/rigging/node_patterns.h"

namespace {

constexpr int countedBones = 1024;

using BoneCounts = std::map<int, int>;

void Count(BoneCounts& counts, const ObjectVertex& vertex) {
    if (vertex.bones[0] < countedBones) {
        counts[vertex.bones[0]]++;
    }
}

int MostFrequent(const BoneCounts& counts) {
    const auto most = std::ranges::max_element(counts, {}, &BoneCounts::value_type::second);
    return most == counts.end() ? 0 : most->first;
}

} // namespace

void AssignGroupBones(Object3D& object, PartJoints joints) {
    assert(IsSoundMesh(object));
    if (joints == PartJoints::Edges) {
        BuildFaceNeighbours(object);
    } else {
        BuildFaceNeighboursWelded(object);
    }
    JoinedItems parts(object.faces.size());
    std::vector<int> faceOfVertex(object.vertices.size(), -1);
    for (int i = 0; i < FaceCount(object); i++) {
        const ObjectFace& face = object.faces[i];
        for (const int neighbour : face.neighbour) {
            if (neighbour >= 0) {
                parts.Join(i, neighbour);
            }
        }
        for (int corner = 0; corner < 3 && joints == PartJoints::EdgesOrVertices; corner++) {
            int& other = faceOfVertex[Corner(face, corner)];
            parts.Join(i, other >= 0 ? other : i);
            other = i;
        }
    }
    std::vector<BoneCounts> counts(object.faces.size());
    for (int i = 0; i < FaceCount(object); i++) {
        for (int corner = 0; corner < 3; corner++) {
            Count(counts[parts.FirstOf(i)], object.vertices[Corner(object.faces[i], corner)]);
        }
    }
    for (int i = 0; i < FaceCount(object); i++) {
        for (int corner = 0; corner < 3; corner++) {
            BindVertexToBone(object.vertices[Corner(object.faces[i], corner)],
                             MostFrequent(counts[parts.FirstOf(i)]));
        }
    }
    object.changed = true;
}

bool AssignSelectionBone(Object3D& object, bool ofFaces) {
    std::vector<char> isSelected(object.vertices.size());
    for (int i = 0; i < VertexCount(object) && !ofFaces; i++) {
        isSelected[i] = object.vertices[i].keyFlag != 0;
    }
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3 && ofFaces && face.mark != 0; corner++) {
            isSelected[Corner(face, corner)] = 1;
        }
    }
    BoneCounts counts;
    for (int i = 0; i < VertexCount(object); i++) {
        if (isSelected[i] != 0) {
            Count(counts, object.vertices[i]);
        }
    }
    for (int i = 0; i < VertexCount(object); i++) {
        if (isSelected[i] != 0) {
            BindVertexToBone(object.vertices[i], MostFrequent(counts));
        }
    }
    object.changed = true;
    return std::ranges::count(isSelected, 1) > 0;
}
