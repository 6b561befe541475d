#pragma once

// A surface as triangles between points, while it grows.

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/modeller/surfacing/cell_points.h"
#include "platform/basics/number_table.h"

struct Object3D;

// The face's normal, which is that of an ObjectFace, looks the way of the points' normals.
using Triangle = std::array<int, 3>;

inline uint64_t EdgeKey(int from, int to) {
    return static_cast<uint64_t>(from) << 32 | static_cast<uint32_t>(to);
}

struct SurfaceTriangles {
    std::vector<Triangle> triangles;
    NumberTable faceOfEdge; // by EdgeKey, of each edge in the direction of its triangle

    // False, and nothing is added: a triangle has one of its edges already.
    bool Add(const Triangle& triangle);
    bool HasEdge(int from, int to) const { return faceOfEdge.Find(EdgeKey(from, to)) >= 0; }
};

Vec3 TriangleNormal(std::span<const SurfacePoint> points, const Triangle& triangle);

struct HoleRules {
    float longestEdge = 0;      // that may be added
    int mostEdges = 12;         // around a hole
    bool followsNormals = true; // what fills a hole looks the way of its points
    // Gets a point for the middle of each hole that can't be closed without; null: it stays open.
    // They are numbered behind the others.
    std::vector<SurfacePoint>* middles = nullptr;
};

void FillHoles(std::span<const SurfacePoint> points, SurfaceTriangles& surface,
               const HoleRules& rules);

// The points as vertices, with their colours; those without triangles are left out.
std::unique_ptr<Object3D> ObjectOfSurface(std::span<const SurfacePoint> points,
                                          std::span<const Triangle> triangles);
