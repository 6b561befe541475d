#include "engine/runtime/physics/environments.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/physics/links.h"
#include "engine/physics/physics_step.h"
#include "engine/physics/static_meshes.h"
#include "engine/physics/world_props.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

// -1: the chain is gone.
int NumberOfChain(const PhysicsEnvironment* environment, int id) {
    if (environment != nullptr) {
        const auto& links = environment->world.links;
        const auto found =
            std::ranges::find(links, id, [](const auto& chain) { return chain->id; });
        return found != links.end() ? static_cast<int>(found - links.begin()) : -1;
    }
    return -1;
}

// Steps move an object by its matrix: where it was before stays in its fields.
bool HasMoved(const Prop& body, const Object3D& object) {
    constexpr float sameTurn = 0.99999f;
    Quat turn;
    QuatFromEulerDegrees(turn, object.rx, object.ry, object.rz);
    return body.position != Vec3{object.x, object.y, object.z} ||
           std::abs(QuatDot(turn, body.orientation)) < sameTurn;
}

} // namespace

std::shared_ptr<PhysicsEnvironment> FindEnvironment(const ScenePhysics& physics, int number) {
    const auto found = physics.environments.find(number);
    return found != physics.environments.end() ? found->second : nullptr;
}

PhysicsEnvironment& MakeEnvironment(ScenePhysics& physics, int number) {
    std::shared_ptr<PhysicsEnvironment>& environment = physics.environments[number];
    environment = std::make_shared<PhysicsEnvironment>();
    ResetPhysicsWorld(environment->world);
    return *environment;
}

Mat4 ShapeOfPlacement(const Object3D& object) {
    Object3D unscaled;
    PutObject(unscaled, PlaceOf(object));
    Mat4 back, shape;
    Mat4Inverse(back, StandingPlacement(unscaled));
    return Mat4Multiply(shape, StandingPlacement(object), back);
}

int AddEnvironmentMesh(PhysicsEnvironment& environment, std::shared_ptr<Object3D> mesh,
                       float restitution, float friction) {
    if (mesh->placedByMatrix) { // ground moves by position and rotation alone
        const Mat4 shape = ShapeOfPlacement(*mesh);
        if (std::ranges::all_of(shape.m, [](float number) { return std::isfinite(number); })) {
            BakeMatricesIntoObject(*mesh, shape, shape);
            if (Mat4Determinant3x3(shape) < 0) { // mirrored, and so inside out
                InvertFaceOrientation(*mesh, false);
            }
            PutObject(*mesh, PlaceOf(*mesh));
        }
    }
    AddStaticMeshToWorld(environment.world, *mesh, restitution, friction);
    environment.meshes.push_back(std::move(mesh));
    return static_cast<int>(environment.meshes.size()) - 1;
}

void WaitPhysicsSteps(ScenePhysics& physics) {
    for (const auto& [number, environment] : physics.environments) {
        WaitPhysicsStep(environment->world);
    }
}

bool AddBody(PhysicsEnvironment& environment, const std::shared_ptr<Prop>& body) {
    if (!AddDynamicPropToWorld(environment.world, *body)) {
        return false;
    }
    environment.bodies.push_back(body);
    return true;
}

void RemoveBody(PhysicsEnvironment& environment, Prop& body) {
    RemovePropFromWorld(environment.world, body);
    std::erase_if(environment.bodies, [&](const auto& held) { return held.get() == &body; });
}

void RemoveForsakenBodies(PhysicsEnvironment& environment) {
    std::erase_if(environment.bodies, [&](const std::shared_ptr<Prop>& body) {
        const bool isForsaken = body.use_count() == 1;
        if (isForsaken) {
            IsInAnyWorld(*body) ? RemovePropFromWorld(environment.world, *body)
                                : RemovePropLinks(environment.world, *body);
        }
        return isForsaken;
    });
}

void AddHolder(PhysicsEnvironment& environment, const std::shared_ptr<Prop>& body) {
    assert(!IsInAnyWorld(*body));
    if (std::ranges::find(environment.bodies, body) == environment.bodies.end()) {
        environment.bodies.push_back(body);
    }
}

