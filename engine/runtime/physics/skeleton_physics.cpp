#include "engine/runtime/physics/skeleton_physics.h"

#include <algorithm>
#include <cmath>

#include "engine/physics/props.h"

// The speeds of all bones are those that need the least change of their last ones, under two rules:
// the pivot of a child moves with its parent, and no bone turns about the way to a child. Bones are
// taken from the tips to the root. Each hands on how much its pivot resists being moved, so the
// work grows with the number of bones only.

namespace {

using Vector3 = std::array<double, 3>;
using Matrix3 = std::array<Vector3, 3>;

Vector3 ToDouble(const Vec3& v) {
    return {v.x, v.y, v.z};
}
Vec3 ToFloat(const Vector3& v) {
    return {static_cast<float>(v[0]), static_cast<float>(v[1]), static_cast<float>(v[2])};
}

double Dot(const Vector3& a, const Vector3& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

Vector3 Times(const Matrix3& m, const Vector3& v) {
    return {Dot(m[0], v), Dot(m[1], v), Dot(m[2], v)};
}

Matrix3 Product(const Matrix3& a, const Matrix3& b) {
    Matrix3 result = {};
    for (int i = 0; i < 3; i++) {
        for (int j = 0; j < 3; j++) {
            result[i][j] = a[i][0] * b[0][j] + a[i][1] * b[1][j] + a[i][2] * b[2][j];
        }
    }
    return result;
}

Matrix3 Transposed(const Matrix3& m) {
    Matrix3 result;
    for (int i = 0; i < 3; i++) {
        result[i] = {m[0][i], m[1][i], m[2][i]};
    }
    return result;
}

void Add(Vector3& sum, const Vector3& v, double factor = 1) {
    for (int i = 0; i < 3; i++) {
        sum[i] += factor * v[i];
    }
}
void Add(Matrix3& sum, const Matrix3& m, double factor = 1) {
    for (int i = 0; i < 3; i++) {
        Add(sum[i], m[i], factor);
    }
}

// What a speed of turning adds to the speed of a point: arm is from the pivot to it.
Matrix3 SpeedAt(const Vector3& arm) {
    return {{{0, arm[2], -arm[1]}, {-arm[2], 0, arm[0]}, {arm[1], -arm[0], 0}}};
}

Matrix3 Diagonal(double value) {
    return {{{value, 0, 0}, {0, value, 0}, {0, 0, value}}};
}

// Directions at right angles to each other, from as many as they are.
struct Directions {
    std::array<Vector3, 3> axes;
    int count = 0;

    void Add(Vector3 direction) {
        const double length = std::sqrt(Dot(direction, direction));
        for (int i = 0; i < count; i++) {
            ::Add(direction, axes[i], -Dot(direction, axes[i]));
        }
        const double left = std::sqrt(Dot(direction, direction));
        if (count < 3 && left > 1e-5 * length) {
            for (double& coordinate : direction) {
                coordinate /= left;
            }
            axes[count++] = direction;
        }
    }
};

// The inverse of a symmetric matrix within the directions in which turning is free.
Matrix3 InverseWithin(const Matrix3& m, const Directions& barred) {
    Directions all = barred;
    for (int i = 0; i < 3; i++) {
        Vector3 axis = {};
        axis[i] = 1;
        all.Add(axis);
    }
    // Of the matrix with each barred direction as if nothing could turn it.
    Matrix3 result = {};
    std::array<Vector3, 3> conjugate;
    for (int i = barred.count; i < all.count; i++) {
        Vector3 axis = all.axes[i];
        for (int j = barred.count; j < i; j++) {
            const double own = Dot(conjugate[j], Times(m, conjugate[j]));
            if (own > 1e-12) {
                Add(axis, conjugate[j], -Dot(all.axes[i], Times(m, conjugate[j])) / own);
            }
        }
        conjugate[i] = axis;
        const double resistance = Dot(axis, Times(m, axis));
        for (int row = 0; resistance > 1e-12 && row < 3; row++) {
            Add(result[row], axis, axis[row] / resistance);
        }
    }
    return result;
}

struct SwingingBone {
    // How it resists turning, moving, and both together, with all that hangs on it.
    Matrix3 turning, moving, mixed = {};
    Vector3 turn, move; // that its last speeds want
    Directions barred;
    Matrix3 freeTurning;
    Vector3 arm = {}; // from the parent's pivot
    int parent = -1;
    Vector3 angularVelocity = {}, velocity = {};
};

Vec3 ArmOf(const Skeleton& skeleton, int parent, int child, const Quat& orientation,
           const SkeletonStep& step) {
    Vec3 way = skeleton.bones[child].pivot - skeleton.bones[parent].pivot;
    if (parent == skeleton.root && step.base != static_cast<int>(SkeletonBase::AsPosed)) {
        way = {0, Vec3Length(way), 0};
    }
    Mat4 turn;
    return Transformed(way, Mat4FromQuat(orientation, turn));
}

void HandOnToParent(SwingingBone& bone, SwingingBone& parent) {
    // The bone turns as it likes best for each speed of its pivot.
    const Matrix3 fromMoving = Product(Transposed(bone.mixed), bone.freeTurning);
    Matrix3 moving = bone.moving;
    Add(moving, Product(fromMoving, bone.mixed), -1);
    Vector3 move = bone.move;
    Add(move, Times(fromMoving, bone.turn), -1);

    const Matrix3 speed = SpeedAt(bone.arm), back = Transposed(speed);
    const Matrix3 mixed = Product(back, moving);
    Add(parent.moving, moving);
    Add(parent.mixed, mixed);
    Add(parent.turning, Product(mixed, speed));
    Add(parent.move, move);
    Add(parent.turn, Times(back, move));
}

void FindTurn(SwingingBone& bone) {
    Vector3 turn = bone.turn;
    Add(turn, Times(bone.mixed, bone.velocity), -1);
    bone.angularVelocity = Times(bone.freeTurning, turn);
}

void SolveSpeeds(std::vector<SwingingBone>& bones, const std::vector<int>& order) {
    for (auto id = order.rbegin(); id != order.rend(); ++id) {
        SwingingBone& bone = bones[*id];
        bone.freeTurning = InverseWithin(bone.turning, bone.barred);
        if (bone.parent >= 0) {
            HandOnToParent(bone, bones[bone.parent]);
        }
    }
    for (const int id : order) {
        SwingingBone& bone = bones[id];
        if (bone.parent >= 0) {
            const SwingingBone& parent = bones[bone.parent];
            bone.velocity = parent.velocity;
            Add(bone.velocity, Times(SpeedAt(bone.arm), parent.angularVelocity));
        } else {
            const Matrix3 fromMoving = Product(Transposed(bone.mixed), bone.freeTurning);
            Matrix3 moving = bone.moving;
            Add(moving, Product(fromMoving, bone.mixed), -1);
            Vector3 move = bone.move;
            Add(move, Times(fromMoving, bone.turn), -1);
            bone.velocity = Times(InverseWithin(moving, {}), move);
        }
        FindTurn(bone);
    }
}

bool IsFinite(const Vec3& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

void StorePose(Skeleton& skeleton, int key, int bone, const Quat& orientation,
               const SkeletonStep& step) {
    const bool isRoot = bone == skeleton.root;
    if (isRoot && !step.rootFree) {
        return;
    }
    BonePose& pose = EditKeyPose(skeleton, key, bone);
    const bool staysAtRest = isRoot && step.base >= static_cast<int>(SkeletonBase::FixedRoot);
    pose.orientation = staysAtRest ? Quat() : orientation;
    pose.euler = {};
}

} // namespace

void SolveBonesTreePhysics(Skeleton& skeleton, int key, int stateKey, const SkeletonStep& step) {
    std::vector<SwingingBone> bones(skeleton.bones.size());
    std::vector<int> order;
    WalkBones(skeleton, skeleton.root, [&](int id, int parent) {
        const BonePose& state = KeyPose(skeleton, stateKey, id);
        SwingingBone& bone = bones[id];
        const bool isRoot = parent < 0;
        bone.parent = parent;
        bone.turning = Diagonal(step.momentum);
        bone.moving = Diagonal(step.velocity);
        bone.turn = ToDouble(isRoot ? step.move : state.euler);
        bone.move = ToDouble(isRoot ? step.gravity : state.translation + step.gravity);
        if (!isRoot) {
            bone.arm = ToDouble(
                ArmOf(skeleton, parent, id, KeyPose(skeleton, stateKey, parent).orientation, step));
            bones[parent].barred.Add(bone.arm);
        }
        order.push_back(id);
    });
    SolveSpeeds(bones, order);

    for (const int id : order) {
        const Vec3 angularVelocity = ToFloat(bones[id].angularVelocity);
        const Vec3 velocity = ToFloat(bones[id].velocity);
        const Vec3 turn = angularVelocity * step.time;
        if (skeleton.bones[id].children.size() > 1 || !IsFinite(turn) || !IsFinite(velocity)) {
            continue;
        }
        Quat orientation = KeyPose(skeleton, key, id).orientation;
        TurnOrientation(orientation, turn, 1);
        StorePose(skeleton, key, id, orientation, step);
        BonePose& state = EditKeyPose(skeleton, stateKey, id);
        state.orientation = orientation;
        state.euler = angularVelocity;
        state.translation = velocity;
    }
}
