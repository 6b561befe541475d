#include "engine/modeller/surfacing/surface_triangles.h"

#include <algorithm>
#include <cassert>
#include <limits>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"

namespace {

// The cosine of the angle at b.
float CornerCosine(const Vec3& a, const Vec3& b, const Vec3& c) {
    Vec3 first = a - b, second = c - b;
    Vec3Normalize(first);
    Vec3Normalize(second);
    return Vec3Dot(first, second);
}

struct HoleFiller {
    std::span<const SurfacePoint> points;
    SurfaceTriangles& surface;
    const HoleRules& rules;

    // Its other side is no hole.
    bool IsTriangle(int a, int b, int c) const {
        const int face = surface.faceOfEdge.Find(EdgeKey(a, b));
        return face >= 0 && face == surface.faceOfEdge.Find(EdgeKey(b, c)) &&
               face == surface.faceOfEdge.Find(EdgeKey(c, a));
    }

    // How bad it is to close the corner b between a and c; the triangle a, c, b then runs against
    // the edges of the border. Infinite: it can't be.
    float CornerCost(int a, int b, int c) const {
        constexpr float never = std::numeric_limits<float>::infinity();
        if (a == c || surface.HasEdge(b, a) || surface.HasEdge(c, b) || surface.HasEdge(a, c) ||
            !(Vec3Length(points[a].position - points[c].position) <= rules.longestEdge) ||
            IsTriangle(a, b, c)) {
            return never;
        }
        const Vec3 normal = TriangleNormal(points, {a, c, b});
        Vec3 outward = points[a].normal + points[b].normal + points[c].normal;
        Vec3Normalize(outward);
        const float agreement = Vec3Dot(normal, outward);
        const bool disagrees = Vec3Dot(outward, outward) > 0 && agreement < 0;
        if (!(Vec3Dot(normal, normal) > 0) || (disagrees && rules.followsNormals)) {
            return never;
        }
        // A wide open corner makes a narrow triangle.
        constexpr float lastChoice = 10;
        return -CornerCosine(points[a].position, points[b].position, points[c].position) -
               agreement / 2 + (disagrees ? lastChoice : 0);
    }

    void FillAroundMiddle(const std::vector<int>& loop) {
        if (rules.middles == nullptr ||
            (loop.size() == 3 && IsTriangle(loop[0], loop[1], loop[2]))) {
            return;
        }
        SurfacePoint middle = points[loop[0]];
        middle.position = {};
        for (const int point : loop) {
            middle.position += points[point].position * (1 / static_cast<float>(loop.size()));
        }
        for (const int point : loop) {
            if (Vec3Length(points[point].position - middle.position) > rules.longestEdge) {
                return;
            }
        }
        const int number = static_cast<int>(points.size() + rules.middles->size());
        rules.middles->push_back(middle);
        for (size_t i = 0; i < loop.size(); i++) {
            surface.Add({loop[(i + 1) % loop.size()], loop[i], number});
        }
    }

    // The loop runs as the edges of the triangles around the hole do not: from border to border.
    void Fill(std::vector<int>& loop) {
        while (loop.size() >= 3) {
            const size_t count = loop.size();
            size_t best = count;
            float least = std::numeric_limits<float>::infinity();
            for (size_t i = 0; i < count; i++) {
                const float cost =
                    CornerCost(loop[(i + count - 1) % count], loop[i], loop[(i + 1) % count]);
                if (cost < least) {
                    least = cost;
                    best = i;
                }
            }
            if (best == count) {
                FillAroundMiddle(loop);
                return;
            }
            const int a = loop[(best + count - 1) % count], c = loop[(best + 1) % count];
            surface.Add({a, c, loop[best]});
            loop.erase(loop.begin() + static_cast<ptrdiff_t>(best));
            if (count == 3) {
                return;
            }
        }
    }
};

} // namespace

bool SurfaceTriangles::Add(const Triangle& triangle) {
    const auto [a, b, c] = triangle;
    assert(a != b && b != c && c != a);
    if (HasEdge(a, b) || HasEdge(b, c) || HasEdge(c, a)) {
        return false;
    }
    const int number = static_cast<int>(triangles.size());
    faceOfEdge[EdgeKey(a, b)] = faceOfEdge[EdgeKey(b, c)] = faceOfEdge[EdgeKey(c, a)] = number;
    triangles.push_back(triangle);
    return true;
}

Vec3 TriangleNormal(std::span<const SurfacePoint> points, const Triangle& triangle) {
    const Vec3& origin = points[triangle[0]].position;
    Vec3 normal =
        Cross(points[triangle[2]].position - origin, points[triangle[1]].position - origin);
    Vec3Normalize(normal);
    return normal;
}

void FillHoles(std::span<const SurfacePoint> points, SurfaceTriangles& surface,
               const HoleRules& rules) {
    // The edges that have a triangle on one side only, chained by the point where they start.
    struct BorderEdge {
        int to, next;
    };
    std::vector<BorderEdge> edges;
    std::vector<int> firstEdge(points.size(), -1), placeInPath(points.size(), -1);
    std::vector<int> starts;
    for (const Triangle& triangle : surface.triangles) {
        for (int corner = 0; corner < 3; corner++) {
            const int from = triangle[corner], to = triangle[(corner + 1) % 3];
            if (!surface.HasEdge(to, from)) {
                edges.push_back({to, firstEdge[from]});
                firstEdge[from] = static_cast<int>(edges.size()) - 1;
                starts.push_back(from);
            }
        }
    }

    HoleFiller filler = {points, surface, rules};
    std::vector<int> path;
    for (const int start : starts) {
        for (int point = start; firstEdge[point] >= 0;) {
            placeInPath[point] = static_cast<int>(path.size());
            path.push_back(point);
            const BorderEdge edge = edges[firstEdge[point]];
            firstEdge[point] = edge.next;
            point = edge.to;
            if (placeInPath[point] < 0) {
                continue;
            }
            // The path closed a loop, which leaves it.
            const auto first = path.begin() + placeInPath[point];
            std::vector<int> loop(first, path.end());
            path.erase(first, path.end());
            for (const int passed : loop) {
                placeInPath[passed] = -1;
            }
            if (std::ssize(loop) <= rules.mostEdges) {
                filler.Fill(loop);
            }
        }
        for (const int passed : path) {
            placeInPath[passed] = -1;
        }
        path.clear();
    }
}

std::unique_ptr<Object3D> ObjectOfSurface(std::span<const SurfacePoint> points,
                                          std::span<const Triangle> triangles) {
    assert(AreBelow(triangles, static_cast<int>(points.size())));
    auto object = std::make_unique<Object3D>();
    std::vector<int> vertexOf(points.size(), -1);
    for (const Triangle& triangle : triangles) {
        for (const int point : triangle) {
            vertexOf[point] = 0;
        }
    }
    for (size_t i = 0; i < points.size(); i++) {
        if (vertexOf[i] < 0) {
            continue;
        }
        vertexOf[i] = VertexCount(*object);
        ObjectVertex& vertex = object->vertices.emplace_back();
        SetPosition(vertex, points[i].position);
        vertex.normal = points[i].normal;
        vertex.u = points[i].map.x;
        vertex.v = points[i].map.y;
        SetVertexColour(vertex, points[i].colour);
    }
    for (const auto& [a, b, c] : triangles) {
        SetFaceIndices(object->faces.emplace_back(), vertexOf[a], vertexOf[b], vertexOf[c]);
    }
    ComputeVertexNormals(*object);
    return object;
}
