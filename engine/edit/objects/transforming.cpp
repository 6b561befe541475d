#include "engine/edit/objects/transforming.h"

#include <algorithm>

#include "engine/animation/bone_pose.h"
#include "engine/animation/links_above.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/path_keys.h"
#include "engine/edit/objects/pivots.h"
#include "engine/edit/objects/shape_path.h"
#include "engine/edit/objects/vertex_motion.h"
#include "engine/math/axes.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/runtime/collisions/collision_move.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"
#include "engine/scene/vegetation_object.h"

namespace {

std::string KeyWords(const TransformKeys& keys) {
    return WordIf(keys.enter, "RETURN") + WordIf(keys.ctrl, "CTRL") + WordIf(keys.shift, "SHIFT") +
           WordIf(keys.alt, "ALT");
}

// ---- What is selected

Skeleton* ShiftedBoneList(SceneRecord& scene, const TransformKeys& keys) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return keys.shift && current ? BoneListOf(scene, *current) : nullptr;
}

template <typename Change>
Outcome ChangeCurrentSkeleton(SceneRecord& scene, Change change) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    Skeleton* skeleton = current ? SkeletonOf(scene, *current) : nullptr;
    if (skeleton == nullptr) {
        return NothingToDo();
    }
    change(*skeleton);
    return Done();
}

// Of the bones that bend the object, in its own space. Empty: none do.
std::vector<Mat4> PoseOf(const SceneRecord& scene, ObjectRef object) {
    Skeleton* skeleton = BendingSkeleton(scene, object);
    if (skeleton == nullptr) {
        return {};
    }
    ComputeRestPose(*skeleton);
    return skeleton->boneMatrices;
}

// Calls change(mesh, pose).
template <typename Change>
Outcome ChangeSelectedVertices(SceneRecord& scene, Change change) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(scene, *current);
    const std::optional<Vec3> centre = SelectedVerticesCentroid(mesh);
    if (!centre) {
        return NoVerticesSelected();
    }
    if (!std::isfinite(centre->x + centre->y + centre->z)) {
        return Refused("Nan found in vertices, can not proceed. Clean the mesh.");
    }
    change(mesh, PoseOf(scene, *current));
    return Done();
}

// With shift held, a morph object's vertices go along only in the key that is shown.
int KeyToChange(SceneRecord& scene, const TransformKeys& keys) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return keys.shift && current ? StateOf(scene, *current).morphKey1 : everyKey;
}

Vec3 MeanPosition(SceneRecord& scene, const std::vector<ObjectRef>& objects) {
    Vec3 sum;
    for (const ObjectRef object : objects) {
        sum += PlaceOf(ObjectOf(scene, object)).position;
    }
    return sum * (1 / static_cast<float>(objects.size()));
}

// To take before their shapes change, which moves what hangs on them.
std::vector<ObjectMove> SpreadPlaces(const SceneRecord& scene,
                                     const std::vector<ObjectRef>& objects, const Vec3& centre,
                                     const Vec3& factors) {
    std::vector<ObjectMove> moves;
    for (const ObjectRef object : objects) {
        const ObjectPlace old = PlaceOf(ObjectOf(scene, object));
        moves.push_back(
            {object, {centre + ScaledBy(old.position - centre, factors), old.rotation}});
    }
    return moves;
}

// ---- Moving

Outcome MoveCurrentObject(Edit& edit, const Vec3& offset) {
    SceneRecord& scene = edit.scene;
    if (scene.vegetalEditMode) {
        const int index = scene.selectedObjectIndex[0];
        if (index < 0 || index >= std::ssize(scene.vegetals)) {
            return NothingToDo();
        }
        for (const auto& form : {scene.vegetals[index].displayed, scene.vegetals[index].traced}) {
            form->position += offset;
            form->worldBoxValid = false;
        }
        return Done();
    }
    if (scene.lightEditMode) {
        if (!IsSceneLight(scene, scene.selectedLightIndex)) {
            return NothingToDo();
        }
        scene.lights[scene.selectedLightIndex].fixed.position += offset;
        return Done();
    }
    if (scene.bonesEditMode) {
        return ChangeCurrentSkeleton(
            scene, [&](Skeleton& skeleton) { TransformSkeleton(skeleton, ShiftMatrix(offset)); });
    }
    const std::vector<ObjectRef> targets = Targets(scene);
    MoveObjects(edit, targets, ShiftMatrix(offset));
    return targets.empty() ? NothingToDo() : Done();
}

