#include "engine/edit/banks/replacing_objects.h"

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/creation.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/object_bounds.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/shown_shapes.h"

namespace {

// Up is -y.
float HeightOf(const ObjectBounds& bounds, ReplaceHeight height) {
    return height == ReplaceHeight::Top ? bounds.min.y : bounds.max.y;
}

// The bones of a figure stay; its root carries all of the new mesh.
void FollowRoot(Object3D& mesh, const Skeleton* skeleton) {
    if (skeleton == nullptr || skeleton->root < 0) {
        return;
    }
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.weights = {1, 0, 0, 0};
        vertex.bones = {static_cast<uint16_t>(skeleton->root), 0, 0, 0};
    }
}

} // namespace

Outcome ReplaceObjects(Edit& edit, Stock stock, ReplaceHeight height) {
    SceneRecord& scene = edit.scene;
    std::vector<ObjectRef> targets = Targets(scene);
    if (FindStock(edit, stock) == nullptr) {
        return NothingToDo();
    }
    if (Outcome checked = CheckOwnMeshes(scene, targets); !IsDone(checked)) {
        return checked;
    }
    // They go on showing their sources, and so stay where they are.
    std::erase_if(targets, [&](ObjectRef object) { return IsInstance(scene, object); });
    // One of the targets may be the shape of the replicate.
    const std::unique_ptr<Object3D> source = CopyOfStock(edit, stock, false);
    for (const ObjectRef object : targets) {
        const Object3D& old = ObjectOf(scene, object);
        const bool isStoredInsideOut = IsStoredInsideOut(scene, object);
        std::unique_ptr<Object3D> mesh =
            isStoredInsideOut ? DuplicateObjectFlipped(*source) : DuplicateObject3D(*source);
        ObjectPlace place = PlaceOf(old);
        if (height != ReplaceHeight::Same && !old.vertices.empty() && !mesh->vertices.empty()) {
            PutObject(*mesh, place);
            place.position.y += HeightOf(BoundsInWorld(scene, object), height) -
                                HeightOf(ComputeObjectWorldBounds(*mesh), height);
        }
        ResetFaceMarks(*mesh);
        FollowRoot(*mesh, SkeletonOf(scene, object));
        ReplaceMesh(scene, object, std::move(mesh), ShapeIs::Other);
        ObjectOf(scene, object).lod = nullptr; // it shows the old shape
        TakeBooleanSource(ObjectOf(scene, object), *source);
        PutObject(ObjectOf(scene, object), place);
    }
    if (stock == Stock::Replicate) {
        return Done("REPLACE WITH REPLICATE");
    }
    const std::string number = std::to_string(static_cast<int>(stock) + 1);
    JournalLine(edit, "REPLACE" + number);
    return Done("REPLACE WITH BANK " + number);
}

Outcome ReplaceByBankGrid(Edit& edit) {
    constexpr int mostObjects = 2048;
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (scene.multiSelectMode || !current || current->added) {
        return NothingToDo();
    }
    const Object3D* source = FindStock(edit, Stock::Bank1);
    if (source == nullptr || source->vertices.empty()) {
        return NoBankObjects();
    }
    const ObjectBounds bounds = VertexBounds(*source);
    const ObjectBounds covered =
        BoundsInWorld(scene, *current, PointNear(ObjectOf(scene, *current)));
    const Vec3 step = bounds.max - bounds.min, size = covered.max - covered.min;
    const float x = size.x / step.x / 2, z = size.z / step.z / 2;
    if (!(step.x > 0 && step.z > 0 && x < mostObjects && z < mostObjects)) {
        return Refused(limitMessage);
    }
    const int countX = static_cast<int>(x), countZ = static_cast<int>(z);
    if ((2 * countX + 1) * (2 * countZ + 1) + WorldObjectCount(scene) >= mostObjects) {
        return Refused(limitMessage);
    }

    const Vec3 place = GetPrimitivePlacementPoint(edit);
    const Belongings before = CountBelongings(scene);
    DeleteCurrentWorldObject(scene);
    ClearObjectMarks(scene);
    for (int i = -countX; i <= countX; i++) {
        for (int k = -countZ; k <= countZ; k++) {
            std::unique_ptr<Object3D> mesh = CopyOfStock(edit, Stock::Bank1, true);
            mesh->name = "GRID";
            mesh->status = exteriorStatus;
            ResetFaceMarks(*mesh);
            const Vec3 offset = {static_cast<float>(i) * step.x, 0, static_cast<float>(k) * step.z};
            PutObject(*mesh, {offset, {}});
            StandInWorld(*mesh, place);
            const std::optional<ObjectRef> added = AddNewObject(scene, false, std::move(mesh));
            if (!added) {
                return TooManyObjects(false);
            }
            StateOf(scene, *added).selected = true;
        }
    }
    scene.orbitAngles.distance = newObjectOrbitDistance;
    return TellLosses(scene, before, Done());
}
