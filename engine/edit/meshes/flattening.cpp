#include "engine/edit/meshes/flattening.h"

#include <algorithm>

#include "engine/mesh/measures.h"
#include "engine/mesh/ray_tests.h"

std::optional<float> HighestHitOnVerticalSegment(const Object3D& object, const Vec3& point,
                                                 float halfLength) {
    const Vec3 half = {0, halfLength, 0};
    std::optional<float> highest;
    for (const FaceMeeting& meeting : FindFacesOnSegment(object, point - half, point + half)) {
        const float y = point.y - halfLength + meeting.distance;
        highest = std::max(highest.value_or(y), y);
    }
    return highest;
}

void FlattenVertical(Object3D& object) {
    const float halfLength = ObjectRadius(object) / 10;
    std::vector<float> heights;
    for (const ObjectVertex& vertex : object.vertices) {
        heights.push_back(
            HighestHitOnVerticalSegment(object, Position(vertex), halfLength).value_or(vertex.y));
    }
    for (size_t i = 0; i < heights.size(); i++) {
        object.vertices[i].y = heights[i];
    }
    object.changed = true;
}
