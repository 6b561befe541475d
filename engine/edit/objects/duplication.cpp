#include "engine/edit/objects/duplication.h"

#include <algorithm>
#include <utility>

#include "engine/edit/core/instances.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/posed_copies.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/objects/membership.h"
#include "engine/edit/objects/naming.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_belongings.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

// The table has room.
ObjectRef AppendCopy(SceneRecord& scene, ObjectRef source) {
    const Object3D& mesh = ObjectOf(scene, source);
    Mesh copy = DuplicateObject3D(mesh);
    CopyObjectHeader(*copy, mesh);
    copy->lod = mesh.lod != nullptr ? CopyWholeObject(*mesh.lod) : nullptr;
    TakeBooleanSource(*copy, mesh);
    ResetFaceMarks(*copy);
    ObjectBelongings belongings = CopyBelongings(scene, source);
    const ObjectRef placed = {source.added, source.added ? AddAddedObject(scene, std::move(copy))
                                                         : AddWorldObject(scene, std::move(copy))};
    GiveBelongings(scene, placed, std::move(belongings));
    return placed;
}

Outcome DuplicateFaces(Object3D& mesh) {
    if (!HasSelectedFaces(mesh)) {
        return Refused("You must select Faces.");
    }
    if (std::ranges::all_of(mesh.faces, &ObjectFace::mark)) {
        return Refused("Too much faces selected.");
    }
    for (ObjectFace& face : mesh.faces) {
        face.tag = face.mark != 0 ? 1 : 0;
    }
    const Mesh copy = ExtractTaggedFaces(mesh, 1);
    const int firstCopy = FaceCount(mesh);
    MergeObjectInto(mesh, copy.get());
    for (int i = 0; i < FaceCount(mesh); i++) {
        mesh.faces[i].tag = 0;
        mesh.faces[i].mark = i >= firstCopy ? 1 : 0;
    }
    mesh.changed = true;
    return Done("DUPLICATE FACE(S)");
}

Outcome DuplicateVertices(Object3D& mesh) {
    if (!HasSelectedVertices(mesh)) {
        return Refused("You must select Vertices.");
    }
    for (int i = 0, count = VertexCount(mesh); i < count; i++) {
        if (mesh.vertices[i].keyFlag == 0) {
            continue;
        }
        mesh.vertices.push_back(mesh.vertices[i]);
        mesh.vertices[i].keyFlag = 0;
        for (VertexKey& key : mesh.keys) {
            key.vertices.push_back(key.vertices[i]);
        }
    }
    mesh.changed = true;
    return Done();
}

void KeepOnlyKey(Object3D& mesh, int key) {
    for (int i = 0; i < VertexCount(mesh); i++) {
        SetPosition(mesh.vertices[i], mesh.keys[key].vertices[i].position);
    }
    mesh.keys.clear();
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
}

} // namespace

Outcome DuplicateObjects(Edit& edit, const DuplicateOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> targets = Targets(scene);
    if (targets.empty()) {
        return NothingToDo();
    }
    if (AllObjects(scene, scene.editTargetAdded).size() + targets.size() > maximumSceneObjects) {
        return TooManyObjects(scene.editTargetAdded);
    }
    std::vector<ObjectRef> copies;
    std::vector<int> numbers;
    for (const ObjectRef source : targets) {
        const ObjectRef copy = copies.emplace_back(AppendCopy(scene, source));
        numbers.push_back(source.index);
        if (!scene.multiSelectMode) {
            MoveObjects(edit, {copy}, ShiftMatrix({0, options.stays ? 0.0f : options.length, 0}));
            MakeCurrent(scene, copy);
        }
    }
    if (scene.editTargetAdded) {
        NameCopiesInTexts(scene, numbers, copies);
        KeepSourcesOfInstances(scene);
    }
    if (options.comesNear && !scene.multiSelectMode) {
        scene.orbitAngles.distance = newObjectOrbitDistance;
    }
    const bool isShort = options.length != 1 && !options.stays;
    JournalLine(edit, "DUPLICATE" + WordIf(options.stays, "STAY") +
                          WordIf(options.comesNear, menuWord) +
                          (isShort ? " TIMES " + JournalNumber(options.length) : ""));
    return TellKeyframesStay(scene, targets,
                             LinkAlike(scene, LinksAmong(scene, targets), copies)
                                 ? Done("DUPLICATE")
                                 : DoneWithMessage(noRoomForLinksMessage));
}

Outcome DuplicateSelection(Edit& edit, bool comesNear) {
    SceneRecord& scene = edit.scene;
    if (!scene.faceSelectMode && !scene.vertexSelectMode) {
        return DuplicateObjects(edit, {.stays = true, .comesNear = comesNear});
    }
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current) {
        return NothingToDo();
    }
    return (scene.faceSelectMode ? DuplicateFaces : DuplicateVertices)(ObjectOf(scene, *current));
}

void RememberReplicate(ObjectBanks& banks, std::unique_ptr<Object3D> mesh) {
    std::shift_right(banks.replicateHistory.begin(), banks.replicateHistory.end(), 1);
    banks.replicateHistory.front() = std::exchange(banks.replicateObject, std::move(mesh));
    std::shift_right(banks.replicateSources.begin(), banks.replicateSources.end(), 1);
    banks.replicateSources.front() = 0;
}

void SwapReplicate(ObjectBanks& banks, int earlier) {
    if (banks.replicateHistory[earlier] != nullptr) {
        std::swap(banks.replicateObject, banks.replicateHistory[earlier]);
        std::swap(banks.replicateSources[0], banks.replicateSources[earlier + 1]);
    }
}

