#pragma once

// Makes terrain pieces fit that are laid side by side: in x and z, with y as their height. None
// recomputes normals.

struct Object3D;

// Vertices at opposite borders get the mean of their heights, and stay where they are in x and z.
void MakeBordersFit(Object3D& object);

// The border becomes a straight rectangle with corners of one height, and its lower sides in x and
// z copy the upper ones. `keepEdges`: the upper sides stay as they run.
void FitBordersToBounds(Object3D& object, bool keepEdges);
