#include "engine/modeller/clouds/registration.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>

#include "engine/geometry/point_tree.h"
#include "engine/math/axes.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/modeller/clouds/decompositions.h"
#include "engine/modeller/clouds/point_normals.h"

namespace {

constexpr int grain = 1024;             // points of a job
constexpr float smallestChange = 1e-4f; // in radians and lengths; smaller ones end the fit

// Adds up records of ranges of points, in their order: the sum is the same on any number of
// threads.
template <class Sum>
Sum SumOfRanges(size_t count, const std::function<void(Sum&, int begin, int end)>& add) {
    std::vector<Sum> parts((count + grain - 1) / grain);
    ParallelFor(static_cast<int>(count), grain,
                [&](int begin, int end) { add(parts[begin / grain], begin, end); });
    Sum sum;
    for (const Sum& part : parts) {
        sum.Add(part);
    }
    return sum;
}

struct Size {
    Vec3 middle;
    float radius = 0;
};

Size SizeOf(std::span<const Vec3> points) {
    const auto [low, high] = FindPositionBox(points);
    return {(low + high) * 0.5f, Vec3Length(high - low) * 0.5f};
}

bool IsFinite(const Mat4& matrix) {
    return std::ranges::all_of(matrix.m, [](float value) { return std::isfinite(value); });
}

// Small clouds want smaller steps.
float SmallestShift(float radius) {
    return smallestChange * std::min(1.0f, radius);
}

float NextInlierDistance(float distance) {
    return distance > 0 ? std::max(0.9f * distance, 0.05f) : distance;
}

Mat4 TurnAbout(const Vec3& middle, const Vec3& turn, const Vec3& shift) {
    // The turn is small: its length is the tangent of the angle.
    const float length = Vec3Length(turn);
    Mat4 motion;
    if (length > 0) {
        const Vec3 axis = turn * (1 / length);
        const float angle = std::atan(length), sine = std::sin(angle), rest = 1 - std::cos(angle);
        const auto turned = [&](const Vec3& v) {
            return v + Cross(axis, v) * sine + Cross(axis, Cross(axis, v)) * rest;
        };
        const std::array<Vec3, 3> rows = {turned({1, 0, 0}), turned({0, 1, 0}), turned({0, 0, 1})};
        for (int i = 0; i < 9; i++) {
            motion[i / 3 * 4 + i % 3] = AxisValue(rows[i / 3], i % 3);
        }
    }
    Mat4TranslateVec(motion, middle + shift - Transformed(middle, motion));
    return motion;
}

struct PlaneSums {
    LeastSquares<6> equations;
    double error = 0, count = 0;

    void Add(const PlaneSums& other) {
        equations.Add(other.equations);
        error += other.error;
        count += other.count;
    }
};

struct PlaneParts {
    PlaneSums within, beyond; // the border of the other surface

    void Add(const PlaneParts& other) {
        within.Add(other.within);
        beyond.Add(other.beyond);
    }
};

struct ShiftSums {
    std::array<double, 3> way = {};
    double error = 0, count = 0;

    void Add(const ShiftSums& other) {
        for (int axis = 0; axis < 3; axis++) {
            way[axis] += other.way[axis];
        }
        error += other.error;
        count += other.count;
    }
};

struct ColourSums {
    LeastSquares<3> equations;
    double error = 0, count = 0;

