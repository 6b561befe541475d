// Added objects that come while a game runs, as copies and as pieces, and go again.

#include "engine/game/thread_shares.h"
#include "engine/mesh/transforms.h"
#include "engine/runtime/sculpting/plane_cuts.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/bodies/physics_arguments.h"
#include "engine/scriptapi/meshes/added_meshes.h"
#include "platform/basics/random_table.h"

namespace {

// A thread share.
struct BreakOptions {
    uint8_t destroyShapeKind = KeptAddedState().scriptTag;
};

int32_t DuplicateAdded(ScriptCall& call) {
    if (FindAddedObject(call, 0) == nullptr || !HasRoomForAdded(call, 1)) {
        return 0;
    }
    const int copy = AppendDuplicate(call, call.Int(0));
    CurrentScene(call).addedStates[copy].scriptTag = static_cast<uint8_t>(call.Int(1));
    ShowAdded(call, copy, copy);
    return copy;
}

int32_t SplitAddedObjectByPlane(ScriptCall& call) {
    if (FindAddedMesh(call, 0) == nullptr || !HasRoomForAdded(call, 2)) {
        return 0;
    }
    SceneRecord& scene = CurrentScene(call);
    const int first = AddedObjectCount(scene);
    for (std::unique_ptr<Object3D>& piece : SplitPlacedObject(
             *CopyShownMesh(scene, call.Int(0)), call.Vector(1), call.Vector(2), call.Float(3))) {
        if (piece != nullptr) {
            AppendAdded(call, std::move(piece));
        }
    }
    ShowAdded(call, first, AddedObjectCount(scene) - 1);
    return AddedObjectCount(scene) - first;
}

// ---- Breaking a body

// Across its way, and a little by chance.
Vec3 ChooseBreak(const Prop& body, RandomCursor& cursor) {
    Vec3 chance, across;
    for (float* coordinate : {&chance.z, &chance.y, &chance.x}) {
        *coordinate = static_cast<float>(NextTableRandom(cursor) % 100);
    }
    Vec3Normalize(chance);
    Vec3PerpendicularBasis(across, body.velocity, 0);
    Vec3 normal = across + chance;
    Vec3Normalize(normal);
    return normal;
}

// In the order in which they join the scene. None: a cut has missed.
std::vector<std::unique_ptr<Object3D>> BreakMesh(const Object3D& mesh, const Vec3& normal,
                                                 int count, RandomCursor& cursor) {
    constexpr int leastDegrees = 20, moreDegrees = 70; // between the two cuts
    std::vector<std::unique_ptr<Object3D>> pieces;
    auto [behind, before] = SplitObjectInTwo(mesh, normal);
    if (behind != nullptr && before != nullptr && count == 2) {
        pieces.push_back(std::move(before));
        pieces.push_back(std::move(behind));
    } else if (behind != nullptr && before != nullptr) {
        const int degrees = leastDegrees + NextTableRandom(cursor) % moreDegrees;
        Mat4 turn;
        Mat4RotateEulerDegrees(turn, 0, static_cast<float>(degrees), 0);
        auto [second, third] = SplitObjectInTwo(*before, Transformed(-normal, turn));
        if (second != nullptr && third != nullptr) {
            pieces.push_back(std::move(behind));
            pieces.push_back(std::move(second));
            pieces.push_back(std::move(third));
        }
    }
    return pieces;
}

// The pieces go on as the whole did, and are driven apart where it was hit.
void GiveBodies(const ScriptCall& call, int first, int count, const Prop& whole,
                const Vec3& normal) {
    SceneRecord& scene = CurrentScene(call);
    for (int i = first; i < first + count; i++) {
        AddPropFromAdded(scene, PhysicsOf(call), call.Int(0), i, BodyRulesOf(call));
        Prop& piece = *scene.addedProps[i];
        piece.velocity = whole.velocity;
        piece.angularVelocity = whole.angularVelocity;
        piece.resting = false;
        piece.restCountdown = RunShare<PhysicsSettings>(call).staticIterations;
        piece.forcePoint = ThreadShare<LastImpact>(call).lastImpactPoint;
    }
    // The last two come from the same cut.
    Prop& before = *scene.addedProps[first + count - 1];
    Prop& behind = *scene.addedProps[first + count - 2];
    before.force = normal * -behind.mass;
    behind.force = normal * before.mass;
}

template <int count>
int32_t DestroyAdded(ScriptCall& call) {
    Object3D* whole = FindAddedObject(call, 1);
    const auto environment = whole != nullptr ? FindEnvironment(call, 0) : nullptr;
    if (environment == nullptr || !HasRoomForAdded(call, count)) {
        return whole == nullptr ? 0 : -1;
    }
    SceneRecord& scene = CurrentScene(call);
    const int object = call.Int(1);
    const std::shared_ptr<Prop> body = scene.addedStates[object].impostor;
    if (body == nullptr) {
        return call.Fail(notInitialized);
    }
    PutObject(*whole, PlaceOf(*whole));
    RandomCursor& cursor = RunShare<RandomCursor>(call);
    const Vec3 normal = ChooseBreak(*body, cursor);
    auto pieces = BreakMesh(*CopyShownMesh(scene, object), normal, count, cursor);
    if (pieces.empty()) {
        return -1;
    }

    scene.addedStates[object].visible = false;
    ReleaseObjectBody(scene, PhysicsOf(call), object);
    const int first = AddedObjectCount(scene);
    for (std::unique_ptr<Object3D>& piece : pieces) {
        piece->sceneId = scene.currentGroup;
        const int object = AppendAdded(call, std::move(piece));
        scene.addedStates[object].scriptTag = ThreadShare<BreakOptions>(call).destroyShapeKind;
    }
    ShowAdded(call, first, first + count - 1);
    GiveBodies(call, first, count, *body, normal);
    return 0;
}

int32_t SetShapeKind(ScriptCall& call) {
    ThreadShare<BreakOptions>(call).destroyShapeKind = static_cast<uint8_t>(call.Int(0));
    return 0;
}

int32_t DropCreatedObjects(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (scene.addedStates[i].createdInRun) {
            ReleaseObjectBody(scene, PhysicsOf(call), i);
        }
    }
    RestoreBaseAdded(scene);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"duplicateAdded", DuplicateAdded},
    {"splitAdded", SplitAddedObjectByPlane},
    {"destroyAdded", DestroyAdded<2>},
    {"destroyAdded3Parts", DestroyAdded<3>},
    {"destroyAddedSetType", SetShapeKind, Gate::Locked},
    {"restoreBaseAdded", DropCreatedObjects},
};

} // namespace

void BindMeshesBreakingFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
