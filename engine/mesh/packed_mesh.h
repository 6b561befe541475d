#pragma once

// Packed copies of what loops over large meshes read.

#include <array>
#include <cstddef>
#include <memory>
#include <new>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "engine/math/vectors.h"
#include "platform/jobs/jobs.h"

struct Object3D;

// Elements that one thread takes at a time; smaller meshes stay on the calling thread.
constexpr int parallelGrain = 16384;

// A vector whose elements start without a value: the threads that fill it are the first to touch
// its memory, which saves a pass on one thread.
template <typename T>
struct UnfilledAllocator : std::allocator<T> {
    template <typename U>
    struct rebind {
        using other = UnfilledAllocator<U>;
    };
    template <typename U>
    void construct(U*) {}
    template <typename U, typename... Arguments>
    void construct(U* element, Arguments&&... arguments) {
        new (element) U(std::forward<Arguments>(arguments)...);
    }
};
template <typename T>
using PackedArray = std::vector<T, UnfilledAllocator<T>>;

// Gives an empty vector this many elements. The system provides memory when it is first touched,
// and here all processors do that: subdividing a million faces takes two thirds of the time.
template <typename T>
void ResizeLarge(std::vector<T>& items, size_t count) {
    constexpr size_t page = 4096;
    items.reserve(count);
    std::byte* const memory = reinterpret_cast<std::byte*>(items.data());
    ParallelFor(static_cast<int>(count * sizeof(T) / page), 2048, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            *static_cast<volatile std::byte*>(memory + i * page) = std::byte{0};
        }
    });
    items.resize(count);
}

using FaceVertices = std::array<int, 3>;

PackedArray<Vec3> PackPositions(const Object3D& object);
PackedArray<FaceVertices> PackFaceVertices(const Object3D& object);

// The box around the positions; without any, min lies above max.
struct PositionBox {
    Vec3 min, max;
};
PositionBox FindPositionBox(std::span<const Vec3> positions);
PositionBox WidenBox(const PositionBox& a, const PositionBox& b);
// The first one wins ties.
float Vec3::*LongestAxis(const PositionBox& box);

// Boxes that touch overlap.
inline bool BoxesOverlap(const Vec3& minA, const Vec3& maxA, const Vec3& minB, const Vec3& maxB) {
    return minA.x <= maxB.x && maxA.x >= minB.x && minA.y <= maxB.y && maxA.y >= minB.y &&
           minA.z <= maxB.z && maxA.z >= minB.z;
}

// The numbers below count that the test takes, in increasing order.
template <typename Test>
std::vector<int> SelectNumbers(int count, Test takes) {
    // Each range counts its own first, so that it knows where to write them.
    std::vector<int> starts(count / parallelGrain + 2);
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        int taken = 0;
        for (int i = begin; i < end; i++) {
            taken += takes(i) ? 1 : 0;
        }
        starts[begin / parallelGrain + 1] = taken;
    });
    std::partial_sum(starts.begin(), starts.end(), starts.begin());
    std::vector<int> numbers(starts.back());
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        int next = starts[begin / parallelGrain];
        for (int i = begin; i < end; i++) {
            if (takes(i)) {
                numbers[next++] = i;
            }
        }
    });
    return numbers;
}

// Calls collect(begin, end, found) for ranges of at most grain items, and puts what they found in
// one row, in the order of the items.
template <typename Found, typename Collect>
std::vector<Found> CollectInOrder(int count, int grain, Collect collect) {
    std::vector<std::vector<Found>> parts(count / grain + 1);
    ParallelFor(count, grain,
                [&](int begin, int end) { collect(begin, end, parts[begin / grain]); });
    size_t size = 0;
    for (const std::vector<Found>& part : parts) {
        size += part.size();
    }
    std::vector<Found> all;
    all.reserve(size);
    for (const std::vector<Found>& part : parts) {
        all.insert(all.end(), part.begin(), part.end());
    }
    return all;
}
