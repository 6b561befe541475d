#include "engine/edit/textures/texture_assignment.h"

#include <algorithm>
#include <functional>

#include "engine/edit/core/instances.h"
#include "engine/edit/objects/line_words.h"
#include "engine/mesh/face_tree.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr const char* everyObjectWord = "ALL";

std::vector<ObjectRef> ObjectsOf(const SceneRecord& scene, TextureTarget target) {
    if (target != TextureTarget::AllWorldObjects) {
        return Targets(scene);
    }
    if (!scene.multiSelectMode) {
        return AllObjects(scene, false);
    }
    std::vector<ObjectRef> objects = MarkedObjects(scene);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (objects.empty() && current) {
        objects = AllObjects(scene, current->added);
        std::erase_if(objects, [&](ObjectRef object) {
            return ObjectOf(scene, object).name != ObjectOf(scene, *current).name;
        });
    }
    return objects;
}

// The menu gives the ground of a single added object to its selected faces.
bool TakesSelectedFaces(const SceneRecord& scene, const TextureAssignment& assignment) {
    return assignment.target == TextureTarget::Faces ||
           (assignment.target == TextureTarget::GroundFaces && assignment.fromMenu &&
            scene.editTargetAdded && !scene.multiSelectMode);
}

// Which faces of the mesh are meant.
std::function<bool(const ObjectFace&)> FacesOf(const SceneRecord& scene, const Object3D& mesh,
                                               const TextureAssignment& assignment) {
    if (TakesSelectedFaces(scene, assignment)) {
        return [](const ObjectFace& face) { return face.mark != 0; };
    }
    if (assignment.target == TextureTarget::GroundFaces) {
        constexpr float steepest = -0.5f; // cosine to the vertical
        Mat4 turn;
        Mat4RotationPart(StandingPlacement(mesh), turn);
        return
            [turn](const ObjectFace& face) { return Transformed(face.normal, turn).y < steepest; };
    }
    return [](const ObjectFace&) { return true; };
}

// Baked light shows copies of the object, whose faces are parts of its own.
void ShowOnBakedCopies(WorldObjectState& state, const Object3D& mesh) {
    constexpr float skin = 0.001f;
    const FaceTree tree = BuildFaceTree(mesh, FacePositions::Stored);
    for (Object3D* copy : {state.precalculated.get(), state.precalculatedBump.get()}) {
        if (copy == nullptr) {
            continue;
        }
        for (ObjectFace& face : copy->faces) {
            const auto [a, b, c] = FaceCorners(*copy, face);
            const Vec3 middle = (a + b + c) * (1.0f / 3);
            Vec3 way = Cross(b - a, c - a);
            Vec3Normalize(way);
            const FaceMeeting source =
                FindNearestFace(tree, MakeFaceProbe(middle - way * skin, middle + way * skin));
            face.nt = source.face >= 0 ? mesh.faces[source.face].nt : face.nt;
        }
        copy->changed = true;
    }
}

std::string JournalLineOf(const SceneRecord& scene, const TextureAssignment& assignment,
                          bool ofUsualObjects) {
    const bool ofFaces = assignment.target == TextureTarget::Faces;
    const bool ofGround = assignment.target == TextureTarget::GroundFaces;
    std::string line = ofGround                 ? "FACES TEXTURE GROUND "
                       : ofFaces                ? "FACES TEXTURE "
                       : assignment.environment ? "TEXTUREENV "
                                                : "TEXTURE ";
    line += std::to_string(assignment.texture);
    line += WordIf((ofFaces || ofGround) && assignment.environment, "ENV");
    line += WordIf(TakesSelectedFaces(scene, assignment) && assignment.fromMenu, menuWord);
    return line + WordIf(!ofUsualObjects, everyObjectWord);
}

