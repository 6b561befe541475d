#pragma once

// Rebuilds flat parts of meshes with as few faces as their outlines need.
//
// Connected faces in one plane form a region. Its outline loses points on straight lines and is
// triangulated anew; the new faces take textures and numbers from the region's first face. Faces
// without area vanish unless a region swallows them. A region that can't be rebuilt keeps its
// faces, so no holes appear. Regions share no vertices; keys come along. What bones or keys bend
// keeps its faces, however flat it lies now. ComputeVertexNormals has
// to be up to date. Small objects keep their details as large ones do.

#include <memory>

struct Object3D;

// Optimises a mesh without a visible change: normals in a region agree to coplanarToleranceScale *
// TINY_EPSILON. Regions keep to one tag, which their new faces keep, and faces whose tag isn't one
// of 0 to tagCount - 1 are left out. With `keepsBorder`, here and below, open edges stay as they
// are, for what is joined to them.
std::unique_ptr<Object3D> MergeCoplanarFaces(const Object3D& source, int tagCount = 1,
                                             bool keepsBorder = false);
// As the first, for meshes whose regions have to go on fitting together: outlines lose only points
// that rounding keeps off a straight line, and narrow faces stay.
std::unique_ptr<Object3D> MergeCoplanarFacesExactly(const Object3D& source, int tagCount,
                                                    bool keepsBorder = false);
// As the second, for what is cut and merged over and over, as by shadows: regions also lose points
// that only others on the same edge need, or the cuts would make the mesh ever finer.
std::unique_ptr<Object3D> MergeCutFaces(const Object3D& source, int tagCount);

// Cleans up after modelling steps: normals in a region agree to within 2.5 degrees, whatever the
// tags of the faces. The result has none.
std::unique_ptr<Object3D> CleanFaces(const Object3D& source, bool keepsBorder = false);
// Welds the vertices first.
std::unique_ptr<Object3D> WeldAndCleanFaces(const Object3D& source);
