#include "engine/edit/remodelling/textured_remeshing.h"

#include <algorithm>

#include "engine/edit/files/outer_meshes.h"
#include "engine/edit/mapping/new_textures.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/geometry/face_pieces.h"
#include "engine/geometry/point_tree.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/face_tree.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/modeller/clouds/point_normals.h"
#include "engine/modeller/mapping/map_transfer.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

// The scene's textures as they are when the work begins. The slots share their pixels with it.
struct TextureCopies {
    explicit TextureCopies(const SceneTextures& textures) {
        for (int i = 0; i < textureSlotCount; i++) {
            static_cast<KeptTextureSlot&>(slots.textureSlots[i]) = textures.textureSlots[i];
        }
    }

    SceneTextures slots;
    SlotPictures pictures = SlotPictures(slots);
};

std::vector<std::unique_ptr<Object3D>> CopyAddedObjects(SceneRecord& scene, ObjectRef object) {
    std::vector<std::unique_ptr<Object3D>> copies;
    for (const ObjectRef added : AllObjects(scene, true)) {
        EnsureObjectLoaded(ObjectOf(scene, added));
        std::unique_ptr<Object3D> copy = CopyOuterMesh(scene, added);
        const Mat4 intoObject = PlacementIn(ObjectOf(scene, object), ObjectOf(scene, added));
        for (ObjectVertex& vertex : copy->vertices) {
            SetPosition(vertex, Transformed(Position(vertex), intoObject));
        }
        ComputeVertexNormals(*copy);
        copies.push_back(std::move(copy));
    }
    return copies;
}

// Each vertex moves as the place of the old surface does that lies nearest.
void TakeBonesOfNearest(Object3D& mesh, const Object3D& old) {
    std::vector<Vec3> places;
    for (const ObjectVertex& vertex : old.vertices) {
        places.push_back(Position(vertex));
    }
    const NearestPointTree tree(places);
    const FaceTree faces = BuildFaceTree(old, FacePositions::Stored);
    const auto bind = [&](ObjectVertex& vertex) {
        const Vec3 place = Position(vertex);
        const int nearest = tree.Nearest(place);
        if (nearest < 0) {
            return;
        }
        vertex.weights = old.vertices[nearest].weights;
        vertex.bones = old.vertices[nearest].bones;
        // The surface may be nearer between its vertices. Where these lie far apart, a box up to
        // the nearest would hold all of the finer parts beside them.
        const float toVertex = Vec3Length(places[nearest] - place);
        float distance = toVertex;
        for (float part = 1.0f / 64; part <= 1 && distance > part / 2 * toVertex; part *= 2) {
            const float reach = part * toVertex;
            const ProbeBox box = {{place.x - reach, place.y - reach, place.z - reach},
                                  {place.x + reach, place.y + reach, place.z + reach}};
            for (const int number : FindFacesInBox(faces, box)) {
                const ObjectFace& face = old.faces[number];
                const std::array<Vec3, 3> corners = FaceCorners(old, face);
                const std::array<float, 3> shares = FindShares(corners, place);
                const float away = Vec3Length(Blend(corners, shares) - place);
                if (away < distance) {
                    distance = away;
                    BindToMean(vertex,
                               std::array{&old.vertices[face.n0], &old.vertices[face.n1],
                                          &old.vertices[face.n2]},
                               shares);
                }
            }
        }
    };
    ParallelFor(VertexCount(mesh), parallelGrain, [&](int begin, int end) {
        std::for_each(mesh.vertices.begin() + begin, mesh.vertices.begin() + end, bind);
    });
}

// Many scans come without normals, and their surfaces would have no outside.
void GiveMissingNormals(Object3D& cloud, JobControl& control) {
    std::vector<Vec3> points;
    for (const ObjectVertex& vertex : cloud.vertices) {
        if (vertex.normal != Vec3()) {
            return;
        }
        points.push_back(Position(vertex));
    }
    const std::vector<Vec3> normals = EstimateOutwardNormals(points, &control);
    for (size_t i = 0; i < normals.size(); i++) {
        cloud.vertices[i].normal = normals[i];
    }
}

struct RemeshData {
    std::unique_ptr<Object3D> copy;
    std::vector<std::unique_ptr<Object3D>> quads;
    std::shared_ptr<TextureCopies> textures;
    Remeshed result;
};

} // namespace

Outcome RemeshTexturedLater(Edit& edit, ObjectRef object, const TexturedRemesh& remesh,
                            const RemeshOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::optional<int> texture = FindFreeTexture(scene);
    if (!texture && options.needsTexture) {
        return NoFreeTexture();
    }
    EnsureObjectLoaded(ObjectOf(scene, object));
    RemeshData data = {
        DuplicateObject3D(ObjectOf(scene, object)), {}, std::make_shared<TextureCopies>(scene), {}};
    if (options.withQuads) {
        data.quads = CopyAddedObjects(scene, object);
    }
    const bool isInsideOut = IsStoredInsideOut(scene, object);
    const auto compute = [remesh, texture, isInsideOut, keepsNormals = options.keepsNormals](
                             RemeshData& data, JobControl& control) {
        const auto pictureOf = [textures = data.textures](int number) {
            return textures->pictures(number);
        };
        if (data.copy->faces.empty()) {
            GiveMissingNormals(*data.copy, control);
        } else if (isInsideOut) {
            TurnFacesRound(*data.copy); // the normals of bare clouds point out already
        }
        const std::unique_ptr<Object3D> smooth =
            keepsNormals && !data.copy->faces.empty() ? DuplicateObject3D(*data.copy) : nullptr;
        RemeshWork work = {*data.copy, std::move(data.quads), pictureOf, texture.value_or(-1),
                           control};
        data.result = remesh(work);
        if (smooth != nullptr && data.result.mesh != nullptr) {
            TransferNormals(*smooth, *data.result.mesh, &control);
        }
        if (isInsideOut && data.result.mesh != nullptr) {
            TurnFacesRound(*data.result.mesh);
        }
    };
    const auto place = [object, texture, tip = options.tip, shape = options.shape](
                           Edit& later, RemeshData& data) {
        Remeshed& result = data.result;
        if (result.mesh == nullptr) {
            return result.message.empty() ? NothingToDo() : Refused(result.message);
        }
        if (texture && !result.baked.picture.pixels.empty()) {
            if (!FillTexture(later.scene, *texture, result.baked.picture)) {
                return Refused("The new texture is too large.");
            }
            if (!result.baked.heights.pixels.empty()) {
                (void)PutPicture(later.scene, {*texture, true}, std::move(result.baked.heights));
            }
        }
        if (SkeletonOf(later.scene, object) != nullptr) {
            TakeBonesOfNearest(*result.mesh, ObjectOf(later.scene, object));
        }
        ReplaceMesh(later.scene, object, std::move(result.mesh), shape);
        Outcome done = Done(tip);
        done.message = result.message;
        return done;
    };
    Outcome later = Later("Remeshing Textures...", std::move(data), compute, place);
    later.info = "Processing Textures";
    return later;
}
