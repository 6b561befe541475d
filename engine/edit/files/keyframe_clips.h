#pragma once

// The scene's keyframes as an animation of a model file.

#include "engine/formats/model/model_clips.h"
#include "engine/scene/scene_objects.h"

struct SceneRecord;

constexpr const char* keyframesClipName = "Keyframes";

// Adds how the keyframes move the object, which the node shows, if they do.
void AddKeyframeTrack(std::vector<ModelClip>& clips, const SceneRecord& scene, ObjectRef object,
                      const ModelScene& model, int node);
