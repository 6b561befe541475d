#pragma once

// The animations that a written file plays. A format takes of a frame what it can hold.

#include <map>
#include <span>
#include <string>
#include <vector>

#include "engine/formats/model/model_scene.h"

constexpr float currentPose = -1; // in the place of a bone key

struct ClipFrame {
    float seconds = 0;
    float boneKey = currentPose;        // of the node's skeleton; may lie between two
    int vertexKey1 = 0, vertexKey2 = 0; // of its object, blended by the share of the second
    float vertexShare2 = 0;
    Mat4 placement; // of the node
};

// How one node moves, in the order of time; at least one frame. A file leaves as it is what a clip
// doesn't move.
struct ClipTrack {
    std::vector<ClipFrame> frames;
    bool posed = false, morphed = false, placed = false;
};

struct ModelClip {
    std::string name;
    std::map<int, ClipTrack> tracks; // by the node's place in the scene
};

float SecondsOf(const ModelClip& clip);
// The first clip of this name that doesn't move the node yet gets the track, or else a new one.
void AddClipTrack(std::vector<ModelClip>& clips, const std::string& name, int node,
                  ClipTrack track);

struct ClipOptions {
    std::string name;          // of animations that have none
    float secondsOfKey = 0.1f; // of bones whose keys have no speed of their own
};
// What the keys of skeletons and objects give. Each imported animation is one of its own, and the
// keys behind them are another; without any, all keys up to the last one that moves are one.
std::vector<ModelClip> ClipsOfKeys(const ModelScene& scene, const ClipOptions& options);

// The bone's pose, also between two keys.
BonePose PoseInFrame(const Skeleton& skeleton, const ClipFrame& frame, int bone);
// How much of this vertex key the frame shows: from 0 to 1.
float ShareOfVertexKey(const ClipFrame& frame, int key);
