#pragma once

// The shadow maps of each light. They are kept from frame to frame, and drawn again only when the
// light or what throws its shadows changed. While a light is drawn, the device's render targets
// show its maps, so that all lights use the same few texture numbers.

#include <span>

#include "engine/scene/drawing/scene_pass.h"

struct MapFormat {
    int firstTarget = 0; // index of the device's render target; the others follow
    int count = 1;       // 1 or 4
    int side = 0;        // in pixels, unless the target exists with another size

    bool operator==(const MapFormat&) const = default;
};

struct ShadowMaps {
    // Whose they are.
    const SceneRecord* scene = nullptr; // only compared
    int light = -1;
    const GpuDevice* gpu = nullptr; // only compared

    MapFormat format;
    std::array<std::shared_ptr<GpuTarget>, 4> targets;
    std::array<bool, 4> holdsCasters = {true, true, true, true}; // else it is white
    std::array<OtherView, 4> views;
    Vec3 eye;
    Vec3 multi; // of the light when it was drawn

    bool isDrawn = false;
    uint64_t contents = 0; // CasterNotes::contents when it was drawn
    uint64_t lastFrame = 0;
};

// Those of the light, or new ones. Null: no memory.
std::shared_ptr<ShadowMaps> FindShadowMaps(const ScenePass& pass, int light, MapFormat format);
// On the device's render targets, until another light's maps are shown there.
void ShowShadowMaps(RenderDevice& device, const ShadowMaps& maps);

// ---- What throws shadows

// A pass with notes draws nothing and runs no scripts. It only finds out what would be drawn.
struct CasterNotes {
    uint64_t contents = 0;  // another number whenever the maps would look different
    bool isUnknown = false; // bones, scripts or their effects decide about some of it

    // The rectangle around the casters, in this view along the light's rays. The ground that the
    // camera stands on is no part of it.
    bool ofWorld = false;
    Mat4 view;
    Vec2 lower = {1e9f, 1e9f}, upper = {-1e9f, -1e9f};
};

// Where casters stand for the pass, which may be any: in maps of the sun, level sheets that one
// sees through, such as ponds, lie deeper. They throw no shadow onto the ground just below them,
// where the map's steps would draw stripes, and water that mirrors throws none onto its bed.
Mat4 PlaceOfCaster(const ScenePass& pass, const Object3D& mesh, const SceneObjectState& object,
                   const Mat4& world);

void NoteCaster(ScenePass& pass, VertexBuffer& buffer, const VertexBuffer* effect,
                const DrawnSurface& surface);
void NotePlace(const ScenePass& pass, const Vec3& centre, float radius);
void NoteValues(CasterNotes& notes, std::span<const float> values); // of the light and its maps
