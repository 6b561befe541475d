#include "engine/modeller/clouds/registration.h"

#include <gtest/gtest.h>

#include <limits>

#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/modeller/clouds/tests/cloud_fixtures.h"

namespace {

std::vector<Vec3> Moved(const std::vector<Vec3>& points, const Mat4& motion) {
    std::vector<Vec3> moved;
    for (const Vec3& point : points) {
        moved.push_back(Transformed(point, motion));
    }
    return moved;
}

Mat4 Motion(const Vec3& turnDegrees, const Vec3& shift) {
    Mat4 motion;
    Mat4RotateEulerDegreesVec(motion, turnDegrees);
    Mat4TranslateVec(motion, shift);
    return motion;
}

float LargestDistance(const std::vector<Vec3>& a, const std::vector<Vec3>& b) {
    float largest = 0;
    for (size_t i = 0; i < a.size(); i++) {
        largest = std::max(largest, Vec3Length(a[i] - b[i]));
    }
    return largest;
}

} // namespace

// Two noisy scans of one thing share no points. The second one was moved by a known amount.
TEST(CloudFits, MovedScanIsFittedBack) {
    struct Case {
        const char* name;
        float scale;
        Vec3 turn, shift;
    };
    for (const Case& c : {Case{"at its place", 1, {}, {}},
                          Case{"turned and shifted", 1, {9, -12, 7}, {0.1f, -0.05f, 0.1f}},
                          Case{"small", 0.01f, {9, -12, 7}, {0.1f, -0.05f, 0.1f}},
                          Case{"far from the origin", 1, {4, -3, 5}, {0.1f, 0.1f, 0}}}) {
        SCOPED_TRACE(c.name);
        Mat4 place;
        Mat4 scale;
        scale[0] = scale[5] = scale[10] = c.scale;
        Mat4Multiply(place, Motion({}, c.turn.x == 4 ? Vec3{40, -30, 20} : Vec3()), scale);
        std::vector<Vec3> all = SampleEgg(16000, 0.005f).points;
        const std::vector<Vec3> target = Moved({all.begin(), all.begin() + 8000}, place);
        const std::vector<Vec3> scan = Moved({all.begin() + 8000, all.end()}, place);
        const Vec3 middle = Transformed({}, place);
        Mat4 motion = Motion({}, -middle), about;
        Mat4Multiply(about, motion, Motion(c.turn, c.shift * c.scale + middle));
        const std::optional<CloudFit> fit = FitToSurface(Moved(scan, about), target);
        ASSERT_TRUE(fit);
        EXPECT_LT(LargestDistance(Moved(Moved(scan, about), fit->motion), scan), 0.01f * c.scale);
        EXPECT_LT(fit->error, 0.01f * c.scale);
    }
}

// Two scans that overlap by half, as those of a sequence do.
TEST(CloudFits, ScansOverlapInPart) {
    std::vector<Vec3> target, scan;
    for (const Vec3& point : SampleEgg(20000, 0.002f).points) {
        if (point.y < 0.4f) {
            target.push_back(point);
        }
        if (point.y > -0.4f) {
            scan.push_back(point + Vec3{0.001f, 0, 0});
        }
    }
    const Mat4 motion = Motion({3, -4, 2}, {0.05f, -0.05f, 0.02f});
    const std::optional<CloudFit> fit = FitToSurface(Moved(scan, motion), target);
    ASSERT_TRUE(fit);
    EXPECT_LT(LargestDistance(Moved(Moved(scan, motion), fit->motion), scan), 0.02f);
}

// Along a plane nothing says where the points belong, so they stay there.
TEST(CloudFits, FlatScanDoesntSlide) {
    std::vector<Vec3> wall, scan;
    for (int i = 0; i < 900; i++) {
        const auto x = static_cast<float>(i % 30) * 0.1f, y = static_cast<float>(i / 30) * 0.1f;
        wall.push_back({x, y, 2});
        scan.push_back({x + 0.03f, y + 0.02f, 2.4f});
    }
    const std::optional<CloudFit> fit = FitToSurface(scan, wall);
    ASSERT_TRUE(fit);
    ExpectNear(Transformed({1, 1, 2.4f}, fit->motion), {1, 1, 2}, 1e-3f);
}

