#include "engine/mesh/ray_cache.h"

#include <cassert>

#include "engine/mesh/face_tree.h"

namespace {

// Building a tree takes about as long as this many tests of all faces.
constexpr int testsBeforeTree = 32;
constexpr int fewestFacesForTree = 64;

// A single number, so that threads can compare it without a lock.
uint64_t StampOf(const Object3D& object) {
    constexpr uint64_t goldenRatio = 0x9e3779b97f4a7c15; // spreads every bit over the higher ones
    uint64_t stamp = 0;
    for (const uint64_t part : {uint64_t{reinterpret_cast<uintptr_t>(object.faces.data())},
                                uint64_t{reinterpret_cast<uintptr_t>(object.vertices.data())},
                                uint64_t{object.faces.size()}, object.changed.Stamp()}) {
        stamp = (std::rotl(stamp, 32) ^ part) * goldenRatio;
    }
    return stamp | 1;
}

} // namespace

RayCache& RayCache::operator=(const RayCache&) {
    stampOfTree.store(0, std::memory_order_relaxed);
    tree = nullptr;
    stampOfTests = 0;
    return *this;
}

const FaceTree* RayCache::TreeOf(const Object3D& object, FacePositions positions) const {
    assert(this ==
           (positions == FacePositions::Stored ? &object.storedRayCache : &object.rayCache));
    if (FaceCount(object) < fewestFacesForTree) {
        return nullptr;
    }
    const uint64_t stamp = StampOf(object);
    if (stampOfTree == stamp) {
        return tree.get();
    }

    const std::lock_guard lock(mutex);
    if (stampOfTests != stamp) {
        stampOfTests = stamp;
        testsWithoutTree = 0;
        stampOfTree = 0;
        tree = nullptr;
    }
    if (tree == nullptr && testsWithoutTree++ >= testsBeforeTree) {
        tree = std::make_shared<FaceTree>(BuildFaceTree(object, positions));
        stampOfTree = stamp;
    }
    return tree.get();
}
