#include "engine/modeller/mapping/map_relaxation.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <numeric>

#include "engine/mesh/face_tags.h"
#include "engine/modeller/mapping/kept_normals.h"

namespace {

constexpr int usualShrinkPasses = 4;

Vec2 MapOf(const ObjectVertex& vertex) {
    return {vertex.u, vertex.v};
}

void SetMap(ObjectVertex& vertex, Vec2 map) {
    vertex.u = map.x;
    vertex.v = map.y;
}

template <class PartOf>
AutoMapState GroupFaces(const Object3D& object, PartOf partOf) {
    AutoMapState state;
    std::vector<AutoMapPart*> owners(object.vertices.size());
    for (int i = 0; i < FaceCount(object); i++) {
        const ObjectFace& face = object.faces[i];
        AutoMapPart& part = state[partOf(face)];
        part.faces.push_back(i);
        owners[face.n0] = owners[face.n1] = owners[face.n2] = &part;
    }
    for (int i = 0; i < VertexCount(object); i++) {
        if (owners[i] != nullptr) {
            owners[i]->vertices.push_back(i);
        }
    }
    return state;
}

struct PartEdge {
    int a = 0, b = 0;
    int placeA = -1, placeB = -1; // in the part's vertices; -1: they belong to another part
};

int PlaceInPart(const AutoMapPart& part, int vertex) {
    const auto place = std::ranges::lower_bound(part.vertices, vertex);
    return place != part.vertices.end() && *place == vertex
               ? static_cast<int>(place - part.vertices.begin())
               : -1;
}

// u or v of a part while all beyond some value is shifted, again and again. That keeps the order of
// the vertices, so the shifts are summed by rank in a Fenwick tree and no vertex is touched.
class ShiftedAxis {
public:
    ShiftedAxis(Object3D& object, const AutoMapPart& part, float ObjectVertex::*axis)
        : object(object), part(part), axis(axis), shifts(part.vertices.size() + 1) {
        for (const int vertex : part.vertices) {
            sorted.push_back(std::isnan(Start(vertex)) ? 0 : Start(vertex));
        }
        std::ranges::sort(sorted);
        for (const int vertex : part.vertices) {
            const auto rank = std::ranges::lower_bound(sorted, Start(vertex)) - sorted.begin();
            ranks.push_back(std::min<size_t>(rank, sorted.size() - 1));
        }
    }
    double ValueOf(int vertex, int place) const {
        return Start(vertex) + (place >= 0 ? ShiftOfRank(ranks[place]) : 0);
    }
    void ShiftBeyond(double limit, double way) {
        for (size_t i = CountUpTo(limit) + 1; i < shifts.size(); i += i & -i) {
            shifts[i] += way;
        }
    }
    void Store() {
        for (size_t i = 0; i < part.vertices.size(); i++) {
            const int vertex = part.vertices[i];
            object.vertices[vertex].*axis =
                static_cast<float>(ValueOf(vertex, static_cast<int>(i)));
        }
    }

private:
    float Start(int vertex) const { return object.vertices[vertex].*axis; }
    double ShiftOfRank(size_t rank) const {
        double sum = 0;
        for (size_t i = rank + 1; i > 0; i -= i & -i) {
            sum += shifts[i];
        }
        return sum;
    }
    // Of the values; goes down the tree, whose halves are sums already.
    size_t CountUpTo(double limit) const {
        size_t count = 0;
        double shift = 0;
        for (size_t step = std::bit_floor(sorted.size()); step > 0; step /= 2) {
            const size_t next = count + step;
            if (next <= sorted.size() && sorted[next - 1] + shift + shifts[next] <= limit) {
                count = next;
                shift += shifts[next];
            }
        }
        return count;
    }

