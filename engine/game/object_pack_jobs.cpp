#include "engine/game/object_pack_jobs.h"

#include "engine/mesh/object_swap.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

void RunObjectPackJob(SceneRecord& scene, int object, PackJob job) {
    const ObjectRef ref = {.added = job <= PackJob::SleepAdded, .index = object};
    if (!ObjectExists(scene, ref)) {
        return;
    }
    Object3D& mesh = ObjectOf(scene, ref);
    if (job == PackJob::AwakeAdded || job == PackJob::AwakeWorld) {
        EnsureObjectLoaded(MeshOf(scene, ref));
    } else if (job == PackJob::PackAdded || job == PackJob::PackWorld) {
        SwapObjectOut(mesh);
    } else {
        SwapObjectOutPlain(mesh);
    }
}

void AwakeAllObjects(SceneRecord& scene) {
    constexpr int objectsOfJob = 16;
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        ParallelFor(static_cast<int>(table->size()), objectsOfJob, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                EnsureObjectLoaded(*(*table)[i]);
            }
        });
    }
}
