#include "engine/edit/core/losses.h"

#include <algorithm>
#include <utility>

#include "engine/animation/keyframe_commands.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"

namespace {

void AddToTip(Outcome& outcome, std::string_view sentence) {
    const std::string_view between = outcome.tip.empty()          ? ""
                                     : outcome.tip.ends_with('.') ? " "
                                                                  : ". ";
    outcome.tip += Joined(between, sentence);
}

} // namespace

void AddLosses(Outcome& outcome, std::string_view losses) {
    AddToTip(outcome, Joined("Gone: ", losses, "."));
}

int CountPoses(const Skeleton* skeleton) {
    const auto isStored = [](const auto& pose) { return !pose.empty(); };
    return skeleton == nullptr ? 0
                               : static_cast<int>(std::ranges::count_if(skeleton->keys, isStored));
}

bool HasReflection(const SceneRecord& scene, ObjectRef object) {
    const Object3D& mesh = MeshOf(scene, object);
    return object.added ? IsGlass(mesh) || mesh.envMapped
                        : SkeletonOf(scene, object) != nullptr &&
                              scene.worldStates[object.index].envMappingFactor > 0;
}

Belongings CountBelongings(const SceneRecord& scene) {
    Belongings all;
    all.links = static_cast<int>(scene.addedLinks.size() + scene.worldLinks.size());
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            const TextSubjects text = SubjectsOfText(ObjectOf(scene, object).objectText);
            all.lamps += text.lamps;
            all.bodyLinks += text.links;
            all.texts += text.others > 0;
            all.keyframes += IsAnimated(scene.keyframeTrack, added, object.index);
            all.reflections += HasReflection(scene, object);
            if (!added && HasOnlyPoints(ObjectOf(scene, object))) {
                all.points += VertexCount(ObjectOf(scene, object));
            }
            for (const VertexKey& key : ObjectOf(scene, object).keys) {
                all.vertexKeys += std::ssize(key.vertices);
            }
        }
    }
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Skeleton* skeleton = scene.worldSkeletons[i].get();
        const Skeleton* boneList = scene.worldStates[i].boneList.get();
        all.bones += skeleton != nullptr || boneList != nullptr;
        // Bones that become temporary nodes keep their poses there.
        all.poses += std::max(CountPoses(skeleton), CountPoses(boneList));
    }
    return all;
}

Outcome TellLosses(const SceneRecord& scene, const Belongings& before, Outcome outcome,
                   const Belongings& meant) {
    struct Kind {
        std::string_view name;
        int Belongings::*count;
    };
    constexpr Kind kinds[] = {
        {"keyframes", &Belongings::keyframes}, {"links", &Belongings::links},
        {"bones", &Belongings::bones},         {"poses", &Belongings::poses},
        {"lamps", &Belongings::lamps},         {"physics links", &Belongings::bodyLinks},
        {"texts", &Belongings::texts},         {"reflections", &Belongings::reflections}};
    if (!IsDone(outcome)) {
        return outcome;
    }
    const Belongings after = CountBelongings(scene);
    std::string losses;
    const auto add = [&](std::string_view name) {
        losses += Joined(losses.empty() ? "" : ", ", name);
    };
    for (const Kind& kind : kinds) {
        if (after.*kind.count < before.*kind.count - meant.*kind.count) {
            add(kind.name);
        }
    }
    if (after.vertexKeys < before.vertexKeys - meant.vertexKeys) {
        add("vertex keys");
    }
    if (after.points < before.points - meant.points) {
        add("points");
    }
    if (!losses.empty()) {
        AddLosses(outcome, losses);
    }
    return outcome;
}

Outcome TellKeyframesStay(const SceneRecord& scene, std::span<const ObjectRef> copied,
                          Outcome outcome) {
    if (IsDone(outcome) && std::ranges::any_of(copied, [&](ObjectRef object) {
            return IsAnimated(scene.keyframeTrack, object.added, object.index);
        })) {
        AddToTip(outcome, "Copies have no keyframes.");
    }
    return outcome;
}

Outcome TellStoredWithout(Outcome outcome, const StoredWithout& lacking) {
    std::string names;
    for (const auto& [isLacking, name] : {std::pair{lacking.bones, "bones"},
                                          {lacking.glass, "its glass"},
                                          {lacking.links, "links to other objects"}}) {
        names += isLacking ? Joined(names.empty() ? "" : ", ", name) : "";
    }
    if (IsDone(outcome) && !names.empty()) {
        AddToTip(outcome, Joined("Stored without ", names, "."));
    }
    return outcome;
}

Outcome DeleteEmptied(SceneRecord& scene, std::span<const ObjectRef> objects, Outcome outcome) {
    const Belongings before = CountBelongings(scene);
    DeleteObjects(scene, objects);
    return TellLosses(scene, before, std::move(outcome));
}

std::vector<ObjectId> FindKeyedObjects(const SceneRecord& scene) {
    std::vector<ObjectId> keyed;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            if (!ObjectOf(scene, object).keys.empty()) {
                keyed.push_back(StateOf(scene, object).id);
            }
        }
    }
    std::ranges::sort(keyed);
    return keyed;
}

void TellLostKeys(const SceneRecord& scene, const std::vector<ObjectId>& keyed, Outcome& outcome) {
    const std::vector<ObjectId> still = FindKeyedObjects(scene);
    const auto hasLostThem = [&](ObjectId id) {
        return !std::ranges::binary_search(still, id) && FindObjectById(scene, id);
    };
    if (std::ranges::any_of(keyed, hasLostThem)) {
        AddLosses(outcome, "vertex keys");
    }
}
