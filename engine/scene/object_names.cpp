#include "engine/scene/object_names.h"

#include <string_view>
#include <unordered_map>

#include "engine/mesh/object3d.h"
#include "engine/scene/scene_objects.h"
#include "platform/basics/utf8.h"

namespace {

bool IsObjectName(std::string_view name) {
    if (name.empty() || !IsUtf8(name)) {
        return false;
    }
    while (!name.empty()) {
        const char32_t character = TakeUtf8(name);
        if (character < ' ' || (character >= 0x7f && character <= 0x9f)) { // control characters
            return false;
        }
    }
    return true;
}

} // namespace

void SanitizeWorldObjectName(std::string& name) {
    if (!IsObjectName(name)) {
        name = "WORLD";
    }
}

void SanitizeAddedObjectName(std::string& name) {
    if (!IsObjectName(name)) {
        name = "ADDED";
    }
}

void LinkNavigationMarkers(SceneObjects& scene) {
    std::unordered_map<std::string_view, int> markers;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (const std::string& name = scene.addedObjects[i]->name; name.starts_with("NAV")) {
            markers.try_emplace(name, i);
        }
    }
    const auto link = [&](const auto& objects, const std::string& prefix) {
        for (size_t i = 0; i < objects.size(); i++) {
            const auto found = markers.find(prefix + std::to_string(i));
            objects[i]->collisionSource = found != markers.end() ? found->second : -1;
        }
    };
    link(scene.worldObjects, "NAV");
    link(scene.addedObjects, "NAVADD");
}

std::optional<ObjectRef> NavigationMarkerOf(const SceneObjects& scene, ObjectRef object) {
    const ObjectRef marker = {true, ObjectOf(scene, object).collisionSource};
    return ObjectExists(scene, marker) && marker != object ? std::optional(marker) : std::nullopt;
}
