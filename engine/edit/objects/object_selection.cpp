#include "engine/edit/objects/object_selection.h"

#include <algorithm>

#include "engine/edit/objects/line_words.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

// In the order of Criterion, as far as they have one.
constexpr std::string_view keywords[] = {"ALLWORLD",
                                         "SELECTBYNAMES",
                                         "SELECTBYTEXTURE",
                                         "SELECTEXTERIOR",
                                         "ALLINTERIOR",
                                         "ALLADDED",
                                         "SELECTADDEDBYNAMES",
                                         "SELECTADDEDSTRICT",
                                         "SELECTADDEDBYTEXTURE",
                                         "SELECTADDEDBYSCRIPT",
                                         "SELECTADDEDBYSCRIPTLESS",
                                         "SELECTADDEDWITHOUTSCRIPT"};

bool IsAmong(Criterion criterion, std::initializer_list<Criterion> criteria) {
    return std::ranges::find(criteria, criterion) != criteria.end();
}

bool Fits(SceneRecord& scene, ObjectRef object, bool hasInstances, const SelectOptions& options) {
    const Object3D& mesh = ObjectOf(scene, object);
    const Object3D& shown = MeshOf(scene, object);
    const auto holdsText = [&](const std::string& text) {
        return text.find(options.text) != std::string::npos;
    };
    switch (options.criterion) {
        case Criterion::WorldByName:
        case Criterion::AddedByName:
            return holdsText(mesh.name);
        case Criterion::WorldByTexture:
        case Criterion::AddedByTexture:
            return std::ranges::find(shown.faces, options.texture, &ObjectFace::nt) !=
                   shown.faces.end();
        case Criterion::WorldExterior:
            return mesh.status == exteriorStatus;
        case Criterion::WorldInterior:
            return mesh.status != exteriorStatus;
        case Criterion::AddedByStrictName:
            return mesh.name == options.text;
        case Criterion::AddedByScript:
            return !mesh.objectText.empty() && holdsText(mesh.objectText);
        case Criterion::AddedByScriptLess:
            return !mesh.objectText.empty() && !holdsText(mesh.objectText);
        case Criterion::AddedWithoutScript:
            return mesh.objectText.empty();
        case Criterion::AddedWithKeys:
            return !shown.keys.empty();
        case Criterion::AddedWithLod:
            return shown.lod != nullptr;
        case Criterion::Referents:
            return hasInstances;
        case Criterion::MorphReferents:
            return hasInstances && !mesh.keys.empty();
        case Criterion::ReferentsWithLod:
            return hasInstances && mesh.lod != nullptr;
        default:
            return true;
    }
}

std::vector<ObjectRef> FindObjects(SceneRecord& scene, bool added, const SelectOptions& options) {
    std::vector<bool> hasInstances(AddedObjectCount(scene));
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (const int source = SourceOfInstance(scene, i); source >= 0) {
            hasInstances[source] = true;
        }
    }
    std::vector<ObjectRef> found = AllObjects(scene, added);
    std::erase_if(found, [&](ObjectRef object) {
        return !Fits(scene, object, added && hasInstances[object.index], options);
    });
    return found;
}

void JournalSelection(Edit& edit, const SelectOptions& options) {
    using enum Criterion;
    const auto index = static_cast<size_t>(options.criterion);
    if (index >= std::size(keywords)) {
        return;
    }
    const bool hasText = IsAmong(options.criterion, {WorldByName, AddedByName, AddedByStrictName,
                                                     AddedByScript, AddedByScriptLess});
    const bool hasTexture = IsAmong(options.criterion, {WorldByTexture, AddedByTexture});
    JournalLine(edit, std::string(keywords[index]) + WordIf(hasText, AsOneWord(options.text)) +
                          WordIf(hasTexture, std::to_string(options.texture)) +
                          WordIf(options.fromMenu, menuWord));
}

} // namespace

Outcome SelectObjects(Edit& edit, const SelectOptions& options) {
    using enum Criterion;
    SceneRecord& scene = edit.scene;
    const Criterion criterion = options.criterion;
    const bool added = criterion >= AllAdded;
    const std::vector<ObjectRef> found = FindObjects(scene, added, options);
    const bool wantsLod = IsAmong(criterion, {AddedWithLod, ReferentsWithLod});
    if (options.fromMenu && (AllObjects(scene, added).empty() || (wantsLod && found.empty()))) {
        return NothingToDo();
    }
    JournalSelection(edit, options);

    ClearObjectMarks(scene);
    const bool takesLast = IsAmong(
        criterion, {AddedByStrictName, AddedByScript, AddedByScriptLess, AddedWithoutScript});
    if (found.empty()) {
        scene.multiSelectMode = !options.fromMenu && (scene.multiSelectMode || !takesLast);
        return Done();
    }
    const bool isWhole = wantsLod || IsAmong(criterion, {AllWorld, AllAdded});
    const bool isSingle =
        found.size() == 1 && ((options.fromMenu && !isWhole) || criterion == AddedByStrictName);
    if (takesLast || isSingle || !CurrentObject(scene) || scene.editTargetAdded != added) {
        MakeCurrent(scene, found.back());
    }
    scene.multiSelectMode = !isSingle;
    for (const ObjectRef object : found) {
        StateOf(scene, object).selected = !isSingle;
    }
    return Done();
}

