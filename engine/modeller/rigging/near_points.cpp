#include "engine/modeller/rigging/near_points.h"

NearPoints::NearPoints(std::span<const Vec3> places) : points(places.begin(), places.end()) {
    float longest = -1;
    for (int each = 0; each < 3; each++) {
        const auto [low, high] = std::ranges::minmax_element(
            points, {}, [each](const Vec3& point) { return AxisValue(point, each); });
        const float length = points.empty() ? 0 : AxisValue(*high, each) - AxisValue(*low, each);
        if (length > longest) {
            longest = length;
            axis = each;
        }
    }
    for (int i = 0; i < std::ssize(points); i++) {
        entries.push_back({AxisValue(points[i], axis), i});
    }
    std::ranges::stable_sort(entries, {}, &Entry::along);
}
