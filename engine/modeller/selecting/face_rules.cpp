#include "engine/modeller/selecting/face_rules.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"

namespace {

std::array<float, 3> EdgeLengths(const Object3D& object, const ObjectFace& face) {
    const auto [a, b, c] = FaceCorners(object, face);
    return {Vec3Length(b - a), Vec3Length(c - b), Vec3Length(a - c)};
}

// The first face that a ray meets on its way out shows its back to a point inside. Skew rays seldom
// run along faces or through edges, and the majority decides.
bool IsInsideVolume(const Object3D& volume, const Vec3& point, float side) {
    constexpr std::array<Vec3, 3> ways = {Vec3{0.617f, 0.331f, 0.714f},
                                          Vec3{-0.437f, 0.811f, -0.389f},
                                          Vec3{0.293f, -0.571f, 0.767f}};
    int votes = 0;
    for (const Vec3& way : ways) {
        const std::optional<RayHit> hit = IntersectRayObject(volume, point, point + way);
        votes += hit && Vec3Dot(volume.faces[hit->face].calcNormal, way) * side > 0 ? 1 : 0;
    }
    return votes > 1;
}

std::vector<char> VerticesInside(Object3D& object, Object3D& volume, float side) {
    TransformObjectVertices(object);
    TransformObjectVertices(volume);
    std::vector<char> isInside;
    for (const ObjectVertex& vertex : object.vertices) {
        isInside.push_back(IsInsideVolume(volume, vertex.calcPosition, side) ? 1 : 0);
    }
    return isInside;
}

} // namespace

void SelectFacesBy(Object3D& object, KeepSelected keep,
                   const std::function<bool(const ObjectFace&)>& rule) {
    for (ObjectFace& face : object.faces) {
        face.mark = (keep == KeepSelected::Yes && face.mark != 0) || rule(face) ? 1 : 0;
    }
    object.changed = true;
}

void SelectOutwardFaces(Object3D& object, float side) {
    constexpr float leastCosine = 0.9f;
    SelectFacesBy(object, KeepSelected::No, [&](const ObjectFace& face) {
        const auto [a, b, c] = FaceCorners(object, face);
        Vec3 way = a + b + c;
        Vec3Normalize(way);
        return Vec3Dot(face.normal, way) * side > leastCosine;
    });
}

void SelectFacesUnderLength(Object3D& object, float length) {
    SelectFacesBy(object, KeepSelected::No, [&](const ObjectFace& face) {
        return std::ranges::max(EdgeLengths(object, face)) < length;
    });
}

void SelectStretchedFaces(Object3D& object) {
    constexpr float mostStretch = 3;
    SelectFacesBy(object, KeepSelected::No, [&](const ObjectFace& face) {
        std::array<float, 3> densities = EdgeLengths(object, face);
        for (int edge = 0; edge < 3; edge++) {
            const ObjectVertex& from = object.vertices[Corner(face, edge)];
            const ObjectVertex& to = object.vertices[Corner(face, (edge + 1) % 3)];
            const float onMap = Vec2Length(Vec2{to.u - from.u, to.v - from.v});
            densities[edge] = densities[edge] > 0 ? onMap / densities[edge] : 0;
        }
        const auto [least, most] = std::ranges::minmax(densities);
        return most > mostStretch * least;
    });
}

void SelectRandomFaces(Object3D& object, int divisor, RandomCursor cursor) {
    // Large objects repeat a pattern of this many faces: the table's numbers end at 32,767.
    constexpr int longestPattern = 10'000;
    const int length = std::min(FaceCount(object), longestPattern);
    std::vector<int> left(length);
    std::iota(left.begin(), left.end(), 0);
    std::vector<char> isChosen(length);
    for (int i = 0; i < length / divisor; i++) {
        int& taken = left[NextTableRandom(cursor) % left.size()];
        isChosen[taken] = 1;
        taken = left.back();
        left.pop_back();
    }
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].mark = isChosen[i % length];
    }
    object.changed = true;
}

void TagFacesInsideVolume(Object3D& object, Object3D& volume, float side, bool exterior) {
    const std::vector<char> isInside = VerticesInside(object, volume, side);
    const int wanted = exterior ? 0 : 1;
    SelectFacesBy(object, KeepSelected::Yes, [&](const ObjectFace& face) {
        return isInside[face.n0] == wanted && isInside[face.n1] == wanted &&
               isInside[face.n2] == wanted;
    });
}

void SelectVerticesInsideVolume(Object3D& object, Object3D& volume, float side, bool exterior) {
    const std::vector<char> isInside = VerticesInside(object, volume, side);
    for (int i = 0; i < VertexCount(object); i++) {
        if (isInside[i] == (exterior ? 0 : 1)) {
            object.vertices[i].keyFlag = 1;
        }
    }
    object.changed = true;
}
