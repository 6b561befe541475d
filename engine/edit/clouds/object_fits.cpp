#include "engine/edit/clouds/object_fits.h"

#include <algorithm>
#include <cmath>

#include "engine/edit/clouds/aligned_scans.h"
#include "engine/edit/clouds/fitted_objects.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/near_copies.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr std::string_view fitCaption = "FIT...";

bool IsFinite(const ObjectPlace& place) {
    return std::isfinite(Vec3Length(place.position)) && std::isfinite(Vec3Length(place.rotation));
}

// Of places that count from the origin. What a position far from 0 0 0 has no room for goes into
// the shape, but not of added objects: instances show theirs.
void PlaceFitted(Edit& edit, std::vector<ObjectMove> moves, const Vec3& origin) {
    std::vector<Vec3> rests;
    for (auto& [object, place] : moves) {
        const Vec3 position = origin + place.position;
        rests.push_back(place.position - (position - origin));
        place.position = position;
    }
    PlaceObjects(edit, moves);
    for (size_t i = 0; i < moves.size(); i++) {
        const auto& [object, place] = moves[i];
        if (rests[i] != Vec3() && !object.added) {
            const Vec3 way = Transformed(rests[i], Inverted(TurnMatrix(place.rotation)));
            TransformShape(edit, object, ShiftMatrix(way));
        }
    }
}

// ---- Colours

// The mean of the block of texels around the place that one texel of a smaller texture would show.
Vec4 MeanTexel(const ImageBuffer& texture, Vec2 map, int side) {
    const auto first = [&](float coordinate, int size) {
        const float place = (coordinate - std::floor(coordinate)) * static_cast<float>(size);
        return std::min(static_cast<int>(place), size - 1) / side * side;
    };
    const int x0 = first(map.x, texture.width), y0 = first(map.y, texture.height);
    std::array<int, 4> sum = {};
    int count = 0;
    for (int y = y0; y < std::min(y0 + side, texture.height); y++) {
        for (int x = x0; x < std::min(x0 + side, texture.width); x++, count++) {
            const uint8_t* texel = &texture.pixels[4 * (size_t(y) * texture.width + x)];
            for (int channel = 0; channel < 4; channel++) {
                sum[channel] += texel[channel];
            }
        }
    }
    const float scale = 1 / (255.0f * static_cast<float>(count));
    return {static_cast<float>(sum[0]) * scale, static_cast<float>(sum[1]) * scale,
            static_cast<float>(sum[2]) * scale, static_cast<float>(sum[3]) * scale};
}

float Intensity(const Vec4& colour) {
    return 0.3f * colour.x + 0.6f * colour.y + 0.1f * colour.z;
}

// Each face gives its vertices the mean of their colours; the last one counts.
std::vector<Vec4> VertexColoursOfTextures(const Object3D& mesh, SlotPictures& pictures, int side) {
    std::vector<Vec4> colours(mesh.vertices.size()); // clear: of no face
    for (const ObjectFace& face : mesh.faces) {
        const ImageBuffer& texture = pictures[face.nt];
        const MapTriangle map = VertexMaps(mesh, face);
        const bool hasColours =
            !texture.pixels.empty() && std::ranges::all_of(map, [](const Vec2& corner) {
                return std::isfinite(corner.x) && std::isfinite(corner.y);
            });
        Vec4 mean = hasColours ? Vec4() : Vec4{1, 1, 1, 1};
        for (int corner = 0; hasColours && corner < 3; corner++) {
            const Vec4 colour = MeanTexel(texture, map[corner], side);
            mean = {mean.x + colour.x / 3, mean.y + colour.y / 3, mean.z + colour.z / 3,
                    mean.w + colour.w / 3};
        }
        colours[face.n0] = colours[face.n1] = colours[face.n2] = mean;
    }
    return colours;
}

ColourLevels ColouredPoints(const SceneRecord& scene, const Object3D& mesh) {
    constexpr float leastAlpha = 0.1f;
    SlotPictures pictures(scene);
    ColourLevels levels;
    for (size_t level = 0; level < levels.size(); level++) {
        const std::vector<Vec4> colours = VertexColoursOfTextures(mesh, pictures, 1 << level);
        for (int i = 0; i < VertexCount(mesh); i++) {
            const bool isCloud = mesh.faces.empty();
            if (isCloud || colours[i].w > leastAlpha) {
                levels[level].points.push_back(Position(mesh.vertices[i]));
                levels[level].intensities.push_back(
                    Intensity(isCloud ? VertexColour(mesh.vertices[i]) : colours[i]));
            }
        }
    }
    return levels;
}

// ---- Two objects

struct PairFit {
    Vec3 origin; // from which all places count
    std::unique_ptr<Object3D> object, target;
    ColourLevels objectColours, targetColours;
    std::optional<ObjectPlace> objectPlace, targetPlace; // new ones
};

