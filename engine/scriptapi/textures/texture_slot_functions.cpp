// The texture slots of a scene and their bump maps: choosing the scene, filling, loading, freeing.

#include "engine/game/secondary_scenes.h"
#include "engine/image/height_maps.h"
#include "engine/image/jp2.h"
#include "engine/image/png.h"
#include "engine/scene/bump_maps.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/texture_loading.h"
#include "engine/scriptapi/arguments/reports.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/textures/slot_jobs.h"
#include "engine/scriptapi/textures/texture_tables.h"
#include "engine/session/game_host.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/utf8.h"
#include "platform/files/path_names.h"

namespace {

std::span<const uint8_t> NamedPixels(const ScriptCall& call, int argument) {
    const std::span<char> text = NamedText(call, argument);
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// ---- Loading. The slot exists already, and has the picture's size.

enum class LoadKind { Texture, Heights, Normals };
enum class PictureFormat { None, Png, Jp2 };

PictureFormat FormatOf(std::string_view extension) {
    return extension == "PNG"                         ? PictureFormat::Png
           : extension == "JP2" || extension == "J2K" ? PictureFormat::Jp2
                                                      : PictureFormat::None;
}

ImageBuffer Decode(std::span<const uint8_t> bytes, PictureFormat format) {
    ImageBuffer picture;
    const bool isRead = format == PictureFormat::Png   ? LoadPngFileBytes(bytes, picture)
                        : format == PictureFormat::Jp2 ? LoadJp2Memory(bytes, picture)
                                                       : false;
    return isRead ? picture : ImageBuffer();
}

bool Fits(const ImageBuffer& picture, const SceneTextureSlot& slot) {
    return !picture.pixels.empty() && !picture.grey && picture.width == slot.picture->width &&
           picture.height == slot.picture->height;
}

// Its heights stay: they are what the next edit of them begins with.
void ShowNormals(SceneRecord& scene, int slot, ImageBuffer normals) {
    scene.bumpSlots[slot].normalMap = std::move(normals);
    scene.slotExtras[slot].heightsChanged = true;
}

// Why it isn't shown, as the end of a sentence about it.
std::string MisfitOf(const ImageBuffer& picture, const SceneTextureSlot& slot, LoadKind kind) {
    if (picture.pixels.empty()) {
        return Joined("is no ", kind == LoadKind::Heights ? "grey " : "",
                      "PNG or JPEG 2000 picture.");
    }
    if (picture.grey) {
        return "has no colours, so it shows no normals.";
    }
    return Joined("has ", picture.width, " x ", picture.height, " pixels, but its slot ",
                  slot.picture->width, " x ", slot.picture->height, ".");
}

void StartLoading(const ScriptCall& call, LoadKind kind, std::vector<uint8_t> bytes,
                  PictureFormat format, const std::string& name) {
    const int slot = call.Int(0);
    const auto work = [bytes = std::move(bytes), format, kind] {
        ImageBuffer picture = Decode(bytes, format);
        if (kind == LoadKind::Texture && picture.grey) {
            ExpandGreyImage(picture);
            FillImageAlpha(picture, 255);
        } else if (kind == LoadKind::Heights && picture.grey) {
            picture.pixels = BumpToNormalMap(picture);
            picture.grey = false;
        } else if (kind == LoadKind::Heights) {
            picture = {};
        }
        return picture;
    };
    const auto place = [slot, kind, name, session = call.session](SceneRecord& scene,
                                                                  ImageBuffer& picture) {
        const bool isTexture = kind == LoadKind::Texture;
        const SceneTextureSlot& target = (isTexture ? scene.textureSlots : scene.bumpSlots)[slot];
        if (!target.used) {
            return; // freed meanwhile
        }
        if (!Fits(picture, target)) {
            ReportOnce(*session, name + " " + MisfitOf(picture, target, kind));
        } else if (isTexture) {
            FillTexture(scene, slot, picture.pixels);
        } else {
            ShowNormals(scene, slot, std::move(picture));
        }
    };
    StartSlotJob<ImageBuffer>(TextureScene(call), slot, kind != LoadKind::Texture, work, place);
}

template <LoadKind kind>
bool IsSlotUsed(const ScriptCall& call) {
    return (kind == LoadKind::Texture ? TextureAt(call, 0) : BumpAt(call, 0)) != nullptr;
}

template <LoadKind kind>
int32_t LoadFile(ScriptCall& call) {
    if (!IsSlotUsed<kind>(call)) {
        return 0;
    }
    const std::string name = ToUtf8(call.Text(1));
    if (auto bytes = ReadScriptBytes(LoadPath(call, 1))) {
        StartLoading(call, kind, std::move(*bytes), FormatOf(FileExtensionUpper(name)), name);
    } else {
        ReportOnce(*call.session, "There is no picture " + name + ".");
    }
    return 0;
}

template <LoadKind kind>
int32_t LoadMemory(ScriptCall& call) {
    if (!IsSlotUsed<kind>(call)) {
        return 0;
    }
    if (NamedVariable(call, 2).kind == ScriptKind::None) {
        return -1;
    }
    std::span<const uint8_t> bytes = NamedPixels(call, 2);
    bytes = bytes.first(std::min(bytes.size(), ByteCount(call.Int(3))));
    StartLoading(call, kind, {bytes.begin(), bytes.end()}, FormatOf(call.Text(1)),
                 ToUtf8(call.Text(2)));
    return 0;
}

void PlaceLoadedPictures(Session& session) {
    PlaceSlotJobs(*session.scenes->mainScene);
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            PlaceSlotJobs(*secondary->scene);
        }
    }
}

