#include "engine/edit/worlds/landscapes.h"

#include <algorithm>

#include "engine/animation/keyframe_track.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/image/texture_slots.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/texture_use.h"
#include "engine/shapes/landscape.h"

namespace {

struct LandscapeWork {
    LandscapeOptions options;
    std::unique_ptr<Object3D> mesh = std::make_unique<Object3D>();
    LandscapeColours colours;
};

// Larger pictures lose rows and columns evenly.
LandscapeOptions MapFor(ImageBuffer heights) {
    const int64_t longest = std::max(heights.width, heights.height);
    if (longest > maximumLandscapeSide) {
        const auto shortened = [&](int64_t side) {
            return static_cast<int>(std::max<int64_t>(side * maximumLandscapeSide / longest, 1));
        };
        ImageResizeNearest(heights, shortened(heights.width), shortened(heights.height));
    }
    LandscapeOptions map = {.width = heights.width, .height = heights.height};
    const size_t pixelSize = heights.grey ? 1 : 4;
    for (size_t i = 0; i < heights.pixels.size(); i += pixelSize) {
        map.heights.push_back(heights.pixels[i]);
    }
    return map;
}

ImageBuffer PictureFor(LandscapeColours colours) {
    ImageBuffer picture;
    picture.pixels = std::move(colours.rgba);
    picture.width = colours.width;
    picture.height = colours.height;
    return picture;
}

} // namespace

Outcome GenerateLandscape(Edit& edit, const ImageBuffer& heights,
                          const LandscapeTextures& textures) {
    if (heights.pixels.empty()) {
        return Refused("You must selected a height map image to generate a landscape.");
    }
    LandscapeWork work;
    work.options = MapFor(heights);
    work.options.textures = textures.textures;
    work.options.hasColours = textures.areGenerated;
    const int slot = textures.areGenerated ? FindFreeSlot(edit.scene) : -1;
    if (textures.areGenerated) {
        if (slot < 0) {
            return Refused(allTexturesUsedMessage);
        }
        work.options.textures.fill(slot);
    } else if (!std::ranges::all_of(textures.textures, IsTextureSlot)) {
        return Refused(badParametersMessage);
    }
    return Later(
        "Landscape...", std::move(work),
        [](LandscapeWork& work, JobControl&) {
            CreateLandscapeMesh(*work.mesh, work.options);
            if (work.options.hasColours && !work.mesh->faces.empty()) {
                work.colours = PaintLandscape(work.options);
            }
        },
        [slot](Edit& edit, LandscapeWork& work) {
            if (work.mesh->faces.empty()) {
                return Refused(cannotApplyMessage);
            }
            if (slot >= 0 && !PutPicture(edit.scene, {slot}, PictureFor(std::move(work.colours)))) {
                return Refused(cannotApplyMessage);
            }
            work.mesh->name = "LANDSCAPE";
            work.mesh->status = roomStatus;
            PutObject(*work.mesh, {GetPrimitivePlacementPoint(edit), {}});
            return AddNewObject(edit.scene, false, std::move(work.mesh)) ? Done()
                                                                         : TooManyObjects(false);
        });
}
