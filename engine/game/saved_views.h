#pragma once

// Pictures of the main scene that the user takes: each goes into its first free texture slot, and
// into PNG files in a folder. They tell the slot; -1: nothing could be drawn, or all slots are
// used. A file that can't be written is reported through the device.

#include <string_view>

#include "engine/game/object_shots.h"
#include "engine/game/view_pictures.h"

struct Session;

// "shot(0_0_-255).png"
int SaveDirectionShot(Session& session, const ObjectShot& shot, std::string_view folder);
// All that is seen from a point: "probe_polaris.png", and its six views in "probe_crux.png".
int SaveProbe(Session& session, const Vec3& point, std::string_view folder);
// "probe_relfection.png", as other programs know it.
int SaveReflection(Session& session, const Vec3& point, const Vec3& direction,
                   std::string_view folder);
