#pragma once

// Puts copies of a template in the place of selected faces.
//
// The template's faces run as those of the target do: where the target is stored inside out, the
// template is, too. Each function gives a new mesh with the keys of the target; null: there is
// nothing to replace. New faces and their vertices come selected, except where it says otherwise.

#include <memory>

#include "platform/basics/random_table.h"

struct Object3D;

// One copy for all selected faces. It stands along the longest axis of their box, or along the
// shortest if the template is flat, with its foot towards the object's origin.
std::unique_ptr<Object3D> ReplaceSelectionOnOrientedBox(const Object3D& target,
                                                        const Object3D& shape);

enum class GroupFit {
    Box,     // in the middle of the group's box, along its axes
    MapStrip // on the edge where v is 0, towards the one where v is 1
};
// A copy of its own size for each connected group. A group without these edges stays.
std::unique_ptr<Object3D> ReplaceFaceGroupsWithTemplate(const Object3D& target,
                                                        const Object3D& shape, GroupFit fit);

struct FillOptions {
    bool isInward = false;   // the target's faces look into it
    bool randomSize = false; // from half the size of the group
    // Turns the copy about its own y axis by eighths until what has v above 0.9 points down.
    bool spinSearch = false;
    bool upright = false; // the z axes of the copies stay level
};
// A copy for each group, as large as the group and as flat as it lies. Without a selection all
// connected parts are replaced. Nothing is selected afterwards.
std::unique_ptr<Object3D> FillFaceGroupsWithTemplate(const Object3D& target, const Object3D& shape,
                                                     const FillOptions& options,
                                                     RandomCursor& random);
// The same with squares.
std::unique_ptr<Object3D> FillFaceGroupsWithQuads(const Object3D& target, FillOptions options,
                                                  RandomCursor& random);

struct QuadOptions {
    bool isInward = false;
    bool moveOnly = false; // the copy keeps its size and rotation
};
// A copy for each part of two triangles that has a selected one. Its box is stretched over the
// corners, and its map moves to the tile of the quad. The corners need two neighbours with a v
// below 0.5; quads without them stay, and so do larger parts. New faces aren't selected.
std::unique_ptr<Object3D> ReplaceQuadsWithTemplate(const Object3D& target, const Object3D& shape,
                                                   const QuadOptions& options);