void ComputeFit(PairFit& pair, const ObjectFitRequest& request, JobControl& control) {
    const ObjectFitOptions options = {.onlySelectedFaces = request.onlySelectedFaces,
                                      .control = &control};
    const ObjectPlace place = PlaceOf(*pair.target);
    if (request.fit == ObjectFit::Orientation) {
        pair.objectPlace = FitToCloudIcp(*pair.object, *pair.target, options);
    } else if (request.fit == ObjectFit::Translation) {
        pair.objectPlace = FitTranslationToCloudIcp(*pair.object, *pair.target, options);
    } else if (request.fit == ObjectFit::Frustum) {
        pair.objectPlace = FitTranslationFrustum(*pair.object, *pair.target, &control);
    } else if (const std::optional<ColourFit> fit = FitColorTranslation(
                   pair.objectColours, pair.targetColours, place, false, &control)) {
        pair.objectPlace = fit->movesTarget ? place : fit->place;
        pair.targetPlace = fit->movesTarget ? std::optional(fit->place) : std::nullopt;
    }
}

constexpr std::string_view TipOf(ObjectFit fit) {
    switch (fit) {
        case ObjectFit::Orientation:
            return "APPLY ICP ORIENTATION";
        case ObjectFit::Translation:
            return "APPLY ICP TRANSLATION";
        case ObjectFit::Frustum:
            return "APPLY ICP TRANSLATION FRUSTUM";
        case ObjectFit::Colours:
            return "APPLY ICP TRANSLATION COLOR";
    }
    return {};
}

// ---- Sequences

std::vector<ObjectRef> SequenceOf(const SceneRecord& scene) {
    return scene.multiSelectMode && !scene.editTargetAdded ? MarkedObjects(scene)
                                                           : std::vector<ObjectRef>();
}

struct Sequence {
    Vec3 origin; // from which the copies count
    std::vector<ObjectRef> objects;
    std::vector<std::unique_ptr<Object3D>> meshes; // copies
    std::vector<ColourLevels> colours;             // of a fit by colours
    std::vector<std::string> failed;               // names of those that stayed
};

Sequence CopySequence(const SceneRecord& scene) {
    Sequence sequence = {.objects = SequenceOf(scene)};
    for (const ObjectRef object : sequence.objects) {
        const Object3D& mesh = ObjectOf(scene, object);
        if (sequence.meshes.empty()) {
            sequence.origin = OriginFor(StandingPosition(mesh));
        }
        StandAbout(*sequence.meshes.emplace_back(DuplicateObject3D(mesh)), sequence.origin);
    }
    return sequence;
}

Outcome DoneWithFits(const std::vector<std::string>& failed, size_t fits) {
    if (failed.empty()) {
        return Done();
    }
    std::string names;
    for (const std::string& name : failed) {
        names += (names.empty() ? "" : ", ") + name;
    }
    const std::string message = "These could not be fitted and stay where they are: " + names;
    return failed.size() < fits ? DoneWithMessage(message) : Refused(message);
}

Outcome PlaceSequence(Edit& edit, const Sequence& sequence) {
    std::vector<ObjectMove> moves;
    for (size_t i = 0; i < sequence.objects.size(); i++) {
        moves.push_back({sequence.objects[i], PlaceOf(*sequence.meshes[i])});
    }
    PlaceFitted(edit, std::move(moves), sequence.origin);
    return DoneWithFits(sequence.failed, sequence.objects.size() - 1);
}

// Fits each object to the next one, from the end on. `fit` gives both new places.
using FitPair = std::function<bool(Sequence&, int object, JobControl&)>;
Outcome FitFromTheEnd(Sequence sequence, const FitPair& fit) {
    if (sequence.objects.size() < 2) {
        return NothingToDo();
    }
    const auto compute = [fit](Sequence& work, JobControl& control) {
        const int last = static_cast<int>(work.objects.size()) - 1;
        for (int i = last - 1; i >= 0 && !control.cancelled; i--) {
            const ObjectPlace old = PlaceOf(*work.meshes[i]);
            PutObject(*work.meshes[i], PlaceOf(*work.meshes[i + 1]));
            if (!fit(work, i, control)) {
                PutObject(*work.meshes[i], old);
                work.failed.push_back(work.meshes[i]->name);
            }
            control.progress = static_cast<float>(last - i) / static_cast<float>(last);
        }
    };
    return Later(fitCaption, std::move(sequence), compute, PlaceSequence);
}

// In the world, of the corners of all faces; of the points without any.
Vec3 MiddleOfScan(const Object3D& mesh) {
    std::array<double, 3> sum = {};
    double count = 0;
    const auto add = [&](const ObjectVertex& vertex) {
        sum[0] += vertex.x;
        sum[1] += vertex.y;
        sum[2] += vertex.z;
        count++;
    };
    for (const ObjectFace& face : mesh.faces) {
        add(mesh.vertices[face.n0]);
        add(mesh.vertices[face.n1]);
        add(mesh.vertices[face.n2]);
    }
    if (mesh.faces.empty()) {
        std::ranges::for_each(mesh.vertices, add);
    }
    const double share = 1 / std::max(count, 1.0);
    return Transformed({static_cast<float>(sum[0] * share), static_cast<float>(sum[1] * share),
                        static_cast<float>(sum[2] * share)},
                       StandingPlacement(mesh));
}

