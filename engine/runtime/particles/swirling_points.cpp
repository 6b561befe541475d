#include "engine/runtime/particles/swirling_points.h"

#include <cmath>

#include "platform/jobs/jobs.h"

namespace {

constexpr float sizePerD = 15;

// (0, 0, length), turned at random.
Vec3 RandomDirection(int k, float length, RandomCursor& random) {
    const int first = NextTableRandom(random), second = NextTableRandom(random);
    const int third = NextTableRandom(random);
    const auto degrees = [&](int value) { // a float of so many turns has no direction left
        return static_cast<float>(static_cast<int64_t>(k) * value % 360);
    };
    Mat4 turn;
    Mat4RotateEulerDegrees(turn, k != 0 ? static_cast<float>(third % k) : 0, degrees(second),
                           degrees(first));
    return Transformed({0, 0, length}, turn);
}

float Wrapped(float value, float halfSize) {
    const float below = value > halfSize ? value - 2 * halfSize : value;
    return below < -halfSize ? below + 2 * halfSize : below;
}

} // namespace

void SetIblissSize(IblissField& field, int K, float D) {
    field.K = K;
    field.D = D;
    field.halfSize = sizePerD * D;
    const size_t side = 2 * static_cast<size_t>(K);
    if (field.points.size() < side * side * side) {
        field.points.resize(side * side * side);
    }
}

Vec3* IblissPoint(IblissField& field, int x, int y, int z) {
    const int side = 2 * field.K;
    for (const int index : {x, y, z}) {
        if (index < 0 || index >= side) {
            return nullptr;
        }
    }
    return &field.points[x + side * (y + side * z)];
}

void ScatterIblissPoints(IblissField& field, RandomCursor& random) {
    const auto next = [&] {
        return static_cast<float>(NextTableRandom(random) % 10000 - 5000) * field.halfSize *
               0.0002f;
    };
    const int side = 2 * field.K;
    for (int x = 0; x < side; x++) {
        for (int y = 0; y < side; y++) {
            for (int z = 0; z < side; z++) {
                Vec3& point = *IblissPoint(field, x, y, z);
                point.z = next();
                point.y = next();
                point.x = next();
            }
        }
    }
}

void InitIblissCia(IblissField& field, RandomCursor& random) {
    constexpr float weight = 500;
    field.sources = {{{field.halfSize * 0.5f, 0, 0}, weight}};
    ScatterIblissPoints(field, random);
}

void InitIblissWith(IblissField& field, int K, float D, RandomCursor& random) {
    SetIblissSize(field, K, D);
    ScatterIblissPoints(field, random);
}

void StepIblissField(IblissField& field, int K1, int K2, float dt, RandomCursor& random) {
    constexpr float flow = 10, whirl = 100, rise = 10;
    const Vec3 ofOdd = RandomDirection(K1, flow, random);
    const Vec3 ofEven = RandomDirection(K2, -flow, random);
    const int side = 2 * field.K;
    ParallelFor(side * side * side, 4096, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const Vec3 point = field.points[i];
            const float potential = FieldPotential(field.sources, point);
            const Vec3 push =
                Cross(i % 2 != 0 ? ofOdd : ofEven, FieldDirection(field.sources, point)) *
                (flow * potential);
            const float distance = Vec3Length(point);
            const float circling = distance > 0 ? whirl / distance : 0;
            const Vec3 next = {point.x + (push.x - circling * point.y) * dt,
                               point.y + (push.y + circling * point.x) * dt + rise,
                               point.z + (push.z - circling * point.z) * dt};
            field.points[i] = {Wrapped(next.x, field.halfSize), Wrapped(next.y, field.halfSize),
                               Wrapped(next.z, field.halfSize)};
        }
    });
}
