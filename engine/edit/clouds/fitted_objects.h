#pragma once

// Where an object belongs on another one, as scans of the same thing do. These compute; they leave
// both objects as they are, and may run on any thread.
//
// The object's own space counts as that of the target: two scans of one device begin on each other
// wherever they stand in the scene. Objects without faces take part with all their vertices, others
// with those of their faces.

#include <array>
#include <optional>

#include "engine/animation/keyframe_track.h"
#include "engine/modeller/clouds/registration.h"

struct Object3D;

struct ObjectFitOptions {
    bool onlySelectedFaces = false; // of both
    bool mustOverlap = false;       // see CloudFitOptions
    JobControl* control = nullptr;
};

// The places are new ones for the object. Nothing: there is no fit.
std::optional<ObjectPlace> FitToCloudIcp(const Object3D& object, const Object3D& target,
                                         const ObjectFitOptions& options = {});
// Keeps the object's rotation.
std::optional<ObjectPlace> FitTranslationToCloudIcp(const Object3D& object, const Object3D& target,
                                                    const ObjectFitOptions& options = {});
// The same with the points of its floors, its walls, both, or the floors that the target sees:
// whatever fits best.
std::optional<ObjectPlace> FitTranslationFrustum(const Object3D& object, const Object3D& target,
                                                 JobControl* control = nullptr);

// ---- By colours

// The points of an object in its space with the colours of its textures: as they are, at half and
// at a quarter of their size.
using ColourLevels = std::array<ColouredCloud, 3>;

struct ColourFit {
    bool movesTarget = false; // else the object
    ObjectPlace place;        // of what moves
};
// The object is taken to have the target's place. Either one is moved onto the other, as fits
// better. The refined fit goes on with finer colours.
std::optional<ColourFit> FitColorTranslation(const ColourLevels& object, const ColourLevels& target,
                                             const ObjectPlace& place, bool isRefined,
                                             JobControl* control = nullptr);
