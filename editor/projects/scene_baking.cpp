#include "editor/projects/scene_baking.h"

#include <atomic>
#include <optional>

#include "editor/state/editor_program.h"
#include "engine/scene/baking/lit_buffers.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/light_shadows.h"
#include "platform/system/machine.h"
#include "platform/ui/application.h"

namespace {

// The program's share.
struct SceneBaking {
    bool isRunning = false;
    std::function<void(const BakingOutcome&)> ended;
    double startSeconds = 0;
    std::optional<BakedWorld> baked;
    int object = -1; // the only one; -1: all
    Job job;         // last: it ends before what it uses
};

// Its buffers need the device's thread.
void BakeObject(SceneRecord& scene, int object) {
    PrecalcWorldLighting(scene, object);
    PrecalcObjectBump(scene, object);
    BuildSmoothedDrawBuffers(scene, {&object, 1});
}

void BuildShadows(SceneRecord& scene, JobControl& control) {
    BuildWorldBspForScene(scene);
    std::atomic<int> done = 0;
    ParallelFor(scene.lightCount, 1, [&](int light, int) {
        if (!control.cancelled) {
            BuildLightBsp(scene, light);
        }
        control.progress = static_cast<float>(++done) / static_cast<float>(scene.lightCount);
    });
}

void FinishBaking(EditorProgram& program) {
    SceneBaking& baking = program.shares.Get<SceneBaking>();
    baking.job.Join();
    baking.isRunning = false;
    program.workerDone = true;
    RequestFrame(program);
    if (baking.object >= 0) {
        BakeObject(CurrentScene(program), baking.object);
    }
    const BakingOutcome outcome = {
        .isCancelled = baking.object < 0 && !baking.baked,
        .seconds = static_cast<float>(ClockSeconds() - baking.startSeconds)};
    if (const auto ended = std::move(baking.ended)) {
        ended(outcome);
    }
}

} // namespace

void StartBakingLight(EditorProgram& program, int object,
                      std::function<void(const BakingOutcome&)> ended) {
    if (!program.workerDone) {
        return;
    }
    SceneBaking& baking = program.shares.Get<SceneBaking>();
    baking.startSeconds = ClockSeconds();
    baking.object = object;
    baking.baked.reset();
    baking.ended = std::move(ended);
    baking.isRunning = true;
    program.workerDone = false;
    baking.job =
        StartThread([&program, &baking, &scene = CurrentScene(program)](JobControl& control) {
            if (baking.object >= 0) {
                BuildShadows(scene, control);
            } else {
                baking.baked = BakeWorld(scene, &control);
            }
            RunOnInterfaceThread([&program] { FinishBaking(program); });
        });
}

bool IsBakingLight(const EditorProgram& program) {
    const SceneBaking* baking = program.shares.IfMade<SceneBaking>();
    return baking != nullptr && baking->isRunning;
}

float BakingProgress(const EditorProgram& program) {
    const SceneBaking* baking = program.shares.IfMade<SceneBaking>();
    return baking != nullptr && baking->job.Started() ? baking->job.Progress() : 0;
}

void CancelBakingLight(EditorProgram& program) {
    program.shares.Get<SceneBaking>().job.Cancel();
}

bool ShowBakedLight(EditorProgram& program) {
    SceneBaking& baking = program.shares.Get<SceneBaking>();
    if (!baking.baked) {
        return false;
    }
    SceneRecord& scene = CurrentScene(program);
    scene.superRender = true;
    ShowBakedWorld(scene, *baking.baked);
    baking.baked.reset();
    RequestFrame(program);
    return true;
}
