#pragma once

// The keyframe track, and the bones of the current world object, in files of their own.

#include "engine/edit/core/edit.h"
#include "engine/formats/rigs/bone_tracks.h"

// Of the whole scene; while its animationPathKind isn't 0, of the current added object.
Outcome ExportAnimationPath(Edit& edit, const std::string& path);
Outcome ImportKeyPositions(Edit& edit, const std::string& path);

struct BoneFileOptions {
    bool isBinary = false;       // an animation alone; else XML3D
    AnimationRange range;        // the keys that are written, or how many are read
    int currentAnimationKey = 0; // where an animation that is read starts
    // An XML file gives its tracks to the bones that are there; a binary one turns their limbs,
    // too.
    bool boneImportAnimationOnly = false;
};

Outcome ExportBoneFile(Edit& edit, const std::string& path, const BoneFileOptions& options);
// A file that gives no bones leaves the old ones.
Outcome ImportBoneFile(Edit& edit, const std::string& path, BoneFileOptions options);