Outcome SelectBaseFromImpostor(Edit& edit) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current || !current->added || SourceOfInstance(edit.scene, current->index) < 0) {
        return NothingToDo();
    }
    edit.scene.selectedObjectIndex[0] = SourceOfInstance(edit.scene, current->index);
    JournalLine(edit, "SELECTADDEDBASE");
    return Done();
}

Outcome SelectRelativeImpostors(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current || !current->added) {
        return NothingToDo();
    }
    const int source = SourceOfInstance(scene, current->index);
    const int base = source >= 0 ? source : current->index;
    MakeCurrent(scene, {true, base});
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        scene.addedStates[i].selected = i == base || SourceOfInstance(scene, i) == base;
    }
    scene.multiSelectMode = MarkedObjects(scene).size() > 1;
    scene.addedStates[base].selected = scene.multiSelectMode;
    return Done();
}

Outcome SelectLinkedInstances(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> targets = Targets(scene);
    if (!scene.editTargetAdded || targets.empty()) {
        return NothingToDo();
    }
    if (!scene.multiSelectMode) {
        ClearObjectMarks(scene);
        StateOf(scene, targets.front()).selected = true;
        scene.multiSelectMode = true;
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const int source = SourceOfInstance(scene, i);
        scene.addedStates[i].selected |= source >= 0 && scene.addedStates[source].selected;
    }
    return Done();
}

Outcome InvertSelection(Edit& edit, bool fromMenu) {
    SceneRecord& scene = edit.scene;
    const bool isSingle = fromMenu && !scene.multiSelectMode;
    if (isSingle) {
        ClearObjectMarks(scene);
        for (const ObjectRef object : CurrentTarget(scene)) {
            StateOf(scene, object).selected = true;
        }
    }
    for (const ObjectRef object : AllObjects(scene, scene.editTargetAdded)) {
        bool& selected = StateOf(scene, object).selected;
        selected = !selected;
    }
    scene.multiSelectMode = true;
    JournalLine(edit, "INVSELECTION" + WordIf(isSingle, menuWord));
    return Done();
}

Outcome ToggleObjectMark(Edit& edit, int index) {
    const ObjectRef object = {edit.scene.editTargetAdded, index};
    if (!ObjectExists(edit.scene, object)) {
        return NothingToDo();
    }
    bool& selected = StateOf(edit.scene, object).selected;
    selected = !selected;
    JournalCommandInt(edit, "WOS", index);
    return Done();
}

Outcome SelectObjectByNumber(Edit& edit, int index) {
    SceneRecord& scene = edit.scene;
    const bool exists = scene.vegetalEditMode ? index >= 0 && index < std::ssize(scene.vegetals)
                                              : ObjectExists(scene, {scene.editTargetAdded, index});
    if (!exists) {
        return NothingToDo();
    }
    scene.selectedObjectIndex = {index, scene.selectedObjectIndex[0]};
    JournalCommandInt(edit, "SELECTED", index);
    return Done();
}

Outcome ExchangeObjects(Edit& edit) {
    SceneRecord& scene = edit.scene;
    if (scene.multiSelectMode || !CurrentObject(scene) || !SecondObject(scene)) {
        return NothingToDo();
    }
    const std::array<int, 2> selected = scene.selectedObjectIndex;
    const auto [low, high] = std::minmax(selected[0], selected[1]);
    if (low != high) {
        MoveObjectInTable(scene, {scene.editTargetAdded, high}, low);
        MoveObjectInTable(scene, {scene.editTargetAdded, low + 1}, high);
    }
    scene.selectedObjectIndex = selected;
    JournalLine(edit, "XCHG");
    return Done();
}

Outcome ToggleEditedTable(Edit& edit) {
    JournalLine(edit, "TOGGLE ADDED");
    edit.scene.editTargetAdded = !edit.scene.editTargetAdded;
    return Done();
}

Outcome ToggleMultiSelection(Edit& edit) {
    JournalLine(edit, "TOGGLE SELECTION");
    ClearObjectMarks(edit.scene);
    edit.scene.multiSelectMode = !edit.scene.multiSelectMode;
    return Done();
}
