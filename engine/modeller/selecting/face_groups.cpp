#include "engine/modeller/selecting/face_groups.h"

#include <cassert>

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

// The neighbours are there.
template <typename Joins>
void SpreadSelection(Object3D& object, Joins joins) {
    for (std::vector<int> ring = SelectedFaces(object); !ring.empty();) {
        ring = SelectNeighbours(object, ring, joins);
    }
    object.changed = true;
}

template <typename Joins>
void FloodSelection(Object3D& object, bool welded, Joins joins) {
    BuildNeighbours(object, welded);
    SpreadSelection(object, joins);
}

// Whether a flood that comes from the face stops before the next one.
bool StopsFloodAcrossEdge(const Object3D& object, const ObjectFace& face, int edge,
                          const ObjectFace& next, int side) {
    constexpr float gentleCosine = 0.9f, sharpCosine = 0.5f;
    const auto isSamePlace = [&](int a, int b) {
        const Vec3 way = Position(object.vertices[b]) - Position(object.vertices[a]);
        return a == b || Vec3LengthSquared(way) <= TINY_EPSILON * TINY_EPSILON;
    };
    const int a = Corner(face, edge), b = Corner(face, (edge + 1) % 3);
    for (int i = 0; i < 3; i++) {
        if (!isSamePlace(Corner(next, i), b) || !isSamePlace(Corner(next, (i + 1) % 3), a)) {
            continue;
        }
        const float cosine = Vec3Dot(face.normal, next.normal);
        const Vec3 way = Position(object.vertices[Corner(next, (i + 2) % 3)]) -
                         Position(object.vertices[face.n0]);
        return cosine <= sharpCosine ||
               (cosine <= gentleCosine && Vec3Dot(face.normal, way) * static_cast<float>(side) > 0);
    }
    return true;
}

bool AlwaysJoins(const ObjectFace&, const ObjectFace&) {
    return true;
}

} // namespace

int LabelFaceGroupsRecursive(Object3D& object) {
    assert(object.hasNeighbours);
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
    return TagGroups(object,
                     [&](int face, int tag) { TagFacesRecursive(object, face, face, tag); });
}

void GrowSelectionBySmoothness(Object3D& object, bool welded) {
    BuildFaceNeighboursAlongSurface(object, welded);
    SpreadSelection(object, [](const ObjectFace& face, const ObjectFace& next) {
        constexpr float leastCosine = 0.8f;
        return Vec3Dot(face.normal, next.normal) > leastCosine;
    });
}

std::vector<char> FindSmoothRegion(Object3D& object, int face, int side,
                                   const std::vector<char>& among) {
    assert(among.size() == object.faces.size() && std::abs(side) == 1);
    BuildNeighbours(object, true);
    std::vector<char> isReached(object.faces.size());
    isReached[face] = 1;
    for (std::vector<int> waiting = {face}; !waiting.empty();) {
        const ObjectFace& from = object.faces[waiting.back()];
        waiting.pop_back();
        for (int edge = 0; edge < 3; edge++) {
            const int next = from.neighbour[edge];
            if (next >= 0 && among[next] != 0 && isReached[next] == 0 &&
                !StopsFloodAcrossEdge(object, from, edge, object.faces[next], side)) {
                isReached[next] = 1;
                waiting.push_back(next);
            }
        }
    }
    isReached[face] = among[face];
    return isReached;
}

void SelectWholeGroups(Object3D& object, bool welded) {
    FloodSelection(object, welded, AlwaysJoins);
}

void GrowSelectionOneRing(Object3D& object) {
    BuildFaceNeighbours(object);
    SelectNeighbours(object, SelectedFaces(object), AlwaysJoins);
    object.changed = true;
}

void CloseTagsByMapping(Object3D& object) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    BuildFaceNeighboursWelded(*copy);
    for (const int face : SelectedFaces(object)) {
        if (copy->faces[face].tag == 0) {
            FloodTagMapConnected(*copy, face, face, 1);
            copy->faces[face].tag = 1;
        }
    }
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].mark = copy->faces[i].tag != 0 ? 1 : object.faces[i].mark;
    }
    object.changed = true;
}

void TagSameNormalFaces(Object3D& object) {
    constexpr float leastCosine = 0.94f;
    for (ObjectFace& face : object.faces) {
        const bool hasNormal = Vec3Dot(face.normal, face.normal) > leastCosine;
        face.mark = face.mark != 0 && hasNormal ? 1 : 0;
    }
    BuildFaceNeighboursAlongSurface(object, true);
    SpreadSelection(object, [](const ObjectFace& face, const ObjectFace& next) {
        return Vec3Dot(face.normal, next.normal) > leastCosine;
    });
}

std::vector<float> PrecalculateDepthSelection(const Object3D& object) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    BuildFaceNeighboursWelded(*copy);
    for (int i = 0; i < FaceCount(object); i++) {
        copy->faces[i].tag = object.faces[i].mark != 0 ? 1 : 0;
    }
    const auto scale = static_cast<float>(PropagateTagRings(*copy) + 1);
    std::vector<float> depths;
    for (const ObjectFace& face : copy->faces) {
        depths.push_back(static_cast<float>(face.tag) / scale);
    }
    return depths;
}

void SetTagDepthSelection(Object3D& object, std::span<const float> depths) {
    assert(depths.size() == object.faces.size());
    FloodSelection(object, true, [&](const ObjectFace& face, const ObjectFace& next) {
        return depths[&next - object.faces.data()] > depths[&face - object.faces.data()];
    });
}

void SelectSmallFaceParts(Object3D& object, int largest) {
    const std::unique_ptr<Object3D> parts = DuplicateObject3D(object);
    std::vector<int> sizes(TagConnectedPartsWelded(*parts));
    for (const ObjectFace& face : parts->faces) {
        sizes[face.tag]++;
    }
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].mark = sizes[parts->faces[i].tag] <= largest ? 1 : 0;
    }
    object.changed = true;
}
