// The table of clones as a whole: giving clones their sources, their number, and banks of tables.

#include "engine/game/clone_banks.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/clones/clone_table.h"

namespace {

template <CloneKind kind>
int32_t AssignSource(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    if (!(ShowsAddedObject(kind) ? CheckAddedObject : CheckWorldObject)(call, 1, scene)) {
        return 0;
    }
    if (!CheckIndex(call, 0, maximumClones)) {
        return -1;
    }
    if (call.Int(0) >= std::ssize(scene.clones)) {
        SetCloneCount(scene, call.Int(0) + 1);
    }
    Clone& clone = scene.clones[call.Int(0)] = {.source = call.Int(1), .kind = kind};
    clone.height = SourceRadius(scene, clone);
    return 0;
}

int32_t GetCount(ScriptCall& call) {
    return static_cast<int32_t>(CurrentScene(call).clones.size());
}

int32_t SetCount(ScriptCall& call) {
    SetCloneCount(CurrentScene(call), std::clamp(call.Int(0), 0, maximumClones));
    return 0;
}

int32_t Reset(ScriptCall& call) {
    ResetClones(CurrentScene(call));
    return 0;
}

// ---- Banks

void SaveToBank(SceneRecord& scene, std::vector<Clone>& bank) {
    bank = scene.clones;
    for (Clone& clone : bank) {
        clone.prop = nullptr; // a body belongs to one clone in one world
    }
}

void RestoreFromBank(SceneRecord& scene, std::vector<Clone>& bank) {
    SetCloneCount(scene, static_cast<int>(bank.size()));
    scene.clones = bank;
    for (Clone& clone : scene.clones) {
        ForgetMissingObjects(scene, clone);
    }
}

void FreeBank(SceneRecord&, std::vector<Clone>& bank) {
    bank = std::vector<Clone>();
}

template <void (*use)(SceneRecord&, std::vector<Clone>&)>
int32_t WithBank(ScriptCall& call) {
    std::vector<Clone>* bank = FindElement(call, 0, SessionShare<CloneBanks>(call).cloneBanks);
    if (bank == nullptr) {
        return -1;
    }
    use(CurrentScene(call), *bank);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setCloneWO", AssignSource<CloneKind::SkinnedWorldObject>},
    {"setCloneWOAsMorph", AssignSource<CloneKind::KeyedWorldObject>},
    {"setCloneWOAsAdditionnal", AssignSource<CloneKind::AddedObject>},
    {"setCloneWOAddedAsMorph", AssignSource<CloneKind::KeyedAddedObject>},
    {"getNumClones", GetCount},
    {"setNBClones", SetCount},
    {"resetClones", Reset},
    {"bankClonesSet", WithBank<SaveToBank>},
    {"bankClonesGet", WithBank<RestoreFromBank>},
    {"bankClonesFree", WithBank<FreeBank>},
};

} // namespace

void BindClonesCloneTableFunctions(Session& session) {
    BindHandlers(session, handlers);
}