// ---- Turning

// Where it hangs on another object; without one, its own origin.
Vec3 JointOf(const SceneRecord& scene, ObjectRef object) {
    const ObjectLink* link =
        object.added ? FindLinksAbove(scene.addedLinks, AddedObjectCount(scene))[object.index]
                     : nullptr;
    return link == nullptr ? StandingPosition(ObjectOf(scene, object))
                           : Transformed(link->offset,
                                         StandingPlacement(ObjectOf(scene, {true, link->parent})));
}

void AddToAngles(Edit& edit, ObjectRef object, const Vec3& degrees) {
    const ObjectPlace old = PlaceOf(ObjectOf(edit.scene, object));
    const Vec3 joint = JointOf(edit.scene, object), rotation = old.rotation + degrees;
    const Mat4 turn = Chained(Inverted(TurnMatrix(old.rotation)), TurnMatrix(rotation));
    PlaceObjects(edit, {{object, {joint + Transformed(old.position - joint, turn), rotation}}});
}

// An added object turns about its joint.
void RotateCurrentObject(Edit& edit, ObjectRef object, const Vec3& degrees, bool aboutWorldAxes) {
    if (!object.added) {
        AddToAngles(edit, object, degrees);
        return;
    }
    const Mat4 turn = TurnMatrix(PlaceOf(ObjectOf(edit.scene, object)).rotation);
    const Vec3 axis = aboutWorldAxes ? degrees : Transformed(degrees, turn);
    MoveObjects(edit, {object}, AboutPoint(AxisTurnMatrix(axis), JointOf(edit.scene, object)));
}

// Objects with a skeleton only go along when a multiple selection moves.
Outcome CheckGroup(const SceneRecord& scene, const std::vector<ObjectRef>& objects) {
    const auto isFigure = [&](ObjectRef object) { return SkeletonOf(scene, object) != nullptr; };
    return std::ranges::all_of(objects, isFigure)
               ? Refused(
                     "Objects with bones are turned and scaled one by one, not in a multiple "
                     "selection.")
               : Done();
}

void RotateMultiSelection(Edit& edit, std::vector<ObjectRef> objects, const Vec3& degrees,
                          bool bakes) {
    std::erase_if(objects, [&](ObjectRef object) { return SkeletonOf(edit.scene, object); });
    const Vec3 centre = CommonCentre(edit.scene, objects, Centre::Box).value_or(Vec3());
    MoveObjects(edit, objects, AboutPoint(TurnMatrix(degrees), centre));
    for (const ObjectRef object : bakes ? objects : std::vector<ObjectRef>()) {
        MovePivot(edit, object, {PlaceOf(ObjectOf(edit.scene, object)).position, {}});
    }
}

// ---- Growing

void GrowBones(Skeleton& bones, const Vec3& amounts, bool byWidth) {
    if (bones.bones.empty()) {
        return;
    }
    Vec3 extents;
    for (int axis = 0; axis < 3; axis++) {
        const auto coordinate = [axis](const Bone& bone) { return AxisValue(bone.pivot, axis); };
        const auto [first, last] = std::ranges::minmax_element(bones.bones, {}, coordinate);
        const float low = coordinate(*first), high = coordinate(*last);
        AxisValue(extents, axis) = byWidth ? high - low : std::max(-low, high);
    }
    TransformSkeleton(bones, ScaleMatrix(GrowthFactors(extents, amounts)));
}

Outcome GrowLightRange(SceneRecord& scene, float amount) {
    if (!IsSceneLight(scene, scene.selectedLightIndex)) {
        return NothingToDo();
    }
    float& range = scene.lights[scene.selectedLightIndex].fixed.range;
    range = std::max(range + amount, 0.0f);
    return Done();
}