// Those of the main scene are shown by the frame.
void ShowSecondaryPictures(Session& session) {
    const auto hasChanged = [](const TextureSlotExtra& extra) {
        return extra.pixelsChanged || extra.heightsChanged;
    };
    bool isOther = false;
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr && !secondary->sharedTextures &&
            std::ranges::any_of(secondary->scene->slotExtras, hasChanged)) {
            UseSceneTables(session, *secondary->scene);
            ShowChangedSlots(*secondary->scene);
            isOther = true;
        }
    }
    if (isOther) {
        UseSceneTables(session, *session.scenes->mainScene);
    }
}

// ---- Slots

int32_t SetTextureScene(ScriptCall& call) {
    SceneRecord* scene = call.Int(0) == mainSceneNumber ? &CurrentScene(call) : SceneAt(call, 0);
    if (scene != nullptr) {
        ChooseTextureScene(*call.session, *scene);
    }
    return 0;
}

template <auto set>
int32_t Init(ScriptCall& call) {
    const std::span<const uint8_t> pixels = NamedPixels(call, 1);
    return pixels.empty() || set(TextureScene(call), call.Int(0), pixels, call.Int(2), call.Int(3))
               ? 0
               : -1;
}

int32_t Resize(ScriptCall& call) {
    SceneTextureSlot* slot = TextureAt(call, 0);
    ImageBuffer picture;
    if (slot == nullptr || !CreateImage(picture, call.Int(1), call.Int(2))) {
        return -1;
    }
    const TextureSceneScope scope(call, TextureScene(call));
    EditSlotPixels(*slot) = std::move(picture);
    UploadSceneTexture(TextureScene(call), call.Int(0));
    return 0;
}

template <void (*release)(SceneRecord&, int)>
int32_t Free(ScriptCall& call) {
    const TextureSceneScope scope(call, TextureScene(call));
    release(TextureScene(call), call.Int(0));
    return 0;
}

template <bool TextureSlotExtra::*mark>
int32_t MarkChanged(ScriptCall& call) {
    if (TextureSlotExtra* extra = ElementAt(call, 0, TextureScene(call).slotExtras)) {
        extra->*mark = true;
    }
    return 0;
}

using SlotFinder = SceneTextureSlot* (*)(const ScriptCall&, int);

template <SlotFinder find>
int32_t IsUsed(ScriptCall& call) {
    return find(call, 0) != nullptr;
}

// What a script has just painted would otherwise never be seen.
void ShowBeforeRelease(const ScriptCall& call) {
    SceneRecord& scene = TextureScene(call);
    const TextureSceneScope scope(call, scene);
    ShowChangedSlots(scene);
}

// The device goes on showing the texture. The editor keeps the data, as it saves them. Slots that
// still wait for their pixels, or show a preview, need their stored copy.
int32_t ReleaseData(ScriptCall& call) {
    SceneTextureSlot* slot = TextureAt(call, 0);
    if (slot != nullptr && HostOf(call).isPlayer && slot->picture.HoldsPixels() &&
        !IsSlotDeferred(TextureScene(call), call.Int(0))) {
        ShowBeforeRelease(call);
        if ((slot->detailsMode & 1) == 0) {
            slot->encodedData.clear();
            slot->jp2Data.clear();
            slot->pngEncoding = nullptr;
        }
        DropSlotPixels(*slot);
        DropSlotPixels(TextureScene(call).bumpSlots[call.Int(0)]);
    }
    return slot != nullptr;
}

