#include "engine/edit/textures/texture_projection.h"

#include <algorithm>
#include <map>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/image/texture_slots.h"
#include "engine/image/texture_texels.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr float reach = 500;
constexpr float leastCosine = 0.05f; // of the normals: a face seen from its edge takes nothing

// A face that is projected along its normal, with what finds a point's shares of its corners.
struct SourceFace {
    Vec3 origin, normal;
    Vec3 shareB, shareC; // dot (point - origin)
    std::array<Vec2, 3> map;
    const ImageBuffer* picture = nullptr;
};

struct PaintedTexel {
    int x = 0, y = 0;
    std::array<uint8_t, 3> colour = {};
};

using Pictures = std::map<int, ImageBuffer>; // by their slots

std::vector<SourceFace> MakeSourceFaces(const Object3D& source, const Pictures& pictures) {
    std::vector<SourceFace> faces;
    for (const ObjectFace& face : source.faces) {
        const auto picture = pictures.find(face.nt);
        const auto [a, b, c] = FaceCalcCorners(source, face);
        const Vec3 ab = b - a, ac = c - a, across = Cross(ab, ac);
        const float area = Vec3LengthSquared(across);
        if (picture != pictures.end() && area > 0) {
            faces.push_back({.origin = a,
                             .normal = across * (1 / std::sqrt(area)),
                             .shareB = Cross(ac, across) * (1 / area),
                             .shareC = Cross(across, ab) * (1 / area),
                             .map = VertexMaps(source, face),
                             .picture = &picture->second});
        }
    }
    return faces;
}

// Shares of the corners b and c; that of a is the rest. All are positive inside.
Vec2 SharesAt(const SourceFace& face, const Vec3& point) {
    const Vec3 way = point - face.origin;
    return {Vec3Dot(face.shareB, way), Vec3Dot(face.shareC, way)};
}

bool MayLieBefore(const SourceFace& face, const std::array<Vec3, 3>& corners, const Vec3& normal) {
    if (!(std::abs(Vec3Dot(face.normal, normal)) > leastCosine)) {
        return false;
    }
    std::array<Vec2, 3> shares;
    std::ranges::transform(corners, shares.begin(),
                           [&](const Vec3& corner) { return SharesAt(face, corner); });
    const auto isBeyond = [&](auto shareOf) {
        return std::ranges::all_of(shares, [&](Vec2 share) { return shareOf(share) < 0; });
    };
    return !isBeyond([](Vec2 share) { return share.x; }) &&
           !isBeyond([](Vec2 share) { return share.y; }) &&
           !isBeyond([](Vec2 share) { return 1 - share.x - share.y; });
}

// Another part of the target is nearer to the picture, on either side of it.
bool IsCovered(const Object3D& target, const Vec3& point, const Vec3& onSource) {
    constexpr float skin = 0.001f;
    const Vec3 way = point - onSource;
    const float length = Vec3Length(way);
    if (length <= 2 * skin) {
        return false;
    }
    const Vec3 shorter = way * (1 - skin / length);
    const Vec3 from = onSource - shorter;
    return RayHitsObject(target, from, onSource + shorter, from).has_value();
}

