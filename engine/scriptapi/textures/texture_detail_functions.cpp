// Large textures that show a preview until somebody comes near, and how large those of secondary
// scenes become.

#include <map>

#include "engine/game/secondary_loading.h"
#include "engine/game/texture_panel.h"
#include "engine/image/picture_limits.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_loading.h"
#include "engine/scriptapi/textures/slot_jobs.h"
#include "engine/scriptapi/textures/texture_tables.h"
#include "engine/session/game_host.h"

namespace {

enum class DetailLoad : uint8_t { Idle, Running, Ready };

// A run share of each scene.
struct TextureDetails {
    std::array<DetailLoad, textureSlotCount> textures = {}, bumps = {};
    std::map<ObjectId, std::vector<int>> slotsOfObjects; // made when they are first asked for
};

bool HasPreview(const SceneTextureSlot& slot) {
    return slot.used && (slot.detailsMode & 1) != 0;
}

// ---- One slot

// Reads the pixels on another thread. They show when the script asks for them.
template <bool isBump>
void StartDetailLoad(SceneRecord& scene, int slot) {
    const auto loads = isBump ? &TextureDetails::bumps : &TextureDetails::textures;
    (SceneRunShare<TextureDetails>(scene).*loads)[slot] = DetailLoad::Running;
    const SceneTextureSlot& source = isBump ? scene.bumpSlots[slot] : scene.textureSlots[slot];
    StartSlotJob<SceneTextureSlot>(
        scene, slot, isBump,
        [copy = source]() mutable {
            const bool isRead =
                isBump ? DecodeBumpSlot(copy, 0) : DecodeTextureSlot(copy, 0, false);
            return isRead ? std::move(copy) : SceneTextureSlot();
        },
        [slot, loads](SceneRecord& owner, SceneTextureSlot& read) {
            SceneTextureSlot& target = isBump ? owner.bumpSlots[slot] : owner.textureSlots[slot];
            if (read.used && target.used && !target.picture.HoldsPixels()) {
                target.picture = std::move(read.picture);
            }
            (SceneRunShare<TextureDetails>(owner).*loads)[slot] = DetailLoad::Ready;
        });
}

// Whether something was shown or started. The textures of the scene are the device's.
bool SetTextureDetails(const ScriptCall& call, SceneRecord& scene, int slot, bool isFull) {
    constexpr int forgetsPixels = 2; // in players, until they are wanted again
    const SceneTextureSlot& texture = scene.textureSlots[slot];
    const SceneTextureSlot& bump = scene.bumpSlots[slot];
    TextureDetails& details = SceneRunShare<TextureDetails>(scene);
    const bool textureIsIdle = details.textures[slot] == DetailLoad::Idle;
    const bool bumpIsIdle = details.bumps[slot] == DetailLoad::Idle;
    const bool showsAll = texture.detailsState != 0;
    if (!HasPreview(texture) || isFull == showsAll) {
        return false;
    }
    if (!isFull) {
        if (!textureIsIdle || !bumpIsIdle) {
            return false;
        }
        SetTextureDetailState(scene, slot, 0);
        SetBumpDetailState(scene, slot, 0);
        if (HostOf(call).isPlayer && (texture.detailsMode & forgetsPixels) != 0 &&
            HasStoredCopy(texture)) {
            DropSlotPixels(scene.textureSlots[slot]);
        }
        return true;
    }
    if (textureIsIdle && !texture.picture.HoldsPixels()) {
        StartDetailLoad<false>(scene, slot);
    } else if (textureIsIdle) {
        SetTextureDetailState(scene, slot, 1);
    }
    const bool bumpChanges = bumpIsIdle && HasPreview(bump) && bump.detailsState == 0;
    if (bumpChanges && !bump.picture.HoldsPixels()) {
        StartDetailLoad<true>(scene, slot);
    } else if (bumpChanges) {
        SetBumpDetailState(scene, slot, 1);
    }
    return textureIsIdle || bumpChanges;
}

int32_t SetSlotDetails(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const SceneTextureSlot* slot = ElementAt(call, 0, scene.textureSlots);
    if (slot == nullptr || !slot->used) {
        return 0;
    }
    const TextureSceneScope scope(call, scene);
    return SetTextureDetails(call, scene, call.Int(0), call.Int(1) == 1);
}

int32_t GetSlotDetails(ScriptCall& call) {
    const SceneTextureSlot* slot = ElementAt(call, 0, CurrentScene(call).textureSlots);
    return slot != nullptr && slot->used ? slot->detailsState != 0 : -1;
}

// ---- Those of objects

const std::vector<int>& DetailSlotsOf(SceneRecord& scene, int object) {
    auto& lists = SceneRunShare<TextureDetails>(scene).slotsOfObjects;
    const auto [list, isNew] = lists.try_emplace(scene.addedStates[object].id);
    if (isNew) {
        std::array<bool, textureSlotCount> isOnFace = {};
        for (const ObjectFace& face : MeshOf(std::as_const(scene), {true, object}).faces) {
            if (IsTextureSlot(face.nt)) {
                isOnFace[face.nt] = true;
            }
        }
        for (int slot = 0; slot < textureSlotCount; slot++) {
            if (isOnFace[slot] && HasPreview(scene.textureSlots[slot])) {
                list->second.push_back(slot);
            }
        }
    }
    return list->second;
}

// The lists are made again, for objects and textures that changed.
void BuildAddedTextureDetails(SceneRecord& scene) {
    SceneRunShare<TextureDetails>(scene) = {};
}

int32_t SetObjectDetails(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    if (!CheckAddedObject(call, 0, scene)) {
        return 0;
    }
    const TextureSceneScope scope(call, scene);
    bool hasChanged = false;
    for (const int slot : DetailSlotsOf(scene, call.Int(0))) {
        hasChanged |= SetTextureDetails(call, scene, slot, call.Int(1) == 1);
    }
    return hasChanged;
}

// All pixels for what is near, and previews for what is only far away.
class DistancePass {
public:
    DistancePass(const ScriptCall& call)
        : call(call), scene(CurrentScene(call)), from(call.Vector(0)), reach(call.Float(1)) {}

