#include "engine/edit/remodelling/welding_objects.h"

#include <utility>

#include "engine/edit/objects/line_words.h"
#include "engine/edit/remodelling/remodelled_meshes.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"
#include "engine/scene/scene_record.h"

namespace {

struct LinearityText {
    const char *keyword, *tip;
    float mapDistance;
};

constexpr LinearityText linearities[] = {
    {"LINEAR", "LINEAR", 0.0001f},
    {"LINEARAPPROX", "LINEAR APPROX", 0.001f},
    {"LINEARMESH", "LINEAR MESH. The texture has to be mapped anew.", 100},
    {"LINEARIZE", "LINEAR APPROX", 0.04f},
    {"LINEARIZE MORE", "LINEAR APPROX", 0.08f}};

void WeldDetailLevels(SceneRecord& scene, const std::vector<ObjectRef>& objects,
                      const Remodel& weld) {
    for (const ObjectRef object : objects) {
        std::unique_ptr<Object3D>& level = ObjectOf(scene, object).lod;
        std::unique_ptr<Object3D> welded =
            object.added && level != nullptr && level->keys.empty() ? weld(*level) : nullptr;
        if (welded != nullptr && !welded->faces.empty()) {
            CopyObjectHeader(*welded, *level);
            level = std::move(welded);
        }
    }
}

} // namespace

Outcome LinearizeObjects(Edit& edit, const LinearizeOptions& options) {
    constexpr float widening = 10, partOfEdge = 0.99f;
    const SceneRecord& scene = edit.scene;
    const bool isSingle = options.fromMenu && !scene.multiSelectMode;
    const bool takesSelected = isSingle && scene.faceSelectMode;
    const bool joinsNear =
        isSingle && !takesSelected && options.joinsNear && options.kind != Linearity::Linear;
    const bool widensMaps = isSingle && !takesSelected && options.widensMaps;
    std::vector<ObjectRef> objects = Targets(scene);
    std::erase_if(objects, [&](ObjectRef object) {
        const Object3D& mesh = ObjectOf(scene, object);
        return !mesh.keys.empty() || (takesSelected && !HasSelectedFaces(mesh));
    });

    const LinearityText& text = linearities[static_cast<int>(options.kind)];
    JournalLine(edit, text.keyword + WordIf(options.fromMenu, menuWord) +
                          WordIf(joinsNear, "SHIFT") + WordIf(widensMaps, "CTRL"));
    const float mapDistance = text.mapDistance * (widensMaps ? widening : 1);
    const bool isMesh = options.kind == Linearity::Mesh;
    const Remodel weld = [=](Object3D& copy) {
        float distance = WeldDistance(copy);
        if (joinsNear) {
            const float nearEdge = ShortestEdgeLength(copy) * partOfEdge;
            distance = isMesh ? std::min(COARSE_EPSILON, nearEdge) : nearEdge;
        }
        return MergeCloseVertices(copy, distance, mapDistance, true);
    };
    Outcome outcome = RemodelObjects(edit, objects, ShapeIs::Same,
                                     [=](Object3D& copy) {
                                         if (takesSelected) {
                                             return RemodelSelectedFaces(copy, weld);
                                         }
                                         ClearMeshSelection(copy);
                                         return weld(copy);
                                     },
                                     {text.tip});
    const bool withLevels = options.fromMenu && options.kind == Linearity::Linear && !takesSelected;
    return withLevels ? Then(edit, std::move(outcome),
                             [=](Edit& later, Outcome welded) {
                                 WeldDetailLevels(later.scene, objects, weld);
                                 return welded;
                             })
                      : std::move(outcome);
}
