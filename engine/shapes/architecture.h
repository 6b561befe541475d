#pragma once

// Makes an object a piece of a building. "Outward" and "inward" tell where the faces' normals
// point; callers turn the faces round where they need the other. Up is -y.

struct Object3D;

// An arch: the upper half of a thick ring around the z axis, from z = -halfLength to halfLength,
// moved down by innerRadius + halfLength / 2. Outward.
void CreateHalfPipeMesh(Object3D& object, float innerRadius, float outerRadius, float halfLength,
                        int n);
// The same, as long to each side as it is thick.
void CreateArcMesh(Object3D& object, float radius, float thickness, int n);

// A slab in steps, along the x axis from the origin; with a radius above 0 it turns around the y
// axis instead, and `length` has no effect. The treads face down, and the last one lies `rise`
// below the first. Inward.
void CreateStairsMesh(Object3D& object, float length, float thickness, float width, float rise,
                      int steps, float radius, float degreesPerStep);

// The solid that fills a tunnel along the z axis, flat at y = height / 2 and round at the other
// end. Inward. The first has n + 1 vertices around it and the second 2 * n + 2, with ends made of
// strips.
void CreateTunnelMesh(Object3D& object, float width, float height, float length, int n);
void CreateTunnelMeshStrip(Object3D& object, float width, float height, float length, int n);
