#include "engine/mesh/shared_outlines.h"

#include <algorithm>
#include <utility>

#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"

namespace {

// For each vertex the first one at its place. Only those on edges where a face has no neighbour of
// its own can have others there.
std::vector<int> FindPlacesOnSeams(const Object3D& object,
                                   std::span<const FaceNeighbours> neighbours) {
    std::vector<bool> isOnSeam(object.vertices.size());
    for (int face = 0; face < static_cast<int>(neighbours.size()); face++) {
        for (int edge = 0; edge < 3; edge++) {
            const int other = neighbours[face][edge];
            if (other < 0 ||
                std::ranges::find(neighbours[other], face) == neighbours[other].end()) {
                isOnSeam[Corner(object.faces[face], edge)] = true;
                isOnSeam[Corner(object.faces[face], (edge + 1) % 3)] = true;
            }
        }
    }
    std::vector<int> places(object.vertices.size()), onSeams;
    for (int vertex = 0; vertex < VertexCount(object); vertex++) {
        places[vertex] = vertex;
        if (isOnSeam[vertex]) {
            onSeams.push_back(vertex);
        }
    }
    Object3D seams;
    CopyVertices(seams, object, onSeams);
    WeldRules rules;
    rules.distanceSquared = WeldDistance(object) * WeldDistance(object);
    const std::vector<int> targets = FindWeldTargets(seams, rules);
    for (size_t i = 0; i < onSeams.size(); i++) {
        places[onSeams[i]] = onSeams[targets[i]];
    }
    return places;
}

} // namespace

SharedOutlines::SharedOutlines(const Object3D& object, std::span<const FaceNeighbours> neighbours)
    : vertices(object.vertices),
      places(FindPlacesOnSeams(object, neighbours)),
      joints(places.size()),
      isKept(places.size()) {}

void SharedOutlines::Join(int place, int neighbour) {
    for (int& known : joints[place].neighbours) {
        if (known < 0) {
            known = neighbour;
        }
        if (known == neighbour) {
            return;
        }
    }
    isKept[place] = true;
}

void SharedOutlines::Add(int from, int to) {
    const int a = places[from], b = places[to];
    if (a != b) {
        Join(a, b);
        Join(b, a);
    }
}

void SharedOutlines::Keep(int vertex) {
    isKept[places[vertex]] = true;
}

// From one kept place to the next. A closed line without one begins anywhere.
Contour SharedOutlines::FollowLine(int place, std::vector<bool>& isDone) const {
    Contour line = {place};
    isDone[place] = true;
    for (const int direction : {0, 1}) {
        int previous = place, next = joints[place].neighbours[direction];
        while (next >= 0 && !isDone[next]) {
            line.push_back(next);
            if (isKept[next]) {
                break;
            }
            isDone[next] = true;
            const auto& [a, b] = joints[next].neighbours;
            const int beyond = a == previous ? b : a;
            previous = std::exchange(next, beyond);
        }
        std::ranges::reverse(line);
    }
    return line;
}

void SharedOutlines::Simplify(SimplifyOutline simplify) {
    const auto isTip = [&](int place) { return joints[place].neighbours[1] < 0; };
    std::vector<bool> isDone(places.size());
    for (int place = 0; place < static_cast<int>(places.size()); place++) {
        if (joints[place].neighbours[0] < 0 || isKept[place] || isDone[place]) {
            continue;
        }
        Contour line = FollowLine(place, isDone);
        if (isTip(line.front())) {
            std::ranges::reverse(line);
        }
        const bool isSlit = isTip(line.back()); // within one region, whose outline runs back
        for (size_t i = line.size() - 1; isSlit && i > 0; i--) {
            line.push_back(line[i - 1]);
        }
        Contour needed = line;
        simplify(needed, vertices, isKept);
        if (needed.size() < 3 && !isSlit && !isKept[line.front()]) {
            continue; // a ring without a width
        }
        for (const int point : line) {
            joints[point].isLeftOut = !isKept[point];
        }
        for (const int point : needed) {
            joints[point].isLeftOut = false;
        }
    }
}

Contour SharedOutlines::Simplified(const Contour& contour) const {
    Contour result;
    for (const int vertex : contour) {
        const int place = places[vertex];
        if (!joints[place].isLeftOut && (result.empty() || places[result.back()] != place)) {
            result.push_back(vertex);
        }
    }
    while (result.size() > 1 && places[result.front()] == places[result.back()]) {
        result.pop_back();
    }
    return result;
}

bool SharedOutlines::Restore(const Contour& contour) {
    bool wasLeftOut = false;
    for (const int vertex : contour) {
        wasLeftOut |= std::exchange(joints[places[vertex]].isLeftOut, false);
    }
    return wasLeftOut;
}
