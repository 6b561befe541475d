#include "engine/scene/drawing/shadow_maps.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>

#include "engine/mesh/mirror_planes.h"
#include "engine/render/drawing.h"

namespace {

constexpr size_t mostOfOneFormat = 16;              // 512 MiB of the largest ones for lamps
constexpr uint64_t shortPause = 2, longPause = 600; // frames without use

bool IsIdle(const ShadowMaps& maps, uint64_t frame, uint64_t pause) {
    return maps.lastFrame + pause < frame;
}

// Null: there may be more. Else maps that are no longer needed, or always the same ones, so that
// all other lights keep theirs.
std::shared_ptr<ShadowMaps> TakeOver(const ScenePass& pass, const MapFormat& format) {
    const uint64_t frame = pass.device.frameNumber;
    std::shared_ptr<ShadowMaps> taken;
    size_t count = 0;
    for (const std::shared_ptr<ShadowMaps>& maps : pass.state.shadowMaps) {
        if (maps->format == format) {
            count++;
            taken = taken != nullptr && IsIdle(*taken, frame, shortPause) ? taken : maps;
        }
    }
    return count < mostOfOneFormat ? nullptr : taken;
}

std::shared_ptr<ShadowMaps> MakeShadowMaps(GpuDevice& gpu, const MapFormat& format) {
    auto maps = std::make_shared<ShadowMaps>();
    maps->gpu = &gpu;
    maps->format = format;
    for (int i = 0; i < format.count; i++) {
        maps->targets[i] = gpu.CreateTarget(format.side, format.side);
        if (maps->targets[i] == nullptr) {
            return nullptr;
        }
    }
    return maps;
}

// In steps of eight bytes: a scene can have a megabyte of matrices.
void Add(CasterNotes& notes, const void* data, size_t size) {
    uint64_t hash = notes.contents ^ size;
    for (size_t place = 0; place < size; place += sizeof(uint64_t)) {
        uint64_t word = 0;
        std::memcpy(&word, static_cast<const std::byte*>(data) + place,
                    std::min(sizeof(word), size - place));
        hash = (hash ^ word) * 0x9E3779B97F4A7C15;
        hash ^= hash >> 32;
    }
    notes.contents = hash;
}

void NoteChanges(CasterNotes& notes, const UploadedArray& array) {
    const uint64_t lastChange = array.changed ? 0 : array.part;
    Add(notes, &lastChange, sizeof(lastChange));
}

// Their transparent parts throw no shadow.
void NoteTextures(ScenePass& pass, const VertexBuffer& buffer) {
    const RenderDevice& device = pass.device;
    for (const DrawRange& range : buffer.drawRanges) {
        const TextureSlot* slot =
            GetTextureSlot(*device.textures, range.texture + device.textureBase);
        const uint64_t version = slot != nullptr ? slot->opacity->version : 0;
        Add(*pass.notes, &version, sizeof(version));
    }
}

} // namespace

std::shared_ptr<ShadowMaps> FindShadowMaps(const ScenePass& pass, int light, MapFormat format) {
    RenderDevice& device = pass.device;
    const RenderTarget& target = device.renderTargets[format.firstTarget];
    format.side = target.target != nullptr ? target.width : format.side;

    std::vector<std::shared_ptr<ShadowMaps>>& all = pass.state.shadowMaps;
    const auto isOfLight = [&](const std::shared_ptr<ShadowMaps>& maps) {
        return maps->scene == &pass.scene && maps->light == light && maps->format == format;
    };
    // The sun's may be kept by order of a script, even while nobody is outside.
    std::erase_if(all, [&](const std::shared_ptr<ShadowMaps>& maps) {
        const bool isOfSun = maps->scene == &pass.scene && maps->light == daylightNumber;
        return maps->gpu != device.gpu.get() ||
               (IsIdle(*maps, device.frameNumber, longPause) && !isOfSun);
    });
    const auto found = std::ranges::find_if(all, isOfLight);
    std::shared_ptr<ShadowMaps> maps = found != all.end() ? *found : TakeOver(pass, format);
    if (maps == nullptr) {
        maps = MakeShadowMaps(*device.gpu, format);
        if (maps == nullptr) {
            return nullptr;
        }
        all.push_back(maps);
    }
    if (!isOfLight(maps)) {
        maps->scene = &pass.scene;
        maps->light = light;
        maps->isDrawn = false;
    }
    maps->lastFrame = device.frameNumber;
    return maps;
}