    void Add(const ColourSums& other) {
        equations.Add(other.equations);
        error += other.error;
        count += other.count;
    }
};

// How the intensity changes along the surface with this normal, for each unit of length, from the
// coloured points near a place on it.
Vec3 FindGradient(const ColouredCloud& cloud, std::span<const NearPoint> near, const Vec3& place,
                  const Vec3& normal, float reach) {
    const Vec3 across = std::abs(normal.x) < 0.6f ? Vec3{1, 0, 0} : Vec3{0, 1, 0};
    Vec3 u = Cross(normal, across);
    u = u * (1 / Vec3Length(u));
    const Vec3 v = Cross(normal, u);
    LeastSquares<3> equations;
    for (const NearPoint& point : near) {
        const Vec3 way = (cloud.points[point.number] - place) * (1 / reach);
        equations.Add({Vec3Dot(way, u), Vec3Dot(way, v), 1}, cloud.intensities[point.number]);
    }
    const std::array<double, 3> x = Solve(equations);
    return (u * static_cast<float>(x[0]) + v * static_cast<float>(x[1])) * (1 / reach);
}

// The nearest point. Where surfaces of different colours meet, several are at one place: then the
// one that looks most like this intensity.
int FindPartner(const ColouredCloud& cloud, std::span<const NearPoint> near, float intensity) {
    const auto difference = [&](const NearPoint& point) {
        return std::abs(cloud.intensities[point.number] - intensity);
    };
    const NearPoint* best = &near.front();
    for (const NearPoint& point : near) {
        if (cloud.points[point.number] == cloud.points[near.front().number] &&
            difference(point) < difference(*best)) {
            best = &point;
        }
    }
    return best->number;
}

// How far the neighbours are, in the middle of a few points.
float ReachOfNeighbours(std::span<const Vec3> points, const NearestPointTree& tree,
                        int neighbours) {
    constexpr size_t samples = 200;
    std::vector<float> reaches;
    std::vector<NearPoint> found;
    for (size_t i = 0; i < points.size(); i += std::max<size_t>(points.size() / samples, 1)) {
        tree.Nearest(points[i], neighbours, found);
        reaches.push_back(found.empty() ? 0 : std::sqrt(found.back().distanceSquared));
    }
    std::ranges::sort(reaches);
    return reaches[reaches.size() / 2];
}

// Turns the shift towards the axis, or its other end, until it is near enough.
Vec3 KeptNearAxis(const Vec3& shift, Vec3 axis) {
    constexpr float nearCosine = 0.88f, shortest = 1e-5f;
    const float length = Vec3Length(shift);
    if (!(length > shortest) || !(Vec3Length(axis) > 0)) {
        return shift;
    }
    axis = axis * (1 / Vec3Length(axis));
    Vec3 direction = shift * (1 / length);
    axis = Vec3Dot(axis, direction) < 0 ? -axis : axis;
    while (Vec3Dot(axis, direction) < nearCosine) {
        direction = (direction + axis) * 0.5f;
        direction = direction * (1 / Vec3Length(direction));
    }
    return direction * length;
}

bool AreEnough(std::span<const Vec3> points, std::span<const Vec3> target) {
    return points.size() >= fewestFittedPoints && target.size() >= fewestFittedPoints;
}

} // namespace

std::optional<CloudFit> FitToSurface(std::span<const Vec3> points, std::span<const Vec3> target,
                                     const CloudFitOptions& options) {
    assert(options.mostRounds > 0 && !(options.inlierDistance < 0));
    constexpr int neighboursOfNormal = 10;
    if (!AreEnough(points, target)) {
        return std::nullopt;
    }
    const std::vector<Vec3> normals = EstimateNormals(target, neighboursOfNormal, options.control);
    const NearestPointTree tree(target);
    const Size size = SizeOf(points);
    const float inverseRadius = size.radius > 0 ? 1 / size.radius : 1;

    // Scans overlap only in part: what lies beyond the target's border has no partner there.
    const float reach = ReachOfNeighbours(target, tree, neighboursOfNormal);
    constexpr double fewestWithin = 0.1; // of all; else the clouds are still beside each other

    CloudFit fit;
    float limit = options.inlierDistance;
    const auto compare = [&](const Vec3& middle) {
        const auto add = [&](PlaneParts& parts, int begin, int end) {
            for (int i = begin; i < end && !IsCancelled(options.control); i++) {
                const Vec3 place = Transformed(points[i], fit.motion);
                const int nearest = tree.Nearest(place);
                if (nearest < 0) {
                    continue;
                }
                const Vec3& normal = normals[nearest];
                const Vec3 way = target[nearest] - place;
                const float distance = Vec3Dot(normal, way);
                if (!std::isfinite(distance) || (limit > 0 && !(std::abs(distance) < limit))) {
                    continue;
                }
                PlaneSums& sums =
                    Vec3Length(way - normal * distance) > reach ? parts.beyond : parts.within;
                const Vec3 lever = Cross((place - middle) * inverseRadius, normal);
                sums.equations.Add({lever.x, lever.y, lever.z, normal.x, normal.y, normal.z},
                                   distance);
                sums.error += std::abs(distance);
                sums.count++;
            }
        };
        PlaneParts parts = SumOfRanges<PlaneParts>(points.size(), add);
        if (parts.within.count >= fewestWithin * static_cast<double>(points.size())) {
            return parts.within;
        }
        parts.within.Add(parts.beyond);
        return options.mustOverlap ? PlaneSums() : parts.within;
    };
    bool hasMoved = false;
    for (int round = 0; round < options.mostRounds && !IsCancelled(options.control); round++) {
        limit = NextInlierDistance(limit);
        const Vec3 middle = Transformed(size.middle, fit.motion);
        const PlaneSums sums = compare(middle);
        if (sums.count == 0) {
            break;
        }
        const std::array<double, 6> x = Solve(sums.equations);
        const auto value = [&](int i) { return static_cast<float>(x[i]); };
        const Vec3 turn = Vec3{value(0), value(1), value(2)} * inverseRadius;
        const Vec3 shift = {value(3), value(4), value(5)};
        const Mat4 step = TurnAbout(middle, turn, shift);
        Mat4 next;
        Mat4Multiply(next, fit.motion, step);
        if (!IsFinite(next)) {
            return std::nullopt;
        }
        fit.motion = next;
        hasMoved = true;
        if (Vec3Length(turn) <= smallestChange && Vec3Length(shift) <= SmallestShift(size.radius)) {
            break;
        }
    }
    const PlaneSums sums = compare(size.middle);
    if (!hasMoved || sums.count == 0 || IsCancelled(options.control)) {
        return std::nullopt;
    }
    fit.error = static_cast<float>(sums.error / sums.count);
    return fit;
}

