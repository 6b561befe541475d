#include "engine/modeller/mapping/map_parts.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <vector>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/subdivision.h"
#include "engine/modeller/mapping/charts.h"
#include "engine/modeller/mapping/kept_normals.h"

namespace {

void ClearFaceTags(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
}

void ClearSelection(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
        face.mark = 0;
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = 0;
        vertex.keyFlag = 0;
    }
}

// The part of each vertex: that of the last face that uses it; 0: none.
std::vector<int> PartsOfVertices(const Object3D& object) {
    assert(IsSoundMesh(object));
    std::vector<int> parts(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        parts[face.n0] = parts[face.n1] = parts[face.n2] = face.tag;
    }
    return parts;
}

// ---- What tells a part's top from its bottom

struct Mean {
    Vec3 sum;
    int count = 0;

    void Add(const Vec3& p) {
        sum += p;
        count++;
    }
    Vec3 Value() const { return count > 0 ? sum * (1 / static_cast<float>(count)) : Vec3(); }
};

struct PartEnds {
    Mean top, bottom, middle;
    Vec3 normal;
};

// Turns the way down along the normal.
Mat4 TurnOf(const PartEnds& part) {
    const Vec3 top = part.top.count > 0 ? part.top.Value() : part.middle.Value();
    const Vec3 bottom = part.bottom.count > 0 ? part.bottom.Value() : part.middle.Value();
    Vec3 way = bottom - top;
    way = Vec3Length(way) > SMALL_EPSILON ? way : Vec3{0, 1, 0};
    Vec3Normalize(way);
    const float cosine = std::clamp(Vec3Dot(way, part.normal), -1.0f, 1.0f);
    Vec3 axis = Cross(way, part.normal);
    if (cosine > 0.9f || Vec3Normalize(axis) == 0) {
        axis = {1, 0, 0};
    }
    Mat4 turn;
    Mat4Identity(turn);
    Mat4RotateAxisRadians(turn, axis, -0.5f * std::acos(cosine));
    return turn;
}

// The target has the source's faces, in their order, with other vertices.
void TakeKeysByCorners(Object3D& target, const Object3D& source) {
    assert(target.faces.size() == source.faces.size());
    for (const VertexKey& key : source.keys) {
        VertexKey& taken = target.keys.emplace_back(VertexKey{.name = key.name});
        taken.vertices.resize(target.vertices.size());
        for (int i = 0; i < FaceCount(source); i++) {
            for (int corner = 0; corner < 3; corner++) {
                taken.vertices[Corner(target.faces[i], corner)] =
                    key.vertices[Corner(source.faces[i], corner)];
            }
        }
    }
}

} // namespace

int PlanarCloseFur(Object3D& object) {
    const KeptNormals kept(object);
    const int end = TagConnectedParts(object);
    const GroupedNumbers parts = FacesByTag(object, end);
    CopyVertexMapsToFaces(object);
    for (int part = 1; part < end; part++) {
        MapChartPlanarUpright(object, parts[part], ChartSide::Longest);
    }
    ShareVerticesByFaceMaps(object);
    object.changed = true;
    return end;
}

void TurnPartsByMapUp(Object3D& object, bool topOnly) {
    constexpr float nearBottom = 0.06f, nearTop = 0.94f;
    const std::vector<ObjectFace> before = object.faces;
    for (ObjectFace& face : object.faces) {
        face.mark = 0; // a part turns as a whole
    }
    const int end = [&] {
        const KeptNormals kept(object);
        return TagConnectedPartsWelded(object);
    }();
    std::vector<PartEnds> parts(end);
    std::vector<bool> isSelected(end);
    for (int i = 0; i < FaceCount(object); i++) {
        ObjectFace& face = object.faces[i];
        face.mark = before[i].mark;
        parts[face.tag].normal = face.normal;
        isSelected[face.tag] = isSelected[face.tag] || face.mark != 0;
    }
    const std::vector<int> partOf = PartsOfVertices(object);
    for (int i = 0; i < VertexCount(object); i++) {
        const ObjectVertex& vertex = object.vertices[i];
        PartEnds& part = parts[partOf[i]];
        part.middle.Add(Position(vertex));
        if (vertex.v < nearBottom) {
            part.bottom.Add(Position(vertex));
        } else if (vertex.v > nearTop) {
            part.top.Add(Position(vertex));
        }
    }

    for (int i = 0; i < VertexCount(object); i++) {
        ObjectVertex& vertex = object.vertices[i];
        const int number = partOf[i];
        if (number == 0 || !isSelected[number] || (topOnly && !(vertex.v > nearTop))) {
            continue;
        }
        const PartEnds& part = parts[number];
        const Vec3 pivot = part.top.count > 0 ? part.top.Value() : part.middle.Value();
        const Mat4 turn = TurnOf(part);
        const auto turned = [&](const Vec3& p) { return Transformed(p - pivot, turn) + pivot; };
        SetPosition(vertex, turned(Position(vertex)));
        vertex.normal = Transformed(vertex.normal, turn);
        for (VertexKey& key : object.keys) {
            key.vertices[i].position = turned(key.vertices[i].position);
            key.vertices[i].normal = Transformed(key.vertices[i].normal, turn);
        }
    }
    ClearFaceTags(object);
    // From here on: parts that meet in a point may look different ways now.
    const KeptNormals kept(object);
    ComputeVertexNormals(object);
    object.changed = true;
}

