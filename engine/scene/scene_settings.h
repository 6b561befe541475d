#pragma once

// Settings of a scene that take more than an assignment, and its camera.

#include "engine/math/vectors.h"

struct SceneLighting;
struct SceneRecord;
struct SceneReflections;
struct SceneView;

// Scripts and loaders set options by number, 1 to 36; others do nothing.
void SetSceneOption(SceneRecord& scene, int code);

// Reflections and water are drawn in their usual detail again.
void ResetEffectDetails(SceneReflections& scene);

void SetSceneCamera(SceneView& scene, const Vec3& eye, const Vec3& target);

// The tolerances of all geometry (engine/math) and the scene's precisionMode.
void ResetGeometryThresholds(SceneLighting& scene);
// Gives this thread, and the jobs that it starts from now on, the tolerances of the precisionMode.
void UseGeometryThresholds(const SceneLighting& scene);

// The point times the matrix, divided by its w, which becomes 1. Points without depth give zeros.
Vec4 ProjectPointToScreen(const Vec4& point, const Mat4& matrix);
