#include "engine/runtime/physics/deformables.h"

#include <algorithm>

#include "engine/animation/bone_pose.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/physics/links.h"
#include "engine/physics/props.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/spheres.h"

namespace {

constexpr float stiffBend = 0.19634955f; // 11.25 degrees

// ---- The parts

// Of a bone without children the mesh gives the measure.
float PartScale(const Skeleton& skeleton, const Object3D& figure) {
    float shortest = 10000, longest = 0;
    for (const Bone& bone : skeleton.bones) {
        for (const int child : bone.children) {
            const float length = Vec3Length(skeleton.bones[child].pivot - bone.pivot);
            shortest = std::min(shortest, length);
            longest = std::max(longest, length);
        }
    }
    return longest > 0 ? 0.35f * shortest + 0.15f * longest : 0.5f * ObjectRadius(figure);
}

std::unique_ptr<Object3D> MakePart(const Object3D& sphere, const Vec3& position, int bone) {
    auto part = DuplicateObject3D(sphere);
    part->name = "BONE" + std::to_string(bone);
    part->status = 2;
    PutObject(*part, {.position = position});
    return part;
}

// How the figure or its clone stands.
struct FigurePlace {
    Mat4 turn, whole; // without and with its position
};

void AddParts(SceneRecord& scene, ScenePhysics& physics, int environment, Deformable& deformable,
              const Skeleton& skeleton, const Object3D& figure, const FigurePlace& place,
              const DeformableRules& rules, const BodyRules& bodies) {
    constexpr float radius = 0.7f;
    constexpr int rings = 4;
    Object3D sphere;
    CreateSphereMeshClosed(sphere, rules.size * radius * PartScale(skeleton, figure), rings);
    BakeMatricesIntoObject(sphere, place.turn, place.turn);
    ComputeVertexNormals(sphere);

    const int first = AddedObjectCount(scene);
    for (int bone = 0; bone < CountBones(skeleton); bone++) {
        const Vec3 pivot = Transformed(skeleton.bones[bone].pivot, skeleton.boneMatrices[bone]);
        Mat4 turn;
        Mat4PostMultiply(Mat4RotationPart(skeleton.boneMatrices[bone], turn), place.turn);
        deformable.turns.push_back(turn);
        const int part =
            AddAddedObject(scene, MakePart(sphere, Transformed(pivot, place.whole), bone));
        AddedObjectState& state = scene.addedStates[part];
        state.createdInRun = true;
        state.visible = deformable.ofClone;
        state.scriptTag = static_cast<uint8_t>(rules.propShape);
        scene.addedAnimated[part] = 0;
        deformable.parts.push_back(state.id);
        AddPropFromAdded(scene, physics, environment, part, bodies);
        if (Prop* body = scene.addedProps[part]) {
            body->angularDamping = rules.fixedUp ? rules.fixedFriction : rules.normalFriction;
            body->linkGroup = first;
            body->collidesWithGroup = rules.collisions;
        }
    }
}

// ---- Their links

bool HasSharedChildren(const Skeleton& skeleton) {
    std::vector<bool> isChild(skeleton.bones.size());
    for (const int bone : CollectSkeletonBones(skeleton, skeleton.root)) {
        for (const int child : skeleton.bones[bone].children) {
            if (isChild[child]) {
                return true;
            }
            isChild[child] = true;
        }
    }
    return false;
}

class PartLinks {
public:
    PartLinks(std::shared_ptr<PhysicsEnvironment> environment, Deformable& deformable,
              const DeformableRules& rules, bool chained)
        : environment(std::move(environment)),
          deformable(deformable),
          rules(rules),
          chained(chained) {}

    void Join(Prop& parent, Prop& child) {
        const bool isSpring = rules.springStiffness > 0;
        const float share = isSpring ? 0.5f : 0.3f; // of the way from the parent to the child
        const Vec3 point = parent.position + (child.position - parent.position) * share;
        const Vec3 ofChild = InBody(child, point), ofParent = InBody(parent, point);
        if (isSpring) {
            Keep(chain != nullptr ? AppendSpringLink(*chain, child, parent, ofChild, ofParent,
                                                     rules.springStiffness)
                                  : NewSpringLink(environment->world, child, parent, ofChild,
                                                  ofParent, rules.springStiffness));
        } else {
            Keep(chain != nullptr
                     ? AppendJointLink(*chain, child, parent, ofChild, ofParent)
                     : NewJointLink(environment->world, child, parent, ofChild, ofParent));
        }
    }

    void Fix(Prop& body, const Vec3& point) {
        const Vec3 anchor = InBody(body, point);
        Keep(chain != nullptr ? AppendFixedLink(*chain, point, body, anchor)
                              : NewFixedLink(environment->world, point, body, anchor));
    }

private:
    static Vec3 InBody(const Prop& body, const Vec3& point) {
        Mat4 place, back;
        Mat4Inverse(back, GetPropMatrix(body, place));
        return Transformed(point, back);
    }