// A ball of metaballs stays round.
Vec3 FactorsFor(const Object3D& mesh, const Vec3& extents, const Vec3& amounts) {
    const Vec3 factors = GrowthFactors(extents, amounts);
    const float uniform = factors.z != 1 ? factors.z : factors.y != 1 ? factors.y : factors.x;
    return IsMetaballPart(mesh) ? Vec3{uniform, uniform, uniform} : factors;
}

// Objects with a skeleton stay as they are. Balls of metaballs grow where they are.
void GrowGroup(Edit& edit, const std::vector<ObjectRef>& objects, const Vec3& amounts,
               bool onlyMoves) {
    Vec3 extents;
    for (const ObjectRef object : objects) {
        const Vec3 own = LargestCoordinates(MeshOf(edit.scene, object));
        extents = {std::max(extents.x, own.x), std::max(extents.y, own.y),
                   std::max(extents.z, own.z)};
    }
    const Vec3 centre = MeanPosition(edit.scene, objects);
    std::vector<ObjectRef> spread = objects;
    std::erase_if(spread, [&](ObjectRef object) {
        return SkeletonOf(edit.scene, object) != nullptr ||
               IsMetaballPart(ObjectOf(edit.scene, object));
    });
    const std::vector<ObjectMove> places =
        SpreadPlaces(edit.scene, spread, centre, GrowthFactors(extents, amounts));
    for (const ObjectRef object : objects) {
        Object3D& mesh = ObjectOf(edit.scene, object);
        const bool isBall = IsMetaballPart(mesh);
        if (SkeletonOf(edit.scene, object) != nullptr) {
            continue;
        }
        const bool onlyItsPlace = objects.size() > 1 && IsInstance(edit.scene, object);
        if (isBall || (!onlyMoves && !onlyItsPlace)) {
            TransformShape(edit, object, ScaleMatrix(FactorsFor(mesh, extents, amounts)));
        }
    }
    PlaceObjects(edit, places);
}

// y is the longest axis of the box. Only clearly elongated objects have one.
Outcome GrowAlongBoxAxes(Edit& edit, ObjectRef object, const Vec3& amounts) {
    constexpr float elongation = 1.2f;
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(ObjectOf(edit.scene, object));
    for (ObjectFace& face : copy->faces) {
        face.tag = 0;
    }
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(*copy, 0);
    Mat4 outOfBox;
    Vec3 extents;
    for (int row = 0; row < 3; row++) {
        const int axis = (LongestAxis(*box) + 2 + row) % 3;
        AxisValue(extents, row) = box->maxExtent[axis];
        for (int column = 0; column < 3; column++) {
            outOfBox[4 * row + column] = AxisValue(box->axes[axis], column);
        }
    }
    if (!(extents.y > elongation * std::max(extents.x, extents.z))) {
        return NothingToDo();
    }
    const Mat4 scale = ScaleMatrix(GrowthFactors(extents, amounts));
    TransformShape(edit, object, Chained(Chained(Inverted(outOfBox), scale), outOfBox));
    return Done();
}

Outcome SpreadCurrentObjectParts(Object3D& mesh, const Vec3& factors, bool byFoot) {
    if (!SpreadSelectedParts(mesh, factors, byFoot)) {
        return NoFacesSelected();
    }
    if (mesh.lod != nullptr) {
        SpreadSelectedParts(*mesh.lod, factors, byFoot);
    }
    return Done();
}

// ---- Steps

// It stops at what is in its way, or slides along it.
Outcome MoveAddedObjectWithCollision(Edit& edit, ObjectRef object, const Vec3& offset) {
    Object3D& mesh = ObjectOf(edit.scene, object);
    const ObjectPlace before = PlaceOf(mesh);
    std::unique_ptr<CollisionMoveBody> body;
    MovePhysicCollision(edit.scene, object.index, offset, body);
    const ObjectPlace after = PlaceOf(mesh);
    PutObject(mesh, before);
    PlaceObjects(edit, {{object, after}}); // with all that is linked to it
    return Done();
}

