#pragma once

// Scans of one thing from several sides become parts of one surface.

#include <memory>
#include <string>
#include <vector>

#include "engine/mesh/object3d.h"
#include "platform/jobs/jobs.h"

// The scans share one origin and aren't turned. Each comes a part of the way closer to the one
// before it, and the first to the last if they overlap. Then each loses the faces that the one
// before it covers, unless that is all of them, and its open borders are pulled onto that one.
struct AlignedScans {
    std::vector<std::unique_ptr<Object3D>> scans;
    std::vector<Mat4> turns;         // how their vertices were turned about the origin
    std::vector<std::string> failed; // names of those that could not be fitted
};
void AlignScans(AlignedScans& scans, JobControl& control);
