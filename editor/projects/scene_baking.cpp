#include "editor/projects/scene_baking.h"

#include <atomic>
#include <optional>
#include <utility>

#include "editor/history/undo_history.h"
#include "editor/state/command_ids.h"
#include "editor/state/editor_program.h"
#include "engine/scene/baking/lit_buffers.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/light_shadows.h"
#include "engine/scene/morphs.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/jobs/one_thread.h"
#include "platform/jobs/run_in_memory.h"
#include "platform/ui/application.h"

namespace {

// The program's share.
struct SceneBaking {
    bool isRunning = false;
    std::function<void(bool isCancelled)> ended;
    std::optional<BakedWorld> baked;
    bool isPlaced = false; // and not yet shown
    int object = -1;       // the only one; -1: all
    bool lacksMemory = false;
    Job job; // last: it ends before what it uses
};

// Its buffers need the device's thread. False: there is no room for its lightmaps.
bool BakeObject(SceneRecord& scene, int object) {
    if (!PrecalcWorldLighting(scene, object)) {
        return false;
    }
    PrecalcObjectBump(scene, object);
    BuildSmoothedDrawBuffers(scene, {&object, 1});
    return true;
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
    bool hadRoom = true;
    if (baking.object >= 0 && !baking.lacksMemory) {
        RecordUndoStep(program, CommandId::PanelStep);
        hadRoom = BakeObject(CurrentScene(program), baking.object);
        CloseUndoStep(program);
    }
    if (const auto ended = std::move(baking.ended)) {
        ended(baking.lacksMemory || !hadRoom || (baking.object < 0 && !baking.baked));
    }
    if (!hadRoom) {
        ShowMessageText(program,
                        "The lightmaps are full. Leave \"Rendering\" and enter it again: "
                        "then all light is calculated anew, and finds room.");
    }
    if (baking.lacksMemory) {
        ShowMessageText(program, "There is not enough memory to calculate this light.");
    }
}

} // namespace

void StartBakingLight(EditorProgram& program, int object,
                      std::function<void(bool isCancelled)> ended) {
    if (!program.workerDone) {
        return;
    }
    SceneBaking& baking = program.shares.Get<SceneBaking>();
    baking.object = object;
    baking.baked.reset();
    baking.isPlaced = false;
    baking.ended = std::move(ended);
    baking.isRunning = true;
    program.workerDone = false;
    baking.job =
        StartThread([&program, &baking, &scene = CurrentScene(program),
                     isAlone = !program.settings.multiThreadedShadows](JobControl& control) {
            const OneThread alone(isAlone);
            if (baking.object >= 0) {
                baking.lacksMemory = !RunInMemory([&] { BuildShadows(scene, control); });
            } else {
                baking.baked = BakeWorld(scene, &control);
                baking.lacksMemory = !baking.baked && !control.cancelled;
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

std::string TellSmallerLightmaps(int size, int sizeBefore) {
    return size < sizeBefore
               ? Joined("Lightmap size: ", size, ", as not all have room at ", sizeBefore, ".")
               : std::string();
}

void PlaceBakedLight(EditorProgram& program) {
    SceneBaking& baking = program.shares.Get<SceneBaking>();
    if (baking.baked) {
        RecordUndoStep(program, CommandId::PanelStep);
        SceneRecord& scene = CurrentScene(program);
        const ScopedValue isShown(scene.superRender, true); // its buffers are those of baked light
        ShowBakedWorld(scene, *baking.baked);
        CloseUndoStep(program);
        baking.baked.reset();
        baking.isPlaced = true;
    }
}

bool IsBakedLightWaiting(const EditorProgram& program) {
    const SceneBaking* baking = program.shares.IfMade<SceneBaking>();
    return baking != nullptr && baking->isPlaced;
}

bool ShowBakedLight(EditorProgram& program) {
    if (!std::exchange(program.shares.Get<SceneBaking>().isPlaced, false)) {
        return false;
    }
    TakeShapesIntoBakedLight(CurrentScene(program));
    CurrentScene(program).superRender = true;
    RequestFrame(program);
    return true;
}
