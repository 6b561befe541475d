#include "editor/viewport/metaball_preview.h"

#include <algorithm>

#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/mesh/transforms.h"
#include "engine/runtime/volumes/metaball_field.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/hash.h"

namespace {

// A tab's share.
struct MetaballPreview {
    uint64_t madeFrom = 0;
    std::shared_ptr<VertexBuffer> edges;
    Vec3 origin;
};

template <typename Plain>
uint64_t HashOfAll(const std::vector<Plain>& values) {
    return HashBytes(
        {reinterpret_cast<const uint8_t*>(values.data()), values.size() * sizeof(Plain)});
}

} // namespace

void FillMetaballField(MetaballField& field, const SceneRecord& scene, int iterations) {
    const auto [divisions, value] = scene.metaballSettings;
    field.potential = static_cast<float>(value) / 70;
    field.cellSize = static_cast<float>(divisions) * 0.0995f + 0.5f;
    field.refineSteps = iterations;
    std::vector<bool> isLinked(scene.worldObjects.size());
    for (const WorldObjectLink& link : scene.worldLinks) {
        if (IsWorldObject(scene, link.parent) && IsWorldObject(scene, link.child)) {
            const Object3D &a = *scene.worldObjects[link.parent],
                           &b = *scene.worldObjects[link.child];
            isLinked[link.parent] = isLinked[link.child] = true;
            (link.sign < 1 ? MetaballSubTube : MetaballAddTube)(
                field, StandingPosition(a), StandingPosition(b), a.radius, b.radius);
        }
    }
    for (size_t i = 0; i < isLinked.size(); i++) {
        const Object3D& ball = *scene.worldObjects[i];
        if (IsMetaball(ball) && !isLinked[i]) {
            (ball.status == addingBallStatus ? MetaballAdd : MetaballSub)(
                field, StandingPosition(ball), ball.radius);
        }
    }
}

void DrawMetaballPreview(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    if (std::ranges::none_of(scene.worldObjects,
                             [](const auto& mesh) { return IsMetaball(*mesh); })) {
        return;
    }
    ShareSet& shares = CurrentEditor(program).shares;
    MetaballField field = {.centreOnMean = false, .envmap = false};
    FillMetaballField(field, scene, shares.Get<MetaballOptions>().metaballIterations);
    MetaballPreview& preview = shares.Get<MetaballPreview>();
    const uint64_t origin =
        HashNumbers(HashOfAll(field.balls), HashOfAll(field.tubes), scene.metaballSettings[0],
                    scene.metaballSettings[1], field.refineSteps);
    if (std::exchange(preview.madeFrom, origin) != origin) {
        CalculateMetaballs(field);
        preview.edges = MakeEdgeLines(program.device, field.object);
        preview.origin = StandingPosition(field.object);
    }
    if (preview.edges != nullptr) {
        Mat4 world;
        Mat4TranslateVec(world, preview.origin);
        SetWorldMatrix(program.device, world);
        DrawLineBuffer(program, *preview.edges, {.colour = {0, 0, 1}});
        ResetViewStates(program.device);
    }
}