// The added object that an arrow moves with shift held.
std::optional<ObjectRef> FindCollidingObject(const SceneRecord& scene, const TransformKeys& keys) {
    const std::vector<ObjectRef> targets = Targets(scene);
    const bool movesObject = !scene.vertexSelectMode && !scene.vegetalEditMode &&
                             !scene.lightEditMode && !scene.bonesEditMode;
    return keys.shift && movesObject && targets.size() == 1 && targets[0].added
               ? std::optional(targets[0])
               : std::nullopt;
}

Outcome MoveByStep(Edit& edit, const Vec3& direction, const StepOptions& options) {
    if (const std::optional<ObjectRef> object = FindCollidingObject(edit.scene, options.keys)) {
        constexpr float fine = 0.1f, coarse = 1;
        return MoveAddedObjectWithCollision(
            edit, *object, direction * -((options.isCoarse ? coarse : fine) * options.length));
    }
    constexpr float fineStep = 0.05f, coarseStep = 1, leap = 4;
    const bool leaps = options.keys.ctrl && !edit.scene.vertexSelectMode &&
                       ShiftedBoneList(edit.scene, options.keys) == nullptr;
    const float length = leaps ? leap : options.isCoarse ? coarseStep : fineStep;
    return MoveSelection(edit, direction * -(length * options.length), options.keys);
}

Outcome RotateByStep(Edit& edit, const Vec3& direction, const StepOptions& options) {
    return RotateSelection(edit, direction * (options.isCoarse ? -10.0f : -1.0f), options.keys);
}

Outcome GrowByStep(Edit& edit, const Vec3& direction, const StepOptions& options) {
    const bool isHalved = edit.scene.vertexSelectMode && options.keys.shift &&
                          ShiftedBoneList(edit.scene, options.keys) == nullptr;
    const float length = options.isCoarse ? 1 : isHalved ? 0.05f : 0.1f;
    return GrowSelection(edit, direction * (length * options.length), options.keys);
}

bool AreSoundFactors(const Vec3& factors) {
    constexpr float smallest = 1e-6f, largest = 1e6f;
    return std::ranges::all_of(std::array{factors.x, factors.y, factors.z}, [](float factor) {
        return std::abs(factor) >= smallest && std::abs(factor) <= largest;
    });
}

float SideOfMass(const Object3D& mesh, int axis) {
    Vec3 centroid;
    ObjectVertexCentroid(mesh, centroid);
    const ObjectBounds bounds = VertexBounds(mesh);
    const float low = AxisValue(bounds.min, axis), high = AxisValue(bounds.max, axis);
    return AxisValue(centroid, axis) <= (low + high) / 2 ? low : high;
}

} // namespace

Outcome MoveSelection(Edit& edit, const Vec3& offset, const TransformKeys& keys) {
    if (Skeleton* bones = ShiftedBoneList(edit.scene, keys)) {
        TransformSkeleton(*bones, ShiftMatrix(offset));
        return Done();
    }
    const Vec3 slowed = keys.shift ? offset * 0.5f : offset;
    if (!edit.scene.vertexSelectMode) {
        return MoveCurrentObject(edit, slowed);
    }
    const int onlyKey = KeyToChange(edit.scene, keys);
    return ChangeSelectedVertices(edit.scene, [&](Object3D& mesh, std::span<const Mat4> pose) {
        if (keys.ctrl) {
            OffsetSelectedFacesLocal(mesh, offset, onlyKey);
        } else {
            const Mat4 intoObject = Inverted(TurnMatrix(PlaceOf(mesh).rotation));
            MoveSelectedVertices(mesh, Transformed(slowed, intoObject), onlyKey, pose);
        }
    });
}

