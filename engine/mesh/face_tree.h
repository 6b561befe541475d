#pragma once

// Finds the face of an object that a segment meets without looking at all of them.

#include <array>

#include "engine/mesh/face_probe.h"
#include "engine/mesh/packed_mesh.h"

// Boxes within boxes over the faces as their positions stand. It holds copies of them.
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

// The same faces and distances that a search of the whole object finds.
FaceMeeting FindFirstFace(const FaceTree& tree, const FaceProbe& probe);
std::vector<FaceMeeting> FindAllFaces(const FaceTree& tree, const FaceProbe& probe);

// The faces whose boxes reach into this one, in the order of their numbers.
std::vector<int> FindFacesInBox(const FaceTree& tree, const ProbeBox& box);
