#pragma once

// Light stand-ins for objects that are seen from afar: a few cards or boxes that show a picture of
// the object.

#include "engine/edit/core/edit.h"

struct ImpostorTextureOptions {
    bool isStar = true;  // crossed cards, else the boxes of its parts
    int size = 512;      // pixels of the picture
    bool isFine = false; // cards of many faces, which can be bent
};
// Of the selected objects together, as a new added object named "IMPTEX".
Outcome CreateImpostorTexture(Edit& edit, const ImpostorTextureOptions& options);
