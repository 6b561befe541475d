#include "engine/edit/banks/library_objects.h"

#include <map>
#include <set>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/duplication.h"
#include "engine/edit/textures/stock_textures.h"
#include "engine/mesh/face_tags.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_record.h"

namespace {

bool IsSlotNumber(int texture) {
    return texture >= 0 && texture < textureSlotCount;
}

} // namespace

Outcome TakeLibraryObject(Edit& edit, const SceneRecord& library, int object,
                          std::optional<int> chosenTexture) {
    if (!IsAddedObject(library, object)) {
        return NothingToDo();
    }
    std::unique_ptr<Object3D> copy = DuplicateObject3D(MeshOf(library, {true, object}));
    const std::string text = TextWithoutSource(library.addedObjects[object]->objectText);
    copy->objectText = TextWithoutOthers(text);
    const bool hadLinks = copy->objectText != text;
    std::set<int> used;
    for (const ObjectFace& face : copy->faces) {
        if (IsSlotNumber(face.nt) && library.textureSlots[face.nt].used) {
            used.insert(face.nt);
        }
    }
    const bool takesChosen = chosenTexture && used.size() <= 1 && IsSlotNumber(*chosenTexture) &&
                             library.textureSlots[*chosenTexture].used;
    std::set<int> wanted = takesChosen ? std::set{*chosenTexture} : used;
    RenumberLampTextures(copy->objectText, [&](int& texture) {
        if (IsSlotNumber(texture) && library.textureSlots[texture].used) {
            wanted.insert(texture);
        }
    });
    std::map<int, int> slots;
    for (const int texture : wanted) {
        const int slot =
            BringTexture(edit.scene, {library.textureSlots[texture], library.bumpSlots[texture]});
        if (slot < 0) {
            return Refused(allTexturesUsedMessage);
        }
        slots[texture] = slot;
    }
    const auto slotOf = [&slots](int texture) {
        const auto found = slots.find(texture);
        return found != slots.end() ? found->second : noTexture;
    };
    for (ObjectFace& face : copy->faces) {
        face.nt = static_cast<int16_t>(slotOf(takesChosen ? *chosenTexture : face.nt));
        face.nt2 = static_cast<int16_t>(noTexture);
    }
    RenumberLampTextures(copy->objectText, [&](int& texture) { texture = slotOf(texture); });
    ResetFaceMarks(*copy);
    PutObject(*copy, {});
    RememberReplicate(*edit.bench.banks, std::move(copy));
    return TellStoredWithout(Done(), {.links = hadLinks});
}
