#include "engine/scene/scene_claims.h"

#include <algorithm>
#include <cstdio>
#include <initializer_list>

#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"

namespace {

bool HasSizes(const char* table, size_t count, std::initializer_list<size_t> sizes) {
    const bool isRight = std::ranges::all_of(sizes, [&](size_t size) { return size == count; });
    if (!isRight) {
        std::fprintf(stderr, "The lists of the %s objects differ in length.\n", table);
    }
    return isRight;
}

// Numbers of one table. -1 names nothing.
struct NumberCheck {
    const char* table;
    int count;

    bool operator()(const char* field, int number) const {
        const bool isThere = number >= -1 && number < count;
        if (!isThere) {
            std::fprintf(stderr, "%s names %s object %d of %d.\n", field, table, number, count);
        }
        return isThere;
    }
    template <typename Link>
    bool operator()(const std::vector<Link>& links) const {
        return std::ranges::all_of(links, [&](const Link& link) {
            return (*this)("A link's parent", link.parent) && (*this)("A link's child", link.child);
        });
    }
};

bool CheckObject(const Object3D* object, const NumberCheck& isWorld, const NumberCheck& isAdded) {
    if (object == nullptr) {
        std::fprintf(stderr, "An object is missing.\n");
        return false;
    }
    return isWorld("worldIndex", object->worldIndex) &&
           isAdded("impostorIndex", object->impostorIndex) &&
           isAdded("collisionSource", object->collisionSource);
}

} // namespace

bool CheckScene(const SceneRecord& scene) {
    const NumberCheck isWorld = {"world", WorldObjectCount(scene)};
    const NumberCheck isAdded = {"added", AddedObjectCount(scene)};
    const auto isSound = [&](const std::unique_ptr<Object3D>& object) {
        return CheckObject(object.get(), isWorld, isAdded);
    };
    return HasSizes("world", scene.worldObjects.size(),
                    {scene.worldSkeletons.size(), scene.worldAnimated.size(),
                     scene.worldStates.size()}) &&
           HasSizes(
               "added", scene.addedObjects.size(),
               {scene.addedAnimated.size(), scene.addedProps.size(), scene.addedStates.size()}) &&
           std::ranges::all_of(scene.worldObjects, isSound) &&
           std::ranges::all_of(scene.addedObjects, isSound) && isWorld(scene.worldLinks) &&
           isAdded(scene.addedLinks) &&
           std::ranges::all_of(scene.worldStates,
                               [&](const WorldObjectState& state) {
                                   return std::ranges::all_of(state.neighbours, [&](int number) {
                                       return isWorld("neighbours", number);
                                   });
                               }) &&
           std::ranges::all_of(scene.clones, [&](const Clone& clone) {
               // Those of a scene that is drawn inside another one stand in the other one's rooms.
               const SceneRecord* world = clone.foundFor.world;
               const bool isElsewhere = world != nullptr && world != &scene;
               return (isElsewhere || isWorld("A clone's insider", clone.insider)) &&
                      (ShowsAddedObject(clone.kind) ? isAdded : isWorld)("A clone's source",
                                                                         clone.source);
           });
}
