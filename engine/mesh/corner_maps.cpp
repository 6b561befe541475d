#include "engine/mesh/corner_maps.h"

#include <algorithm>
#include <cassert>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"

namespace {

bool IsSameMap(const ObjectVertex& vertex, Vec2 map) {
    const Vec2 apart = map - Vec2{vertex.u, vertex.v};
    return !(Vec2Dot(apart, apart) > TINY_EPSILON * TINY_EPSILON);
}

std::array<Vec2, 3> MapsOfVertices(const Object3D& object, const ObjectFace& face) {
    const auto mapOf = [&](int vertex) {
        return Vec2{object.vertices[vertex].u, object.vertices[vertex].v};
    };
    return {mapOf(face.n0), mapOf(face.n1), mapOf(face.n2)};
}

// mapsOf(face) gives the coordinates of the face with this number.
template <typename MapsOf>
void ShareVertices(Object3D& object, MapsOf mapsOf) {
    assert(IsSoundMesh(object));
    std::vector<bool> hasMap(object.vertices.size());
    std::vector<int> nextCopy(object.vertices.size(), -1); // of the same vertex, with another map
    for (int i = 0; i < FaceCount(object); i++) {
        const std::array<Vec2, 3>& maps = mapsOf(i);
        for (int corner = 0; corner < 3; corner++) {
            int& number = Corner(object.faces[i], corner);
            while (hasMap[number] && !IsSameMap(object.vertices[number], maps[corner])) {
                if (nextCopy[number] < 0) {
                    const int copy = AppendVertexCopy(object, number);
                    nextCopy[number] = copy;
                    nextCopy.push_back(-1);
                    hasMap.push_back(false);
                }
                number = nextCopy[number];
            }
            hasMap[number] = true;
            object.vertices[number].u = maps[corner].x;
            object.vertices[number].v = maps[corner].y;
        }
    }
    object.sortWindow = -1;
    object.hasNeighbours = false;
}

} // namespace

void CopyVertexMapsToFaces(Object3D& object) {
    assert(AllCornersExist(object));
    for (ObjectFace& face : object.faces) {
        face.map = MapsOfVertices(object, face);
    }
}

CornerMaps MapsOfCorners(const Object3D& object) {
    assert(AllCornersExist(object));
    CornerMaps maps;
    maps.reserve(object.faces.size());
    for (const ObjectFace& face : object.faces) {
        maps.push_back(MapsOfVertices(object, face));
    }
    return maps;
}

bool IsMapTorn(const std::array<Vec2, 3>& corners, Vec2 middle) {
    constexpr float farthestOfEdge = 0.25f;
    const auto& [a, b, c] = corners;
    const float longest = std::max({Vec2Length(b - a), Vec2Length(c - b), Vec2Length(a - c)});
    // Faces that take their colour from a single place differ by rounding.
    return Vec2Length((a + b + c) * (1.0f / 3) - middle) > farthestOfEdge * longest + TINY_EPSILON;
}

int AppendVertexCopy(Object3D& object, int vertex) {
    assert(HasWholeKeys(object));
    const ObjectVertex copy = object.vertices[vertex];
    object.vertices.push_back(copy);
    for (VertexKey& key : object.keys) {
        const KeyVertex keyCopy = key.vertices[vertex];
        key.vertices.push_back(keyCopy);
    }
    return VertexCount(object) - 1;
}

void SplitVerticesByFaceMaps(Object3D& object) {
    assert(IsSoundMesh(object));
    std::vector<bool> hasMap(object.vertices.size());
    for (ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            int& number = Corner(face, corner);
            const Vec2 map = face.map[corner];
            if (hasMap[number] && !IsSameMap(object.vertices[number], map)) {
                number = AppendVertexCopy(object, number);
            } else {
                hasMap[number] = true;
            }
            object.vertices[number].u = map.x;
            object.vertices[number].v = map.y;
        }
    }
    object.hasNeighbours = false;
    object.sortWindow = -1;
    ComputeVertexNormals(object);
}

void ShareVerticesByFaceMaps(Object3D& object) {
    ShareVertices(
        object, [&](int face) -> const auto& { return object.faces[face].map; });
}

void ShareVerticesByMaps(Object3D& object, const CornerMaps& maps) {
    assert(maps.size() == object.faces.size());
    ShareVertices(
        object, [&](int face) -> const auto& { return maps[face]; });
}

void SplitVerticesAtMapEnd(Object3D& object) {
    CornerMaps maps = MapsOfCorners(object);
    for (std::array<Vec2, 3>& map : maps) {
        for (float Vec2::*axis : {&Vec2::x, &Vec2::y}) {
            const float highest = std::max({map[0].*axis, map[1].*axis, map[2].*axis});
            for (Vec2& corner : map) {
                const float way = highest - corner.*axis; // a whole 1 has its end
                corner.*axis += way > 0.5f && way < 1 ? 1 : 0;
            }
        }
    }
    ShareVerticesByMaps(object, maps);
}

std::optional<std::vector<TexCoordVertex>> SplitVerticesByTexCoord(
    int vertexCount, std::span<TexCoordTriangle> triangles) {
    const auto isDamaged = [vertexCount](const TexCoordTriangle& triangle) {
        const auto [lowest, highest] =
            std::minmax_element(triangle.vertices.begin(), triangle.vertices.end());
        return *lowest < 0 || *highest >= vertexCount ||
               *std::min_element(triangle.texCoords.begin(), triangle.texCoords.end()) < 0;
    };
    if (std::any_of(triangles.begin(), triangles.end(), isDamaged)) {
        return std::nullopt;
    }
    std::vector<TexCoordVertex> vertices(std::max(vertexCount, 0));
    for (int i = 0; i < vertexCount; i++) {
        vertices[i].source = i;
    }
    for (TexCoordTriangle& triangle : triangles) {
        for (int corner = 0; corner < 3; corner++) {
            const int texCoord = triangle.texCoords[corner];
            TexCoordVertex& vertex = vertices[triangle.vertices[corner]];
            if (vertex.texCoord < 0 || vertex.texCoord == texCoord) {
                vertex.texCoord = texCoord;
            } else {
                const int source = vertex.source;
                triangle.vertices[corner] = static_cast<int>(vertices.size());
                vertices.push_back({source, texCoord});
            }
        }
    }
    return vertices;
}