    void Keep(PhysicsLink& link) {
        if (!rules.realLinks && link.kind != LinkKind::Spring) {
            link.angleLimit = stiffBend;
        }
        link.chain->relaxed = rules.relax;
        if (chain == nullptr) {
            deformable.links.push_back(HandleOf(environment, *link.chain));
        }
        chain = chained ? link.chain : nullptr;
    }

    std::shared_ptr<PhysicsEnvironment> environment;
    Deformable& deformable;
    const DeformableRules& rules;
    const bool chained; // all links join one chain
    LinkChain* chain = nullptr;
};

void LinkBonesTreeProps(SceneRecord& scene, const std::shared_ptr<PhysicsEnvironment>& environment,
                        Deformable& deformable, const Skeleton& skeleton,
                        const DeformableRules& rules) {
    constexpr float layer = 0.1f; // below the highest part
    std::vector<Prop*> bodies;
    float top = 100000;
    for (const ObjectId part : deformable.parts) {
        Prop* body = scene.addedProps[FindObjectById(scene, part)->index];
        bodies.push_back(body);
        top = std::min(top, body->position.y + layer);
    }
    const auto isHigh = [&](const Prop& body) { return rules.fixedUp && body.position.y < top; };
    PartLinks links(environment, deformable, rules,
                    rules.realLinks && !HasSharedChildren(skeleton));
    for (const int bone : CollectSkeletonBones(skeleton, skeleton.root)) {
        Prop& parent = *bodies[bone];
        if (isHigh(parent)) {
            links.Fix(parent, parent.position);
        }
        for (const int childBone : skeleton.bones[bone].children) {
            Prop& child = *bodies[childBone];
            if (!isHigh(parent)) {
                links.Join(parent, child);
            } else if (!isHigh(child)) {
                links.Fix(child, parent.position);
            }
        }
    }
}

// ---- Making one

MadeDeformable MakeDeformable(SceneRecord& scene, ScenePhysics& physics, int number, int figure,
                              const FigurePlace& place, Deformable deformable,
                              const DeformableRules& rules, const BodyRules& bodies) {
    const auto environment = FindEnvironment(physics, number);
    const Skeleton& skeleton = *scene.worldSkeletons[figure];
    const int bones = CountBones(skeleton), first = AddedObjectCount(scene);
    if (environment == nullptr) {
        return {.refusal = DeformableRefusal::Refused};
    }
    if (std::ssize(physics.deformables) >= maximumDeformables ||
        first + bones > maximumSceneObjects ||
        std::ssize(environment->world.props) + bones > environment->world.maximumProps) {
        return {.refusal = DeformableRefusal::TableFull};
    }
    deformable.firstPart = first;
    deformable.figure = scene.worldStates[figure].id;
    AddParts(scene, physics, number, deformable, skeleton, ObjectOf(scene, {false, figure}), place,
             rules, bodies);
    LinkBonesTreeProps(scene, environment, deformable, skeleton, rules);
    physics.deformables.push_back(std::move(deformable));
    return {.number = static_cast<int>(physics.deformables.size()) - 1,
            .firstPart = first,
            .endPart = first + bones};
}

// What each bone does to its part of the mesh, in the world. Those without a part stay.
void FollowParts(const SceneRecord& scene, const Deformable& deformable, const Skeleton& skeleton,
                 std::vector<Mat4>& matrices) {
    const int count = std::min(CountBones(skeleton), static_cast<int>(matrices.size()));
    for (int bone = 0; bone < count; bone++) {
        const int part = PartOf(scene, deformable, bone);
        const Prop* body = part >= 0 ? scene.addedProps[part] : nullptr;
        if (body != nullptr) {
            Mat4 matrix;
            Mat4TranslateVec(matrix, -skeleton.bones[bone].pivot);
            Mat4PostMultiply(matrix, deformable.turns[bone]);
            Mat4PostMultiply(matrix, body->displayMatrix);
            matrices[bone] = matrix;
        }
    }
}

void PoseFigure(const SceneRecord& scene, const Deformable& deformable) {
    const auto figure = FindObjectById(scene, deformable.figure);
    if (deformable.ofClone || !figure || figure->added) {
        return;
    }
    if (Skeleton* skeleton = scene.worldSkeletons[figure->index].get()) {
        FollowParts(scene, deformable, *skeleton, skeleton->boneMatrices);
        skeleton->poseCursor = 0; // the matrices hold, and stand in the world
    }
}

} // namespace

