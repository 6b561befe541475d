#pragma once

// Pulls a new surface that lies around a mesh onto it.

struct JobControl;
struct Object3D;
struct VoxelGrid;

// The surface is in steps of the grid, and lies about one step outside of the mesh. Its edges don't
// cut off the creases of the mesh.
void ShrinkOntoMesh(Object3D& surface, const Object3D& mesh, const VoxelGrid& grid,
                    JobControl* control);
