#pragma once

// Which texture faces show.

#include "engine/edit/core/edit.h"

struct SceneRecord;

enum class TextureTarget {
    Objects,         // all faces of the targets
    Faces,           // their selected faces
    GroundFaces,     // their faces that look up, like a room's floor
    AllWorldObjects, // without a multiple selection: every world object. In one: the marked
                     // objects or, if there are none, all with the current one's name
};

struct TextureAssignment {
    int texture = 0;
    TextureTarget target = TextureTarget::Objects;
    bool environment = false; // the second texture, which reflecting objects mirror
    // The plain keyword leaves the faces of marked objects alone, and finds the ground of an added
    // object, where the menu takes the selected faces.
    bool fromMenu = false;
};
Outcome ApplyTextureToSelection(Edit& edit, const TextureAssignment& assignment);

// What such an assignment would replace, by the first face that it changes. -1: there is none.
int TextureOfTarget(const SceneRecord& scene, const TextureAssignment& assignment);

// The added objects that show the texture, an instance by its source's faces, stand behind the
// others in the table.
Outcome SortObjectsByTexture(Edit& edit, int texture);
