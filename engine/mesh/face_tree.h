#pragma once

// Finds the face of an object that a segment meets without looking at all of them.

#include <array>
#include <functional>
#include <span>

#include "engine/mesh/face_probe.h"
#include "engine/mesh/packed_mesh.h"

// A bounding volume hierarchy, built by the surface area heuristic over copies of the positions.
struct FaceTree {
    static constexpr int width = 8;

    struct alignas(64) Node {
        std::array<std::array<float, width>, 6> box; // of the children: x, y, z from; x, y, z to
        std::array<int, width> child;                // a node, or ~ a leaf
        std::array<int, width> lowestFace;           // number; children stand in this order
    };
    struct alignas(64) Leaf {
        std::array<std::array<float, width>, 9> corners; // x, y, z of the first to the third
        std::array<int, width> face;
    };

    PackedArray<Node> nodes; // the root first
    PackedArray<Leaf> leaves;
};

FaceTree BuildFaceTree(const Object3D& object, FacePositions positions = FacePositions::Calculated);
// Of any triangles.
using FaceCornersOf = std::function<std::array<Vec3, 3>(int face)>;
FaceTree BuildFaceTree(int faceCount, const FaceCornersOf& cornersOf);

// The same faces and distances that a search of the whole object finds.
FaceMeeting FindFirstFace(const FaceTree& tree, const FaceProbe& probe);
std::vector<FaceMeeting> FindAllFaces(const FaceTree& tree, const FaceProbe& probe);

// ---- For pictures. Every triangle counts, however small, and none lets light through at its
// edges.

// Says which faces take part, where the segment meets them. Without it all do.
struct FaceFilter {
    bool (*accepts)(const void* context, int face, float distance) = nullptr;
    const void* context = nullptr;
};
FaceMeeting FindNearestFace(const FaceTree& tree, const FaceProbe& probe,
                            const FaceFilter& filter = {});
bool MeetsAnyFace(const FaceTree& tree, const FaceProbe& probe, const FaceFilter& filter = {});

// All places between two planes across `normal`.
struct ProbeLayer {
    Vec3 normal;
    double from = 0, to = 0; // along it
};
// The faces whose boxes reach into this one, and into each layer, in the order of their numbers.
std::vector<int> FindFacesInBox(const FaceTree& tree, const ProbeBox& box,
                                std::span<const ProbeLayer> layers = {});
