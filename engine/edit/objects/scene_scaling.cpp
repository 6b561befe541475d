#include "engine/edit/objects/scene_scaling.h"

#include <algorithm>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/pivots.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/plants/vegetation_generator.h"
#include "engine/scene/scene_record.h"

namespace {

template <typename Tracks>
void MoveTracks(Tracks& tracks, const Mat4& matrix) {
    for (auto& track : tracks) {
        track.start.position = Transformed(track.start.position, matrix);
        track.shown.position = Transformed(track.shown.position, matrix);
        for (auto& key : track.keys) {
            key.position = Transformed(key.position, matrix);
        }
    }
}

// All that has a place in the world, but the lamps.
void MovePlaces(Edit& edit, const Mat4& matrix) {
    SceneRecord& scene = edit.scene;
    const auto move = [&](Vec3& point) { point = Transformed(point, matrix); };
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            ObjectPlace place = PlaceOf(ObjectOf(scene, object));
            move(place.position);
            PutObjectWithMirrors(scene, object, place);
        }
    }
    for (AddedObjectState& state : scene.addedStates) {
        for (std::optional<AddedTransformSlot>& slot : state.transformSlots) {
            if (slot) {
                move(slot->position);
            }
        }
    }
    for (Vegetal& plant : scene.vegetals) {
        for (const auto& form : {plant.displayed, plant.traced}) {
            move(form->position);
            form->worldBoxValid = false;
        }
    }
    KeyframeTrack& track = scene.keyframeTrack;
    MoveTracks(track.worldObjects, matrix);
    MoveTracks(track.addedObjects, matrix);
    for (CameraKey& key : track.cameraKeys) {
        move(key.eye);
        move(key.target);
    }
    move(track.startCamera.eye);
    move(track.startCamera.target);
    std::ranges::for_each(edit.bench.shapePath, move);
}

void MoveLights(SceneRecord& scene, const Mat4& matrix) {
    for (int i = 0; i < scene.lightCount; i++) {
        DeviceLight& light = scene.lights[i].fixed;
        light.position = light.directional ? light.position : Transformed(light.position, matrix);
    }
}

void ScaleCameraOrbits(KeyframeTrack& track, const Vec3& factors, float mean) {
    const auto scale = [&](CameraKey& key) {
        key.decal = ScaledBy(key.decal, factors);
        key.zoom *= mean;
    };
    std::ranges::for_each(track.cameraKeys, scale);
    scale(track.startCamera);
}

// Along the axes of the world, however the object is turned.
void ScaleShapes(Edit& edit, bool added, const Vec3& factors) {
    const bool isUniform = factors.x == factors.y && factors.y == factors.z;
    for (const ObjectRef object : AllObjects(edit.scene, added)) {
        const Object3D& mesh = ObjectOf(edit.scene, object);
        if (added && (mesh.name == "TAG" || SourceOfInstance(edit.scene, object.index) >= 0)) {
            continue;
        }
        const Mat4 turn = isUniform ? Mat4() : TurnMatrix(PlaceOf(mesh).rotation);
        TransformOnlyShape(edit, object,
                           Chained(Chained(turn, ScaleMatrix(factors)), Inverted(turn)));
    }
}

void ScalePlants(SceneRecord& scene, float factor) {
    for (Vegetal& plant : scene.vegetals) {
        VegetationObject form = *plant.displayed;
        form.params.size *= factor;
        form.params.sizeLeaf *= factor;
        plant = NewVegetal(form);
    }
    GrowVegetals(scene);
}

bool IsEmpty(const SceneRecord& scene) {
    return WorldObjectCount(scene) + AddedObjectCount(scene) == 0;
}

std::string Words(const Vec3& v) {
    return JournalNumber(v.x) + " " + JournalNumber(v.y) + " " + JournalNumber(v.z);
}

} // namespace

Outcome FullSceneScaling(Edit& edit, const SceneScaleOptions& options) {
    constexpr float smallestFactor = 1e-6f;
    SceneRecord& scene = edit.scene;
    const Vec3& factors = options.factors;
    if (IsEmpty(scene)) {
        return NothingToDo();
    }
    if (std::min({factors.x, factors.y, factors.z}) < smallestFactor) {
        return Refused(badParametersMessage);
    }
    const float mean = (factors.x + factors.y + factors.z) / 3;
    ScaleShapes(edit, false, factors);
    if (!options.preserveAddedSize) {
        ScaleShapes(edit, true, factors);
    }
    MovePlaces(edit, ScaleMatrix(factors));
    MoveLights(scene, ScaleMatrix(factors));
    ScaleCameraOrbits(scene.keyframeTrack, factors, mean);
    if (!options.preserveVegetalSize && !scene.vegetals.empty()) {
        ScalePlants(scene, mean);
    }
    JournalCommandInt2(
        edit, "FULLSCENESCALING FACTORS " + JournalNumber(mean) + " " + Words(factors) + " TAGS",
        options.preserveAddedSize, options.preserveVegetalSize);
    return Done();
}

Outcome DisplaceScene(Edit& edit, const DisplaceOptions& options) {
    if (!options.onlyLights) {
        MovePlaces(edit, ShiftMatrix(options.offset));
    }
    if (options.onlyLights || !options.exceptLights) {
        MoveLights(edit.scene, ShiftMatrix(options.offset));
    }
    JournalCommandInt2(edit, "SCENEDISPLACE " + Words(options.offset) + " TAG", options.onlyLights,
                       options.exceptLights);
    return Done();
}

Outcome CentreScene(Edit& edit, bool byBox) {
    std::vector<ObjectRef> objects = AllObjects(edit.scene, false);
    std::ranges::copy(AllObjects(edit.scene, true), std::back_inserter(objects));
    if (objects.empty()) {
        return NothingToDo();
    }
    Vec3 centre;
    if (byBox) {
        centre = CommonCentre(edit.scene, objects, Centre::Box).value_or(Vec3());
    } else {
        for (const ObjectRef object : objects) {
            centre += PlaceOf(ObjectOf(edit.scene, object)).position;
        }
        centre = centre * (1 / static_cast<float>(objects.size()));
    }
    const Outcome outcome = DisplaceScene(edit, {.offset = -centre});
    return IsDone(outcome) && !byBox ? Done("RECENTER") : outcome;
}

Outcome ScaleSceneMapping(Edit& edit, float factor) {
    const SceneRecord& scene = edit.scene;
    JournalCommandFloat(edit, "MAPPERFULLSCENESCALING", factor);
    return ChangeMeshes(
        edit,
        scene.multiSelectMode ? MarkedObjects(scene) : AllObjects(scene, scene.editTargetAdded),
        [factor](Object3D& mesh) { ScaleVertexMaps(mesh, factor, factor); });
}
