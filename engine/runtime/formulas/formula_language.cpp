#include "engine/runtime/formulas/formula_language.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <vector>

#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "engine/script/call.h"
#include "platform/basics/convert.h"
#include "platform/basics/random.h"

namespace {

constexpr float pi = 3.1415927f;

thread_local const FormulaSubjects* subjectsInUse = nullptr;

const FormulaSubjects& Subjects() {
    static constexpr FormulaSubjects none;
    return subjectsInUse != nullptr ? *subjectsInUse : none;
}

float Truncated(float value) {
    return static_cast<float>(TruncateToInt(value));
}

// 0 and negative whole numbers become 1.
float WrapToUnit(float value) {
    return value > 0 ? value - std::trunc(value) : value + 1 - std::trunc(value);
}

// ---- Comparisons and waves

float Sup(ScriptCall& call) {
    return call.Float(0) > call.Float(1) ? 1.0f : 0.0f;
}
float Inf(ScriptCall& call) {
    return call.Float(0) < call.Float(1) ? 1.0f : 0.0f;
}
float Interval(ScriptCall& call) {
    return call.Float(1) < call.Float(0) && call.Float(0) < call.Float(2) ? 1.0f : 0.0f;
}
float Dirac(ScriptCall& call) {
    return std::abs(call.Float(0) - call.Float(1)) < call.Float(2) * 0.5f ? 1.0f : 0.0f;
}
float Clamp(ScriptCall& call) {
    return std::min(std::max(call.Float(1), call.Float(0)), call.Float(2));
}
float Saturate(ScriptCall& call) {
    return std::min(call.Float(0), call.Float(1));
}
float PartOf(float value) {
    return std::abs(value - std::trunc(value));
}
float Square(ScriptCall& call) {
    return PartOf(call.Float(0)) < 0.5f ? 1.0f : 0.0f;
}
float Triangular(ScriptCall& call) {
    const float part = PartOf(call.Float(0));
    return part < 0.5f ? 2 * part : 1 - 2 * (part - 0.5f);
}

// ---- Numbers

template <float (*function)(float)>
float Of(ScriptCall& call) {
    return function(call.Float(0));
}
float Inverse(float value) {
    return 1 / value;
}
float Absolute(float value) {
    return value > 0 ? value : -value;
}
// The product of the numbers below the value.
float Factorial(float value) {
    constexpr int largest = 40; // the product is infinite from there on
    float product = 1;
    for (int i = 2; i < std::min(TruncateToInt(value), largest); i++) {
        product *= static_cast<float>(i);
    }
    return product;
}
float Power(ScriptCall& call) {
    return static_cast<float>(std::exp(static_cast<double>(call.Float(1)) *
                                       std::log(static_cast<double>(call.Float(0)))));
}
float Modulo(ScriptCall& call) {
    const float value = call.Float(0), divisor = call.Float(1);
    return divisor == 0 ? 0 : value - Truncated(Truncated(value / divisor) * divisor);
}
int32_t Random(ScriptCall& call) {
    thread_local RandomGenerator random;
    return call.Int(0) > 0 ? NextRandom(random) % call.Int(0) : 0;
}

// ---- Pictures

int32_t Rgb(ScriptCall& call) {
    return static_cast<int32_t>(static_cast<uint32_t>(call.Int(0)) * 65536 +
                                static_cast<uint32_t>(call.Int(1)) * 256 +
                                static_cast<uint32_t>(call.Int(2)));
}

int32_t SetAlpha(ScriptCall& call) {
    if (Subjects().alpha != nullptr) {
        *Subjects().alpha = call.Int(0);
    }
    return 0;
}

// One channel of a picture, or of a part of its rows.
struct ChannelBytes {
    const uint8_t* first;
    size_t step; // from pixel to pixel
    int width, height;
};

int SampleBytes(const ChannelBytes& bytes, float x, float y) {
    const float column = static_cast<float>(bytes.width) * WrapToUnit(x);
    const float row = static_cast<float>(bytes.height) * WrapToUnit(y);
    if (!std::isfinite(column) || !std::isfinite(row)) {
        return 0;
    }
    const int left = TruncateToInt(column) % bytes.width;
    const int top = TruncateToInt(row) % bytes.height;
    const int right = std::min(left + 1, bytes.width - 1);
    const int bottom = std::min(top + 1, bytes.height - 1);
    const auto at = [&](int i, int j) {
        return static_cast<int>(bytes.first[bytes.step * (size_t{1} * j * bytes.width + i)]);
    };
    const auto blend = [](int a, int b, float part) {
        return TruncateToInt(static_cast<float>(b - a) * part + static_cast<float>(a));
    };
    const float across = column - std::trunc(column);
    return blend(blend(at(left, top), at(right, top), across),
                 blend(at(left, bottom), at(right, bottom), across), row - std::trunc(row));
}

int Sample(const ImageBuffer* picture, float x, float y, int channel) {
    return picture != nullptr ? SampleChannel(*picture, x, y, channel) : 0;
}

const ImageBuffer* SlotPicture(int slot, bool isBump) {
    SlotPictures* pictures = Subjects().pictures;
    return pictures == nullptr ? nullptr : isBump ? &pictures->Heights(slot) : &(*pictures)[slot];
}

int32_t Bump(ScriptCall& call) {
    return Sample(Subjects().bump, call.Float(0), call.Float(1), 0);
}
int32_t BumpOfSlot(ScriptCall& call) {
    return Sample(SlotPicture(call.Int(0), true), call.Float(1), call.Float(2), 0);
}
template <int channel>
int32_t Texture(ScriptCall& call) {
    return Sample(Subjects().texture, call.Float(0), call.Float(1), channel);
}
template <int channel>
int32_t TextureOfSlot(ScriptCall& call) {
    return Sample(SlotPicture(call.Int(0), false), call.Float(1), call.Float(2), channel);
}

// A picture as high as the square of its width holds as many slices of a cube.
template <int channel>
int32_t Volume(ScriptCall& call) {
    const ImageBuffer* picture = SlotPicture(call.Int(0), false);
    if (picture == nullptr || picture->pixels.empty()) {
        return 0;
    }
    const int side = picture->width;
    if (int64_t{side} * side != picture->height) {
        return 255;
    }
    const auto sampleSlice = [&](int slice) {
        const uint8_t* first = &picture->pixels[size_t{4} * side * side * slice];
        return SampleBytes({first + channel, 4, side, side}, call.Float(1), call.Float(2));
    };
    const float depth = static_cast<float>(side) * WrapToUnit(call.Float(3));
    if (!std::isfinite(depth)) {
        return 0;
    }
    const int slice = TruncateToInt(depth) % side;
    const int first = sampleSlice(slice);
    const int second = slice + 1 < side ? sampleSlice(slice + 1) : first;
    return TruncateToInt(static_cast<float>(second - first) * (depth - std::trunc(depth)) +
                         static_cast<float>(first));
}

// ---- Objects

Vec3 PointOf(const ScriptCall& call) {
    return {call.Float(0), call.Float(1), call.Float(2)};
}

// -1: any.
bool IsInside(const Vec3& point, bool added, int number) {
    const SceneObjects* scene = Subjects().objects;
    if (scene == nullptr) {
        return false;
    }
    const int count = added ? AddedObjectCount(*scene) : WorldObjectCount(*scene);
    for (int i = 0; i < count; i++) {
        if (number != -1 && number != i) {
            continue;
        }
        const Vec3 place = added ? PointAtSource(*scene, i, point) : point;
        const Object3D& mesh = MeshOf(*scene, {added, i});
        if (IsPointInsideObject(mesh, place, !added && mesh.status == roomStatus)) {
            return true;
        }
    }
    return false;
}

float Added(ScriptCall& call) {
    return IsInside(PointOf(call), true, call.Int(3)) ? 1.0f : 0.0f;
}
float World(ScriptCall& call) {
    return IsInside(PointOf(call), false, call.Int(3)) ? 1.0f : 0.0f;
}
float Scene(ScriptCall& call) {
    const Vec3 point = PointOf(call);
    return IsInside(point, false, -1) || IsInside(point, true, -1) ? 1.0f : 0.0f;
}

constexpr ScriptNameEntry constants[] = {{"PI", ScriptKind::Float, pi}};

constexpr ScriptApiEntry functions[] = {
    {"int rand(int n)", Random},
    {"float sup(float f,float s)", Sup},
    {"float inf(float f,float s)", Inf},
    {"float interval(float f,float a,float b)", Interval},
    {"float tanh(float f)", Of<std::tanh>},
    {"float sinh(float f)", Of<std::sinh>},
    {"float cosh(float f)", Of<std::cosh>},
    {"int bump(float x,float y)", Bump},
    {"int bumpnt(int nt,float x,float y)", BumpOfSlot},
    {"int textureR(float x,float y)", Texture<0>},
    {"int textureG(float x,float y)", Texture<1>},
    {"int textureB(float x,float y)", Texture<2>},
    {"int textureA(float x,float y)", Texture<3>},
    {"int textureRnt(int nt,float x,float y)", TextureOfSlot<0>},
    {"int textureGnt(int nt,float x,float y)", TextureOfSlot<1>},
    {"int textureBnt(int nt,float x,float y)", TextureOfSlot<2>},
    {"int textureAnt(int nt,float x,float y)", TextureOfSlot<3>},
    {"int texture3DR(int nt,float x,float y,float z)", Volume<0>},
    {"int texture3DG(int nt,float x,float y,float z)", Volume<1>},
    {"int texture3DB(int nt,float x,float y,float z)", Volume<2>},
    {"int texture3DA(int nt,float x,float y,float z)", Volume<3>},
    {"int rgb(int r,int g,int b)", Rgb},
    {"int setAlpha(int a)", SetAlpha},
    {"float clamp(float f,float a,float b)", Clamp},
    {"float mod(float f,float m)", Modulo},
    {"float fact(float f)", Of<Factorial>},
    {"float exp(float f)", Of<std::exp>},
    {"float log(float f)", Of<std::log>},
    {"float abs(float f)", Of<Absolute>},
    {"float floor(float f)", Of<std::trunc>},
    {"float fract(float f)", Of<WrapToUnit>},
    {"float pow(float f,float e)", Power},
    {"float inv(float f)", Of<Inverse>},
    {"float sat(float f,float s)", Saturate},
    {"float square(float f)", Square},
    {"float triangular(float f)", Triangular},
    {"float Added(float x,float y,float z,int n)", Added},
    {"float Scene(float x,float y,float z)", Scene},
    {"float World(float x,float y,float z,int n)", World},
    {"float dirac(float f,float offset,float len)", Dirac},
};

} // namespace