std::vector<PaintedTexel> ProjectOntoFace(const Object3D& target, const ObjectFace& face,
                                          const ImageBuffer& picture,
                                          const std::vector<SourceFace>& sources, int clearAlpha) {
    const std::array<Vec3, 3> corners = FaceCalcCorners(target, face);
    std::vector<const SourceFace*> before;
    for (const SourceFace& source : sources) {
        if (MayLieBefore(source, corners, face.calcNormal)) {
            before.push_back(&source);
        }
    }
    std::vector<PaintedTexel> texels;
    if (before.empty()) {
        return texels;
    }
    const auto visit = [&](int x, int y, const std::array<float, 3>& weights) {
        const Vec3 point =
            corners[0] * weights[0] + corners[1] * weights[1] + corners[2] * weights[2];
        const SourceFace* nearest = nullptr;
        float least = reach;
        for (const SourceFace* source : before) {
            const Vec2 share = SharesAt(*source, point);
            const float distance = std::abs(Vec3Dot(point - source->origin, source->normal));
            if (share.x >= 0 && share.y >= 0 && share.x + share.y <= 1 && distance < least) {
                nearest = source;
                least = distance;
            }
        }
        if (nearest == nullptr) {
            return;
        }
        const Vec3 onSource =
            point - nearest->normal * Vec3Dot(point - nearest->origin, nearest->normal);
        if (IsCovered(target, point, onSource)) {
            return;
        }
        const Vec2 share = SharesAt(*nearest, point);
        const Vec2 map = nearest->map[0] * (1 - share.x - share.y) + nearest->map[1] * share.x +
                         nearest->map[2] * share.y;
        const uint8_t* colour = TexelAt(*nearest->picture, map);
        if (colour[3] > clearAlpha) {
            texels.push_back({x, y, {colour[0], colour[1], colour[2]}});
        }
    };
    ForEachTexel(VertexMaps(target, face), picture.width, picture.height, visit);
    return texels;
}

void PaintTexels(ImageBuffer& picture, const SceneRecord& scene, const Object3D& target, int slot,
                 const std::vector<std::vector<PaintedTexel>>& texels) {
    for (size_t i = 0; i < texels.size(); i++) {
        if (target.faces[i].nt != slot) {
            continue;
        }
        for (const PaintedTexel& texel : texels[i]) {
            std::ranges::copy(texel.colour,
                              &picture.pixels[4 * (size_t{1} * texel.y * picture.width + texel.x)]);
        }
    }
    FillGapsAroundFaces(picture, scene, target, slot, GapChannels::Colours);
}

Pictures PicturesOf(const SceneRecord& scene, const Object3D& object) {
    Pictures pictures;
    for (const ObjectFace& face : object.faces) {
        if (IsTextureSlot(face.nt) && !pictures.contains(face.nt)) {
            ImageBuffer picture = PictureOf(scene, {face.nt});
            if (!picture.pixels.empty()) {
                pictures[face.nt] = std::move(picture);
            }
        }
    }
    return pictures;
}

} // namespace

bool PasteTextureFromObject(SceneRecord& scene, const Object3D& target, const Object3D& source) {
    return ProjectPictures(scene, target, source, PicturesOf(scene, source), -1);
}

bool ProjectPictures(SceneRecord& scene, const Object3D& target, const Object3D& source,
                     const Pictures& pictures, int clearAlpha) {
    const std::vector<SourceFace> sources = MakeSourceFaces(source, pictures);
    const Pictures before = PicturesOf(scene, target);
    std::vector<std::vector<PaintedTexel>> texels(target.faces.size());
    ParallelFor(static_cast<int>(target.faces.size()), 8, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const auto picture = before.find(target.faces[i].nt);
            if (picture != before.end()) {
                texels[i] =
                    ProjectOntoFace(target, target.faces[i], picture->second, sources, clearAlpha);
            }
        }
    });

    bool isAny = false;
    for (const auto& [slot, picture] : before) {
        const auto paint = [&](ImageBuffer& painted) {
            PaintTexels(painted, scene, target, slot, texels);
        };
        const auto isPainted = [&](size_t i) {
            return target.faces[i].nt == slot && !texels[i].empty();
        };
        bool takesPaint = false;
        for (size_t i = 0; i < texels.size() && !takesPaint; i++) {
            takesPaint = isPainted(i);
        }
        isAny |= takesPaint && ChangePicture(scene, {slot}, paint);
    }
    return isAny;
}

Outcome PasteTextureProjection(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> target = CurrentObject(scene), source = SecondObject(scene);
    if (!target || !source || *target == *source) {
        return NothingToDo();
    }
    const std::unique_ptr<Object3D> painted = CopyOfShown(scene, *target);
    const std::unique_ptr<Object3D> shown = CopyOfShown(scene, *source);
    TransformObjectVertices(*painted);
    TransformObjectVertices(*shown);
    return PasteTextureFromObject(scene, *painted, *shown) ? Done("TEXTURE PROJECTION")
                                                           : NothingToDo();
}
