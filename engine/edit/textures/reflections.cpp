#include "engine/edit/textures/reflections.h"

#include <algorithm>
#include <cmath>

#include "engine/edit/core/fixed_messages.h"
#include "engine/mesh/mirror_planes.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr std::string_view plainMirrorMessage =
    "\"Plain\" objects show no reflection. Set the type to \"Empty\", and then the reflection "
    "again.";

// Null: world objects aren't edited, or there is none.
Object3D* CurrentWorldMesh(SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current && !current->added ? &ObjectOf(scene, *current) : nullptr;
}

Vec4 PlaneOfFace(const Object3D& mesh, const ObjectFace& face) {
    const Vec3& normal = face.calcNormal;
    return {normal.x, normal.y, normal.z, -Vec3Dot(normal, mesh.vertices[face.n0].calcPosition)};
}

bool SetTextureOpacity(SceneRecord& scene, int texture, int opacity) {
    TextureSettings settings = TextureSettingsOf(scene.textureSlots[texture]);
    settings.opacity = std::clamp(opacity, 0, 100);
    return TextureImageUploadStored(scene, texture, settings);
}

bool LiesIn(const Vec4& plane, Object3D& mesh) {
    constexpr float tolerance = 0.01f;
    TransformObjectVertices(mesh);
    return std::ranges::all_of(mesh.vertices, [&plane](const ObjectVertex& vertex) {
        return std::abs(PlaneDistance(plane, vertex.calcPosition)) <= tolerance;
    });
}

bool HasOwnMirror(const Object3D& mesh) {
    return std::any_of(mesh.planes.begin(), mesh.planes.begin() + mesh.planeCount,
                       [&mesh](const Vec4& plane) { return MirrorsInPlane(mesh, plane); });
}

void MirrorWhole(Object3D& mesh) {
    for (ObjectFace& face : mesh.faces) {
        face.ref = 1;
    }
}

void SetOnlyPlane(Object3D& mesh, const Vec4& plane, int role) {
    mesh.planes[0] = plane;
    mesh.planeCount = 1;
    mesh.planesRole = role;
    mesh.changed = true;
}

} // namespace

int TextureOfReflection(const SceneRecord& scene, bool isWater) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current || current->added || ObjectOf(scene, *current).faces.empty()) {
        return -1;
    }
    const std::vector<ObjectFace>& faces = ObjectOf(scene, *current).faces;
    const auto face = isWater ? std::prev(faces.end())
                              : std::ranges::find_if(faces, [](const ObjectFace& candidate) {
                                    return candidate.mark != 0;
                                });
    return face != faces.end() && IsTextureSlot(face->nt) ? face->nt : -1;
}

Outcome SetReflection(Edit& edit, const ReflectionOptions& options) {
    SceneRecord& scene = edit.scene;
    const ScopedValue table(scene.editTargetAdded, false);
    Object3D* mesh = CurrentWorldMesh(scene);
    if (mesh == nullptr || mesh->faces.empty() || !IsTextureSlot(options.texture)) {
        return NothingToDo();
    }
    if (!options.isWater && !HasSelectedFaces(*mesh)) {
        return NoFacesSelected();
    }
    if (!options.isWater && mesh->planeCount >= maximumObjectPlanes) {
        return Refused("The object has " + std::to_string(maximumObjectPlanes) +
                       " reflection planes, and can't have more.");
    }
    if (scene.textureSlots[options.texture].used &&
        !SetTextureOpacity(scene, options.texture, options.opacity)) {
        return Refused(badParametersMessage);
    }
    JournalCommandInt2(edit, options.isWater ? "FACES SETWATERREFLECT" : "FACES SETREFLECT",
                       options.texture, options.opacity);
    TransformObjectVertices(*mesh);
    if (options.isWater) {
        const Vec4 plane = PlaneOfFace(*mesh, mesh->faces.back());
        MirrorWhole(*mesh);
        SetOnlyPlane(*mesh, plane, planesOfWater);
        // The plane cuts all that stands in the water. Only what lies in it is water, too: a ground
        // would else hide the picture. Mirrors and other water keep their own planes.
        for (const ObjectRef object :
             scene.multiSelectMode ? MarkedObjects(scene) : AllObjects(scene, false)) {
            Object3D& other = ObjectOf(scene, object);
            const bool isWater = scene.multiSelectMode || LiesIn(plane, other);
            if (isWater) {
                MirrorWhole(other);
            }
            if (isWater || !HasOwnMirror(other)) {
                SetOnlyPlane(other, plane, isWater ? planesOfWater : planesBesideWater);
            }
            if (!isWater) {
                CheckPlanesRole(other); // the ground may have ponds
            }
        }
        return Done();
    }
    for (ObjectFace& face : mesh->faces) {
        if (face.mark != 0) {
            face.ref = 1;
            mesh->planes[mesh->planeCount] = PlaneOfFace(*mesh, face);
        }
    }
    mesh->planeCount++;
    mesh->planesRole = mesh->planesRole == planesOfWater ? planesOfWater : planesOfMirror;
    mesh->changed = true;
    return mesh->status == solidStatus ? DoneWithMessage(plainMirrorMessage) : Done();
}

Outcome SetPlaneReflections(Edit& edit, const PlaneReflections& options) {
    Object3D* const mesh = CurrentWorldMesh(edit.scene);
    if (mesh == nullptr || options.plane < -1 || options.plane >= maximumObjectPlanes) {
        return NothingToDo();
    }
    for (int plane = 0; plane < maximumObjectPlanes; plane++) {
        if (options.plane == -1 || options.plane == plane) {
            mesh->planeReflectionCount[plane] = options.count;
            mesh->planeReflectionStep[plane] = options.step;
        }
    }
    return Done();
}