void MoveHolders(const SceneRecord& scene, const PhysicsEnvironment& environment) {
    for (const std::shared_ptr<Prop>& body : environment.bodies) {
        if (IsInAnyWorld(*body)) {
            continue;
        }
        const auto state = std::ranges::find(scene.addedStates, body, &AddedObjectState::impostor);
        if (state != scene.addedStates.end()) {
            const ObjectPlace place =
                PlaceOf(*scene.addedObjects[state - scene.addedStates.begin()]);
            Quat turn;
            QuatFromEulerDegrees(turn, place.rotation.x, place.rotation.y, place.rotation.z);
            if (place.position != body->position || turn != body->orientation) {
                body->position = place.position;
                body->orientation = turn;
                WakeLinkedProps(environment.world, *body);
            }
        }
    }
}

void ReleaseObjectBody(SceneRecord& scene, ScenePhysics& physics, int object) {
    Prop* body = scene.addedProps[object];
    Object3D& mesh = *scene.addedObjects[object];
    scene.addedStates[object].environment = -1;
    for (const auto& [number, environment] : physics.environments) {
        if (body == nullptr || !IsPropInWorld(environment->world, *body)) {
            continue;
        }
        WaitPhysicsStep(environment->world);
        if (!HasMoved(*body, mesh)) { // its keyframes go on
            scene.addedProps[object] = nullptr;
        }
        if (mesh.placedByMatrix) {
            PutObject(mesh, PlaceOfMatrix(body->displayMatrix));
        }
        RemoveBody(*environment, *body);
    }
}

void ForgetBody(Clone& clone) {
    clone.prop.reset();
    if (clone.deformable >= 0) {
        clone.deformable = clone.deformablePivot = -1;
        clone.paletteMode = ClonePose::Keys;
    }
}

void ForgetBodies(SceneRecord& scene, const ScenePhysics& physics) {
    std::vector<ObjectId> figures = physics.formerDeformables;
    for (const Deformable& deformable : physics.deformables) {
        figures.push_back(deformable.figure);
    }
    for (const ObjectId id : figures) {
        const auto figure = FindObjectById(scene, id);
        if (figure && !figure->added && scene.worldSkeletons[figure->index] != nullptr) {
            scene.worldSkeletons[figure->index]->poseCursor = -1; // it follows its own pose again
        }
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        scene.addedProps[i] = nullptr;
        scene.addedStates[i].impostor.reset();
        scene.addedStates[i].environment = -1;
    }
    std::ranges::for_each(scene.clones, ForgetBody);
}

void PlaceObjectsByBodies(SceneRecord& scene, const ScenePhysics& physics, int number) {
    const auto environment = FindEnvironment(physics, number);
    if (environment == nullptr) {
        return;
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const Prop* body = scene.addedProps[i];
        if (scene.addedStates[i].environment == number && body != nullptr &&
            IsPropInWorld(environment->world, *body)) {
            Object3D& object = *scene.addedObjects[i];
            object.placedByMatrix = true;
            object.placementMatrix = body->displayMatrix;
            object.placementRotation = body->displayRotation;
        }
    }
}

ObjectPlace PlaceOfMatrix(const Mat4& matrix) {
    return {TranslationOf(matrix), AnglesOfPlacement(matrix)};
}

ChainHandle HandleOf(const std::shared_ptr<PhysicsEnvironment>& environment,
                     const LinkChain& chain) {
    return {environment, chain.id};
}

LinkChain* FindChain(const ChainHandle& handle) {
    const auto environment = handle.environment.lock();
    const int number = NumberOfChain(environment.get(), handle.id);
    return number >= 0 ? environment->world.links[number].get() : nullptr;
}

void RemoveChain(const ChainHandle& handle) {
    const auto environment = handle.environment.lock();
    const int number = NumberOfChain(environment.get(), handle.id);
    if (number >= 0) {
        RemoveLinkChain(environment->world, number);
    }
}
