// The voxel object as water, in which bodies float.

#include "engine/mesh/transforms.h"
#include "engine/physics/static_meshes.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/bodies/physics_arguments.h"
#include "engine/scriptapi/voxels/height_water.h"
#include "platform/basics/text_numbers.h"

void UpdateHeightWater(const ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const std::shared_ptr<Object3D> water = SceneRunShare<HeightWater>(scene).mesh;
    if (water == nullptr || scene.voxelObject == nullptr ||
        VertexCount(*water) != VertexCount(*scene.voxelObject)) {
        return;
    }
    WaitPhysicsSteps(PhysicsOf(call));
    water->vertices = scene.voxelObject->vertices;
    water->faces = scene.voxelObject->faces;
    water->rayCache = {};
    water->changed = true;
    for (const auto& [number, environment] : PhysicsOf(call).environments) {
        for (StaticMeshCollider& collider : environment->world.staticMeshes) {
            if (collider.object == water.get()) {
                collider.tree.reset(); // its faces lie elsewhere now
                RefreshStaticMeshCollider(collider);
                collider.moving = true; // wakes in the next step what it touches
            }
        }
    }
}

namespace {

template <bool follows>
int32_t AddWater(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const std::shared_ptr<PhysicsEnvironment> environment = EnvironmentAt(call, 0);
    if (scene.voxelObject == nullptr || environment == nullptr) {
        return call.Fail(notInitialized);
    }
    HeightWater& water = SceneRunShare<HeightWater>(scene);
    water = {DuplicateObject3D(*scene.voxelObject), follows};
    TransformObjectVertices(*water.mesh);
    // Negative: it is water with this viscosity.
    AddEnvironmentMesh(*environment, water.mesh, -call.Float(1),
                       RunShare<PhysicsSettings>(call).environmentFriction);
    return 0;
}

int32_t UpdateWater(ScriptCall& call) {
    UpdateHeightWater(call);
    return 0;
}

int32_t DescribeEnvironment(ScriptCall& call) {
    const std::shared_ptr<PhysicsEnvironment> environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    const PhysicsWorld& world = environment->world;
    call.SetText(1, std::to_string(world.props.size()) + " props in " +
                        std::to_string(world.staticMeshes.size()) + " env of g(" +
                        FormatFixed(world.gravity, 3) + ")");
    return 0;
}

// Ground is searched by a tree as deep as it needs. Scripts read back what they gave.
int32_t SetGroundDepth(ScriptCall& call) {
    NamedInt(call.context.state.names, "LEVELORTHO") = call.Int(0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"addWaterVoxelToEnvPhysic", AddWater<false>},
    {"addWaterVoxelDirectToEnvPhysic", AddWater<true>},
    {"updateVoxelObjectPhysic", UpdateWater},
    {"getEnvInfos", DescribeEnvironment},
    {"setDepthEnv", SetGroundDepth},
};

} // namespace

void BindVoxelsHeightWaterFunctions(Session& session) {
    BindHandlers(session, handlers);
}
