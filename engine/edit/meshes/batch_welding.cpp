#include "engine/edit/meshes/batch_welding.h"

#include <algorithm>
#include <array>
#include <map>

#include "engine/image/slot_pictures.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

namespace {

struct Welding {
    ObjectRef object;
    std::unique_ptr<Object3D> mesh;
};

// Selects all faces but those that show transparent texels.
void MarkFacesWithoutAlpha(Object3D& object, SlotPictures& pictures) {
    for (ObjectFace& face : object.faces) {
        const bool isTransparent =
            UvTriangleHasTransparentTexels(pictures[face.nt], VertexMaps(object, face));
        face.mark = isTransparent ? 0 : 1;
    }
}

// The selection is only a means here: the result has none.
std::unique_ptr<Object3D> Weld(Object3D& mesh, WeldedFaces faces, float mapDistance) {
    const auto deselect = [](Object3D& object) {
        for (ObjectFace& face : object.faces) {
            face.mark = 0;
        }
    };
    const bool isPartial =
        (faces == WeldedFaces::WithoutDoubles && MarkFacesWithoutDoubles(mesh)) ||
        (faces == WeldedFaces::WithoutTransparent &&
         std::ranges::any_of(mesh.faces, [](const ObjectFace& face) { return face.mark == 0; }));
    if (!isPartial) {
        deselect(mesh);
    }
    std::unique_ptr<Object3D> welded =
        isPartial ? WeldMarkedFaces(mesh, TINY_EPSILON, mapDistance)
                  : MergeCloseVerticesWith(mesh, TINY_EPSILON, mapDistance);
    if (welded != nullptr) {
        deselect(*welded);
    }
    return welded;
}

void WeldAll(std::vector<Welding>& weldings, WeldedFaces faces, JobControl& control) {
    for (size_t i = 0; i < weldings.size() && !control.cancelled; i++) {
        const std::unique_ptr<Object3D> source = std::move(weldings[i].mesh);
        std::unique_ptr<Object3D>& welded = weldings[i].mesh =
            Weld(*source, faces, SMALL_EPSILON / 10);
        if (welded != nullptr && source->lod != nullptr) {
            welded->lod = Weld(*source->lod, faces, SMALL_EPSILON);
        }
        control.progress = static_cast<float>(i + 1) / static_cast<float>(weldings.size());
    }
}

} // namespace

Outcome LinearizeAddedObjects(Edit& edit, WeldedFaces faces) {
    std::vector<Welding> weldings;
    SlotPictures pictures(edit.scene);
    for (const ObjectRef object : AllObjects(edit.scene, true)) {
        const Object3D& mesh = ObjectOf(edit.scene, object);
        if (mesh.impostorIndex < 0 && !mesh.name.starts_with("NAV") && mesh.keys.empty()) {
            weldings.push_back({object, CopyWholeObject(mesh)});
            // Textures can only be read here, and the welding runs on another thread.
            for (Object3D* copy = weldings.back().mesh.get();
                 copy != nullptr && faces == WeldedFaces::WithoutTransparent;
                 copy = copy->lod.get()) {
                MarkFacesWithoutAlpha(*copy, pictures);
            }
        }
    }
    if (weldings.empty()) {
        return NothingToDo();
    }
    constexpr std::array captions = {"Linerarize additionnals...",
                                     "Linerarize additionnals with no alpha...",
                                     "Linerarize additionnals with no double faces..."};
    return Later(
        captions[static_cast<size_t>(faces)], std::move(weldings),
        [faces](std::vector<Welding>& all, JobControl& control) { WeldAll(all, faces, control); },
        [](Edit& later, std::vector<Welding>& all) {
            for (Welding& welding : all) {
                if (welding.mesh != nullptr) {
                    ReplaceMesh(later.scene, welding.object, std::move(welding.mesh),
                                ShapeIs::Same);
                }
            }
            return Done();
        });
}

bool MarkFacesWithoutDoubles(Object3D& object) {
    using Corners = std::array<int, 3>;
    WeldRules rules;
    rules.distanceSquared = LooseWeldDistance(object) * LooseWeldDistance(object);
    const std::vector<int> places = FindWeldTargets(object, rules);
    // The same triangle has the same key, whichever corner it begins with.
    const auto key = [&](int a, int b, int c) {
        Corners corners = {places[a], places[b], places[c]};
        std::ranges::rotate(corners, std::ranges::min_element(corners));
        return corners;
    };
    std::multimap<Corners, ObjectFace*> unpaired;
    bool found = false;
    for (ObjectFace& face : object.faces) {
        if (const auto back = unpaired.find(key(face.n0, face.n2, face.n1));
            back != unpaired.end()) {
            face.mark = back->second->mark = 0;
            unpaired.erase(back);
            found = true;
        } else {
            face.mark = 1;
            unpaired.emplace(key(face.n0, face.n1, face.n2), &face);
        }
    }
    return found;
}

std::unique_ptr<Object3D> WeldMarkedFaces(Object3D& object, float distance, float mapDistance) {
    RemoveInvalidGeometry(object);
    CopyFaceMarksToTags(object);
    const std::unique_ptr<Object3D> marked = ExtractTaggedFaces(object, 1);
    std::unique_ptr<Object3D> rest = ExtractTaggedFaces(object, 0);
    if (marked == nullptr) {
        return rest;
    }
    std::unique_ptr<Object3D> welded = MergeCloseVertices(*marked, distance, mapDistance, true);
    if (rest == nullptr) {
        return welded;
    }
    MergeObjectInto(*rest, welded.get());
    return rest;
}
