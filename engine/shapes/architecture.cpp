#include "engine/shapes/architecture.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <numbers>

#include "engine/shapes/mesh_building.h"

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// ---- Stairs

enum class Side { Inner, Outer };

// Stairs in the making: vertices and faces are added one after the other.
struct Stairs {
    Object3D& object;
    int steps;
    float length, width, radius, radiansPerStep;
    float stepRise, halfThickness;
    int vertexCount = 0;
    int faceCount = 0;

    // Height of a tread, and of the underside where a step begins.
    float Top(int step) const { return static_cast<float>(step) * stepRise + halfThickness; }
    float Low(int step) const { return static_cast<float>(step) * stepRise - halfThickness; }

    // The point at this height where a step begins, or where the last one ends.
    Vec3 At(int step, Side side, float y) const {
        const float across = side == Side::Outer ? width / 2 : -width / 2;
        const auto t = static_cast<float>(step);
        if (!(radius > 0)) {
            return {t * length / static_cast<float>(steps), y, across};
        }
        const float angle = t * radiansPerStep;
        return {(radius + across) * std::sin(angle), y, (radius + across) * std::cos(angle)};
    }

    // Returns the number of the first one.
    int AddVertices(std::initializer_list<Vec3> positions) {
        const int first = vertexCount;
        for (const Vec3& position : positions) {
            SetPosition(object.vertices[vertexCount++], position);
        }
        return first;
    }
    void AddFaces(int a, int b, int c, int d) {
        SetQuadFacesVertexMapped(object, faceCount, a, b, c, d);
        faceCount += 2;
    }
    void AddFace(int a, int b, int c) { SetFaceIndices(object.faces[faceCount++], a, b, c); }

    void AddQuad(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d) {
        const int v = AddVertices({a, b, c, d});
        AddFaces(v, v + 1, v + 2, v + 3);
    }
    // Seen from the other side.
    void AddQuadReversed(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d) {
        const int v = AddVertices({a, b, c, d});
        AddFaces(v + 3, v + 2, v + 1, v);
    }
};

void AddUndersideAndTread(Stairs& stairs, int i) {
    const float low = stairs.Low(i), nextLow = stairs.Low(i + 1), top = stairs.Top(i);
    stairs.AddQuad(stairs.At(i, Side::Outer, low), stairs.At(i, Side::Inner, low),
                   stairs.At(i + 1, Side::Inner, nextLow), stairs.At(i + 1, Side::Outer, nextLow));
    stairs.AddQuad(stairs.At(i, Side::Outer, top), stairs.At(i + 1, Side::Outer, top),
                   stairs.At(i + 1, Side::Inner, top), stairs.At(i, Side::Inner, top));
}

void AddFirstStep(Stairs& stairs) {
    const float low = stairs.Low(0), nextLow = stairs.Low(1), top = stairs.Top(0);
    const int front =
        stairs.AddVertices({stairs.At(0, Side::Outer, low), stairs.At(0, Side::Outer, top),
                            stairs.At(0, Side::Inner, low), stairs.At(0, Side::Inner, top)});
    stairs.AddFaces(front + 1, front + 3, front + 2, front);
    stairs.AddQuad(stairs.At(0, Side::Inner, low), stairs.At(0, Side::Inner, top),
                   stairs.At(1, Side::Inner, top), stairs.At(1, Side::Inner, nextLow));
    stairs.AddQuadReversed(stairs.At(0, Side::Outer, low), stairs.At(0, Side::Outer, top),
                           stairs.At(1, Side::Outer, top), stairs.At(1, Side::Outer, nextLow));
    AddUndersideAndTread(stairs, 0);
}

void AddNextStep(Stairs& stairs, int i) {
    const float low = stairs.Low(i), nextLow = stairs.Low(i + 1);
    const float top = stairs.Top(i), previousTop = stairs.Top(i - 1);
    AddUndersideAndTread(stairs, i);

    // The sides have a fifth corner, at the tread of the step before.
    const auto addSide = [&](Side side) {
        return stairs.AddVertices({stairs.At(i, side, low), stairs.At(i, side, previousTop),
                                   stairs.At(i, side, top), stairs.At(i + 1, side, top),
                                   stairs.At(i + 1, side, nextLow)});
    };
    const int inner = addSide(Side::Inner);
    stairs.AddFaces(inner, inner + 1, inner + 3, inner + 4);
    stairs.AddFace(inner + 1, inner + 2, inner + 3);
    const int outer = addSide(Side::Outer);
    stairs.AddFaces(outer + 4, outer + 3, outer + 1, outer);
    stairs.AddFace(outer + 3, outer + 2, outer + 1);

    stairs.AddQuadReversed(stairs.At(i, Side::Inner, previousTop), stairs.At(i, Side::Inner, top),
                           stairs.At(i, Side::Outer, top), stairs.At(i, Side::Outer, previousTop));
}

// ---- Tunnels

