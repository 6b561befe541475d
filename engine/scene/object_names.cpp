#include "engine/scene/object_names.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

namespace {

bool IsObjectName(std::string_view name) {
    constexpr size_t longestName = 47;
    return name.size() <= longestName && std::ranges::all_of(name, [](char c) {
               return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') ||
                      c == ' ' || c == '-' || c == '_';
           });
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
