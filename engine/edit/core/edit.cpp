#include "engine/edit/core/edit.h"

#include "engine/edit/core/instances.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

namespace {

using Meshes = std::vector<std::unique_ptr<Object3D>>;

Outcome PlaceMeshes(Edit& edit, const std::vector<ObjectRef>& objects, ShapeIs shape,
                    Meshes& meshes, std::string_view tip) {
    bool replacedAny = false;
    for (size_t i = 0; i < objects.size(); i++) {
        if (meshes[i] != nullptr) {
            ReplaceMesh(edit.scene, objects[i], std::move(meshes[i]), shape);
            replacedAny = true;
        }
    }
    return replacedAny ? Done(tip) : NothingToDo();
}

// In a game the object may be asleep, with its contents elsewhere.
Object3D& WokenMesh(SceneRecord& scene, ObjectRef object) {
    Object3D& mesh = ObjectOf(scene, object);
    EnsureObjectLoaded(mesh);
    return mesh;
}

std::unique_ptr<Object3D> BuildWithKeys(Object3D& copy, const MeshBuilder& build) {
    const int shownKey = FindShownKey(copy);
    std::unique_ptr<Object3D> mesh = build(copy);
    if (mesh != nullptr) {
        CarryKeysAlong(*mesh, shownKey);
    }
    return mesh;
}

Meshes CopyMeshes(SceneRecord& scene, const std::vector<ObjectRef>& objects) {
    Meshes copies;
    for (const ObjectRef object : objects) {
        copies.push_back(DuplicateObject3D(WokenMesh(scene, object)));
    }
    return copies;
}

} // namespace

std::optional<int> TakeAnswer(Edit& edit) {
    if (edit.answers.empty()) {
        return std::nullopt;
    }
    const int answer = edit.answers.front();
    edit.answers.erase(edit.answers.begin());
    return answer;
}

Outcome RunToEnd(Edit& edit, const Operation& operation) {
    const size_t journalLength = edit.journal != nullptr ? edit.journal->size() : 0;
    std::vector<int> answers = edit.answers;
    while (true) {
        edit.answers = answers;
        Outcome outcome = operation(edit);
        while (outcome.kind == OutcomeKind::Later) {
            const Work work = std::move(outcome.work);
            JobControl control;
            work.compute(control);
            outcome = work.place(edit);
        }
        if (!IsDone(outcome) && edit.journal != nullptr) {
            edit.journal->resize(journalLength);
        }
        if (outcome.kind != OutcomeKind::Question) {
            return outcome;
        }
        answers.push_back(0);
    }
}

Outcome Then(Edit& edit, Outcome outcome, const std::function<Outcome(Edit&, Outcome)>& next) {
    if (outcome.kind == OutcomeKind::Later) {
        outcome.work.place = [place = std::move(outcome.work.place), next](Edit& later) {
            return Then(later, place(later), next);
        };
    }
    return IsDone(outcome) ? next(edit, std::move(outcome)) : outcome;
}

Outcome ChangeMeshes(Edit& edit, const std::vector<ObjectRef>& objects,
                     const std::function<void(Object3D&)>& change, std::string_view tip) {
    if (Outcome checked = CheckOwnMeshes(edit.scene, objects); !IsDone(checked)) {
        return checked;
    }
    for (const ObjectRef object : objects) {
        Object3D& mesh = WokenMesh(edit.scene, object);
        const int shownKey = FindShownKey(mesh);
        const FormerSurface former = RememberSurface(mesh);
        change(mesh);
        CarryKeysAlong(mesh, shownKey);
        KeepSeamsSmooth(mesh, former);
        mesh.changed = true;
    }
    return Done(tip);
}

Outcome ChangeObjects(Edit& edit, const std::vector<ObjectRef>& objects,
                      const std::function<void(Object3D&)>& change, std::string_view tip) {
    for (const ObjectRef object : objects) {
        change(ObjectOf(edit.scene, object));
        ObjectOf(edit.scene, object).changed = true;
    }
    return objects.empty() ? NothingToDo() : Done(tip);
}

Outcome RebuildMeshes(Edit& edit, const std::vector<ObjectRef>& objects, ShapeIs shape,
                      const MeshBuilder& build, std::string_view tip) {
    if (Outcome checked = CheckOwnMeshes(edit.scene, objects); !IsDone(checked)) {
        return checked;
    }
    Meshes meshes = CopyMeshes(edit.scene, objects);
    for (std::unique_ptr<Object3D>& mesh : meshes) {
        mesh = BuildWithKeys(*mesh, build);
    }
    return PlaceMeshes(edit, objects, shape, meshes, tip);
}

Outcome RebuildMeshesLater(Edit& edit, const std::vector<ObjectRef>& objects, ShapeIs shape,
                           const LongMeshBuilder& build, std::string_view caption) {
    if (Outcome checked = CheckOwnMeshes(edit.scene, objects); !IsDone(checked)) {
        return checked;
    }
    const auto compute = [build](Meshes& meshes, JobControl& control) {
        for (size_t i = 0; i < meshes.size() && !control.cancelled; i++) {
            meshes[i] =
                BuildWithKeys(*meshes[i], [&](Object3D& copy) { return build(copy, control); });
        }
    };
    const auto place = [objects, shape](Edit& later, Meshes& meshes) {
        return PlaceMeshes(later, objects, shape, meshes, {});
    };
    return Later(caption, CopyMeshes(edit.scene, objects), compute, place);
}
