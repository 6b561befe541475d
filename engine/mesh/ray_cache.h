#pragma once

// The tree of faces that ray tests build for an object, and keep while it stays as it is.

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>

struct FaceTree;
struct Object3D;
enum class FacePositions;

// Any number of threads may ask at a time, while none changes the object. Copies start empty, and
// assigning anything, such as nullptr, empties it.
class RayCache {
public:
    RayCache() = default;
    RayCache(std::nullptr_t) {}
    RayCache(const RayCache&) {}
    RayCache& operator=(const RayCache&);

    // Of the object that holds this cache. Null: looking at all faces is still quicker than
    // building a tree.
    const FaceTree* TreeOf(const Object3D& object, FacePositions positions) const;

private:
    // A stamp stands for one state of the object; 0: for none.
    mutable std::atomic<uint64_t> stampOfTree = 0;
    mutable std::mutex mutex; // guards the fields below, but for reading a tree whose stamp fits
    mutable std::shared_ptr<const FaceTree> tree;
    mutable uint64_t stampOfTests = 0;
    mutable int testsWithoutTree = 0;
};
