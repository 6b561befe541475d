#pragma once

// Objects with their skeletons, textures and bump maps as a text for the clipboard:
//
//   "BRACKFENCOPY" | in hexadecimal: i32 packed size, i32 size, a zlib stream | "END"
//
// The stream holds: i32 table (1: added) | i32 count | objects | i32 count | textures. Faces name
// textures by their place in that list; -1: none. Behind these stand what else shows of the
// textures, the fields of the objects (engine/scene/object_fields.h) and, where there are any, the
// sources of instances and the links between the objects.

#include <span>
#include <string>
#include <string_view>

#include "engine/edit/core/edit.h"

struct SceneRecord;

// They are of one table. Empty: there are none, or they are too large for the format.
std::string CopyObjectsToText(SceneRecord& scene, std::span<const ObjectRef> objects);

// They are moved by pastePoint. Textures that the scene hasn't yet go behind the last one in use.
// Several become the multiple selection. Of a damaged text, the objects that are whole are taken.
Outcome PasteObjectsFromClipboard(Edit& edit, std::string_view text, const Vec3& pastePoint);
