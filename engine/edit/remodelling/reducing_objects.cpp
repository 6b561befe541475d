#include "engine/edit/remodelling/reducing_objects.h"

#include <algorithm>
#include <chrono>
#include <numeric>

#include "engine/edit/objects/line_words.h"
#include "engine/edit/remodelling/remodelled_meshes.h"
#include "engine/math/axes.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/modelling/reducing.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/text_numbers.h"

namespace {

struct Reduction {
    const char* line;
    int percent; // of the faces that stay
    ReduceProfile profile;
};

constexpr Reduction reductions[] = {
    {"REDUCE", 85, ReduceProfile::KeepBorders},
    {"REDUCE MORE", 50, ReduceProfile::KeepBorders},
    {"REDUCE MORE AGGRESSIVE", 50, ReduceProfile::Aggressive},
    {"REDUCE EDGES", 85, ReduceProfile::WithBorders},
    {"REDUCE EDGES MORE", 50, ReduceProfile::WithBorders},
};

constexpr int gentlePercent = 95;

} // namespace

Outcome ReduceObjects(Edit& edit, const ReduceOptions& options) {
    SceneRecord& scene = edit.scene;
    Reduction reduction = reductions[static_cast<int>(options.step)];
    if (options.shift && options.step == ReduceStep::Reduce) {
        reduction.percent = gentlePercent;
    }
    const WeldedMaps maps = options.shift ? WeldedMaps::Near : WeldedMaps::Same;

    const std::vector<ObjectRef> objects = options.fromMenu ? Targets(scene) : CurrentTarget(scene);
    const bool onlySelected = options.fromMenu && scene.faceSelectMode && !scene.multiSelectMode;
    if (onlySelected && !objects.empty() && !HasSelectedFaces(ObjectOf(scene, objects.front()))) {
        return Refused("You must select faces in this edition mode.");
    }

    JournalLine(
        edit, reduction.line + WordIf(options.fromMenu, menuWord) + WordIf(options.shift, "SHIFT"));
    const auto start = std::chrono::steady_clock::now();
    const Remodel remodel = [reduction, onlySelected, maps](Object3D& copy) {
        std::unique_ptr<Object3D> reduced =
            onlySelected ? ReduceFacesInSelection(copy, reduction.percent, reduction.profile, maps)
                         : ReduceFaces(copy, reduction.percent, reduction.profile, maps);
        const bool isSmaller = reduced != nullptr && FaceCount(*reduced) < FaceCount(copy);
        return isSmaller ? std::move(reduced) : nullptr;
    };
    return Then(edit, RemodelObjects(edit, objects, ShapeIs::Other, remodel, {reduction.line}),
                [start](Edit&, Outcome outcome) {
                    const std::chrono::duration<double> time =
                        std::chrono::steady_clock::now() - start;
                    outcome.info = "Reduce done in " + FormatFixed(time.count(), 4) + "s";
                    return outcome;
                });
}

Outcome ReduceCloud(Edit& edit, float part) {
    constexpr int fewestToSort = 256;
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    Object3D& cloud = ObjectOf(edit.scene, target.front());
    if (!cloud.faces.empty()) {
        return Refused(
            "Only clouds of points become less dense. Objects with faces have the menu "
            "\"Reduce\".");
    }
    const int count = VertexCount(cloud);
    const int keptCount = static_cast<int>(static_cast<float>(count) * part);
    if (keptCount <= 0) {
        return Done("REDUCE"); // so few points all stay
    }

    std::vector<int> order(count);
    std::iota(order.begin(), order.end(), 0);
    if (count >= fewestToSort) {
        const ObjectBounds bounds = VertexBounds(cloud);
        const Vec3 size = bounds.max - bounds.min;
        const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
        std::ranges::stable_sort(order, {}, [&](int vertex) {
            return AxisValue(Position(cloud.vertices[vertex]), axis);
        });
    }
    std::vector<int> kept;
    for (int64_t i = 0; i < keptCount; i++) {
        kept.push_back(order[i * count / keptCount]);
    }
    KeepVertices(cloud, kept);
    return Done("REDUCE");
}