TEST(CloudFits, Translations) {
    const std::vector<Vec3> target = SampleEgg(3000).points;
    const std::vector<Vec3> moved = Moved(target, Motion({}, {0.1f, -0.07f, 0.05f}));
    std::optional<CloudFit> fit = FitByTranslation(moved, target);
    ASSERT_TRUE(fit);
    ExpectNear(Transformed({}, fit->motion), {-0.1f, 0.07f, -0.05f}, 2e-3f);

    // Strays that only the limit leaves out.
    std::vector<Vec3> withStrays = moved;
    withStrays.insert(withStrays.end(), 500, {9, 9, 9});
    fit = FitByTranslation(withStrays, target, {.inlierDistance = 1});
    ASSERT_TRUE(fit);
    ExpectNear(Transformed({}, fit->motion), {-0.1f, 0.07f, -0.05f}, 1e-2f);

    // It wants to go along x, and may only go up to 28 degrees beside the axis.
    const std::vector<Vec3> far = Moved(target, Motion({}, {-20, 0, 0}));
    fit = FitByTranslation(far, target, {.mostRounds = 1, .axis = Vec3{0, 0, 2}});
    ASSERT_TRUE(fit);
    Vec3 shift;
    Mat4GetTranslation(fit->motion, shift);
    EXPECT_NEAR(std::abs(shift.z) / Vec3Length(shift), 0.924f, 0.01f);
}

TEST(CloudFits, NothingToFit) {
    const std::vector<Vec3> egg = SampleEgg(100).points;
    const std::vector<Vec3> few(egg.begin(), egg.begin() + 4);
    const std::vector<Vec3> none(100, Vec3{std::numeric_limits<float>::quiet_NaN(), 0, 0});
    JobControl cancelled;
    cancelled.cancelled = true;
    for (const auto fitter : {FitToSurface, FitByTranslation}) {
        EXPECT_FALSE(fitter(few, egg, {}));
        EXPECT_FALSE(fitter(egg, few, {}));
        EXPECT_FALSE(fitter(none, egg, {}));
        EXPECT_FALSE(fitter(egg, none, {}));
        EXPECT_FALSE(fitter(egg, egg, {.control = &cancelled}));
        EXPECT_TRUE(fitter(egg, egg, {}));
    }
    EXPECT_EQ(FitTranslationInViewPlane(few, egg, 1, {}), Mat4());
}

TEST(CloudFits, OnlyWithinTheView) {
    const std::vector<Vec3> target = SampleEgg(2000).points;
    Mat4 view;
    Mat4LookAlong(view, {}, {1, 0, 0}, 0);
    const Mat4 motion =
        FitTranslationInViewPlane(Moved(target, Motion({}, {3, 0.1f, 0})), target, 0.5f, view);
    ExpectNear(Transformed({}, motion), {0, -0.05f, 0}, 5e-3f);
}

// Flat painted walls: only the colours say where the scan belongs.
TEST(CloudFits, ColoursFindThePlaceOnAWall) {
    RandomGenerator random;
    const auto wall = [&](bool painted, const Vec3& shift) {
        ColouredCloud cloud;
        for (int i = 0; i < 6000; i++) {
            const Vec3 p = {4 * NextRandomFraction(random), 3 * NextRandomFraction(random), 0};
            cloud.points.push_back(p + shift);
            cloud.intensities.push_back(
                painted ? 0.5f + 0.2f * std::sin(2 * p.x) + 0.2f * std::cos(3 * p.y) : 0.5f);
        }
        return cloud;
    };
    const Vec3 shift = {0.2f, -0.15f, 0.1f};
    std::optional<CloudFit> fit = FitByColours(wall(true, shift), wall(true, {}));
    ASSERT_TRUE(fit);
    ExpectNear(Transformed(shift, fit->motion), {}, 1e-2f);
    fit = FitByColours(wall(false, shift), wall(false, {}));
    ASSERT_TRUE(fit);
    ExpectNear(Transformed(shift, fit->motion), {shift.x, shift.y, 0}, 1e-3f);
}

// Neither a pattern that is finer than the points nor seams, where points of two colours are at one
// place, move a cloud away from itself.
TEST(CloudFits, EqualColouredCloudsStay) {
    ColouredCloud floor;
    RandomGenerator random;
    for (int i = 0; i < 31 * 31; i++) {
        const Vec3 place = {static_cast<float>(i % 31), 0, static_cast<float>(i / 31)};
        for (int copy = i % 31 == 15 ? 2 : 1; copy > 0; copy--) {
            floor.points.push_back(place);
            floor.intensities.push_back(NextRandomFraction(random));
        }
    }
    const std::optional<CloudFit> fit = FitByColours(floor, floor);
    ASSERT_TRUE(fit);
    ExpectNear(Transformed({}, fit->motion), {}, 1e-5f);
    EXPECT_NEAR(fit->error, 0, 1e-5f);
}
