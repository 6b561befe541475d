#pragma once

// COLLADA documents (.dae).

#include "engine/formats/model/model_files.h"

// One object for each time that the scene places a geometry, in metres. All that have a skin become
// one object "TREE" with a skeleton, in the pose of the scene. A document without a scene gives its
// geometries as they are.
ModelResult ReadColladaFile(const ModelSource& source);