// The same with the stored copies and previews, after which the slot can't show anything else.
int32_t ReleaseAllData(ScriptCall& call) {
    SceneRecord& scene = TextureScene(call);
    if (TextureAt(call, 0) == nullptr || !HostOf(call).isPlayer) {
        return 0;
    }
    const int number = call.Int(0);
    if (IsSlotDeferred(scene, number)) {
        return 0; // it isn't shown yet
    }
    ShowBeforeRelease(call);
    for (SceneTextureSlot* slot : {&scene.textureSlots[number], &scene.bumpSlots[number]}) {
        DropSlotPixels(*slot);
        slot->encodedData.clear();
        slot->jp2Data.clear();
        slot->pngEncoding = nullptr;
        slot->preview = slot->normalMap = {};
        slot->glowPixels = {};
        slot->detailsMode = 0;
    }
    return 0;
}

SceneTextureSlot* TextureOfCurrentScene(const ScriptCall& call, int argument) {
    SceneTextureSlot* slot = ElementAt(call, argument, CurrentScene(call).textureSlots);
    return slot != nullptr && slot->used ? slot : nullptr;
}

template <SlotFinder find, int PictureShape::*side>
int32_t GetSide(ScriptCall& call) {
    const SceneTextureSlot* slot = find(call, 0);
    return slot != nullptr ? (*slot->picture).*side : 0;
}

// ---- Flat bump maps

void FlattenBumpMaps(SceneRecord& scene) {
    constexpr int side = 16;
    const std::vector<uint8_t> flat(side * side, 127);
    for (int i = 0; i < textureSlotCount; i++) {
        if (scene.bumpSlots[i].used) {
            static_cast<void>(SetBumpSlotPixels(scene, i, flat, side, side));
        }
    }
}

int32_t FlattenOfScene(ScriptCall& call) {
    if (call.Int(0) < 0) {
        FlattenBumpMaps(CurrentScene(call));
    } else if (SecondaryScene* secondary = SecondaryAt(call, 0)) {
        FlattenBumpMaps(*secondary->scene);
    }
    return 0;
}

int32_t FlattenAll(ScriptCall& call) {
    FlattenBumpMaps(CurrentScene(call));
    for (const auto& secondary : call.session->scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            FlattenBumpMaps(*secondary->scene);
        }
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"loadImageTexture", LoadFile<LoadKind::Texture>},
    {"loadImageBump", LoadFile<LoadKind::Heights>},
    {"loadImageNormals", LoadFile<LoadKind::Normals>},
    {"loadImageTextureMem", LoadMemory<LoadKind::Texture>},
    {"loadImageBumpMem", LoadMemory<LoadKind::Heights>},
    {"loadImageNormalsMem", LoadMemory<LoadKind::Normals>},
    {"setTextureScene", SetTextureScene},
    {"initTexture", Init<SetTextureSlotPixels>},
    {"initBump", Init<SetBumpSlotPixels>},
    {"resizeTexture", Resize, Gate::Device},
    {"freeTexture", Free<FreeSceneTexture>, Gate::Device},
    {"freeBump", Free<FreeSceneBump>, Gate::Device},
    {"freeRessourceTexture", ReleaseData, Gate::Device},
    {"freeObsoleteDataTexture", ReleaseAllData, Gate::Device},
    {"updateTextureWith", MarkChanged<&TextureSlotExtra::pixelsChanged>},
    {"updateBumpWith", MarkChanged<&TextureSlotExtra::heightsChanged>},
    {"isTextureUsed", IsUsed<TextureAt>},
    {"isBumpUsed", IsUsed<BumpAt>},
    {"getTextureX", GetSide<TextureAt, &PictureShape::width>},
    {"getTextureY", GetSide<TextureAt, &PictureShape::height>},
    {"getTextureWidth", GetSide<TextureOfCurrentScene, &PictureShape::width>},
    {"getTextureHeight", GetSide<TextureOfCurrentScene, &PictureShape::height>},
    {"getBumpX", GetSide<BumpAt, &PictureShape::width>},
    {"getBumpY", GetSide<BumpAt, &PictureShape::height>},
    {"deleteBumpMaps", FlattenOfScene},
    {"deleteAllBumpMaps", FlattenAll},
};

} // namespace

void BindTexturesTextureSlotFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::BeforeLoop, PlaceLoadedPictures);
    AddGameHook(session, GameMoment::AfterLoop, ShowSecondaryPictures);
}
