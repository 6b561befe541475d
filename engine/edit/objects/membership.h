#pragma once
// What objects belong to: their table, their group, and the added objects that they follow.

#include <functional>
#include <span>
#include <string_view>

#include "engine/edit/core/edit.h"
#include "engine/scene/scene_links.h"

struct SceneRecord;

// The selected added objects become exterior world objects, and stay selected. They are what is
// edited afterwards, whichever table was before.
Outcome ConvertToWorld(Edit& edit);

// The selected world objects become the last added objects, or the first ones, with the
// last target at the front. They stay selected, and lose their bones. From the menu several
// get the status "Fixed".
Outcome ConvertToAdded(Edit& edit, bool toFirst, bool fromMenu = false);

// The targets join the current group.
Outcome SetToScene(Edit& edit);

// No face or vertex of any object stays selected or tagged. The second one is refused in a multiple
// selection.
Outcome ClearAllTags(Edit& edit);
Outcome ResetAllTags(Edit& edit);

// Refused where the parent follows the child, however far.
Outcome LinkAddedObjects(Edit& edit, const ObjectLink& link);
Outcome UnlinkAddedObjects(Edit& edit, int parent, int child);
// The current object is the child of the second one, with the joint at its selected vertices.
Outcome LinkCurrentToSecond(Edit& edit);
Outcome UnlinkCurrentFromSecond(Edit& edit);

// ---- Copies are linked to each other as the originals are

// The links among these objects of one table, with places in the list as their numbers.
SceneLinks LinksAmong(const SceneRecord& scene, std::span<const ObjectRef> objects);
// The same between others, in the same order. False: there was no room for all.
[[nodiscard]] bool LinkAlike(SceneRecord& scene, const SceneLinks& links,
                             std::span<const ObjectRef> objects);
// Lines such as "[4] DLINK" in their texts name the copy of object 4, if there is one. `numbers`
// are those of the originals. Others get a new number, too, or -1, which removes the line.
void NameCopiesInTexts(
    SceneRecord& scene, std::span<const int> numbers, std::span<const ObjectRef> copies,
    const std::function<int(int)>& ofOther = [](int number) { return number; });
constexpr std::string_view noRoomForLinksMessage =
    "There is no room for more links: some copies aren't linked as their originals are.";
