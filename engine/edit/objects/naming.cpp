#include "engine/edit/objects/naming.h"

#include <algorithm>
#include <unordered_map>

#include "engine/edit/core/fixed_messages.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/utf8.h"

namespace {

std::vector<int> SourcesOfInstances(const SceneRecord& scene) {
    std::vector<int> sources(scene.addedObjects.size());
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        sources[i] = SourceOfInstance(scene, i);
    }
    return sources;
}

bool IsNameForTexts(const std::string& name) {
    return !name.empty() && name.find_first_of("\"\r\n") == name.npos;
}

std::string SourceLine(const SceneRecord& scene, int source, bool hasOwnName) {
    return hasOwnName ? "IMPOSTORNAME \"" + scene.addedObjects[source]->name + "\""
                      : "IMPOSTOR " + std::to_string(source);
}

// After renaming. Texts name a source by its name where that is its own, else by its number.
void KeepSources(SceneRecord& scene, const std::vector<int>& sources) {
    std::unordered_map<std::string_view, int> nameCounts;
    for (const auto& object : scene.addedObjects) {
        nameCounts[object->name]++;
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        std::string& text = scene.addedObjects[i]->objectText;
        if (sources[i] < 0 || text.find("IMPOSTORNAME") == text.npos) {
            continue;
        }
        const std::string& name = scene.addedObjects[sources[i]]->name;
        const bool hasOwnName = nameCounts[name] == 1 && IsNameForTexts(name);
        WriteSourceTag(text, SourceLine(scene, sources[i], hasOwnName));
    }
    ParseAllNameTags(scene);
}

std::string CutName(std::string_view name) {
    return std::string(CutUtf8(name, maximumObjectName));
}

void NameMarkedAdded(SceneRecord& scene, const std::vector<int>& sources, const std::string& name) {
    const auto isMarked = [&](int object) { return scene.addedStates[object].selected; };
    int markedPairs = 0;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        markedPairs += isMarked(i) && sources[i] >= 0 && isMarked(sources[i]) ? 1 : 0;
    }
    int counter = 0;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (isMarked(i) && sources[i] < 0) {
            const std::string number = markedPairs > 1 ? std::to_string(counter++) : "";
            scene.addedObjects[i]->name =
                std::string(CutUtf8(name, maximumObjectName - number.size())) + number;
        }
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (isMarked(i) && sources[i] >= 0) {
            scene.addedObjects[i]->name = CutName(scene.addedObjects[sources[i]]->name + "IMP");
        }
    }
}

} // namespace

bool HasOwnName(const SceneRecord& scene, int object) {
    const std::string& name = scene.addedObjects[object]->name;
    return IsNameForTexts(name) && std::ranges::count_if(scene.addedObjects, [&](const auto& each) {
                                       return each->name == name;
                                   }) == 1;
}

std::string SourceLine(const SceneRecord& scene, int source) {
    return SourceLine(scene, source, HasOwnName(scene, source));
}

void KeepSourcesOfInstances(SceneRecord& scene) {
    KeepSources(scene, SourcesOfInstances(scene));
}

void RenameObject(SceneRecord& scene, ObjectRef object, std::string_view name) {
    Object3D& mesh = ObjectOf(scene, object);
    const std::string oldName = std::exchange(mesh.name, CutName(name));
    if (!object.added || oldName == mesh.name) {
        return;
    }
    const std::vector<int> sources = SourcesOfInstances(scene);
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        std::string& instanceName = scene.addedObjects[i]->name;
        if (sources[i] == object.index && instanceName.find(oldName) != instanceName.npos) {
            instanceName = CutName(mesh.name + "IMP");
        }
    }
    KeepSources(scene, sources);
}

Outcome NameObjects(Edit& edit, const NameOptions& options) {
    SceneRecord& scene = edit.scene;
    const bool namesAdded = options.fromMenu && scene.editTargetAdded;
    const std::vector<ObjectRef> objects =
        scene.multiSelectMode ? MarkedObjects(scene) : AllObjects(scene, namesAdded);
    if (objects.empty()) {
        return NothingToDo();
    }
    const std::vector<int> sources = SourcesOfInstances(scene);
    const std::string name = CutName(options.name);
    if (namesAdded && scene.multiSelectMode) {
        NameMarkedAdded(scene, sources, name);
    } else {
        for (const ObjectRef object : objects) {
            ObjectOf(scene, object).name = name;
        }
    }
    KeepSources(scene, sources);
    // The keyword can't tell the added objects' names apart.
    if (!namesAdded) {
        JournalCommand(edit, "SETNAMES", name);
    }
    return Done();
}

Outcome NameObjectsByNumber(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::vector<int> sources = SourcesOfInstances(scene);
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            ObjectOf(scene, object).name = (added ? "WOA " : "WO ") + std::to_string(object.index);
        }
    }
    KeepSources(scene, sources);
    return sources.empty() && scene.worldObjects.empty() ? NothingToDo() : Done();
}

Outcome SetBoneName(Edit& edit, int boneId, std::string_view name) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    Skeleton* skeleton =
        current && !current->added ? edit.scene.worldSkeletons[current->index].get() : nullptr;
    Bone* bone = skeleton != nullptr ? FindBoneById(*skeleton, boneId) : nullptr;
    if (bone == nullptr) {
        return NothingToDo();
    }
    bone->name = name;
    return Done();
}

Outcome MoveCurrentToIndex(Edit& edit, int index) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects = SingleTarget(scene);
    if (objects.empty()) {
        return NothingToDo();
    }
    const ObjectRef object = objects.front();
    if (!ObjectExists(scene, {object.added, index})) {
        return Refused(badParametersMessage);
    }
    if (index == object.index) {
        return Done();
    }
    MoveObjectInTable(scene, object, index);
    return Done(object.added ? "CHANGE ADDED OBJECT INDEX" : "CHANGE WORLD OBJECT INDEX");
}
