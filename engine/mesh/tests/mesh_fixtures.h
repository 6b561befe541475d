#pragma once

// Small meshes and comparisons for tests.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <random>
#include <utility>
#include <vector>

#include "engine/mesh/object3d.h"

inline void ExpectNear(const Vec3& a, const Vec3& b, float tolerance = 1e-5f) {
    EXPECT_LT(Vec3Length(a - b), tolerance)
        << FormatVec3Plain(a) << " is not " << FormatVec3Plain(b);
}

// Whether every edge has as many faces on one side as on the other. Vertices less than a thousandth
// apart count as one.
inline bool IsClosed(const Object3D& object) {
    std::vector<Vec3> places;
    const auto placeOf = [&](int vertex) {
        const Vec3 position = Position(object.vertices[vertex]);
        size_t i = 0;
        while (i < places.size() && Vec3Length(places[i] - position) > 1e-3f) {
            i++;
        }
        if (i == places.size()) {
            places.push_back(position);
        }
        return static_cast<int>(i);
    };
    std::map<std::pair<int, int>, int> balance;
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int from = placeOf(Corner(face, edge)),
                      to = placeOf(Corner(face, (edge + 1) % 3));
            balance[std::minmax(from, to)] += from < to ? 1 : from > to ? -1 : 0;
        }
    }
    return std::all_of(balance.begin(), balance.end(),
                       [](const auto& edge) { return edge.second == 0; });
}

// Positive when the normals of the faces point outward.
inline double EnclosedVolume(const Object3D& object) {
    double volume = 0;
    for (const ObjectFace& face : object.faces) {
        const auto [p0, p1, p2] = FaceCorners(object, face);
        volume += Vec3Dot(p0, Cross(p2, p1)) / 6;
    }
    return volume;
}

inline Object3D MakeMesh(const std::vector<Vec3>& positions,
                         const std::vector<std::array<int, 3>>& faces) {
    Object3D object;
    AllocateVerticesAndFaces(object, static_cast<int>(positions.size()),
                             static_cast<int>(faces.size()));
    for (size_t i = 0; i < positions.size(); i++) {
        SetPosition(object.vertices[i], positions[i]);
    }
    for (size_t i = 0; i < faces.size(); i++) {
        SetFaceIndices(object.faces[i], faces[i][0], faces[i][1], faces[i][2]);
    }
    return object;
}

// A square of cells in the plane y = 0, two faces each, with map coordinates from 0 to 1.
inline Object3D MakeGrid(int cells) {
    std::vector<Vec3> positions;
    std::vector<std::array<int, 3>> faces;
    for (int row = 0; row <= cells; row++) {
        for (int column = 0; column <= cells; column++) {
            positions.push_back({static_cast<float>(column), 0, static_cast<float>(row)});
            if (row < cells && column < cells) {
                const int a = row * (cells + 1) + column, b = a + cells + 1;
                faces.push_back({a, a + 1, b});
                faces.push_back({a + 1, b + 1, b});
            }
        }
    }
    Object3D object = MakeMesh(positions, faces);
    for (ObjectVertex& vertex : object.vertices) {
        vertex.u = vertex.x / static_cast<float>(cells);
        vertex.v = vertex.z / static_cast<float>(cells);
    }
    return object;
}

// A cube with four vertices for each side; faces 2 * i and 2 * i + 1 make side i.
inline Object3D MakeSplitCube() {
    std::vector<Vec3> positions;
    std::vector<std::array<int, 3>> faces;
    for (int side = 0; side < 6; side++) {
        const int axis = side / 2;
        const float sign = side % 2 == 0 ? 1.0f : -1.0f;
        for (const auto& [s, t] :
             {std::pair(-1.0f, -1.0f), {1.0f, -1.0f}, {1.0f, 1.0f}, {-1.0f, 1.0f}}) {
            const std::array<float, 3> at = {sign, s * sign, t};
            positions.push_back({at[(3 - axis) % 3], at[(4 - axis) % 3], at[(5 - axis) % 3]});
        }
        const int first = side * 4;
        faces.push_back({first, first + 2, first + 1});
        faces.push_back({first, first + 3, first + 2});
    }
    return MakeMesh(positions, faces);
}

// Faces between random vertices on a coarse lattice, so that many share places and edges.
inline Object3D MakeRandomMesh(int vertexCount, int faceCount, int latticeSize, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<Vec3> positions(vertexCount);
    for (Vec3& p : positions) {
        p = {static_cast<float>(random() % latticeSize), static_cast<float>(random() % latticeSize),
             static_cast<float>(random() % latticeSize)};
    }
    std::vector<std::array<int, 3>> faces(faceCount);
    for (std::array<int, 3>& face : faces) {
        for (int& vertex : face) {
            vertex = static_cast<int>(random() % vertexCount);
        }
    }
    return MakeMesh(positions, faces);
}