Outcome RotateSelection(Edit& edit, const Vec3& degrees, const TransformKeys& keys) {
    SceneRecord& scene = edit.scene;
    if (Skeleton* bones = ShiftedBoneList(scene, keys)) {
        for (Bone& bone : bones->bones) {
            bone.pivot = Transformed(bone.pivot, AxisTurnMatrix(degrees));
        }
        return Done();
    }
    if (scene.vertexSelectMode) {
        return ChangeSelectedVertices(scene, [&](Object3D& mesh, std::span<const Mat4> pose) {
            TransformSelectedVertices(
                mesh, TurnMatrix(degrees),
                keys.shift ? std::optional(TurnMatrix(degrees * 0.5f)) : std::nullopt,
                KeyToChange(scene, keys), pose);
        });
    }
    if (scene.bonesEditMode) {
        return ChangeCurrentSkeleton(scene, [&](Skeleton& bones) { bones.originExtra += degrees; });
    }
    const std::vector<ObjectRef> targets = Targets(scene);
    if (scene.lightEditMode || targets.empty()) {
        return NothingToDo();
    }
    if (scene.multiSelectMode && !keys.ctrl) {
        if (Outcome checked = CheckGroup(scene, targets); !IsDone(checked)) {
            return checked;
        }
        RotateMultiSelection(edit, targets, degrees, keys.enter);
        return Done();
    }
    for (const ObjectRef object : targets) {
        RotateCurrentObject(edit, object, degrees, keys.alt);
    }
    return Done();
}

Outcome GrowSelection(Edit& edit, const Vec3& amounts, const TransformKeys& keys) {
    SceneRecord& scene = edit.scene;
    if (Skeleton* bones = ShiftedBoneList(scene, keys)) {
        GrowBones(*bones, amounts, true);
        return Done();
    }
    if (scene.vertexSelectMode) {
        Vec3 direction = amounts;
        const float length = Vec3NormalizeReturnLength(direction);
        const float amount = amounts.x + amounts.y + amounts.z < 0 ? -length : length;
        return ChangeSelectedVertices(scene, [&](Object3D& mesh, std::span<const Mat4> pose) {
            ScaleSelectedVertices(mesh, direction, amount, KeyToChange(scene, keys), pose);
        });
    }
    if (scene.bonesEditMode) {
        return ChangeCurrentSkeleton(scene,
                                     [&](Skeleton& bones) { GrowBones(bones, amounts, false); });
    }
    if (scene.lightEditMode) {
        return GrowLightRange(scene, amounts.x + amounts.y + amounts.z);
    }
    const std::vector<ObjectRef> targets = Targets(scene);
    if (targets.empty()) {
        return NothingToDo();
    }
    if (scene.multiSelectMode) {
        if (Outcome checked = CheckGroup(scene, targets); !IsDone(checked)) {
            return checked;
        }
        GrowGroup(edit, targets, amounts, keys.enter);
        return Done();
    }

    const ObjectRef object = targets.front();
    Object3D& mesh = ObjectOf(scene, object);
    const Vec3 factors = FactorsFor(mesh, LargestCoordinates(mesh), amounts);
    if (keys.ctrl) {
        return SpreadCurrentObjectParts(mesh, factors, keys.shift);
    }
    if (keys.shift && !IsMetaballPart(mesh) && SkeletonOf(scene, object) == nullptr) {
        return GrowAlongBoxAxes(edit, object, amounts);
    }
    TransformShape(edit, object, ScaleMatrix(factors), !keys.shift);
    return Done();
}

Outcome ApplyStep(Edit& edit, const StepOptions& options) {
    const StepTarget target = edit.bench.shares.Get<StepMode>().target;
    if (target == StepTarget::ShapePath) {
        return TransformShapePath(edit, {static_cast<ShapeChange>(options.kind), options.axis,
                                         options.isPositive, options.isCoarse, options.length});
    }
    if (target == StepTarget::PathKeys) {
        const int direction =
            6 * static_cast<int>(options.kind) + 2 * options.axis + (options.isPositive ? 0 : 1);
        return options.kind == StepKind::Scale // keys have no size
                   ? Done()
                   : NudgeSelectedAnimationKeys(edit,
                                                {direction, options.isCoarse, options.length});
    }
    if (!edit.scene.vegetalEditMode || edit.scene.lightEditMode) { // no line makes plants
        const bool isShort = options.length != 1 && options.kind != StepKind::Rotate;
        JournalLine(edit, "TRS"[static_cast<int>(options.kind)] +
                              std::string(options.isPositive ? "POS" : "NEG") +
                              "XYZ"[options.axis] + WordIf(options.isCoarse, "SPACE") +
                              KeyWords(options.keys) +
                              (isShort ? " TIMES " + JournalNumber(options.length) : ""));
    }
    const Vec3 direction = UnitAxis(options.axis) * (options.isPositive ? 1.0f : -1.0f);
    switch (options.kind) {
        case StepKind::Move:
            return MoveByStep(edit, direction, options);
        case StepKind::Rotate:
            return RotateByStep(edit, direction, options);
        default:
            return GrowByStep(edit, direction, options);
    }
}

