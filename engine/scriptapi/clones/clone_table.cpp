#include "engine/scriptapi/clones/clone_table.h"

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_record.h"

namespace {

struct ClonesBeyondCount {
    std::vector<Clone> clones; // the one right behind the count comes last
};

} // namespace

void SetCloneCount(SceneRecord& scene, int count) {
    std::vector<Clone>& beyond = SceneRunShare<ClonesBeyondCount>(scene).clones;
    const auto moveLast = [](std::vector<Clone>& from, std::vector<Clone>& to) {
        to.push_back(std::move(from.back()));
        from.pop_back();
    };
    while (std::ssize(scene.clones) > count) {
        moveLast(scene.clones, beyond);
    }
    while (std::ssize(scene.clones) < count && !beyond.empty()) {
        moveLast(beyond, scene.clones);
        ForgetMissingObjects(scene, scene.clones.back());
    }
    scene.clones.resize(count);
}

void ForgetMissingObjects(const SceneRecord& scene, Clone& clone) {
    if (!SourceRefOfClone(scene, clone)) {
        clone.source = -1;
    }
    if (!IsWorldObject(scene, clone.insider)) {
        clone.insider = -1;
    }
}

void ResetClones(SceneRecord& scene) {
    ResetObjectDrawSlots(scene);
    SceneRunShare<ClonesBeyondCount>(scene) = {};
}

std::optional<ObjectRef> SourceRefOfClone(const SceneRecord& scene, const Clone& clone) {
    const ObjectRef source = {ShowsAddedObject(clone.kind), clone.source};
    return ObjectExists(scene, source) ? std::optional(source) : std::nullopt;
}

float SourceRadius(SceneRecord& scene, const Clone& clone) {
    const std::optional<ObjectRef> source = SourceRefOfClone(scene, clone);
    if (!source) {
        return 0;
    }
    const float radius = MeshOf(std::as_const(scene), *source).radius;
    return radius >= 0 ? radius : ObjectRadius(MeshOf(scene, *source));
}
