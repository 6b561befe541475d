#include "engine/edit/textures/stock_textures.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "engine/edit/core/stored_objects.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/textures/equal_textures.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/edit/textures/texture_numbers.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/object3d.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_use.h"
#include "platform/jobs/run_in_memory.h"

namespace {

using PicturesAside = std::map<int, StockTexture>;

constexpr int asideCount = textureSlotCount;

// For each number from firstStockTexture on: the slot that it becomes; -1: it stays.
using SlotsOfStock = std::vector<int>;

// Reads no stored copy, so it may miss pictures whose pixels were let go. While a project is
// loaded, its slots have nothing but those copies, and no size.
bool AreSameAtHand(const KeptTextureSlot& a, const KeptTextureSlot& b) {
    const auto settings = [](const KeptTextureSlot& slot) {
        return std::tie(slot.used, slot.opacity, slot.glowMode, slot.glowParam, slot.storedFlags);
    };
    if (!a.used || settings(a) != settings(b)) {
        return false;
    }
    const CopyOnWrite<ImageBuffer>&first = a.picture.Held(), &second = b.picture.Held();
    return (!a.encodedData.empty() && a.encodedData == b.encodedData) ||
           (!a.jp2Data.empty() && a.jp2Data == b.jp2Data) ||
           (a.picture.HoldsPixels() && b.picture.HoldsPixels() && first->width == second->width &&
            first->height == second->height &&
            (first.IsSameAs(second) || first->pixels == second->pixels));
}

bool HasSameReliefAtHand(const StockTexture& a, const StockTexture& b) {
    return a.relief.used == b.relief.used && (!a.relief.used || AreSameAtHand(a.relief, b.relief));
}

// The last one with the same picture and relief, or else with a relief more. -1: there is none.
int FindSlotAtHand(const SceneRecord& scene, const StockTexture& texture) {
    int withOther = -1;
    for (int i = textureSlotCount - 1; i >= 0; i--) {
        if (!AreSameAtHand(scene.textureSlots[i], texture.picture)) {
            continue;
        }
        if (HasSameReliefAtHand({{}, scene.bumpSlots[i]}, texture)) {
            return i;
        }
        if (!texture.relief.used && withOther < 0) {
            withOther = i;
        }
    }
    return withOther;
}

int FindSamePicture(const SceneRecord& scene, const StockTexture& texture) {
    // Games bring the same textures with each copy, and decoding them takes long.
    if (const int slot = FindSlotAtHand(scene, texture); slot >= 0) {
        return slot;
    }
    const SceneTextureSlot picture = {texture.picture}, relief = {texture.relief};
    const CopyOnWrite<ImageBuffer> pixels = SlotPixels(picture);
    TextureLook look = {&*pixels, TextureSettingsOf(picture), &relief, picture.storedFlags};
    const auto findLast = [&] {
        int slot = textureSlotCount - 1;
        while (slot >= 0 && !ShowsTexture(scene, slot, look)) {
            slot--;
        }
        return slot;
    };
    if (const int slot = findLast(); slot >= 0 || relief.used) {
        return slot;
    }
    look.relief = nullptr;
    return findLast();
}

// Of faces, and those that lamps throw.
template <class Visit>
void VisitTextures(Object3D& mesh, const Visit& visit) {
    for (ObjectFace& face : mesh.faces) {
        for (int16_t* ofFace : {&face.nt, &face.nt2}) {
            int texture = *ofFace;
            visit(mesh, texture);
            *ofFace = static_cast<int16_t>(texture);
        }
    }
    RenumberLampTextures(mesh.objectText, [&](int& texture) { visit(mesh, texture); });
    for (const auto version : objectVersions) {
        if (mesh.*version != nullptr) {
            VisitTextures(*(mesh.*version), visit);
        }
    }
}

bool IsAside(int texture) {
    return texture >= firstStockTexture && texture < firstStockTexture + asideCount;
}

void MarkAside(Object3D& mesh, std::vector<bool>& shown) {
    VisitTextures(mesh, [&](Object3D&, int texture) {
        if (IsAside(texture)) {
            shown[texture - firstStockTexture] = true;
        }
    });
}

void TakeSlots(Object3D& mesh, const SlotsOfStock& slots) {
    VisitTextures(mesh, [&](Object3D& version, int& texture) {
        if (IsAside(texture) && slots[texture - firstStockTexture] >= 0) {
            texture = slots[texture - firstStockTexture];
            version.changed = true;
        }
    });
}

// Numbers that no stored object shows any more are given anew, when all are taken.
int NumberAside(PicturesAside& aside, const ObjectBanks& banks, const StockTexture& texture) {
    for (const auto& [number, known] : aside) {
        if (AreSameAtHand(known.picture, texture.picture) && HasSameReliefAtHand(known, texture)) {
            return number;
        }
    }
    if (std::ssize(aside) == asideCount) {
        std::vector<bool> shown(asideCount);
        for (Object3D* object : StoredObjects(banks)) {
            MarkAside(*object, shown);
        }
        std::erase_if(aside,
                      [&](const auto& item) { return !shown[item.first - firstStockTexture]; });
    }
    for (int number = firstStockTexture; number < firstStockTexture + asideCount; number++) {
        if (aside.try_emplace(number, texture).second) {
            return number;
        }
    }
    return whiteTexture;
}

// White where no slot is free.
SlotsOfStock BringTextures(SceneRecord& scene, const PicturesAside& aside,
                           const std::vector<bool>& shown) {
    SlotsOfStock slots(asideCount, -1);
    for (int i = 0; i < asideCount; i++) {
        if (shown[i]) {
            const auto found = aside.find(firstStockTexture + i);
            const int slot = found != aside.end() ? BringTexture(scene, found->second) : -1;
            slots[i] = slot >= 0 ? slot : int{whiteTexture};
        }
    }
    return slots;
}

// Empty: no object shows any of them.
SlotsOfStock PlaceInObjects(SceneRecord& scene, Workbench& bench) {
    const PicturesAside& aside = *bench.shares.Get<StockTextures>().aside;
    if (aside.empty()) {
        return {};
    }
    std::vector<bool> shown(asideCount);
    const auto visitMeshes = [&scene](const auto& visit) {
        for (auto* table : {&scene.worldObjects, &scene.addedObjects}) {
            for (const auto& object : *table) {
                if (object != nullptr) {
                    visit(*object);
                }
            }
        }
    };
    visitMeshes([&](Object3D& mesh) { MarkAside(mesh, shown); });
    if (std::ranges::find(shown, true) == shown.end()) {
        return {};
    }
    SlotsOfStock slots = BringTextures(scene, aside, shown);
    visitMeshes([&](Object3D& mesh) { TakeSlots(mesh, slots); });
    return slots;
}

// False: no stored object shows these slots. Without their pictures the objects turn white there.
bool PutAside(SceneRecord& scene, Workbench& bench, const TextureFlags& slots,
              bool withPictures = true) {
    TextureFlags shown = {};
    MarkStoredTextures(*bench.banks, shown);
    TextureNumbers numbers = SameTextureNumbers();
    PicturesAside& aside = *bench.shares.Get<StockTextures>().aside;
    for (int i = 0; i < textureSlotCount; i++) {
        if (!shown[i] || !slots[i] || !scene.textureSlots[i].used) {
            continue;
        }
        numbers[i] = whiteTexture;
        if (withPictures) {
            FinishPngEncoding(scene.textureSlots[i]);
            numbers[i] =
                NumberAside(aside, *bench.banks, {scene.textureSlots[i], scene.bumpSlots[i]});
        }
    }
    if (numbers == SameTextureNumbers()) {
        return false;
    }
    RenumberBanks(*bench.banks, numbers);
    return true;
}

void LeaveOtherScene(const SceneRecord& scene, Workbench& bench) {
    SceneRecord*& owner = *bench.shares.Get<StockTextures>().scene;
    if (owner != nullptr && owner != &scene) {
        PutAside(*std::exchange(owner, nullptr), bench, allTextures);
    }
}

} // namespace

