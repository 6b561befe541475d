#include "engine/scene/snapshots/track_snapshots.h"

namespace {

template <typename Key>
std::span<const ObjectTrackSnapshot<Key>> ListOf(const TrackSnapshot::Tracks<Key>& tracks) {
    if (tracks == nullptr) {
        return {};
    }
    return *tracks;
}

template <typename Key>
bool IsSameTrack(const ObjectTrackSnapshot<Key>& a, const ObjectTrackSnapshot<Key>& b) {
    return std::memcmp(&a.start, &b.start, sizeof(ObjectPlace)) == 0 &&
           std::memcmp(&a.shown, &b.shown, sizeof(ObjectPlace)) == 0 &&
           HaveSameElements(a.keys, b.keys);
}

template <typename Key>
bool AreSame(const TrackSnapshot::Tracks<Key>& a, const TrackSnapshot::Tracks<Key>& b) {
    return a == b || std::ranges::equal(ListOf<Key>(a), ListOf<Key>(b), IsSameTrack<Key>);
}

template <typename Key>
TrackSnapshot::Tracks<Key> Take(const std::vector<ObjectTrack<Key>>& tracks,
                                const TrackSnapshot::Tracks<Key>& last) {
    const auto old = ListOf<Key>(last);
    std::vector<ObjectTrackSnapshot<Key>> taken(tracks.size());
    for (size_t i = 0; i < tracks.size(); i++) {
        taken[i] = {tracks[i].start,
                    TakePieces(tracks[i].keys, i < old.size() ? old[i].keys : ArrayPieces<Key>()),
                    tracks[i].shown};
    }
    if (std::ranges::equal(taken, old, IsSameTrack<Key>)) {
        return last;
    }
    return std::make_shared<const std::vector<ObjectTrackSnapshot<Key>>>(std::move(taken));
}

template <typename Key>
void Restore(std::vector<ObjectTrack<Key>>& tracks, const TrackSnapshot::Tracks<Key>& snapshot) {
    const auto wanted = ListOf<Key>(snapshot);
    tracks.resize(wanted.size());
    for (size_t i = 0; i < wanted.size(); i++) {
        tracks[i].start = wanted[i].start;
        tracks[i].shown = wanted[i].shown;
        RestorePieces(tracks[i].keys, wanted[i].keys);
    }
}

} // namespace

TrackSnapshot TakeTrack(const KeyframeTrack& track, const TrackSnapshot& last) {
    return {.settings = track,
            .currentKey = track.currentKey,
            .previousKey = track.previousKey,
            .cameraKeys = TakePieces(track.cameraKeys, last.cameraKeys),
            .worldObjects = Take(track.worldObjects, last.worldObjects),
            .addedObjects = Take(track.addedObjects, last.addedObjects)};
}

bool AreSameTracks(const TrackSnapshot& a, const TrackSnapshot& b) {
    return a.settings == b.settings && HaveSameElements(a.cameraKeys, b.cameraKeys) &&
           AreSame<WorldObjectKey>(a.worldObjects, b.worldObjects) &&
           AreSame<AddedObjectKey>(a.addedObjects, b.addedObjects);
}

void RestoreTrack(KeyframeTrack& track, const TrackSnapshot& wanted) {
    static_cast<KeptTrack&>(track) = wanted.settings;
    RestorePieces(track.cameraKeys, wanted.cameraKeys);
    Restore(track.worldObjects, wanted.worldObjects);
    Restore(track.addedObjects, wanted.addedObjects);
}
