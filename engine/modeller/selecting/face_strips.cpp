#include "engine/modeller/selecting/face_strips.h"

#include <algorithm>
#include <cassert>

#include "engine/mesh/object3d.h"

FaceStrip WalkFaceStrip(const Object3D& object, int face, std::vector<bool>& visited) {
    assert(object.hasNeighbours && visited.size() == object.faces.size());
    FaceStrip strip;
    int previous = face;
    while (!visited[face]) {
        visited[face] = true;
        const std::array<int, 3>& neighbours = object.faces[face].neighbour;
        const auto next = std::ranges::find_if(
            neighbours, [&](int neighbour) { return neighbour >= 0 && !visited[neighbour]; });
        if (next == neighbours.end()) {
            strip.isClosed = std::ranges::any_of(
                neighbours, [&](int neighbour) { return neighbour >= 0 && neighbour != previous; });
            break;
        }
        const int edge = static_cast<int>(next - neighbours.begin());
        const ObjectVertex& a = object.vertices[Corner(object.faces[face], edge)];
        const ObjectVertex& b = object.vertices[Corner(object.faces[face], (edge + 1) % 3)];
        StripSample sample = {(Position(a) + Position(b)) * 0.5f, a.normal + b.normal};
        Vec3Normalize(sample.normal);
        strip.stripSamples.push_back(sample);
        previous = face;
        face = *next;
    }
    return strip;
}
