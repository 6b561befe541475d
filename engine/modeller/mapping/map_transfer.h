#pragma once

// Textures and normals for meshes that were built anew over the surface of another one.

#include <memory>

#include "platform/jobs/jobs.h"

struct Object3D;

// A copy of the mesh with the map coordinates, textures and transparency that the source has under
// its faces.
// Faces over a seam of the source are divided; what lies far from it keeps its own.
std::unique_ptr<Object3D> TransferMaps(const Object3D& source, const Object3D& mesh,
                                       JobControl* control = nullptr);

// Gives faces that get a picture of their own what else they show of the source: its transparency
// and the second texture, for reflections.
void TransferLooks(const Object3D& source, Object3D& mesh, JobControl* control = nullptr);

// The same as the first for a mesh that keeps its faces, and perhaps their textures.
enum class ProjectedLook { MapOnly, MapAndTextures };
std::unique_ptr<Object3D> ProjectMaps(const Object3D& source, const Object3D& mesh,
                                      ProjectedLook look, JobControl* control = nullptr);

// Dense meshes would show the flat faces of a smooth source. Where its normals are near to those of
// the mesh, they take their place.
void TransferNormals(const Object3D& source, Object3D& mesh, JobControl* control = nullptr);
