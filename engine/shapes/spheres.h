#pragma once

// Spheres around the origin, from n rings and segments. "Outward" and "inward" tell where the
// faces' normals point. They differ in their order of vertices and in their maps, which stored
// objects and scripts rely on.

struct Object3D;

// ---- Poles at z = -radius and z = radius. The map runs from 0 to 1 between them in u and around
// them in v; the vertices are black at the first and white at the second.

// Inward, with a seam where the map begins and ends.
void CreateSphereMesh(Object3D& object, float radius, int n);
// The same with every other ring turned by half a segment: its faces are nearly equilateral.
void CreateSphereTriangleMesh(Object3D& object, float radius, int n);
// Outward and without a seam: it is closed.
void CreateSphereMeshClosed(Object3D& object, float radius, int n);

// ---- For pictures of the surroundings: white and inward, with smooth normals. The picture runs
// around the poles in u, or with `mirror` half way round and back.

// Poles as above.
void CreateSphereMeshMapped(Object3D& object, float radius, int n, int mirror);
void CreateSphereMeshDefault(Object3D& object, float radius, int n);
// Poles at y = -radius and y = radius.
void CreateEnviroMeshMapped(Object3D& object, float radius, int n, int mirror);
void CreateEnviroMesh(Object3D& object, float radius, int n);