CopyOnWrite<ImageBuffer> StockPixels(const KeptTextureSlot& kept) {
    return SlotPixels({kept});
}

void FindStockTextures(SceneRecord& scene, Workbench& bench) {
    LeaveOtherScene(scene, bench);
    const std::vector<Object3D*> objects = StoredObjects(*bench.banks);
    std::vector<bool> shown(asideCount);
    for (Object3D* object : objects) {
        MarkAside(*object, shown);
    }
    SlotsOfStock slots(asideCount, -1);
    for (const auto& [number, texture] : *bench.shares.Get<StockTextures>().aside) {
        int& slot = slots[number - firstStockTexture];
        if (!shown[number - firstStockTexture]) {
            continue;
        }
        slot = FindSlotAtHand(scene, texture);
        const TextureActions& actions = scene.textureActions;
        if (slot < 0 && actions.createTexture) {
            const CopyOnWrite<ImageBuffer> picture = StockPixels(texture.picture);
            actions.freeTexture(number);
            actions.createTexture(number, picture->width, picture->height, picture->pixels,
                                  picture->hasAlpha || texture.picture.opacity != 100);
        }
    }
    for (Object3D* object : objects) {
        TakeSlots(*object, slots);
    }
    *bench.shares.Get<StockTextures>().scene = &scene;
}