    void Look(int object, const Vec3& place) {
        const bool isNear = Vec3Length(place - from) < reach;
        for (const int slot : DetailSlotsOf(scene, object)) {
            if (isNear || wanted[slot] == Wanted::Nothing) {
                wanted[slot] = isNear ? Wanted::All : Wanted::Preview;
            }
        }
    }

    int32_t Apply() const {
        const TextureSceneScope scope(call, scene);
        int32_t changed = 0;
        for (int slot = 0; slot < textureSlotCount; slot++) {
            if (wanted[slot] != Wanted::Nothing) {
                changed += SetTextureDetails(call, scene, slot, wanted[slot] == Wanted::All);
            }
        }
        return changed;
    }

private:
    enum class Wanted : uint8_t { Nothing, Preview, All };
    const ScriptCall& call;
    SceneRecord& scene;
    Vec3 from;
    float reach;
    std::array<Wanted, textureSlotCount> wanted = {};
};

int32_t ProcessObjects(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    DistancePass pass(call);
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (scene.addedStates[i].visible) {
            pass.Look(i, StandingPosition(*scene.addedObjects[i]));
        }
    }
    return pass.Apply();
}

int32_t ProcessClones(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    DistancePass pass(call);
    for (const Clone& clone : scene.clones) {
        if (ShowsAddedObject(clone.kind) && IsAddedObject(scene, clone.source)) {
            pass.Look(clone.source, PlaceOf(clone).position);
        }
    }
    return pass.Apply();
}

int32_t ShowLoaded(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    PlaceSlotJobs(scene);
    TextureDetails& details = SceneRunShare<TextureDetails>(scene);
    const TextureSceneScope scope(call, scene);
    bool hasChanged = false;
    for (int slot = 0; slot < textureSlotCount; slot++) {
        if (details.textures[slot] == DetailLoad::Ready) {
            details.textures[slot] = DetailLoad::Idle;
            SetTextureDetailState(scene, slot, 1);
            hasChanged = true;
        }
        if (details.bumps[slot] == DetailLoad::Ready) {
            details.bumps[slot] = DetailLoad::Idle;
            SetBumpDetailState(scene, slot, 1);
            hasChanged = true;
        }
    }
    return hasChanged;
}

int32_t ResetObjectLists(ScriptCall& call) {
    BuildAddedTextureDetails(CurrentScene(call));
    return 0;
}

// ---- Secondary scenes. Their textures never become larger than those of the project.

int32_t SetLoadMode(ScriptCall& call) {
    constexpr std::array<unsigned, 5> modes = {0, halvePictures, limitPicturesTo512,
                                               limitPicturesTo256, limitPicturesTo128};
    const unsigned ofProject = SessionShare<TexturePanel>(call).textureLoadMode;
    const auto least = std::ranges::find(modes, ofProject) - modes.begin();
    unsigned& mode = ThreadShare<SecondaryLoadOptions>(call).textureLoadMode;
    const int wanted = call.Int(0);
    if (wanted == 0) {
        mode = ofProject;
    } else if (wanted > 0 && wanted < std::ssize(modes) && wanted >= least &&
               ofProject != halvePictures) {
        mode = modes[wanted];
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setTexturesDetails", SetSlotDetails},
    {"getTexturesDetails", GetSlotDetails},
    {"setAddedTexturesDetails", SetObjectDetails},
    {"processAddedTexturesDetails", ProcessObjects},
    {"processClonesTexturesDetails", ProcessClones},
    {"pollAddedTexturesDetails", ShowLoaded},
    {"resetAddedTexturesDetails", ResetObjectLists},
    {"setupTextureLoadOVQ", SetLoadMode},
};

} // namespace

void BindTexturesTextureDetailFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
