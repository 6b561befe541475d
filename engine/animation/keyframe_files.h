#pragma once

// Animations in text files ("*.anim"), for scenes with the same objects: lines of a tag, a value
// and a closing tag. Readers go by the order of the lines, not by the names of the tags.
//
// A file holds the animation of a whole scene, or the keys of one added object.

#include <string>
#include <string_view>

#include "engine/animation/animated_scene.h"
#include "engine/animation/keyframe_track.h"

enum class AnimationFileResult {
    Done,
    NoFile,  // it can't be read
    Damaged, // lines or numbers are missing, or it holds another kind of animation
    NoObject // the track has no keys, or there is no such added object
};

// False: the file could not be written, and an old one stays. A track without keys isn't written.
[[nodiscard]] bool ExportAnimationPathXml(KeyframeTrack track, const AnimatedScene& scene,
                                          std::string_view path);
[[nodiscard]] bool ExportObjectPathXml(KeyframeTrack track, const AnimatedScene& scene, int object,
                                       std::string_view path);

// Replaces the track. Objects are found by their numbers: those that the file doesn't know stand
// still, and those that the scene doesn't have are left out.
[[nodiscard]] AnimationFileResult ImportAnimationPathXml(KeyframeTrack& track,
                                                         const AnimatedScene& scene,
                                                         std::string_view path);
// Replaces the object's keys from the current one on, as far as the track and the file have any,
// and its start.
[[nodiscard]] AnimationFileResult ImportObjectPathXml(KeyframeTrack& track,
                                                      const AnimatedScene& scene, int object,
                                                      std::string_view path);

// The same with the text of a file. False: it is damaged, and the track is left as it was.
std::string WriteAnimationPath(const KeyframeTrack& track);
std::string WriteObjectPath(const KeyframeTrack& track, int object);
[[nodiscard]] bool ReadAnimationPath(KeyframeTrack& track, const AnimatedScene& scene,
                                     std::string_view text);
[[nodiscard]] bool ReadObjectPath(KeyframeTrack& track, int object, std::string_view text);