    Object3D& object;
    const AutoMapPart& part;
    float ObjectVertex::*axis;
    std::vector<float> sorted;
    std::vector<size_t> ranks; // of the part's vertices
    std::vector<double> shifts;
};

void ExpandShortEdges(Object3D& object, const AutoMapPart& part, const std::vector<PartEdge>& edges,
                      float longest) {
    constexpr double shortShare = 0.9, pace = 0.002, beyond = 1e-5;
    ShiftedAxis u(object, part, &ObjectVertex::u), v(object, part, &ObjectVertex::v);
    for (const auto [a, b, placeA, placeB] : edges) {
        const double ua = u.ValueOf(a, placeA), ub = u.ValueOf(b, placeB);
        const double va = v.ValueOf(a, placeA), vb = v.ValueOf(b, placeB);
        const double missing = shortShare * longest - std::hypot(ua - ub, va - vb);
        if (missing > 0) {
            u.ShiftBeyond(std::min(ua, ub) + beyond, missing * pace);
            v.ShiftBeyond(std::min(va, vb) + beyond, missing * pace);
        }
    }
    u.Store();
    v.Store();
}

void ShrinkLongEdges(Object3D& object, const std::vector<PartEdge>& edges, float longest) {
    for (const auto [a, b, placeA, placeB] : edges) {
        const Vec2 from = MapOf(object.vertices[a]);
        Vec2 along = from - MapOf(object.vertices[b]);
        if (const float length = Vec2Length(along); length > longest) {
            Vec2Normalize(along);
            const Vec2 moved = from - along * ((length - longest) / 4);
            SetMap(object.vertices[a], moved);
            SetMap(object.vertices[b], moved - along * longest);
        }
    }
}

// Of all vertices.
Vec2 MeanMap(const Object3D& object) {
    double u = 0, v = 0;
    for (const ObjectVertex& vertex : object.vertices) {
        u += vertex.u;
        v += vertex.v;
    }
    const int count = std::max(VertexCount(object), 1);
    return {static_cast<float>(u / count), static_cast<float>(v / count)};
}

// Columns and rows.
std::pair<int, int> GridOfParts(int count) {
    constexpr std::pair<int, int> grids[] = {{1, 1}, {2, 1}, {2, 2}, {3, 2},
                                             {3, 3}, {4, 3}, {4, 4}};
    for (const auto& [columns, rows] : grids) {
        if (count <= columns * rows) {
            return {columns, rows};
        }
    }
    const int columns = static_cast<int>(std::sqrt(count));
    return {columns, count / columns + 1};
}

void LayOutParts(Object3D& object, int iterations) {
    const KeptNormals kept(object);
    TagObjectFaces(object, tagFaceMarks);
    TagConnectedParts(object);
    const AutoMapState state = LoadAutoMapState(object);
    const auto [columns, rows] = GridOfParts(static_cast<int>(state.size()));
    const Vec2 size = {1 / static_cast<float>(columns), 1 / static_cast<float>(rows)};
    for (const auto& [number, part] : state) {
        const auto [row, column] = std::div(number - 1, columns);
        RelaxPartMapping(object, part, iterations, usualShrinkPasses);
        FitPartToRect(object, part,
                      {static_cast<float>(column) * size.x, static_cast<float>(row) * size.y},
                      size);
        for (const int vertex : part.vertices) {
            object.vertices[vertex].tag = number;
        }
    }
    object.changed = true;
}

} // namespace

void MappingParadize(Object3D& object) {
    TagObjectFaces(object, tagFaces | tagVertices);
    RelaxPartMapping(object, LoadAutoMapState(object)[0], 16, usualShrinkPasses);
    const Vec2 mean = MeanMap(object);
    for (ObjectVertex& vertex : object.vertices) {
        SetMap(vertex, MapOf(vertex) - mean);
    }
    object.changed = true;
}

void MappingParadizeSelection(Object3D& object) {
    TagObjectFaces(object, tagFaces | tagVertices);
    const AutoMapPart part = LoadAutoMapStateSelection(object)[1];
    assert(std::ranges::is_sorted(part.vertices)); // for the search below
    const std::vector<ObjectVertex> before = object.vertices;
    RelaxPartMapping(object, part, 16, usualShrinkPasses);
    FitPartToRect(object, part, {0, 0}, {1, 1});
    const Vec2 mean = MeanMap(object);
    for (int i = 0; i < VertexCount(object); i++) {
        ObjectVertex& vertex = object.vertices[i];
        const bool isSelected = std::ranges::binary_search(part.vertices, i);
        SetMap(vertex, isSelected ? MapOf(vertex) - mean : MapOf(before[i]));
    }
    object.changed = true;
}

void MappingHeavenly(Object3D& object) {
    LayOutParts(object, 8);
}

void OrganizeMapping(Object3D& object) {
    LayOutParts(object, 0);
}

void FitMapToRect(Object3D& object, float uLow, float vLow, float width, float height) {
    AutoMapPart all;
    all.vertices.resize(object.vertices.size());
    std::iota(all.vertices.begin(), all.vertices.end(), 0);
    FitPartToRect(object, all, {uLow, vLow}, {width, height});
    object.changed = true;
}

AutoMapState LoadAutoMapState(const Object3D& object) {
    return GroupFaces(object, [](const ObjectFace& face) { return face.tag; });
}

AutoMapState LoadAutoMapStateSelection(const Object3D& object) {
    return GroupFaces(object, [](const ObjectFace& face) { return face.mark != 0 ? 1 : 0; });
}

void RelaxPartMapping(Object3D& object, const AutoMapPart& part, int iterations, int shrinkPasses) {
    std::vector<PartEdge> edges;
    float longest = 0;
    for (const int face : part.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int a = Corner(object.faces[face], edge);
            const int b = Corner(object.faces[face], (edge + 1) % 3);
            edges.push_back({a, b, PlaceInPart(part, a), PlaceInPart(part, b)});
            longest = std::max(longest,
                               Vec2Length(MapOf(object.vertices[a]) - MapOf(object.vertices[b])));
        }
    }
    for (int i = 0; i < iterations; i++) {
        ExpandShortEdges(object, part, edges, longest);
        for (int pass = 0; pass < shrinkPasses; pass++) {
            ShrinkLongEdges(object, edges, longest);
        }
    }
}

void FitPartToRect(Object3D& object, const AutoMapPart& part, Vec2 low, Vec2 size) {
    assert(size.x >= 0 && size.y >= 0);
    const auto fit = [&](float ObjectVertex::*axis, float start, float length) {
        float least = INFINITY, most = -INFINITY;
        for (const int vertex : part.vertices) {
            least = std::min(least, object.vertices[vertex].*axis);
            most = std::max(most, object.vertices[vertex].*axis);
        }
        for (const int vertex : part.vertices) {
            float& value = object.vertices[vertex].*axis;
            value = start + (most > least ? (value - least) / (most - least) * length : 0);
        }
    };
    fit(&ObjectVertex::u, low.x, size.x);
    fit(&ObjectVertex::v, low.y, size.y);
}
