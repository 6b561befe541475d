#pragma once

// STL files: bare triangles, mostly for printers. Up is +z.

#include "engine/formats/model/model_files.h"

// Text or binary; one object for each solid, which has the file's name if it has none. The
// triangles share no vertices, so edges stay sharp.
ModelResult ReadStlFile(const ModelSource& source);

// Text, with the object where it stands.
std::vector<uint8_t> WriteStlFile(const Object3D& object);
