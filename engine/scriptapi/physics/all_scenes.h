#pragma once

#include "engine/scene/secondary_scene.h"
#include "engine/session/session.h"

// The main scene and the secondary ones. Duplicates share their record, which then comes again.
template <typename Visit>
void ForEachScene(Session& session, Visit visit) {
    visit(*session.scenes->mainScene);
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            visit(*secondary->scene);
        }
    }
}