// The scans count from the point.
Outcome PlaceAlignedScans(Edit& edit, const std::vector<ObjectRef>& objects, const Vec3& point,
                          AlignedScans& aligned) {
    std::vector<ObjectMove> moves;
    for (size_t i = 0; i < objects.size(); i++) {
        Object3D& scan = *aligned.scans[i];
        const auto corner = [&scan] {
            return scan.vertices.empty() ? Vec3() : Position(scan.vertices[0]);
        };
        const Vec3 old = corner();
        StandInWorld(scan, point); // far from 0 0 0 this moves the shape
        moves.push_back({objects[i], PlaceOf(scan)});
        const Mat4 motion = Chained(aligned.turns[i], ShiftMatrix(corner() - old));
        if (motion != Mat4()) {
            TransformShape(edit, objects[i], motion); // its bones go along
        }
        ReplaceMesh(edit.scene, objects[i], std::move(aligned.scans[i]), ShapeIs::Same);
    }
    PlaceObjects(edit, moves);
    return DoneWithFits(aligned.failed, objects.size());
}

} // namespace

Outcome FitToSecondObject(Edit& edit, const ObjectFitRequest& request) {
    SceneRecord& scene = edit.scene;
    if (scene.multiSelectMode) {
        return NothingToDo();
    }
    const std::optional<ObjectRef> object = CurrentObject(scene), target = SecondObject(scene);
    if (!object || !target || *object == *target) {
        return Refused(limitMessage);
    }
    PairFit pair = {OriginFor(StandingPosition(ObjectOf(scene, *target))),
                    CopyOfShown(scene, *object), CopyOfShown(scene, *target)};
    StandAbout(*pair.object, pair.origin);
    StandAbout(*pair.target, pair.origin);
    if (request.fit == ObjectFit::Colours) {
        pair.objectColours = ColouredPoints(scene, *pair.object);
        pair.targetColours = ColouredPoints(scene, *pair.target);
    }
    if (request.fit == ObjectFit::Orientation && !request.onlySelectedFaces) {
        JournalLine(edit, "FIT AFFINE");
    }
    return Later(
        fitCaption, std::move(pair),
        [request](PairFit& work, JobControl& control) { ComputeFit(work, request, control); },
        [request, object = *object, target = *target](Edit& later, const PairFit& fitted) {
            if (!fitted.objectPlace || !IsFinite(*fitted.objectPlace) ||
                (fitted.targetPlace && !IsFinite(*fitted.targetPlace))) {
                return Refused(cannotApplyMessage);
            }
            // The target may hang on the object, and stays if it has no new place.
            PlaceFitted(later,
                        {{object, *fitted.objectPlace},
                         {target, fitted.targetPlace.value_or(PlaceOf(*fitted.target))}},
                        fitted.origin);
            return Done(TipOf(request.fit));
        });
}

Outcome FitSequentialTranslate(Edit& edit) {
    return FitFromTheEnd(CopySequence(edit.scene), [](Sequence& work, int i, JobControl& control) {
        const std::optional<ObjectPlace> place =
            FitTranslationFrustum(*work.meshes[i], *work.meshes[i + 1], &control);
        if (place) {
            PutObject(*work.meshes[i], *place);
        }
        return place.has_value();
    });
}

Outcome FitSequentialColourTranslate(Edit& edit) {
    Sequence sequence = CopySequence(edit.scene);
    for (const std::unique_ptr<Object3D>& mesh : sequence.meshes) {
        sequence.colours.push_back(ColouredPoints(edit.scene, *mesh));
    }
    return FitFromTheEnd(std::move(sequence), [](Sequence& work, int i, JobControl& control) {
        const ObjectPlace place = PlaceOf(*work.meshes[i + 1]);
        const std::optional<ColourFit> fit =
            FitColorTranslation(work.colours[i], work.colours[i + 1], place, true, &control);
        if (fit) {
            // The next object has its place already, so this one goes the other way.
            const Vec3 way = fit->place.position - place.position;
            PutObject(*work.meshes[i],
                      {place.position + (fit->movesTarget ? -way : way), place.rotation});
        }
        return fit.has_value();
    });
}

Outcome FitSequentialPointClouds(Edit& edit) {
    const std::vector<ObjectRef> objects = SequenceOf(edit.scene);
    if (objects.size() < 2) {
        return NothingToDo();
    }
    Vec3 middle;
    for (const ObjectRef object : objects) {
        middle +=
            MiddleOfScan(ObjectOf(edit.scene, object)) * (1 / static_cast<float>(objects.size()));
    }
    if (!std::isfinite(middle.x + middle.y + middle.z)) {
        return Refused("Nan found in vertices, can not proceed. Clean the mesh.");
    }
    AlignedScans aligned;
    for (const ObjectRef object : objects) {
        MovePivot(edit, object, {middle, {}});
        aligned.scans.push_back(DuplicateObject3D(ObjectOf(edit.scene, object)));
        StandAbout(*aligned.scans.back(), middle);
    }
    return Later(fitCaption, std::move(aligned), AlignScans,
                 [objects, middle](Edit& later, AlignedScans& done) {
                     return PlaceAlignedScans(later, objects, middle, done);
                 });
}