bool ObjectUsesTexture(const SceneRecord& scene, int object, int texture) {
    const int source = scene.addedObjects[object]->impostorIndex;
    const bool isInstance = source >= 0 && source < AddedObjectCount(scene);
    return std::ranges::count(scene.addedObjects[isInstance ? source : object]->faces, texture,
                              &ObjectFace::nt) > 0;
}

// The order that exchanging each pair in the wrong order gives.
std::vector<int> OrderByKeys(std::vector<std::pair<bool, int>> keyed) {
    std::vector<int> order;
    for (size_t i = 0; i < keyed.size(); i++) {
        for (size_t j = i + 1; j < keyed.size() && keyed[i].first; j++) {
            if (!keyed[j].first) {
                std::swap(keyed[i], keyed[j]);
            }
        }
        order.push_back(keyed[i].second);
    }
    return order;
}

} // namespace

Outcome ApplyTextureToSelection(Edit& edit, const TextureAssignment& assignment) {
    SceneRecord& scene = edit.scene;
    const bool ofMany = scene.multiSelectMode;
    const bool ofFaces = assignment.target == TextureTarget::Faces;
    const bool ofGround = assignment.target == TextureTarget::GroundFaces;
    const std::vector<ObjectRef> objects = ObjectsOf(scene, assignment.target);
    if (!IsTextureSlot(assignment.texture) || (ofFaces && ofMany && !assignment.fromMenu)) {
        return NothingToDo();
    }
    if (Outcome checked = CheckOwnMeshes(scene, objects); !IsDone(checked)) {
        return checked;
    }
    if (ofGround && TakesSelectedFaces(scene, assignment) &&
        !HasSelectedFaces(ObjectOf(scene, objects.front()))) {
        return NoFacesSelected();
    }
    JournalLine(edit, JournalLineOf(scene, assignment, objects == Targets(scene)));
    // The ground of marked objects gets its second texture in any case.
    const bool second = assignment.environment || (ofGround && ofMany);
    for (const ObjectRef object : objects) {
        if (assignment.environment && !object.added && !ofGround && !(ofFaces && ofMany)) {
            WorldObjectState& state = scene.worldStates[object.index];
            state.secondTexture = assignment.texture;
            state.envMappingFactor = ofFaces ? 255 : state.envMappingFactor;
        }
    }
    const Outcome outcome = ChangeMeshes(edit, objects, [&](Object3D& mesh) {
        const auto isChosen = FacesOf(scene, mesh, assignment);
        const auto assign = [&](Object3D& version) {
            for (ObjectFace& face : version.faces) {
                if (isChosen(face)) {
                    (second ? face.nt2 : face.nt) = static_cast<int16_t>(assignment.texture);
                }
            }
        };
        assign(mesh);
        if (mesh.lod != nullptr && !TakesSelectedFaces(scene, assignment)) {
            assign(*mesh.lod);
        }
    });
    for (const ObjectRef object : objects) {
        if (!object.added && scene.worldStates[object.index].precalculated != nullptr) {
            ShowOnBakedCopies(scene.worldStates[object.index], ObjectOf(scene, object));
        }
    }
    return outcome;
}

int TextureOfTarget(const SceneRecord& scene, const TextureAssignment& assignment) {
    for (const ObjectRef object : ObjectsOf(scene, assignment.target)) {
        const std::vector<ObjectFace>& faces = MeshOf(scene, object).faces;
        const auto found =
            std::ranges::find_if(faces, FacesOf(scene, ObjectOf(scene, object), assignment));
        if (found != faces.end()) {
            return found->nt;
        }
    }
    return -1;
}

Outcome SortObjectsByTexture(Edit& edit, int texture) {
    SceneRecord& scene = edit.scene;
    if (scene.addedObjects.empty()) {
        return NothingToDo();
    }
    std::vector<std::pair<bool, int>> keyed;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        keyed.emplace_back(ObjectUsesTexture(scene, i, texture), i);
    }
    ReorderObjects(scene, true, OrderByKeys(std::move(keyed)));
    return Done();
}
