#include "engine/scene/tracing/ray_shading.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_project.h"

namespace {

constexpr float surfaceOffset = 1e-5f; // of shadow rays, towards the light

// ---- Textures, which repeat

int Wrapped(int texel, int size) {
    const int rest = texel % size;
    return rest < 0 ? rest + size : rest;
}

// A place between four texels.
struct TexelPlace {
    int x = 0, y = 0;
    float fractionX = 0, fractionY = 0;
};

TexelPlace PlaceOn(const ImageBuffer& picture, Vec2 map) {
    constexpr float farthest = 1e6f; // in textures; numbers beyond it have no texels
    const auto inside = [](float part) {
        return std::isfinite(part) && std::fabs(part) < farthest ? part - std::floor(part) : 0.0f;
    };
    const float x = inside(map.x) * static_cast<float>(picture.width);
    const float y = inside(map.y) * static_cast<float>(picture.height);
    return {static_cast<int>(x), static_cast<int>(y), x - std::floor(x), y - std::floor(y)};
}

const SceneTextureSlot* PictureSlot(const std::vector<SceneTextureSlot>& slots, int number) {
    const bool exists =
        IsTextureSlot(number) && slots[number].used && slots[number].picture.HoldsPixels();
    return exists ? &slots[number] : nullptr;
}

// R, G, B and A.
std::array<int, 4> SamplePicture(const ImageBuffer& picture, Vec2 map) {
    const TexelPlace place = PlaceOn(picture, map);
    const auto texel = [&](int right, int down) {
        const size_t index = size_t{1} * Wrapped(place.y + down, picture.height) * picture.width +
                             Wrapped(place.x + right, picture.width);
        return &picture.pixels[4 * index];
    };
    const uint8_t* corners[] = {texel(0, 0), texel(1, 0), texel(0, 1), texel(1, 1)};
    std::array<int, 4> colour;
    for (int i = 0; i < 4; i++) {
        const auto mix = [](float a, float b, float share) { return a + (b - a) * share; };
        colour[i] = static_cast<int>(mix(mix(corners[0][i], corners[1][i], place.fractionX),
                                         mix(corners[2][i], corners[3][i], place.fractionX),
                                         place.fractionY));
    }
    return colour;
}

// Faces without a texture are white.
std::array<int, 4> SampleTexture(const TracedScene& traced, int texture, Vec2 map) {
    const SceneTextureSlot* slot = PictureSlot(traced.textures, texture);
    if (slot == nullptr) {
        return texture == noTexture ? std::array{255, 255, 255, 255} : std::array{0, 0, 0, 0};
    }
    return SamplePicture(*slot->picture.Held(), map);
}

// ---- Surfaces

struct SeenSurface {
    const TracedFace& face;
    const TracedBody& body;
    Vec2 map;
    Vec3 normal; // turned to the side that is seen
};

SeenSurface SurfaceAt(const TracedScene& traced, const TracedHit& hit, const Vec3& direction,
                      bool isSmooth) {
    const TracedFace& face = traced.faces[hit.face];
    const TracedBody& body = traced.bodies[face.body];
    const std::array<float, 3> shares = CornerShares(traced, face, hit.point);
    Vec3 normal;
    if (isSmooth) {
        for (int i = 0; i < 3; i++) {
            normal += traced.vertices[face.corners[i]].normal * shares[i];
        }
        Vec3Normalize(normal);
    }
    if (!(Vec3LengthSquared(normal) > 0)) {
        normal = NormalOfFace(traced, face);
    }
    const bool showsBack =
        body.isLeaf ? Vec3Dot(NormalOfFace(traced, face), direction) > 0 : body.isTurned;
    return {face, body, MapAt(traced, face, shares), showsBack ? -normal : normal};
}

SeenSurface SurfaceAt(const TracedScene& traced, const TracedHit& hit, const Vec3& direction) {
    return SurfaceAt(traced, hit, direction, traced.bodies[traced.faces[hit.face].body].isSmooth);
}

// The normal of the height map, which stands on the surface's own.
Vec3 TiltedBy(const Vec3& relief, const Vec3& normal) {
    Mat4 basis;
    Mat4OrientZAlong(basis, {}, normal);
    const Vec3 tilted = Transformed(relief, basis);
    // Straight up and down there is no such basis.
    return std::isfinite(tilted.x + tilted.y + tilted.z) ? tilted : normal;
}

const SceneTextureSlot* HeightsOf(const TracedScene& traced, const SeenSurface& surface) {
    const int own = surface.body.bumpTexture;
    return PictureSlot(traced.bumps, own >= 0 ? own : surface.face.texture);
}

Vec3 WithRelief(const TracedScene& traced, const SeenSurface& surface) {
    constexpr float steepness = 16;
    const SceneTextureSlot* slot = HeightsOf(traced, surface);
    if (slot == nullptr) {
        return surface.normal;
    }
    const ImageBuffer& heights = *slot->picture.Held();
    const TexelPlace place = PlaceOn(heights, surface.map);
    const auto height = [&](int right, int down) {
        return static_cast<float>(
            heights.pixels[size_t{1} * Wrapped(place.y + down, heights.height) * heights.width +
                           Wrapped(place.x + right, heights.width)]);
    };
    Vec3 relief = {height(-1, 0) - height(1, 0), height(0, -1) - height(0, 1), steepness};
    Vec3Normalize(relief);
    return TiltedBy(relief, surface.normal);
}

// ---- Light

Vec3 Reflected(const Vec3& direction, const Vec3& normal) {
    Vec3 reflected = direction - normal * (2 * Vec3Dot(normal, direction));
    Vec3Normalize(reflected);
    return reflected;
}

struct Lighting {
    Vec3 diffuse;
    float highlight = 0;
};

void AddDaylight(const TracedScene& traced, const TracedHit& hit, int body, bool hasShadows,
                 const Vec3& normal, Lighting& lighting) {
    const float amount = -Vec3Dot(normal, traced.daylightDirection);
    if (amount <= 0) {
        return;
    }
    Vec3 toSun = -traced.daylightDirection;
    Vec3Normalize(toSun);
    const Vec3 surface = hit.point + toSun * surfaceOffset;
    if (!hasShadows ||
        !IsSegmentBlocked(traced, surface + toSun * traced.shadowLength, surface, body)) {
        lighting.diffuse += traced.daylightColour * amount;
    }
}

void AddLamp(const TracedScene& traced, const DeviceLight& lamp, const TracedHit& hit, int body,
             const Vec3& normal, const Vec3& view, Lighting& lighting) {
    Vec3 toLamp = lamp.position - hit.point;
    const float distance = Vec3NormalizeReturnLength(toLamp);
    const float cosine = Vec3Dot(toLamp, normal);
    const float scale = distance * lamp.attenuation;
    if (!(scale > 0) || distance > lamp.range) {
        return;
    }
    const float highlight = -Vec3Dot(Reflected(-toLamp, normal), view);
    if ((cosine <= 0 && highlight <= 0) ||
        (lamp.shadowSetting != 0 &&
         IsSegmentBlocked(traced, lamp.position, hit.point + toLamp * surfaceOffset, body))) {
        return;
    }
    lighting.diffuse += lamp.color * (std::max(cosine, 0.0f) / scale);
    // Only where the lamp shines on the surface.
    if (cosine > 0 && highlight > 0) {
        const float squared = highlight * highlight;
        lighting.highlight += squared * squared * squared * squared;
    }
}

Lighting LightOn(const TracedScene& traced, const TracedHit& hit, const SeenSurface& surface,
                 const Vec3& view) {
    Lighting lighting = {.diffuse = traced.ambient};
    const Vec3 normal = WithRelief(traced, surface);
    const int body = surface.face.body;
    if (!surface.body.hasRoom) {
        AddDaylight(traced, hit, body, false, normal, lighting);
        return lighting;
    }
    for (const int light : surface.body.lights) {
        if (light == daylightNumber) {
            AddDaylight(traced, hit, body, true, normal, lighting);
        } else if (light >= 0 && light < std::ssize(traced.lights)) {
            AddLamp(traced, traced.lights[light], hit, body, normal, view, lighting);
        }
    }
    return lighting;
}

// What a round, shiny object shows of its second texture.
std::array<int, 4> SampleEnvironmentMap(const TracedScene& traced, const TracedRay& ray,
                                        const SeenSurface& surface) {
    constexpr float share = 0.15f; // of the picture, to each side of its middle
    Vec3 middle;
    for (const int corner : surface.face.corners) {
        middle += traced.vertices[corner].position * (1.0f / 3);
    }
    Vec3 toFace = middle - ray.from;
    Vec3Normalize(toFace);
    Vec3 mirrored = -(toFace + surface.normal * 2);
    Vec3Normalize(mirrored);
    Mat4 look;
    Mat4LookAlong(look, {}, -toFace, 0);
    const Vec3 seen = Transformed(mirrored, look);
    return SampleTexture(traced, surface.face.texture2,
                         {seen.x * share + 0.5f, seen.y * share + 0.5f});
}

} // namespace