std::optional<CloudFit> FitByTranslation(std::span<const Vec3> points, std::span<const Vec3> target,
                                         const CloudFitOptions& options) {
    assert(options.mostRounds > 0 && !(options.inlierDistance < 0));
    if (!AreEnough(points, target)) {
        return std::nullopt;
    }
    const NearestPointTree tree(target);
    const float smallestShift = SmallestShift(SizeOf(points).radius);
    Vec3 shift;
    float limit = options.inlierDistance;
    const auto compare = [&] {
        return SumOfRanges<ShiftSums>(points.size(), [&](ShiftSums& sums, int begin, int end) {
            for (int i = begin; i < end && !IsCancelled(options.control); i++) {
                const Vec3 place = points[i] + shift;
                const int nearest = tree.Nearest(place);
                if (nearest < 0) {
                    continue;
                }
                const Vec3 way = target[nearest] - place;
                const float distance = Vec3LengthSquared(way);
                if (!std::isfinite(distance) || (limit > 0 && !(distance < limit))) {
                    continue;
                }
                for (int axis = 0; axis < 3; axis++) {
                    sums.way[axis] += AxisValue(way, axis);
                }
                sums.error += distance;
                sums.count++;
            }
        });
    };
    bool hasMoved = false;
    for (int round = 0; round < options.mostRounds && !IsCancelled(options.control); round++) {
        limit = NextInlierDistance(limit);
        const ShiftSums sums = compare();
        if (sums.count == 0) {
            break;
        }
        const auto mean = [&](int axis) { return static_cast<float>(sums.way[axis] / sums.count); };
        const Vec3 step = {mean(0), mean(1), mean(2)};
        shift += step;
        shift = options.axis ? KeptNearAxis(shift, *options.axis) : shift;
        hasMoved = true;
        if (!(Vec3Length(step) > smallestShift)) {
            break;
        }
    }
    const ShiftSums sums = compare();
    if (!hasMoved || sums.count == 0 || IsCancelled(options.control)) {
        return std::nullopt;
    }
    CloudFit fit = {.error = static_cast<float>(sums.error / sums.count)};
    Mat4TranslateVec(fit.motion, shift);
    return IsFinite(fit.motion) ? std::optional(fit) : std::nullopt;
}

