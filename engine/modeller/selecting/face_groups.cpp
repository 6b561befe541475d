#include "engine/modeller/selecting/face_groups.h"

#include "engine/mesh/face_tags.h"

namespace {

void BuildNeighbours(Object3D& object, bool welded) {
    if (!welded) {
        BuildFaceNeighbours(object);
        return;
    }
    // The welded builder clears the tags, which are stored with the project.
    std::vector<int> tags;
    for (const ObjectFace& face : object.faces) {
        tags.push_back(face.tag);
    }
    BuildFaceNeighboursWelded(object);
    for (size_t i = 0; i < tags.size(); i++) {
        object.faces[i].tag = tags[i];
    }
}

std::vector<int> SelectedFaces(const Object3D& object) {
    std::vector<int> selected;
    for (int i = 0; i < FaceCount(object); i++) {
        if (object.faces[i].mark != 0) {
            selected.push_back(i);
        }
    }
    return selected;
}

// Selects those neighbours of the faces for which joins(face, neighbour) holds, and returns them.
template <typename Joins>
std::vector<int> SelectNeighbours(Object3D& object, const std::vector<int>& faces, Joins joins) {
    std::vector<int> added;
    for (const int number : faces) {
        const ObjectFace& face = object.faces[number];
        for (const int next : face.neighbour) {
            if (next >= 0 && object.faces[next].mark == 0 && joins(face, object.faces[next])) {
                object.faces[next].mark = 1;
                added.push_back(next);
            }
        }
    }
    return added;
}

template <typename Joins>
void FloodSelection(Object3D& object, bool welded, Joins joins) {
    BuildNeighbours(object, welded);
    for (std::vector<int> ring = SelectedFaces(object); !ring.empty();) {
        ring = SelectNeighbours(object, ring, joins);
    }
    object.changed = true;
}

bool AlwaysJoins(const ObjectFace&, const ObjectFace&) {
    return true;
}

} // namespace

int LabelFaceGroupsRecursive(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
    return TagGroups(object,
                     [&](int face, int tag) { TagFacesRecursive(object, face, face, tag); });
}

void GrowSelectionBySmoothness(Object3D& object, bool welded) {
    FloodSelection(object, welded, [](const ObjectFace& face, const ObjectFace& next) {
        constexpr float leastCosine = 0.8f;
        return Vec3Dot(face.normal, next.normal) > leastCosine;
    });
}

void SelectWholeGroups(Object3D& object, bool welded) {
    FloodSelection(object, welded, AlwaysJoins);
}

void GrowSelectionOneRing(Object3D& object) {
    BuildFaceNeighbours(object);
    SelectNeighbours(object, SelectedFaces(object), AlwaysJoins);
    object.changed = true;
}

void SelectSmallFaceParts(Object3D& object, int largest) {
    const std::unique_ptr<Object3D> parts = DuplicateObject3D(object);
    ResetFaceMarks(*parts);
    std::vector<int> sizes(TagConnectedPartsWelded(*parts));
    for (const ObjectFace& face : parts->faces) {
        sizes[face.tag]++;
    }
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].mark = sizes[parts->faces[i].tag] <= largest ? 1 : 0;
    }
    object.changed = true;
}
