#pragma once

// Probes: all that is seen from one point, in one picture with a column for each longitude and a
// row for each latitude. -y is at the top; +z, +x, -z and -x lie at 150, 240, 330 and 60 degrees
// from the left, as in the probes of lamps.

#include "engine/game/script_callbacks.h"
#include "engine/math/vectors.h"

struct ImageBuffer;
struct Session;

struct ProbeRequest {
    int probeTarget = 0; // gets the picture
    int faceTarget = 0;  // each view is drawn into it first
    Vec3 position;
    ScriptCallback draw = {}; // draws each view; empty: DrawSceneToTarget does
};

// Of four wide views, or of six square ones. Cameras and device are as before. Nothing is drawn
// unless the two are different targets that exist.
void RenderTetraProbe(Session& session, const ProbeRequest& request);
void RenderCubeProbe(Session& session, const ProbeRequest& request);

// What a probe's picture shows at a place, in radians: the longitude runs from 0 at the left to 2
// pi, the latitude from -pi / 2 at the top to pi / 2.
Vec3 ProbeDirection(float longitude, float latitude);

// One of their views into the faceTarget, seen along a direction. The distance to the picture is
// given in heights of the target: 0.5 sees 90 degrees.
void DrawProbeFace(Session& session, const ProbeRequest& request, Vec3 direction,
                   float projectionDistance);

// ---- For pictures of six views that lie in a cross of three columns and four rows

struct ProbeFace {
    Mat4 view;
    Vec3 eye, target;
    int column = 0, row = 0;
    bool mirrorX = false, mirrorY = false;
};
// Faces 0 to 5 look along +z, -z, +x, -x, +y and -y; other numbers give face 0.
ProbeFace ProbeFaceView(const Vec3& position, int face);
