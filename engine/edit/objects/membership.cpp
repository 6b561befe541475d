#include "engine/edit/objects/membership.h"

#include <algorithm>
#include <numeric>
#include <set>
#include <unordered_map>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/posed_copies.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/objects/naming.h"
#include "engine/edit/objects/vertex_motion.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/derived_data.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

bool AreTwoAddedObjects(const SceneRecord& scene, int a, int b) {
    return IsAddedObject(scene, a) && IsAddedObject(scene, b) && a != b;
}

std::string PairWords(int parent, int child) {
    return "OBJS " + std::to_string(parent) + " " + std::to_string(child);
}

// Nothing is selected in any mesh.
void ClearMarksOfAll(SceneRecord& scene) {
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            Object3D& mesh = ObjectOf(scene, object);
            for (ObjectFace& face : mesh.faces) {
                face.tag = face.mark = 0;
            }
            for (ObjectVertex& vertex : mesh.vertices) {
                vertex.tag = vertex.keyFlag = 0;
            }
        }
    }
}

// Whichever table is edited.
std::vector<ObjectRef> TargetsIn(SceneRecord& scene, bool added) {
    const ScopedValue table(scene.editTargetAdded, added);
    return Targets(scene);
}

Outcome NothingToConvert(const SceneRecord& scene) {
    return scene.multiSelectMode ? Refused("You must select at least one object.") : NothingToDo();
}

} // namespace

Outcome ConvertToWorld(Edit& edit) {
    SceneRecord& scene = edit.scene;
    std::vector<ObjectId> ids;
    for (const ObjectRef object : TargetsIn(scene, true)) {
        ids.push_back(StateOf(scene, object).id);
    }
    if (ids.empty()) {
        return NothingToConvert(scene);
    }
    if (WorldObjectCount(scene) + ids.size() > maximumSceneObjects) {
        return TooManyObjects(false);
    }

    const Belongings before = CountBelongings(scene);
    // As long as they know their sources.
    const std::set<ObjectId> leaving(ids.begin(), ids.end());
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const int source = SourceOfInstance(scene, i);
        if (source >= 0 && (leaving.contains(scene.addedStates[i].id) ||
                            leaving.contains(scene.addedStates[source].id))) {
            KeepShownShape(scene, {true, i});
        }
    }
    ResetLightmapsAndBsp(scene);
    ClearObjectMarks(scene);
    for (const ObjectId id : ids) {
        const ObjectRef object = *ConvertObject(scene, *FindObjectById(scene, id));
        Object3D& mesh = ObjectOf(scene, object);
        InvertFaceOrientationAndNormals(mesh);
        ResetFaceMarks(mesh);
        mesh.envMapped = false;
        mesh.status = exteriorStatus;
        mesh.sceneId = scene.currentGroup;
        mesh.changed = true;
        StateOf(scene, object).selected = scene.multiSelectMode;
    }
    ParseAllNameTags(scene);
    scene.editTargetAdded = false;
    scene.selectedObjectIndex.fill(WorldObjectCount(scene) - 1);
    JournalLine(edit, "CONVERT TO WORLD");
    return TellLosses(
        scene, before,
        Done(scene.multiSelectMode ? "CONVERT TO WORLD SELECTION" : "CONVERT TO WORLD"));
}

