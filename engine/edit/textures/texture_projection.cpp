#include "engine/edit/textures/texture_projection.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/posed_copies.h"
#include "engine/edit/textures/painting_preparation.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/geometry/perpendicular_feet.h"
#include "engine/image/texture_slots.h"
#include "engine/image/texture_texels.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

namespace {

struct PaintedTexel {
    int x = 0, y = 0;
    std::array<uint8_t, 3> colour = {};
};
using TexelsOfFaces = std::vector<std::vector<PaintedTexel>>;

using Pictures = std::map<int, ImageBuffer>; // by their slots

// The faces that have a picture, each projected along its normal.
struct Screen {
    struct Part {
        std::array<Vec2, 3> map;
        const ImageBuffer* picture = nullptr;
    };

    Screen(const Object3D& source, const Pictures& pictures) {
        std::vector<std::array<Vec3, 3>> triangles;
        for (const ObjectFace& face : source.faces) {
            if (const auto picture = pictures.find(face.nt); picture != pictures.end()) {
                triangles.push_back(FaceCalcCorners(source, face));
                parts.push_back({VertexMaps(source, face), &picture->second});
            }
        }
        tree = PerpendicularTree(triangles);
    }

    std::vector<Part> parts;
    PerpendicularTree tree = PerpendicularTree({});
};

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

// Which texels of a picture have a colour already.
struct Painted {
    std::vector<bool> texels;
    size_t left = 0; // that have none
};

std::vector<PaintedTexel> ProjectOntoFace(const Object3D& target, const ObjectFace& face,
                                          const ImageBuffer& picture,
                                          const std::vector<bool>& painted, const Screen& screen,
                                          int clearAlpha, const JobControl* control) {
    const std::array<Vec3, 3> corners = FaceCalcCorners(target, face);
    MapTriangle map = VertexMaps(target, face);
    std::vector<PaintedTexel> texels;
    // Large faces may show the same texels many times. The last place paints them, so their map is
    // turned round: it comes first.
    const bool repeats = std::abs(MapAreaOf(map)) > 1;
    if (repeats) {
        std::ranges::transform(map, map.begin(), [](Vec2 corner) { return corner * -1; });
    }
    std::vector<bool> paintedHere = repeats ? painted : std::vector<bool>();
    const std::vector<bool>& isPainted = repeats ? paintedHere : painted;
    const auto visit = [&](int x, int y, const std::array<float, 3>& weights) {
        constexpr float reach = 500;
        if (repeats) {
            x = picture.width - 1 - x;
            y = picture.height - 1 - y;
        }
        const size_t texel = size_t{1} * y * picture.width + x;
        if (isPainted[texel] || IsCancelled(control)) { // a single face may have the whole picture
            return;
        }
        const Vec3 point =
            corners[0] * weights[0] + corners[1] * weights[1] + corners[2] * weights[2];
        const PerpendicularFoot foot =
            screen.tree.FindNearest(point, reach, std::span(&face.calcNormal, 1));
        if (foot.triangle < 0 || IsCovered(target, point, foot.place)) {
            return;
        }
        const auto& [maps, source] = screen.parts[foot.triangle];
        const uint8_t* colour = TexelAt(
            *source, maps[0] * foot.parts[0] + maps[1] * foot.parts[1] + maps[2] * foot.parts[2]);
        if (colour[3] > clearAlpha) {
            texels.push_back({x, y, {colour[0], colour[1], colour[2]}});
            if (repeats) {
                paintedHere[texel] = true;
            }
        }
    };
    ForEachTexel(map, picture.width, picture.height, visit);
    return texels;
}

// Where faces share a texel, the last one paints it. So the last faces come first, and the others
// leave out what these have painted: merged copies often share their whole map.
TexelsOfFaces FindTexels(const Object3D& target, const Pictures& before, const Screen& screen,
                         int clearAlpha, JobControl* control) {
    constexpr int facesAtOnce = 64;
    constexpr float texelsAtOnce = 4096 * 4096; // they take 12 bytes each
    TexelsOfFaces texels(target.faces.size());
    std::map<int, Painted> painted; // by the slots of the pictures
    for (const auto& [slot, picture] : before) {
        const size_t count = size_t{1} * picture.width * picture.height;
        painted[slot] = {std::vector<bool>(count), count};
    }
    const auto takesPaint = [&](const ObjectFace& face) {
        const auto picture = painted.find(face.nt);
        return picture != painted.end() && picture->second.left > 0;
    };
    for (int last = FaceCount(target); last > 0 && !IsCancelled(control);) {
        int first = last;
        for (float count = 0; first > 0 && last - first < facesAtOnce && count < texelsAtOnce;
             first--) {
            const ObjectFace& face = target.faces[first - 1];
            if (takesPaint(face)) {
                count += std::abs(MapAreaOf(VertexMaps(target, face))) *
                         static_cast<float>(painted.at(face.nt).texels.size());
            }
        }
        ParallelFor(last - first, 1, [&](int begin, int end) {
            for (int i = first + begin; i < first + end && !IsCancelled(control); i++) {
                const ObjectFace& face = target.faces[i];
                if (takesPaint(face)) {
                    texels[i] =
                        ProjectOntoFace(target, face, before.at(face.nt),
                                        painted.at(face.nt).texels, screen, clearAlpha, control);
                }
            }
        });
        for (int i = first; i < last; i++) {
            for (const PaintedTexel& texel : texels[i]) {
                const int slot = target.faces[i].nt;
                Painted& picture = painted.at(slot);
                auto isPainted =
                    picture.texels[size_t{1} * texel.y * before.at(slot).width + texel.x];
                picture.left -= isPainted ? 0 : 1;
                isPainted = true;
            }
        }
        ReportProgress(control,
                       1 - static_cast<float>(first) / static_cast<float>(FaceCount(target)));
        last = first;
    }
    return texels;
}

void PaintTexels(ImageBuffer& picture, const SceneRecord& scene, const Object3D& target, int slot,
                 const TexelsOfFaces& texels) {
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

// False: nothing lies before the target.
bool PaintTarget(SceneRecord& scene, const Object3D& target, const Pictures& before,
                 const TexelsOfFaces& texels) {
    bool isAny = false;
    for (const auto& [slot, picture] : before) {
        const auto paint = [&](ImageBuffer& painted) {
            PaintTexels(painted, scene, target, slot, texels);
        };
        bool takesPaint = false;
        for (size_t i = 0; i < texels.size() && !takesPaint; i++) {
            takesPaint = target.faces[i].nt == slot && !texels[i].empty();
        }
        isAny |= takesPaint && ChangePicture(scene, {slot}, paint);
    }
    return isAny;
}

struct ProjectionData {
    std::unique_ptr<Object3D> target, source;
    Pictures before, pictures; // of the target and the source
    TexelsOfFaces texels;
};

} // namespace

bool ProjectPictures(SceneRecord& scene, const Object3D& target, const Object3D& source,
                     const Pictures& pictures, int clearAlpha) {
    const Pictures before = PicturesOf(scene, target);
    return PaintTarget(scene, target, before,
                       FindTexels(target, before, Screen(source, pictures), clearAlpha, nullptr));
}

Outcome PasteTextureProjection(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> target = CurrentObject(scene), source = SecondObject(scene);
    if (!target || !source || *target == *source) {
        return NothingToDo();
    }
    if (Outcome prepared = GiveOwnPicture(edit); !IsDone(prepared)) {
        return prepared;
    }
    ProjectionData data = {CopyOfShown(scene, *target), CopyOfShown(scene, *source), {}, {}, {}};
    TakePoseOf(scene, *target, *data.target);
    TakePoseOf(scene, *source, *data.source);
    data.before = PicturesOf(scene, *data.target);
    data.pictures = PicturesOf(scene, *data.source);
    const auto compute = [](ProjectionData& data, JobControl& control) {
        constexpr int clearAlpha = -1; // all texels paint
        TransformObjectVertices(*data.target);
        TransformObjectVertices(*data.source);
        data.texels = FindTexels(*data.target, data.before, Screen(*data.source, data.pictures),
                                 clearAlpha, &control);
    };
    const auto place = [](Edit& later, ProjectionData& data) {
        return PaintTarget(later.scene, *data.target, data.before, data.texels)
                   ? Done("TEXTURE PROJECTION")
                   : NothingToDo();
    };
    return Later("Projecting Textures...", std::move(data), compute, place);
}