std::optional<CloudFit> FitByColours(const ColouredCloud& cloud, const ColouredCloud& target,
                                     const CloudFitOptions& options) {
    assert(cloud.intensities.size() == cloud.points.size() &&
           target.intensities.size() == target.points.size());
    constexpr int neighboursOfNormal = 10, neighboursOfColour = 24;
    constexpr float evenColour = 0.01f; // change of intensity within reach; less is noise
    if (!AreEnough(cloud.points, target.points)) {
        return std::nullopt;
    }
    const std::vector<Vec3> normals =
        EstimateNormals(target.points, neighboursOfNormal, options.control);
    const NearestPointTree tree(target.points);
    const float reach = ReachOfNeighbours(target.points, tree, neighboursOfColour);
    if (!(reach > 0) || IsCancelled(options.control)) {
        return std::nullopt;
    }
    const float smallestShift = SmallestShift(SizeOf(cloud.points).radius);
    Vec3 shift;
    float limit = options.inlierDistance;
    const auto compare = [&] {
        return SumOfRanges<ColourSums>(
            cloud.points.size(), [&](ColourSums& sums, int begin, int end) {
                std::vector<NearPoint> found;
                for (int i = begin; i < end && !IsCancelled(options.control); i++) {
                    const Vec3 place = cloud.points[i] + shift;
                    tree.Nearest(place, neighboursOfColour, found);
                    if (found.empty()) {
                        continue;
                    }
                    const int nearest = FindPartner(target, found, cloud.intensities[i]);
                    const Vec3& normal = normals[nearest];
                    const Vec3 way = target.points[nearest] - place;
                    const float distance = Vec3Dot(normal, way);
                    if (!std::isfinite(distance) || (limit > 0 && !(std::abs(distance) < limit))) {
                        continue;
                    }
                    // Lengths count in reaches, so that they weigh as much as intensities.
                    const Vec3 row = normal * (1 / reach);
                    sums.equations.Add({row.x, row.y, row.z}, distance / reach);
                    sums.error += std::abs(distance) / reach;
                    sums.count++;
                    if (Vec3Length(way - normal * distance) > reach) {
                        continue; // beyond the target's border
                    }
                    const Vec3 slope = FindGradient(target, found, place, normal, reach);
                    const float contrast = Vec3Length(slope) * reach;
                    // Of a point to itself there is none, however the colours change around it.
                    const float difference =
                        cloud.intensities[i] - target.intensities[nearest] + Vec3Dot(slope, way);
                    if (contrast > evenColour) {
                        sums.equations.Add({slope.x, slope.y, slope.z},
                                           std::clamp(difference, -contrast, contrast));
                    }
                    sums.error += std::abs(difference);
                }
            });
    };
    bool hasMoved = false;
    for (int round = 0; round < options.mostRounds && !IsCancelled(options.control); round++) {
        limit = NextInlierDistance(limit);
        const ColourSums sums = compare();
        if (sums.count == 0) {
            break;
        }
        const std::array<double, 3> x = Solve(sums.equations);
        const Vec3 step = {static_cast<float>(x[0]), static_cast<float>(x[1]),
                           static_cast<float>(x[2])};
        shift += step;
        hasMoved = true;
        if (!(Vec3Length(step) > smallestShift)) {
            break;
        }
    }
    const ColourSums sums = compare();
    if (!hasMoved || sums.count == 0 || IsCancelled(options.control)) {
        return std::nullopt;
    }
    CloudFit fit = {.error = static_cast<float>(sums.error / sums.count)};
    Mat4TranslateVec(fit.motion, shift);
    return IsFinite(fit.motion) ? std::optional(fit) : std::nullopt;
}

Mat4 FitTranslationInViewPlane(std::span<const Vec3> points, std::span<const Vec3> target,
                               float share, const Mat4& view) {
    const auto flattened = [&](std::span<const Vec3> places) {
        std::vector<Vec3> flat;
        for (const Vec3& place : places) {
            const Vec3 seen = Transformed(place, view);
            flat.push_back({seen.x, seen.y, 0});
        }
        return flat;
    };
    Mat4 motion;
    const std::optional<CloudFit> fit = FitByTranslation(flattened(points), flattened(target));
    if (!fit) {
        return motion;
    }
    Vec3 shift;
    Mat4GetTranslation(fit->motion, shift);
    Mat4 back, turnBack;
    Mat4Inverse(back, view);
    Mat4TranslateVec(motion, Transformed(shift * share, Mat4RotationPart(back, turnBack)));
    return motion;
}