Outcome ConvertToAdded(Edit& edit, bool toFirst, bool fromMenu) {
    constexpr int fixedStatus = 2;
    SceneRecord& scene = edit.scene;
    const bool areMany = scene.multiSelectMode;
    const std::vector<ObjectRef> targets = TargetsIn(scene, false);
    if (targets.empty()) {
        return NothingToConvert(scene);
    }
    if (AddedObjectCount(scene) + targets.size() > maximumSceneObjects) {
        return TooManyObjects(true);
    }
    std::set<ObjectId> waiting;
    for (const ObjectRef object : targets) {
        waiting.insert(StateOf(scene, object).id);
    }
    const ObjectRef current = {false, scene.selectedObjectIndex[0]};
    const ObjectId currentId = ObjectExists(scene, current) ? StateOf(scene, current).id : 0;
    const Belongings before = CountBelongings(scene);

    ResetLightmapsAndBsp(scene);
    ParseAllNameTags(scene); // instances have just forgotten their sources
    ClearObjectMarks(scene);
    std::array<int, 2> selected = {-1, 0};
    // The last object takes the place of a converted one, and comes next.
    for (int i = 0; i < WorldObjectCount(scene);) {
        const ObjectId id = scene.worldStates[i].id;
        if (waiting.erase(id) == 0) {
            i++;
            continue;
        }
        const bool isInsideOut = IsStoredInsideOut(scene, {false, i});
        TakePoseOf(scene, {false, i}, ObjectOf(scene, {false, i}));
        const ObjectRef object = *ConvertObject(scene, {false, i});
        Object3D& mesh = ObjectOf(scene, object);
        if (isInsideOut) {
            InvertFaceOrientationAndNormals(mesh);
        }
        mesh.status = areMany && fromMenu ? fixedStatus : 0;
        mesh.sceneId = scene.currentGroup;
        mesh.changed = true;
        StateOf(scene, object).selected = areMany;
        selected = {id == currentId ? object.index : selected[0], object.index};
    }
    if (toFirst) { // the last one comes first
        std::vector<int> order(AddedObjectCount(scene));
        std::iota(order.begin(), order.end(), 0);
        std::ranges::rotate(order, order.end() - std::ssize(targets));
        std::reverse(order.begin(), order.begin() + std::ssize(targets));
        ReorderObjects(scene, true, order);
    }
    KeepSourcesOfInstances(scene); // the new ones may have the name of a source
    scene.editTargetAdded = true;
    scene.selectedObjectIndex = toFirst ? std::array{0, 0} : selected;
    JournalLine(edit, "CONVERT TO ADDED" + WordIf(toFirst, "FIRST") +
                          WordIf(areMany && fromMenu, menuWord));
    return TellLosses(scene, before,
                      Done(std::string("CONVERT TO ADDED") + (areMany ? " SELECTION" : "") +
                           (toFirst ? " FIRST" : "")));
}

Outcome SetToScene(Edit& edit) {
    const std::vector<ObjectRef> targets = Targets(edit.scene);
    for (const ObjectRef object : targets) {
        ObjectOf(edit.scene, object).sceneId = edit.scene.currentGroup;
    }
    return targets.empty() ? NothingToDo() : Done("SET TO SCENE");
}

Outcome ClearAllTags(Edit& edit) {
    JournalLine(edit, "CLEAR TAG ALL");
    ClearMarksOfAll(edit.scene);
    return Done("CLEAR TAGS");
}

Outcome ResetAllTags(Edit& edit) {
    if (edit.scene.multiSelectMode) {
        return NothingToDo();
    }
    JournalLine(edit, "TAGS RESET");
    ClearMarksOfAll(edit.scene);
    return Done();
}

Outcome LinkAddedObjects(Edit& edit, const ObjectLink& link) {
    SceneRecord& scene = edit.scene;
    if (!AreTwoAddedObjects(scene, link.parent, link.child)) {
        return Refused(cannotLinkMessage);
    }
    const bool isLinked = std::ranges::any_of(scene.addedLinks, [&](const ObjectLink& other) {
        return other.parent == link.parent && other.child == link.child;
    });
    const bool closesLoop =
        AssignLinkDepths(scene.addedLinks, AddedObjectCount(scene), link.child)[link.parent] != 0;
    if (isLinked || closesLoop ||
        AddAddedObjectLink(scene, link.parent, link.child, link.offset) < 0) {
        return Refused(cannotLinkMessage);
    }
    JournalCommandVec3(edit, "LINK " + PairWords(link.parent, link.child) + " VECTOR", link.offset);
    return Done("LINK");
}

