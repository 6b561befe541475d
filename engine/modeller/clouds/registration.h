#pragma once

// Moves clouds of points onto others by iterative closest point: each point takes the nearest one
// for its partner, again and again. See engine/geometry/rigid_fit.h for the motion that brings
// points to points; here are those that bring them to the surface between them, or just shift them.

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "engine/math/vectors.h"
#include "platform/jobs/jobs.h"

constexpr int fewestFittedPoints = 5; // of either cloud

struct CloudFitOptions {
    int mostRounds = 200;
    // Points that are farther from the other surface don't count; a translation compares squared
    // distances of points. The limit shrinks by a tenth each round, to 0.05. 0: all count.
    float inlierDistance = 0;
    std::optional<Vec3> axis = {}; // of a translation, which stays within 28 degrees of it
    bool mustOverlap = false;      // surfaces that lie beside each other have no fit
    JobControl* control = nullptr;
};

struct CloudFit {
    Mat4 motion;
    float error = 0; // comparable between fits to the same cloud; 0: perfect
};

// Turns and shifts. Nothing, as for all of these: there are too few points, none of them count, or
// the operation was cancelled.
std::optional<CloudFit> FitToSurface(std::span<const Vec3> points, std::span<const Vec3> target,
                                     const CloudFitOptions& options = {});
// Only shifts.
std::optional<CloudFit> FitByTranslation(std::span<const Vec3> points, std::span<const Vec3> target,
                                         const CloudFitOptions& options = {});

// Shifts the points by this share of the way onto the others, as seen in the view: never towards
// the eye. The identity: there is no fit.
Mat4 FitTranslationInViewPlane(std::span<const Vec3> points, std::span<const Vec3> target,
                               float share, const Mat4& view);

// ---- Coloured clouds

struct ColouredCloud {
    std::vector<Vec3> points;
    std::vector<float> intensities; // 0 to 1
};

// Shifts the cloud so that its surface lies on the other and its pattern on the other's pattern.
// Where the colours are even only the shape counts.
std::optional<CloudFit> FitByColours(const ColouredCloud& cloud, const ColouredCloud& target,
                                     const CloudFitOptions& options = {});