AuxiliaryLanguage& FormulaLanguage() {
    static AuxiliaryLanguage language(constants, functions);
    return language;
}

std::vector<std::string_view> FormulaSignatures() {
    std::vector<std::string_view> signatures;
    for (const ScriptApiEntry& function : functions) {
        signatures.push_back(function.signature);
    }
    return signatures;
}

ScriptFloatHandler FormulaFunction(std::string_view name) {
    const ScriptApi& api = FormulaLanguage().api;
    const auto found = api.functionIndices.find(name);
    assert(found != api.functionIndices.end() && api.functions[found->second].floatHandler);
    return api.functions[found->second].floatHandler;
}

UseFormulaSubjects::UseFormulaSubjects(const FormulaSubjects& subjects) : outer(subjectsInUse) {
    subjectsInUse = &subjects;
}

UseFormulaSubjects::~UseFormulaSubjects() {
    subjectsInUse = outer;
}

bool IsPointInsideObject(const Object3D& object, const Vec3& point, bool isReversed) {
    constexpr float farAway = 1e6f;
    struct Crossing {
        float place;
        bool isEntry;
    };
    for (const Vec3& axis : {Vec3{1, 0, 0}, Vec3{0, 1, 0}, Vec3{0, 0, 1}}) {
        std::vector<Crossing> crossings;
        for (const bool isForward : {false, true}) {
            // From the point in both ways: its own distances are the most exact.
            const Vec3 way = axis * (isForward ? farAway : -farAway);
            for (const FaceMeeting& hit :
                 FindFacesOnProbe(object, MakeFaceProbe(point, point + way))) {
                const float along = Vec3Dot(object.faces[hit.face].calcNormal, axis);
                crossings.push_back(
                    {isForward ? hit.distance : -hit.distance, (along < 0) != isReversed});
            }
        }
        std::ranges::sort(crossings, {}, &Crossing::place);
        // Of several entries in a row the first counts, and of several exits the last.
        std::vector<Crossing> sides;
        for (const Crossing& crossing : crossings) {
            if (sides.empty() || sides.back().isEntry != crossing.isEntry) {
                sides.push_back(crossing);
            } else if (!crossing.isEntry) {
                sides.back() = crossing;
            }
        }
        // The inside lies between each two, whichever way the faces look.
        for (size_t i = 0; i + 1 < sides.size(); i += 2) {
            if (sides[i].place < 0 && sides[i + 1].place > 0) {
                return true;
            }
        }
    }
    return false;
}

int SampleChannel(const ImageBuffer& picture, float x, float y, int channel) {
    if (picture.pixels.empty()) {
        return 0;
    }
    const ChannelBytes bytes = {&picture.pixels[picture.grey ? 0 : channel],
                                picture.grey ? size_t{1} : size_t{4}, picture.width,
                                picture.height};
    return SampleBytes(bytes, x, y);
}

std::unique_ptr<SceneRecord> CopyFormulaObjects(SceneRecord& scene, std::string_view formulas) {
    const auto mentions = [&](std::string_view name) {
        return formulas.find(name) != formulas.npos;
    };
    if (!mentions("Scene") && !mentions("World") && !mentions("Added")) {
        return nullptr;
    }
    auto copy = std::make_unique<SceneRecord>();
    const auto placed = [](const Object3D& mesh) {
        auto own = DuplicateObject3D(mesh);
        EnsureObjectLoaded(*own); // the object itself may sleep on
        TransformObjectVertices(*own);
        return own;
    };
    for (const auto& mesh : scene.worldObjects) {
        AddWorldObject(*copy, placed(*mesh));
    }
    for (const auto& mesh : scene.addedObjects) {
        AddAddedObject(*copy, placed(*mesh));
    }
    return copy;
}
