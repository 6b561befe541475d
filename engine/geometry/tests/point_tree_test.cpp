#include "engine/geometry/point_tree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <tuple>

#include "engine/geometry/tests/random_places.h"

namespace {

std::vector<NearPoint> ByDistance(const std::vector<Vec3>& points, const Vec3& place) {
    std::vector<NearPoint> all;
    for (size_t i = 0; i < points.size(); i++) {
        const Vec3 way = place - points[i];
        all.push_back({static_cast<int>(i), way.x * way.x + way.y * way.y + way.z * way.z});
    }
    std::ranges::sort(all, {}, [](const NearPoint& point) {
        return std::tie(point.distanceSquared, point.number);
    });
    return all;
}

} // namespace

// Half of the places are whole numbers, so many points are equally near or lie on each other.
TEST(NearestPointTree, AgreesWithLookingAtAllPoints) {
    RandomPlaces random;
    for (const int count : {1, 4, 11, 300, 3000}) {
        std::vector<Vec3> points;
        for (int i = 0; i < count; i++) {
            points.push_back(random.Place(9));
        }
        const NearestPointTree tree(points);
        std::vector<NearPoint> found;
        for (int round = 0; round < 200; round++) {
            const Vec3 place = random.Place(12);
            const float radius = random.Between(0, 5);
            std::vector<NearPoint> expected = ByDistance(points, place);
            EXPECT_EQ(tree.Nearest(place), expected.front().number);

            tree.Within(place, radius, found);
            std::ranges::sort(found, {}, &NearPoint::number);
            const auto beyond = std::ranges::find_if(expected, [&](const NearPoint& point) {
                return point.distanceSquared > radius * radius;
            });
            std::vector<NearPoint> within(expected.begin(), beyond);
            std::ranges::sort(within, {}, &NearPoint::number);
            EXPECT_EQ(found, within);

            tree.Nearest(place, 12, found);
            expected.resize(std::min<size_t>(expected.size(), 12));
            EXPECT_EQ(found, expected);
        }
    }
}

TEST(NearestPointTree, LeavesOutPlacesThatAreNoNumbers) {
    constexpr float none = std::numeric_limits<float>::quiet_NaN();
    constexpr float endless = std::numeric_limits<float>::infinity();
    std::vector<Vec3> points(50, Vec3{none, 1, 1});
    std::vector<NearPoint> found;
    EXPECT_EQ(NearestPointTree(points).Nearest({}), -1);
    points[20] = {1, 2, 3};
    points[30] = {endless, 0, 0};
    const NearestPointTree tree(points);
    for (const Vec3& place : {Vec3{}, Vec3{none, 0, 0}, Vec3{1e30f, 0, 0}}) {
        EXPECT_EQ(tree.Nearest(place), 20);
    }
    tree.Nearest({}, 5, found);
    EXPECT_EQ(found, (std::vector<NearPoint>{{20, 14}}));
}
