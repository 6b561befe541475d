#pragma once

// The frames of functions whose first argument is a world object with bones, or a clone of one.

#include <type_traits>

#include "engine/animation/bone_pose.h"
#include "engine/mesh/transforms.h"
#include "engine/scriptapi/arguments/bone_arguments.h"

// What a function answers for a world object without bones.
enum class NoTree { Zero, MinusOne, Error };

// Runs `work`, which gives the result or nothing. A world object that doesn't exist is an error
// with the result 0.
template <auto work, NoTree noTree = NoTree::Error>
auto OfTree(ScriptCall& call) {
    using Given = decltype(work(call, std::declval<Skeleton&>()));
    using Result = std::conditional_t<std::is_same_v<Given, float>, float, int32_t>;
    if (FindWorldObject(call, 0) == nullptr) {
        return Result{0};
    }
    Skeleton* tree = noTree == NoTree::Error ? FindSkeleton(call, 0) : SkeletonAt(call, 0);
    if (tree == nullptr) {
        return Result{noTree == NoTree::Zero ? 0 : -1};
    }
    if constexpr (std::is_void_v<Given>) {
        work(call, *tree);
        return Result{0};
    } else {
        return static_cast<Result>(work(call, *tree));
    }
}

// The pose of the arguments from this one on: two keys and the share between them.
inline void PoseByKeys(const ScriptCall& call, Skeleton& tree, int first) {
    InterpolateBonesKeys(tree, call.Int(first), call.Int(first + 1), call.Float(first + 2));
}
// Two such poses, and the share between them.
inline void PoseByTwoPairs(const ScriptCall& call, Skeleton& tree, int first) {
    InterpolateBonesTwoKeys(tree, call.Int(first), call.Int(first + 1), call.Float(first + 2),
                            call.Int(first + 3), call.Int(first + 4), call.Float(first + 5),
                            call.Float(first + 6));
}

inline Vec3 EulersOfMatrix(const Mat4& matrix) {
    Vec3 degrees;
    Mat4ToEulerDegrees(matrix, degrees.x, degrees.y, degrees.z);
    return degrees;
}

inline Mat4 Product(const Mat4& first, const Mat4& second) {
    Mat4 product;
    return Mat4Multiply(product, first, second);
}

// Scales, turns and then moves.
inline Mat4 PlaceMatrix(const Vec3& position, const Vec3& rotation, const Vec3& scale = {1, 1, 1}) {
    Mat4 matrix;
    Mat4ScaleVec(matrix, scale);
    Mat4RotateEulerDegreesVec(matrix, rotation);
    Mat4TranslateVec(matrix, position);
    return matrix;
}