Outcome StoreReplicate(Edit& edit) {
    ObjectBanks& banks = *edit.bench.banks;
    const std::vector<ObjectRef> targets = Targets(edit.scene);
    StoredWithout lacking;
    for (const ObjectRef object : targets) {
        const Object3D& mesh = MeshOf(edit.scene, object);
        const bool isTurned = IsStoredInsideOut(edit.scene, object);
        RememberReplicate(banks, isTurned ? DuplicateObjectFlipped(mesh) : DuplicateObject3D(mesh));
        TakeBooleanSource(*banks.replicateObject, mesh);
        const std::string text = TextWithoutSource(ObjectOf(edit.scene, object).objectText);
        banks.replicateObject->objectText = TextWithoutOthers(text);
        lacking.links |= banks.replicateObject->objectText != text;
        lacking.bones |= SkeletonOf(edit.scene, object) != nullptr;
        TakePoseOf(edit.scene, object, *banks.replicateObject);
        if (const ObjectRef shown = ShownObject(edit.scene, object); shown != object) {
            banks.replicateSources.front() = StateOf(edit.scene, shown).id;
        }
        PutCopy(*banks.replicateObject, {});
    }
    return targets.empty() ? NothingToDo() : TellStoredWithout(Done(), lacking);
}

Outcome CompileToMorphObject(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> shapes = MarkedObjects(scene);
    if (scene.editTargetAdded) {
        return NothingToDo();
    }
    if (!scene.multiSelectMode || shapes.empty()) {
        return Refused("You must select the object to be compiled.");
    }
    if (shapes.size() > maximumVertexKeys) {
        return Refused("A morph object has up to " + std::to_string(maximumVertexKeys) + " keys.");
    }
    const std::optional<ObjectRef> current = CurrentObject(scene);
    const bool isMarked = current && StateOf(scene, *current).selected;
    const ObjectRef model = isMarked ? *current : shapes.front();
    Mesh morph = DuplicateObject3D(ObjectOf(scene, model));
    morph->keys.clear();
    if (IsStoredInsideOut(scene, model)) { // as the morph, a room without bones, isn't
        InvertFaceOrientationAndNormals(*morph);
    }
    for (const ObjectRef object : shapes) {
        const Object3D& shape = ObjectOf(scene, object);
        if (VertexCount(shape) != VertexCount(*morph) || FaceCount(shape) != FaceCount(*morph)) {
            return Refused("Objects must have the same number of vertices and faces.");
        }
        VertexKey key = {"KEY" + std::to_string(KeyCount(*morph)), {}};
        const float outward = IsStoredInsideOut(scene, object) ? -1.0f : 1.0f;
        for (const ObjectVertex& vertex : shape.vertices) {
            key.vertices.push_back({Position(vertex), vertex.normal * outward});
        }
        morph->keys.push_back(std::move(key));
    }
    ApplyAnimationKey(*morph, 0); // as files and games show it

    PutObject(*morph, {});
    morph->status = roomStatus;
    const Belongings before = CountBelongings(scene);
    const int64_t newKeys = std::ssize(shapes) * std::ssize(morph->vertices);
    DeleteObjects(scene, shapes);
    scene.multiSelectMode = false;
    scene.orbitAngles.distance = newObjectOrbitDistance;
    return AddNewObject(scene, false, std::move(morph))
               ? TellLosses(scene, before, Done("COMPILE TO MORPH"), {.vertexKeys = -newKeys})
               : TooManyObjects(false);
}

Outcome ExpandMorph(Edit& edit) {
    constexpr float spacingInRadii = 1.2f;
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> source = SingleTarget(scene);
    if (source.empty() || MeshOf(scene, source.front()).keys.empty()) {
        return NothingToDo();
    }
    const Mesh morph = CopyOfShown(scene, source.front());
    if (WorldObjectCount(scene) + KeyCount(*morph) > maximumSceneObjects) {
        return TooManyObjects(false);
    }

    const bool isInsideOut = IsStoredInsideOut(scene, source.front());
    const Belongings before = CountBelongings(scene);
    DeleteObjects(scene, source);
    const float spacing = spacingInRadii * ObjectRadius(*morph);
    const int first = WorldObjectCount(scene);
    std::vector<VertexKey> keys = std::exchange(morph->keys, {});
    for (int k = 0; k < std::ssize(keys); k++) {
        Mesh shape = DuplicateObject3D(*morph);
        shape->keys.push_back(std::move(keys[k]));
        if (!isInsideOut) {
            InvertFaceOrientationAndNormals(*shape);
        }
        KeepOnlyKey(*shape, 0);
        ResetFaceMarks(*shape);
        shape->name = "MORPH " + std::to_string(k);
        shape->x += spacing * static_cast<float>(k);
        shape->status = exteriorStatus;
        shape->envMapped = false;
        shape->sceneId = scene.currentGroup;
        AddWorldObject(scene, std::move(shape));
    }
    scene.editTargetAdded = false;
    scene.selectedObjectIndex = {first, -1};
    // They have become objects.
    return TellLosses(scene, before, Done("EXPAND MORPH"), {.vertexKeys = before.vertexKeys});
}

Outcome RemoveVertexKeys(Edit& edit) {
    if (!edit.scene.editTargetAdded) {
        return NothingToDo();
    }
    return ChangeMeshes(edit, Targets(edit.scene), [](Object3D& mesh) {
        if (!mesh.keys.empty()) {
            KeepOnlyKey(mesh, 0);
        }
    });
}
