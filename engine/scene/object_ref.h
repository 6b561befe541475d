#pragma once

// How an object of a scene is named: by its place, or by a number that stays.

#include <cstdint>

// An object by its place in one of the two tables. Holds until an object is deleted or moved.
struct ObjectRef {
    bool added = false;
    int index = 0;
    bool operator==(const ObjectRef&) const = default;
};

// Follows an object through deleting, converting and undo. No two objects of any scenes have the
// same, and none has 0. It isn't stored with the project.
using ObjectId = uint64_t;