void ShowShadowMaps(RenderDevice& device, const ShadowMaps& maps) {
    for (int i = 0; i < maps.format.count; i++) {
        RenderTarget& target = device.renderTargets[maps.format.firstTarget + i];
        target.target = maps.targets[i];
        target.width = target.height = maps.format.side;
    }
}

// ---- What throws shadows

void NoteCaster(ScenePass& pass, VertexBuffer& given, const VertexBuffer* effect,
                const DrawnSurface& surface) {
    CasterNotes& notes = *pass.notes;
    const DrawSelection& selection = pass.device.selection;
    const VertexBuffer& buffer = ShownBuffer(selection, given);
    notes.isUnknown |=
        (buffer.flags & bufferBones) != 0 || !IsBuiltInEffect(pass.scene.effectSet, effect);

    const VertexBuffer* pointer = &buffer;
    Add(notes, &pointer, sizeof(pointer));
    Add(notes, &surface, offsetof(DrawnSurface, isMirror)); // no more: the padding may be anything
    const int numbers[] = {selection.currentRangeId, buffer.drawIndexCount, buffer.firstMorphKey,
                           buffer.secondMorphKey};
    Add(notes, numbers, sizeof(numbers));
    NoteChanges(notes, buffer.uploadedVertices);
    for (const VertexKeyData& key : buffer.keys) {
        NoteChanges(notes, key.uploaded);
    }
    NoteTextures(pass, buffer);
}

Mat4 PlaceOfCaster(const ScenePass& pass, const Object3D& mesh, const SceneObjectState& object,
                   const Mat4& world) {
    constexpr float shallow = 0.5f, deepestWater = 100, flattest = 0.01f, lowestSun = 0.2f;
    if (pass.purpose != DrawPurpose::ShadowMap || pass.light->kind != LightKind::Daylight ||
        object.buffer == nullptr || !IsSeenThrough(pass.device, *object.buffer)) {
        return world;
    }
    const Vec3 size = mesh.boxMax - mesh.boxMin;
    const float height =
        std::abs(size.x * world[1]) + std::abs(size.y * world[5]) + std::abs(size.z * world[9]);
    if (height > flattest) {
        return world;
    }
    // Along the rays, so that the shadow stays where it is.
    const Vec3& ray = pass.light->direction;
    const float depth = IsMirror(mesh, mesh.status == exteriorStatus) ? deepestWater : shallow;
    const Vec3 way = ray * (depth / std::max(std::abs(ray.y), lowestSun));
    Mat4 place = world;
    place[12] += way.x;
    place[13] += way.y;
    place[14] += way.z;
    return place;
}

void NoteValues(CasterNotes& notes, std::span<const float> values) {
    Add(notes, values.data(), values.size_bytes());
}

void NotePlace(const ScenePass& pass, const Vec3& centre, float radius) {
    constexpr float largestRadius = 32;
    CasterNotes& notes = *pass.notes;
    if (notes.ofWorld) {
        if (Vec3Length(centre - pass.scene.camera) < radius) {
            return;
        }
        radius = std::min(radius, largestRadius);
    }
    const Vec3 place = Transformed(centre, notes.view);
    notes.lower = {std::min(notes.lower.x, place.x - radius),
                   std::min(notes.lower.y, place.y - radius)};
    notes.upper = {std::max(notes.upper.x, place.x + radius),
                   std::max(notes.upper.y, place.y + radius)};
}