// All of a tunnel but the faces of its ends, which come first. `points` stand around each end, from
// one corner of the flat side round to the other.
void BuildTunnelSides(Object3D& object, float width, float height, float length, int points) {
    const float radius = width / 2;
    const float legs = (height - radius) * 0.9f; // straight, between the flat side and the arch
    std::vector<Vec2> outline(points);
    outline.front() = {radius, height / 2};
    outline.back() = {-radius, height / 2};
    for (int k = 1; k < points - 1; k++) {
        const float angle = static_cast<float>(k - 1) / static_cast<float>(points - 3) * pi;
        outline[k] = {radius * std::cos(angle), height / 2 - legs - radius * std::sin(angle)};
    }

    BeginMesh(object, 6 * points, 4 * points - 4);
    const auto inverse = [](float size) { return size == 0 ? 0 : 1 / size; };
    for (int k = 0; k < points; k++) {
        const Vec2 point = outline[k], next = outline[(k + 1) % points];
        const Vec2 map = {(radius + point.x) * inverse(width),
                          (legs * 0.5f + point.y + radius) * inverse(height)};
        const Vec3 front = {point.x, point.y, -length / 2}, back = {point.x, point.y, length / 2};
        SetMappedVertex(object.vertices[k], front, map);
        SetMappedVertex(object.vertices[points + k], back, map);

        const int side = 2 * points + 4 * k;
        SetPosition(object.vertices[side], front);
        SetPosition(object.vertices[side + 1], {next.x, next.y, -length / 2});
        SetPosition(object.vertices[side + 2], {next.x, next.y, length / 2});
        SetPosition(object.vertices[side + 3], back);
        SetQuadFacesVertexMapped(object, 2 * (points - 2 + k), side + 3, side + 2, side + 1, side);
    }
}

} // namespace

void CreateHalfPipeMesh(Object3D& object, float innerRadius, float outerRadius, float halfLength,
                        int n) {
    n = std::clamp(n, 1, maximumSegments);
    BeginMesh(object, 8 * n + 16, 8 * n + 4);
    const float lift = (2 * innerRadius + halfLength) * 0.5f;
    // Each place on the half circle has four points: inside at both ends, then outside.
    const auto pointAt = [&](float cosine, float sine, int k) {
        const float radius = k < 2 ? innerRadius : outerRadius;
        return Vec3{radius * cosine, radius * sine + lift, k % 2 == 0 ? -halfLength : halfLength};
    };

    constexpr float mapV[4] = {0.5f, 0, 0.5f, 1};
    const float step = 1 / static_cast<float>(n);
    for (int i = 0; i <= n; i++) {
        const float angle = static_cast<float>(i) * pi * step - pi;
        for (int k = 0; k < 8; k++) { // the second four serve the walls at both ends
            SetMappedVertex(object.vertices[8 * i + k],
                            pointAt(std::cos(angle), std::sin(angle), k % 4),
                            {step * static_cast<float>(i), mapV[k % 4]});
        }
    }
    const int rims = 8 * n + 8;
    for (int k = 0; k < 4; k++) {
        SetPosition(object.vertices[rims + k], pointAt(-1, std::sin(-pi), k));
        SetPosition(object.vertices[rims + 4 + k], pointAt(1, 0, k));
    }

    for (int i = 0; i < n; i++) {
        const int f = 8 * i;
        const int a = 8 * i, b = a + 8; // the places that the segment joins
        SetQuadFaces(object, f, a, b, b + 1, a + 1);
        SetQuadFaces(object, f + 2, a + 3, b + 3, b + 2, a + 2);
        // The walls at +z and -z.
        SetQuadFaces(object, f + 4, a + 5, b + 5, b + 7, a + 7);
        SetQuadFaces(object, f + 6, a + 6, b + 6, b + 4, a + 4);
    }
    SetQuadFaces(object, 8 * n, rims, rims + 1, rims + 3, rims + 2);
    SetQuadFaces(object, 8 * n + 2, rims + 6, rims + 7, rims + 5, rims + 4);
    FinishMesh(object);
}

void CreateArcMesh(Object3D& object, float radius, float thickness, int n) {
    CreateHalfPipeMesh(object, radius, radius + thickness, thickness, n);
}

void CreateStairsMesh(Object3D& object, float length, float thickness, float width, float rise,
                      int steps, float radius, float degreesPerStep) {
    steps = std::clamp(steps, 1, maximumSegments);
    BeginMesh(object, 22 * steps + 2, 12 * steps);
    Stairs stairs = {.object = object,
                     .steps = steps,
                     .length = length,
                     .width = width,
                     .radius = radius,
                     .radiansPerStep = degreesPerStep * degreesToRadians,
                     .stepRise = steps > 1 ? rise / static_cast<float>(steps - 1) : 0,
                     .halfThickness = thickness / 2};
    AddFirstStep(stairs);
    for (int i = 1; i < steps; i++) {
        AddNextStep(stairs, i);
    }
    const float low = stairs.Low(steps), top = stairs.Top(steps - 1);
    stairs.AddQuadReversed(stairs.At(steps, Side::Outer, low), stairs.At(steps, Side::Outer, top),
                           stairs.At(steps, Side::Inner, top), stairs.At(steps, Side::Inner, low));
    FinishMesh(object);
}

void CreateTunnelMesh(Object3D& object, float width, float height, float length, int n) {
    const int points = std::clamp(n, 3, maximumSegments) + 1;
    BuildTunnelSides(object, width, height, length, points);
    for (int j = 2; j < points; j++) {
        SetFaceIndices(object.faces[2 * (j - 2)], 0, j - 1, j);
        SetFaceIndices(object.faces[2 * (j - 2) + 1], points, points + j, points + j - 1);
    }
    FinishMesh(object);
}

void CreateTunnelMeshStrip(Object3D& object, float width, float height, float length, int n) {
    n = std::clamp(n, 1, maximumSegments);
    const int points = 2 * n + 2;
    BuildTunnelSides(object, width, height, length, points);
    for (int i = 1; i <= n; i++) {
        const int m = points - 1 - i; // lies across from i
        SetQuadFaces(object, 4 * (i - 1), i - 1, i, m, m + 1);
        SetQuadFaces(object, 4 * (i - 1) + 2, points + m + 1, points + m, points + i,
                     points + i - 1);
    }
    FinishMesh(object);
}