TracedColour EnvironmentColorForDirection(const TracedScene& traced, const Vec3& direction) {
    constexpr float pi = std::numbers::pi_v<float>;
    const ImageBuffer& picture = *traced.environment;
    const float length = Vec3Length(direction);
    if (picture.pixels.empty() || !(length > 0)) {
        return {};
    }
    const float around = std::atan2(direction.z, -direction.x) / (2 * pi);
    const float down = std::asin(std::clamp(direction.y / length, -1.0f, 1.0f)) / pi + 0.5f;
    const auto [r, g, b, a] = SamplePicture(picture, {around, std::min(down, 0.999f)});
    return {r, g, b};
}

TracedColour TraceRay(const TracedScene& traced, const TracedRay& ray) {
    const std::optional<TracedHit> hit = FindClosestHit(traced, ray.from, ray.to);
    Vec3 direction = ray.to - ray.from;
    Vec3Normalize(direction);
    if (!hit) {
        return ray.isReflected ? TracedColour() : EnvironmentColorForDirection(traced, direction);
    }
    const SeenSurface surface = SurfaceAt(traced, *hit, direction);
    std::array<int, 4> texture = SampleTexture(traced, surface.face.texture, surface.map);
    if (surface.body.envMapped) {
        const std::array<int, 4> mirrored = SampleEnvironmentMap(traced, ray, surface);
        for (int i = 0; i < 3; i++) {
            texture[i] = std::min(texture[i] + mirrored[i], 255);
        }
    }
    const Lighting lighting = LightOn(traced, *hit, surface, ray.view);
    const float levels[] = {lighting.diffuse.x, lighting.diffuse.y, lighting.diffuse.z};
    TracedColour colour;
    for (int i = 0; i < 3; i++) {
        const float lit = std::clamp(levels[i], 0.0f, 1.0f) * static_cast<float>(texture[i]);
        const float shine = static_cast<float>(texture[i] + 255) * lighting.highlight * 0.1f;
        colour[i] = static_cast<int>(std::min(std::floor(lit) + shine, 1e6f));
    }
    if (ray.isReflected || !surface.face.reflects || !surface.body.reflects) {
        return colour;
    }
    const float reach = Vec3Length(ray.to - ray.from);
    const Vec3 mirrored = Reflected(direction, surface.normal);
    const Vec3 start = hit->point + mirrored * surfaceOffset;
    const TracedColour seen = TraceRay(traced, {start, start + mirrored * reach, ray.view, true});
    const float share = static_cast<float>(texture[3]) / 255;
    for (int i = 0; i < 3; i++) {
        colour[i] = static_cast<int>(static_cast<float>(colour[i]) * share +
                                     static_cast<float>(seen[i]) * (1 - share));
    }
    return colour;
}