MadeDeformable MakeDeformableFromWorldObject(SceneRecord& scene, ScenePhysics& physics,
                                             int environment, int figure,
                                             const DeformableRules& rules,
                                             const BodyRules& bodies) {
    const ObjectId id = scene.worldStates[figure].id;
    const bool isDeformable =
        std::ranges::any_of(physics.deformables, [&](const Deformable& deformable) {
            return deformable.figure == id && !deformable.ofClone;
        });
    if (isDeformable || std::ranges::count(physics.formerDeformables, id) > 0) {
        return {.refusal = DeformableRefusal::Refused};
    }
    const ObjectPlace object = PlaceOf(*scene.worldObjects[figure]);
    FigurePlace place;
    Mat4RotateEulerDegreesVec(place.turn, object.rotation);
    place.whole = place.turn;
    Mat4TranslateVec(place.whole, object.position);
    ComputeRestPose(*scene.worldSkeletons[figure]);
    return MakeDeformable(scene, physics, environment, figure, place, {}, rules, bodies);
}

MadeDeformable MakeDeformableFromClone(SceneRecord& scene, ScenePhysics& physics, int environment,
                                       int figure, Clone& clone, const DeformableRules& rules,
                                       const BodyRules& bodies) {
    if (KeyCount(*scene.worldObjects[figure]) > 0 || clone.deformable >= 0) {
        return {.refusal = DeformableRefusal::Refused};
    }
    FigurePlace place;
    Mat4ScaleVec(place.turn, clone.scale);
    Mat4RotateEulerDegreesVec(place.turn, clone.rotation);
    place.whole = place.turn;
    Mat4TranslateVec(place.whole, clone.position);
    Skeleton& skeleton = *scene.worldSkeletons[figure];
    InterpolateBonesKeys(skeleton, clone.keyA, clone.keyB, clone.t);
    ComputeRestPose(skeleton);
    const MadeDeformable made = MakeDeformable(scene, physics, environment, figure, place,
                                               {.ofClone = true}, rules, bodies);
    if (made.refusal == DeformableRefusal::None) {
        clone.shader = clone.shadowShader = noScriptShader;
        clone.palette = skeleton.boneMatrices;
        clone.paletteMode = ClonePose::Palette;
        clone.deformable = made.number;
        clone.deformablePivot = made.firstPart;
        SetCloneBoneMatrices(scene, physics, clone);
    }
    return made;
}

int PartOf(const SceneRecord& scene, const Deformable& deformable, int bone) {
    if (bone < 0 || bone >= std::ssize(deformable.parts)) {
        return -1;
    }
    const ObjectId id = deformable.parts[bone];
    const int likely = deformable.firstPart + bone;
    if (IsAddedObject(scene, likely) && scene.addedStates[likely].id == id) {
        return likely;
    }
    const auto part = FindObjectById(scene, id);
    return part && part->added ? part->index : -1;
}

bool DeleteDeformable(SceneRecord& scene, ScenePhysics& physics, int number) {
    const Deformable deformable = std::move(physics.deformables[number]);
    physics.deformables.erase(physics.deformables.begin() + number);
    if (!deformable.ofClone) {
        physics.formerDeformables.push_back(deformable.figure);
    }
    for (const ChainHandle& link : deformable.links) {
        RemoveChain(link);
    }
    bool hadAllParts = true;
    for (int bone = 0; bone < std::ssize(deformable.parts); bone++) {
        const int part = PartOf(scene, deformable, bone);
        hadAllParts = hadAllParts && part >= 0;
        if (part >= 0) {
            ReleaseObjectBody(scene, physics, part);
            const int last = AddedObjectCount(scene) - 1;
            MoveObjectInTable(scene, {true, part}, last);
            DeleteAddedObject(scene, last);
        }
    }
    for (Deformable& other : physics.deformables) {
        other.firstPart = PartOf(scene, other, 0);
    }
    for (Clone& clone : scene.clones) {
        if (clone.deformable == number) {
            clone.deformable = clone.deformablePivot = -1;
            clone.paletteMode = ClonePose::Keys;
        } else if (clone.deformable > number) {
            clone.deformable--;
            clone.deformablePivot = physics.deformables[clone.deformable].firstPart;
        }
    }
    return hadAllParts;
}

void UpdateDeformableAdded(SceneRecord& scene, const ScenePhysics& physics, int figure) {
    const ObjectId id = scene.worldStates[figure].id;
    for (const Deformable& deformable : physics.deformables) {
        if (deformable.figure == id) {
            PoseFigure(scene, deformable);
        }
    }
}

void UpdateDeformables(SceneRecord& scene, const ScenePhysics& physics) {
    for (const Deformable& deformable : physics.deformables) {
        PoseFigure(scene, deformable);
    }
}

void SetCloneBoneMatrices(const SceneRecord& scene, const ScenePhysics& physics, Clone& clone) {
    if (clone.deformable < 0 || clone.deformable >= std::ssize(physics.deformables)) {
        return;
    }
    const Deformable& deformable = physics.deformables[clone.deformable];
    const auto figure = FindObjectById(scene, deformable.figure);
    if (figure && !figure->added && scene.worldSkeletons[figure->index] != nullptr) {
        FollowParts(scene, deformable, *scene.worldSkeletons[figure->index], clone.palette);
    }
}