Outcome RotateByAngle(Edit& edit, const RotateOptions& options) {
    SceneRecord& scene = edit.scene;
    const TransformKeys keys = {.alt = options.keys.alt, .enter = options.keys.enter};
    JournalLine(edit, std::string("ROT ") + "XYZ"[options.axis] + " " +
                          std::to_string(options.degrees) + WordIf(options.fromMenu, menuWord) +
                          KeyWords(keys));
    const Vec3 degrees = UnitAxis(options.axis) * static_cast<float>(options.degrees);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (options.fromMenu || !current || scene.vertexSelectMode || scene.bonesEditMode) {
        return RotateSelection(edit, degrees, keys);
    }
    AddToAngles(edit, *current, degrees);
    return Done();
}

Outcome ScaleByFactors(Edit& edit, const ScaleOptions& options) {
    SceneRecord& scene = edit.scene;
    const Vec3& factors = options.factors;
    const std::vector<ObjectRef> targets = options.fromMenu ? Targets(scene) : CurrentTarget(scene);
    if (targets.empty()) {
        return NothingToDo();
    }
    if (!AreSoundFactors(factors)) {
        return Refused(badParametersMessage);
    }
    const bool isUniform = factors.x == factors.y && factors.y == factors.z;
    const TransformKeys keys = options.fromMenu ? options.keys : TransformKeys();
    if (isUniform) {
        JournalLine(edit, "SCALE MUL " + JournalNumber(factors.x) +
                              WordIf(options.fromMenu, menuWord) + KeyWords(keys));
    }
    if (keys.ctrl && !scene.multiSelectMode) {
        Object3D& mesh = ObjectOf(scene, targets.front());
        return SpreadCurrentObjectParts(mesh, GrowthFactors(LargestCoordinates(mesh), factors),
                                        keys.shift);
    }

    const bool spreads = targets.size() > 1 && isUniform && !keys.shift;
    const std::vector<ObjectMove> places =
        spreads ? SpreadPlaces(scene, targets, MeanPosition(scene, targets), factors)
                : std::vector<ObjectMove>();
    for (const ObjectRef object : targets) {
        if (spreads && IsInstance(scene, object)) {
            continue; // only its place changes
        }
        if (options.fromMenu && scene.vertexSelectMode && SkeletonOf(scene, object) == nullptr) {
            TransformSelectedVertices(ObjectOf(scene, object), ScaleMatrix(factors));
        } else {
            TransformShape(edit, object, ScaleMatrix(factors), !keys.shift);
        }
    }
    PlaceObjects(edit, places);
    return Done();
}

Outcome FlipObjects(Edit& edit, const FlipOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> targets = Targets(scene);
    if (targets.empty() || scene.lightEditMode || scene.bonesEditMode) {
        return NothingToDo();
    }
    const Vec3 axis = UnitAxis(options.axis);
    const Mat4 mirror = ScaleMatrix(Vec3{1, 1, 1} - axis * 2);
    for (const ObjectRef object : targets) {
        const Object3D& mesh = ObjectOf(scene, object);
        const bool atSide =
            options.atSide && !mesh.vertices.empty() && SkeletonOf(scene, object) == nullptr;
        const float plane = atSide ? SideOfMass(mesh, options.axis) : 0;
        TransformShape(edit, object, AboutPoint(mirror, axis * plane), options.withBones);
    }
    JournalLine(edit, std::string("FLIP ") + "XYZ"[options.axis] + WordIf(options.atSide, "SIDE") +
                          WordIf(!options.withBones, "SHIFT"));
    return Done();
}