TracedColour TraceColorRay(const TracedScene& traced, const TracedRay& ray) {
    Vec3 direction = ray.to - ray.from;
    Vec3Normalize(direction);
    const std::optional<TracedHit> hit = FindClosestHit(traced, ray.from, ray.to);
    if (!hit) {
        return EnvironmentColorForDirection(traced, direction);
    }
    const SeenSurface surface = SurfaceAt(traced, *hit, direction);
    const std::array<int, 4> texture = SampleTexture(traced, surface.face.texture, surface.map);
    return {texture[0], texture[1], texture[2]};
}

TracedMapping TraceMappingRay(const TracedScene& traced, const TracedRay& ray) {
    const std::optional<TracedHit> hit = FindClosestHit(traced, ray.from, ray.to);
    if (!hit) {
        return {};
    }
    const TracedFace& face = traced.faces[hit->face];
    return {MapAt(traced, face, CornerShares(traced, face, hit->point)), face.texture};
}

Vec3 TraceNormalRay(const TracedScene& traced, const TracedRay& ray) {
    const std::optional<TracedHit> hit = FindClosestHit(traced, ray.from, ray.to);
    if (!hit) {
        return {0, 0, 1};
    }
    const TracedBody& body = traced.bodies[traced.faces[hit->face].body];
    const SeenSurface surface =
        SurfaceAt(traced, *hit, ray.to - ray.from, body.isSmooth && !body.isStill);
    const SceneTextureSlot* slot = HeightsOf(traced, surface);
    if (slot == nullptr) {
        return surface.normal;
    }
    // The slope between the means of four heights on each side.
    constexpr float steepness = 45;
    const ImageBuffer& heights = *slot->picture.Held();
    const TexelPlace place = PlaceOn(heights, surface.map);
    const auto square = [&](int right, int down) {
        int sum = 0;
        for (const auto& [x, y] : {std::pair(0, 0), {1, 0}, {0, 1}, {1, 1}}) {
            sum += heights.pixels[size_t{1} * Wrapped(place.y + down + y, heights.height) *
                                      heights.width +
                                  Wrapped(place.x + right + x, heights.width)];
        }
        return sum;
    };
    const int slopeX = (square(1, 0) - square(-1, 0)) / 4;
    const int slopeY = (square(0, 1) - square(0, -1)) / 4;
    Vec3 relief = {static_cast<float>(-slopeX), static_cast<float>(-slopeY), steepness};
    Vec3Normalize(relief);
    return TiltedBy(relief, surface.normal);
}
