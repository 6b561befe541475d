#pragma once

// What the dialog "Attributes" tells about the current object.

#include <string>

struct SceneRecord;

struct ObjectInfoText {
    std::string name = "(null)";
    std::string text; // lines; empty: there is no current object
};
ObjectInfoText BuildObjectInfoText(SceneRecord& scene);
