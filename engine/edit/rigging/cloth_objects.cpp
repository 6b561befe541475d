#include "engine/edit/rigging/cloth_objects.h"

#include <algorithm>

#include "engine/animation/keyframe_track.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

struct ClothWork {
    ClothOptions options;
    std::unique_ptr<Object3D> body, cloth;
    Skeleton tree;
    ObjectPlace place;
    std::unique_ptr<Object3D> animated = nullptr;
};

// A copy of the cloth that hangs in the body's space as the cloth does in the world.
std::unique_ptr<Object3D> CopyTurnedInto(const Object3D& body, const Object3D& cloth) {
    std::unique_ptr<Object3D> copy = DuplicateObject3D(cloth);
    const Mat4 turn =
        Chained(TurnMatrix(PlaceOf(cloth).rotation), Inverted(TurnMatrix(PlaceOf(body).rotation)));
    BakeMatricesIntoObject(*copy, turn, turn);
    return copy;
}

Outcome PlaceCloth(Edit& edit, ClothWork& work) {
    if (work.animated == nullptr) {
        return Cancelled();
    }
    work.animated->name = "MORPH";
    work.animated->status = solidStatus;
    ResetFaceMarks(*work.animated);
    PutObject(*work.animated, work.place);
    return AddNewObject(edit.scene, false, std::move(work.animated)) ? Done()
                                                                     : TooManyObjects(false);
}

} // namespace

Outcome AnimateSecondAsCloth(Edit& edit, const ClothOptions& options) {
    constexpr int mostKeys = 256;
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> figure = CurrentObject(scene), cloth = SecondObject(scene);
    if (options.passes * options.poseCount >= mostKeys) {
        return Refused("You must select an interval of keyframes inferior to 128 (x2).");
    }
    if (options.poseCount < 1) {
        return Refused("You must select an interval of keyframes.");
    }
    const Skeleton* tree = figure ? SkeletonOf(scene, *figure) : nullptr;
    if (tree == nullptr) {
        return Refused("You must select a *Tree* and another World object to convert.");
    }
    if (!cloth || cloth == figure) {
        return Refused("You must select a Tree and another *World* object to convert.");
    }
    if (!HasSelectedVertices(ObjectOf(scene, *cloth))) {
        return Refused("You must select fixed vertices on second object.");
    }
    const Bone* bone = FindBoneById(*tree, options.node);
    if (bone == nullptr) {
        return Refused("You must select a node in Tree object.");
    }
    const Object3D& body = ObjectOf(scene, *figure);
    const ObjectPlace place = PlaceOf(body);
    return Later(
        "",
        ClothWork{options,
                  DuplicateObject3D(body),
                  CopyTurnedInto(body, ObjectOf(scene, *cloth)),
                  *tree,
                  {Transformed(bone->pivot, StandingPlacement(body)), place.rotation}},
        [](ClothWork& work, JobControl& control) {
            work.animated =
                AnimateCloth(*work.body, work.tree, *work.cloth, work.options, &control);
        },
        PlaceCloth);
}
