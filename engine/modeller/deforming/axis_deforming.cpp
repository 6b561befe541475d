#include "engine/modeller/deforming/axis_deforming.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>

#include "engine/math/axes.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/smooth_seams.h"

namespace {

float Weight(float along, const AxisDeformation& deformation) {
    if (deformation.falloff == AxisFalloff::Even) {
        return along;
    }
    const bool isEarly = deformation.falloff == AxisFalloff::Early;
    if (deformation.isReversed) {
        return isEarly ? along * along : along * along * along;
    }
    return isEarly ? std::sqrt(along) : std::sqrt(std::sqrt(along));
}

// Where everything would go that follows wholly.
Mat4 WholeDeformation(int axis, const AxisDeformation& deformation) {
    constexpr float leastSize = 1e-5f;
    const auto [first, second] = deformation.amounts;
    Mat4 whole;
    if (deformation.stretches) {
        const float u = std::max(first, leastSize), v = std::max(second, leastSize);
        Mat4Scale(whole, axis == 0 ? 1 : u, axis == 0 ? u : axis == 1 ? 1 : v, axis == 2 ? 1 : v);
    } else if (deformation.twists) {
        Mat4RotateEulerRadians(whole, axis == 0 ? first : 0, axis == 1 ? first : 0,
                               axis == 2 ? first : 0);
    } else {
        Mat4RotateEulerRadians(whole, axis == 0 ? 0 : first,
                               axis == 0   ? first
                               : axis == 1 ? 0
                                           : second,
                               axis == 2 ? 0 : second);
    }
    return whole;
}

} // namespace

AxisShape KeepAxisShape(const Object3D& object, int axis, bool onlySelected) {
    assert(axis >= 0 && axis <= 2 && HasWholeKeys(object));
    AxisShape shape = {.axis = axis, .onlySelected = onlySelected, .keys = object.keys};
    float low = std::numeric_limits<float>::infinity(), high = -low;
    for (const ObjectVertex& vertex : object.vertices) {
        shape.positions.push_back(Position(vertex));
        if (!onlySelected || vertex.keyFlag != 0) {
            low = std::min(low, AxisValue(Position(vertex), axis));
            high = std::max(high, AxisValue(Position(vertex), axis));
        }
    }
    for (const ObjectVertex& vertex : object.vertices) {
        const bool takesPart = high > low && (!onlySelected || vertex.keyFlag != 0);
        shape.along.push_back(takesPart ? (AxisValue(Position(vertex), axis) - low) / (high - low)
                                        : 0);
    }
    return shape;
}

bool DeformAlongAxis(Object3D& object, const AxisShape& shape, const AxisDeformation& deformation) {
    const auto hasAll = [&](const VertexKey& key) {
        return key.vertices.size() == shape.positions.size();
    };
    if (object.vertices.size() != shape.positions.size() ||
        object.keys.size() != shape.keys.size() || !std::ranges::all_of(shape.keys, hasAll)) {
        return false;
    }
    const Mat4 whole = WholeDeformation(shape.axis, deformation);
    for (int i = 0; i < VertexCount(object); i++) {
        const bool stays = shape.onlySelected && object.vertices[i].keyFlag == 0;
        const float weight = Weight(shape.along[i], deformation);
        const float part = stays ? 0 : deformation.isReversed ? weight : 1 - weight;
        const auto deformed = [&](const Vec3& position) {
            return position + (Transformed(position, whole) - position) * part;
        };
        SetPosition(object.vertices[i], deformed(shape.positions[i]));
        for (int key = 0; key < KeyCount(object); key++) {
            object.keys[key].vertices[i].position = deformed(shape.keys[key].vertices[i].position);
        }
    }
    ComputeNormalsKeepingSeams(object);
    object.changed = true;
    return true;
}