Outcome UnlinkAddedObjects(Edit& edit, int parent, int child) {
    if (!IsAddedObject(edit.scene, parent) ||
        RemoveAddedObjectLink(edit.scene, parent, child) == LinkRemoval::Nothing) {
        return Refused(cannotLinkMessage);
    }
    JournalCommand(edit, "UNLINK", PairWords(parent, child));
    return Done("UNLINK");
}

Outcome LinkCurrentToSecond(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const auto [child, parent] = scene.selectedObjectIndex;
    if (!scene.editTargetAdded || !AreTwoAddedObjects(scene, parent, child)) {
        return Refused(cannotLinkMessage);
    }
    const Object3D& mesh = ObjectOf(scene, {true, child});
    const std::optional<Vec3> joint = SelectedVerticesCentroid(mesh);
    if (!scene.vertexSelectMode || !joint) {
        return Refused(linkNeedsVerticesMessage);
    }
    Mat4 intoParent;
    Mat4Inverse(intoParent, StandingPlacement(ObjectOf(scene, {true, parent})));
    const Vec3 offset = Transformed(Transformed(*joint, StandingPlacement(mesh)), intoParent);
    Outcome linked = LinkAddedObjects(edit, {parent, child, offset});
    return IsDone(linked) ? Done("This object follows the one selected before.") : linked;
}

Outcome UnlinkCurrentFromSecond(Edit& edit) {
    const auto [child, parent] = edit.scene.selectedObjectIndex;
    if (!edit.scene.editTargetAdded || !AreTwoAddedObjects(edit.scene, parent, child)) {
        return Refused(cannotLinkMessage);
    }
    return UnlinkAddedObjects(edit, parent, child);
}

SceneLinks LinksAmong(const SceneRecord& scene, std::span<const ObjectRef> objects) {
    std::unordered_map<int, int> places;
    for (size_t i = 0; i < objects.size(); i++) {
        places[objects[i].index] = static_cast<int>(i);
    }
    const auto takeFrom = [&places](const auto& links, auto& among) {
        for (auto link : links) {
            const auto parent = places.find(link.parent), child = places.find(link.child);
            if (parent != places.end() && child != places.end()) {
                link.parent = parent->second;
                link.child = child->second;
                among.push_back(link);
            }
        }
    };
    SceneLinks among;
    if (!objects.empty() && objects[0].added) {
        takeFrom(scene.addedLinks, among.addedLinks);
    } else {
        takeFrom(scene.worldLinks, among.worldLinks);
    }
    return among;
}

bool LinkAlike(SceneRecord& scene, const SceneLinks& links, std::span<const ObjectRef> objects) {
    bool hasRoom = true;
    for (const ObjectLink& link : links.addedLinks) {
        hasRoom &= AddAddedObjectLink(scene, objects[link.parent].index, objects[link.child].index,
                                      link.offset) >= 0;
    }
    for (const WorldObjectLink& link : links.worldLinks) {
        hasRoom &= AddWorldObjectLink(scene, objects[link.parent].index, objects[link.child].index,
                                      link.offset, static_cast<float>(link.sign)) >= 0;
    }
    return hasRoom;
}

void NameCopiesInTexts(SceneRecord& scene, std::span<const int> numbers,
                       std::span<const ObjectRef> copies, const std::function<int(int)>& ofOther) {
    std::unordered_map<int, int> copyOf;
    for (size_t i = 0; i < copies.size(); i++) {
        copyOf[numbers[i]] = copies[i].index;
    }
    for (const ObjectRef copy : copies) {
        if (copy.added) {
            RenumberLinkedObjects(ObjectOf(scene, copy).objectText, [&](int& number) {
                const auto found = copyOf.find(number);
                number = found != copyOf.end() ? found->second : ofOther(number);
            });
        }
    }
}
