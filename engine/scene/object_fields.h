#pragma once

// What an object has beyond the plain records in which projects, copied texts, banks and strings of
// games store it. All four write it behind those, in the same form:
//
//   u32 size of all that follows | for each field: i32 number | u32 size | its bytes
//
// Only fields that differ from those of a fresh object are there, and readers step over numbers
// that they don't know. So a new field needs a row in object_fields.cpp, and nothing else.

#include "engine/io/memory_stream.h"
#include "engine/scene/object_belongings.h"

// In front of the objects' fields; older programs read no further.
constexpr int objectFieldsMark = 2031;

// The forms whose plain records come first: what these hold already isn't written again.
enum PlainRecords {
    plainWorldObject = 1, // in a project
    plainPoints = 2,      // a world object in a project that has neither faces nor keys
    plainAddedObject = 4, // in a project
    plainDetailLevel = 8, // in a project
    plainCopy = 16,       // for the clipboard
    plainBank = 32,
    plainMesh = 64, // by WriteObject3D
};

// False: there are none, and only their size was written.
bool WriteObjectFields(MemoryWriteStream& stream, const Object3D& mesh,
                       const ObjectBelongings& belongings, PlainRecords plain);
// For an object that has what the plain records hold. False: the fields are damaged, and those in
// front of the damage are set.
[[nodiscard]] bool ReadObjectFields(MemoryReadStream& stream, Object3D& mesh,
                                    ObjectBelongings& belongings, PlainRecords plain);
