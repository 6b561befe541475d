#pragma once

// What a snapshot holds of the keyframe track.

#include <memory>
#include <vector>

#include "engine/animation/keyframe_track.h"
#include "engine/scene/snapshots/array_pieces.h"

template <typename Key>
struct ObjectTrackSnapshot {
    ObjectPlace start;
    ArrayPieces<Key> keys;
    ObjectPlace shown;
};

struct TrackSnapshot {
    template <typename Key>
    using Tracks = std::shared_ptr<const std::vector<ObjectTrackSnapshot<Key>>>; // null: none

    KeptTrack settings;
    int currentKey = 0, previousKey = 0;
    ArrayPieces<CameraKey> cameraKeys;
    Tracks<WorldObjectKey> worldObjects;
    Tracks<AddedObjectKey> addedObjects;
};

TrackSnapshot TakeTrack(const KeyframeTrack& track, const TrackSnapshot& last);
// Whichever key is the current one.
bool AreSameTracks(const TrackSnapshot& a, const TrackSnapshot& b);
void RestoreTrack(KeyframeTrack& track, const TrackSnapshot& wanted);