bool PlaceStockTextures(SceneRecord& scene, Workbench& bench) {
    SlotsOfStock slots = PlaceInObjects(scene, bench);
    if (slots.empty()) {
        return true;
    }
    const bool areAllPlaced = std::ranges::find(slots, int{whiteTexture}) == slots.end();
    // Stored objects keep the pictures that found no slot.
    std::ranges::replace(slots, int{whiteTexture}, -1);
    for (Object3D* object : StoredObjects(*bench.banks)) {
        TakeSlots(*object, slots);
    }
    std::optional<TextureNumbers>& back = bench.shares.Get<BankTexturesBack>().numbers;
    back = back.value_or(SameTextureNumbers());
    for (int i = 0; i < asideCount; i++) {
        if (IsTextureSlot(slots[i])) {
            (*back)[slots[i]] = firstStockTexture + i;
        }
    }
    return areAllPlaced;
}

StockScope::StockScope(SceneRecord& scene, Workbench& bench, const TextureFlags& replaced)
    : scene(scene), bench(bench) {
    LeaveOtherScene(scene, bench);
    hasPutAside = replaced != TextureFlags() && PutAside(scene, bench, replaced);
}

StockScope::~StockScope() {
    SceneRecord*& owner = *bench.shares.Get<StockTextures>().scene;
    if (owner != &scene) {
        const auto putAside = [this](bool withPictures) {
            return RunInMemory([&] { PutAside(scene, bench, allTextures, withPictures); });
        };
        static_cast<void>(putAside(true) || putAside(false));
    } else if (hasPutAside && !RunInMemory([this] { FindStockTextures(scene, bench); })) {
        owner = nullptr;
    }
}

void StockScope::PlaceTextures(Object3D& copy) {
    std::vector<bool> shown(asideCount);
    MarkAside(copy, shown);
    if (std::ranges::find(shown, true) != shown.end()) {
        TakeSlots(copy, BringTextures(scene, *bench.shares.Get<StockTextures>().aside, shown));
    }
}

void StockScope::PlaceTextures() {
    static_cast<void>(PlaceInObjects(scene, bench));
}

std::map<int, StockTexture> TexturesOfStock(SceneRecord& scene, Workbench& bench,
                                            Object3D& stored) {
    std::map<int, StockTexture> textures;
    TextureFlags shown = {};
    MarkTexturesOfMesh(stored, shown);
    for (int i = 0; i < textureSlotCount; i++) {
        if (shown[i] && scene.textureSlots[i].used) {
            FinishPngEncoding(scene.textureSlots[i]);
            textures[i] = {scene.textureSlots[i], scene.bumpSlots[i]};
        }
    }
    std::vector<bool> shownAside(asideCount);
    MarkAside(stored, shownAside);
    for (const auto& [number, texture] : *bench.shares.Get<StockTextures>().aside) {
        if (shownAside[number - firstStockTexture]) {
            textures[number] = texture;
        }
    }
    return textures;
}

void TakeTexturesOfStock(Workbench& bench, Object3D& stored,
                         const std::map<int, StockTexture>& textures) {
    std::map<int, int> numbers;
    for (const auto& [number, texture] : textures) {
        numbers[number] =
            NumberAside(*bench.shares.Get<StockTextures>().aside, *bench.banks, texture);
    }
    VisitTextures(stored, [&numbers](Object3D&, int& texture) {
        if (const auto found = numbers.find(texture); found != numbers.end()) {
            texture = found->second;
        }
    });
}

int BringTexture(SceneRecord& scene, const StockTexture& texture) {
    const int same = FindSamePicture(scene, texture);
    const int slot = same >= 0 ? same : FindFreeSlot(scene);
    if (slot < 0) {
        return FindSamePicture(scene, {texture.picture, {}});
    }
    if (same >= 0) {
        return slot;
    }
    scene.textureSlots[slot] = {};
    static_cast<KeptTextureSlot&>(scene.textureSlots[slot]) = texture.picture;
    ShowPicture(scene, {slot});
    if (texture.relief.used) {
        scene.bumpSlots[slot] = {};
        static_cast<KeptTextureSlot&>(scene.bumpSlots[slot]) = texture.relief;
        ShowPicture(scene, {slot, true});
    }
    return slot;
}
