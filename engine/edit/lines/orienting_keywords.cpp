// Keywords that turn shapes towards the axes, fit the borders of tiles, and set reflections.

#include "engine/animation/camera_key.h"
#include "engine/edit/clouds/object_fits.h"
#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/remodelling/orienting_objects.h"
#include "engine/edit/remodelling/shape_fitting.h"
#include "engine/edit/remodelling/surface_edits.h"
#include "engine/edit/textures/reflections.h"
#include "engine/scene/scene_record.h"

namespace {

Outcome OrientGroups(Edit& edit, const KeywordCall& call) {
    return OrientGroupsInside(edit, call.Has(menuWord));
}

// Only from where the camera stands, so that it is quick.
Outcome DeleteUnseenFromCamera(Edit& edit) {
    Vec3 direction = -ComputeOrbitOffset(edit.scene.orbitAngles);
    Vec3Normalize(direction);
    Mat4 towards;
    Mat4OrientYAlong(towards, {}, direction);
    return DeleteUnseen(edit, {Inverted(towards)}, true, {});
}

Outcome FitBorders(Edit& edit, const KeywordCall& call) {
    return FitTileBorders(edit, call.level == 0        ? TileFit::MeanHeights
                                : call.Has("STRAIGHT") ? TileFit::StraightBorder
                                                       : TileFit::KeptBorder);
}

Outcome FitAffine(Edit& edit) {
    return FitToSecondObject(edit, {ObjectFit::Orientation});
}

constexpr float usualStep = 0.01f;

Outcome ReflectAll(Edit& edit, const KeywordCall& call) {
    return SetPlaneReflections(edit, {.count = call.Int(0), .step = call.Float(1, usualStep)});
}

Outcome Reflect(Edit& edit, const KeywordCall& call) {
    return SetPlaneReflections(
        edit, {.plane = call.Int(0), .count = call.Int(1), .step = call.Float(2, usualStep)});
}

constexpr Keyword rows[] = {
    {"ORIENTATION PLANE", BackToOrientationPlanar},
    {"ORIENTATION VERTICAL", OrientGroups},
    {"PLANE APPROX", AddFittedPlaneObject},
    {"QUICK UNSEEN", DeleteUnseenFromCamera},

    {"FIT AFFINE", FitAffine},
    {"BORDER FIT", FitBorders, 0},
    {"BORDERING", FitBorders, 1},

    {"REFLECT", Reflect},
    {"REFLECTALL", ReflectAll},
};

} // namespace

std::span<const Keyword> OrientingKeywords() {
    return rows;
}