void DispatchMappingCoordinates(Object3D& object, const DispatchOptions& options,
                                RandomCursor& random) {
    const auto isMarked = [](const ObjectFace& face) { return face.mark != 0; };
    if (std::ranges::any_of(object.faces, isMarked)) {
        const KeptNormals kept(object);
        const int end = TagConnectedParts(object);
        CopyVertexMapsToFaces(object);
        float mostU = 0;
        for (const ObjectFace& face : object.faces) {
            for (const Vec2& map : face.map) {
                mostU = face.tag != 0 ? std::max(mostU, map.x) : mostU;
            }
        }
        const bool moveU = !options.oneAxis || mostU < 1.1f;
        const bool moveV = !options.oneAxis || !moveU;

        std::vector<Vec2> shifts(end);
        const auto draw = [&] { return NextTableRandom(random) % 1000 > options.threshold; };
        for (int part = 1; part < end; part++) {
            const bool u = draw(), v = draw();
            shifts[part] = {u && moveU ? 1.0f : 0.0f, v && moveV ? 1.0f : 0.0f};
        }
        for (ObjectFace& face : object.faces) {
            for (Vec2& map : face.map) {
                map += shifts[face.tag];
            }
        }
        ShareVerticesByFaceMaps(object);
    }
    ClearSelection(object);
    object.changed = true;
}

void AdaptMappingToClamp(Object3D& object) {
    const KeptNormals kept(object);
    const int end = TagConnectedParts(object);
    const std::vector<int> partOf = PartsOfVertices(object);
    struct Middle {
        double u = 0, v = 0;
        int count = 0;
    };
    std::vector<Middle> middles(end);
    for (int i = 0; i < VertexCount(object); i++) {
        Middle& middle = middles[partOf[i]];
        middle.u += object.vertices[i].u;
        middle.v += object.vertices[i].v;
        middle.count++;
    }
    const auto shrunk = [](float value, double sum, int count) {
        const double middle = sum / count;
        return static_cast<float>(middle + (value - middle) * (1 - double{SMALL_EPSILON}));
    };
    for (int i = 0; i < VertexCount(object); i++) {
        ObjectVertex& vertex = object.vertices[i];
        if (const Middle& middle = middles[partOf[i]]; partOf[i] != 0) {
            vertex.u = shrunk(vertex.u, middle.u, middle.count);
            vertex.v = shrunk(vertex.v, middle.v, middle.count);
        }
    }
    ClearFaceTags(object);
    object.changed = true;
}

void MapRingDistance(Object3D& object) {
    BuildFaceNeighboursWelded(object);
    for (ObjectFace& face : object.faces) {
        face.tag = face.mark != 0 ? 1 : 0;
    }
    const int end = PropagateTagRings(object);
    std::vector<int> rings(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            rings[vertex] = std::max(rings[vertex], face.tag);
        }
    }
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].v = static_cast<float>(rings[i]) / static_cast<float>(std::max(end, 1));
    }
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
        face.mark = 0;
    }
    object.changed = true;
}

void DetachMarkedFaces(Object3D& object) {
    assert(IsSoundMesh(object));
    const auto marked =
        std::ranges::count_if(object.faces, [](const ObjectFace& face) { return face.mark != 0; });
    if (marked == 0 || marked == FaceCount(object)) {
        return;
    }
    enum : uint8_t { ByOthers = 1 };
    std::vector<uint8_t> uses(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3 && face.mark == 0; corner++) {
            uses[Corner(face, corner)] = ByOthers;
        }
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.keyFlag = 0;
    }
    std::vector<int> copies(object.vertices.size(), -1);
    for (ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3 && face.mark != 0; corner++) {
            int& vertex = Corner(face, corner);
            if (uses[vertex] == ByOthers) {
                int& copy = copies[vertex];
                copy = copy < 0 ? AppendVertexCopy(object, vertex) : copy;
                vertex = copy;
            }
            object.vertices[vertex].keyFlag = 1;
        }
    }
    object.sortWindow = -1;
    object.hasNeighbours = false;
    object.changed = true;
}

int ChooseBreakFace(const Object3D& object, const Vec3& degrees, float side) {
    assert(std::fabs(side) == 1);
    Mat4 turn;
    Mat4Identity(turn);
    Mat4RotateEulerDegreesVec(turn, degrees);
    int chosen = 0;
    float longest = -1;
    for (int i = 0; i < FaceCount(object); i++) {
        const auto [a, b, c] = FaceCorners(object, object.faces[i]);
        Vec3 direction = Transformed((a + b + c) * (1 / 3.0f), turn) * -side;
        Vec3Normalize(direction);
        const float shortest = std::min({Vec3Length(b - a), Vec3Length(c - b), Vec3Length(a - c)});
        if (std::fabs(Vec3Dot(direction, object.faces[i].normal)) < 0.9f && shortest > longest) {
            longest = shortest;
            chosen = i;
        }
    }
    return chosen;
}

std::unique_ptr<Object3D> TessellateMapCoordinates(const Object3D& object) {
    constexpr float longestEdge = 2;
    constexpr int mostFaces = 4'000'000;
    std::unique_ptr<Object3D> finer = DuplicateObject3D(object);
    if (finer->faces.empty()) {
        return finer; // a point cloud
    }
    for (int round = 0; round < 3; round++) {
        if (FaceCount(*finer) > mostFaces / 4) {
            return nullptr;
        }
        finer = TesselateLongEdges(*finer, longestEdge);
    }
    MeshMerger merger;
    MeshMergerAddObjectPerFace(merger, *finer);
    std::unique_ptr<Object3D> result = MeshMergerToObject(merger);
    TakeKeysByCorners(*result, *finer);
    return result;
}
