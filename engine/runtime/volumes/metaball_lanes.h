#pragma once

// The field at several points at once, which the processor computes side by side: four times as
// many in the same time. Each point gets the bits that it gets alone.

#include <array>

#include "engine/runtime/volumes/metaball_field.h"

constexpr int metaballLanes = 8;
using MetaballValues = std::array<float, metaballLanes>;

template <size_t count>
struct PointLanes {
    std::array<float, count> x = {}, y = {}, z = {};

    Vec3 At(size_t i) const { return {x[i], y[i], z[i]}; }
    void Put(size_t i, const Vec3& point) {
        x[i] = point.x;
        y[i] = point.y;
        z[i] = point.z;
    }
};
using MetaballPoints = PointLanes<metaballLanes>;

MetaballValues EvaluateMetaballLanes(const MetaballField& field, const MetaballPoints& points);
MetaballPoints MetaballNormalLanes(const MetaballField& field, const MetaballPoints& points);
