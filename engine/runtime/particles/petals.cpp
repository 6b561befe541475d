#include "engine/runtime/particles/petals.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "platform/basics/convert.h"

namespace {

constexpr float pi = std::numbers::pi_v<float>;
constexpr float usualLife = 200;
constexpr float lengthOfTime = 0.035f; // what a speed of 1 moves in a 60th of a second
constexpr float gravity = 9.81f;

// ---- The kinds

enum class WhenFull : uint8_t { ReplaceShortest, ReplaceShortestOfLapse, ReplaceAny, Refuse };
enum class Motion : uint8_t { Rest, Pulse, Fly };

struct KindRules {
    WhenFull whenFull = WhenFull::ReplaceShortest;
    Motion motion = Motion::Fly;
    bool hasOwnRadius = false;
    float radius = 0;     // if not 0: of all of them
    bool cools = false;   // to a dark red
    bool anyLife = false; // they begin somewhere in their life
    float fall = 0;       // added to the speed downwards
};

constexpr std::array<KindRules, 16> MakeKindRules() {
    std::array<KindRules, 16> rules;
    const auto of = [&](PetalKind kind) -> KindRules& { return rules[static_cast<size_t>(kind)]; };
    using enum PetalKind;
    for (const PetalKind kind : {Particule, ParticuleBlend, ParticuleRandom}) {
        of(kind) = {.cools = true, .fall = gravity};
    }
    of(Fire) = {.radius = 4, .cools = true, .fall = -0.1f};
    for (const PetalKind kind : {FireLapse, FireBlend, FireChaos}) {
        of(kind) = {.whenFull = WhenFull::ReplaceShortestOfLapse, .cools = true, .fall = -0.1f};
    }
    for (const PetalKind kind : {Fixed, FixedBlend}) {
        of(kind) = {.motion = Motion::Rest, .hasOwnRadius = true};
    }
    of(Impostor) = {.whenFull = WhenFull::Refuse, .motion = Motion::Rest, .radius = 1.7f};
    of(Cloud) = {.whenFull = WhenFull::Refuse, .motion = Motion::Rest, .hasOwnRadius = true};
    for (const PetalKind kind : {Groove, GrooveRand, GrooveGravity, GrooveLapse}) {
        of(kind) = {.whenFull = WhenFull::ReplaceAny,
                    .motion = Motion::Pulse,
                    .hasOwnRadius = true,
                    .anyLife = kind == GrooveRand || kind == GrooveGravity};
    }
    return rules;
}
constexpr std::array<KindRules, 16> kindRules = MakeKindRules();

const KindRules& RulesOf(PetalKind kind) {
    return kindRules[static_cast<size_t>(kind)];
}

// ---- Room in full systems

bool IsFull(const PetalSystem& system) {
    return std::ssize(system.petals) >= std::min(system.capacity, maximumPetals);
}

// No value: any.
std::optional<float> LapseOfReplaced(const NewPetal& petal) {
    const bool isSame = RulesOf(petal.kind).whenFull == WhenFull::ReplaceShortestOfLapse;
    return isSame ? std::optional(petal.lapse) : std::nullopt;
}

// The top of the heap is the first of those with the least life.
auto LivesLonger(const PetalSystem& system) {
    return [&petals = system.petals](int a, int b) {
        return petals[a].life != petals[b].life ? petals[a].life > petals[b].life : a > b;
    };
}

bool MayMakeRoom(const Petal& petal, const std::optional<float>& lapse) {
    constexpr float longestLife = 10000, sameLapse = 0.1f;
    return petal.life < longestLife && (!lapse || std::abs(petal.lapse - *lapse) < sameLapse);
}

void EnsureRoomIsKnown(PetalSystem& system, const std::optional<float>& lapse) {
    PetalRoom& room = system.room;
    if (room.isKnown && room.lapse == lapse) {
        return;
    }
    room.isKnown = true;
    room.lapse = lapse;
    room.shortest.clear();
    for (int i = 0; i < std::ssize(system.petals); i++) {
        if (MayMakeRoom(system.petals[i], lapse)) {
            room.shortest.push_back(i);
        }
    }
    std::ranges::make_heap(room.shortest, LivesLonger(system));
}

void ReplaceShortest(PetalSystem& system, const Petal& petal, const std::optional<float>& lapse) {
    EnsureRoomIsKnown(system, lapse);
    std::vector<int>& heap = system.room.shortest;
    if (heap.empty()) {
        return;
    }
    std::ranges::pop_heap(heap, LivesLonger(system));
    system.petals[heap.back()] = petal;
    if (MayMakeRoom(petal, lapse)) {
        std::ranges::push_heap(heap, LivesLonger(system));
    } else {
        heap.pop_back();
    }
}

// ---- Motion

float TurbulenceField(const Vec3& point) {
    const Vec3 p = point * 0.5f;
    const float s = p.x * p.y * p.z;
    const auto wave = [s](float along, float a, float b) {
        return 0.05f * std::cos(std::cos(1.5f * pi * along) + s + a * a + b * b);
    };
    const float x = wave(p.y, p.x, p.z), y = wave(p.x, p.y, p.z), z = wave(p.z, p.x, p.y);
    return std::exp(-0.2f * (x * x + y * y + z * z));
}

// Away from where the field is strongest nearby.
Vec3 ProbeTurbulence(RandomGenerator& random, const Vec3& position) {
    const float start = static_cast<float>(NextRandom(random) % 512) * 2 * pi / 512;
    Vec3 strongest;
    float highest = 0;
    for (const float latitude : {-pi / 2, 0.0f, pi / 2}) {
        for (int quarter = 0; quarter < 4; quarter++) {
            const float heading = start + static_cast<float>(quarter) * pi / 2;
            const Vec3 direction = {std::cos(latitude) * std::cos(heading),
                                    std::cos(latitude) * std::sin(heading), std::sin(latitude)};
            const float value = TurbulenceField(position + direction * 0.1f);
            if (value > highest) {
                highest = value;
                strongest = direction;
            }
        }
    }
    return strongest * -0.15f;
}

void FadePetal(Petal& petal, float time) {
    petal.alpha = std::clamp(petal.alpha + petal.alphaStep * time, 0.0f, 1.0f);
}

// How far a petal goes while this pull, of a 60th of a second, changes its velocity. Long and short
// steps end at the same places as those of a 60th, in which the change comes first, or last.
Vec3 Accelerate(Vec3& velocity, const Vec3& pull, float time, bool comesFirst = true) {
    const Vec3 start = velocity;
    velocity += pull * time;
    return (start + pull * (0.5f * (comesFirst ? time + 1 : time - 1))) * (lengthOfTime * time);
}

// Grooves: they pulse in the place where they are. All pulses begin anew together, since small
// steps get lost in large numbers.
void PulsePetal(Petal& petal, int index, float time, RandomGenerator& random) {
    const auto number = static_cast<float>(index);
    const auto pulse = [&](float speed, float shift, float depth) {
        return (FastSin(petal.phase * speed + shift * number) * depth + 1 - depth) * petal.baseSize;
    };
    const bool isThrown = petal.kind == PetalKind::GrooveGravity;
    constexpr float wholePulses = 8 * 7 * 5;
    petal.phase =
        std::fmod(petal.phase + (isThrown ? petal.rate * 0.05f : 0.01f) * time, wholePulses);
    petal.size = pulse(pi / 4, 0.77f, petal.pulsesDeeply ? 0.7f : 0.2f);
    if (petal.kind == PetalKind::GrooveLapse) {
        petal.offset = {petal.size, pulse(pi / 7, 0.37f, 0.2f), pulse(pi / 5, 0.17f, 0.2f)};
    } else if (petal.kind == PetalKind::GrooveRand) {
        petal.life -= 0.25f * time;
        if (petal.life < 0) {
            const auto share = [&] { return static_cast<float>(NextRandom(random) % 100) * 0.01f; };
            petal.life += usualLife;
            petal.offset.x = share();
            petal.offset.y = share();
            petal.offset.z = share();
        }
    } else if (isThrown) {
        petal.life -= time * petal.rate;
        if (petal.life < 0) {
            petal.life += usualLife;
            petal.offset = {};
            petal.velocity = petal.origin;
        }
        petal.offset += Accelerate(petal.velocity, {0, lengthOfTime * gravity, 0}, time, false);
    }
    FadePetal(petal, time);
}

float ShareOfLife(const Petal& petal) {
    return petal.lapse != 0 ? 1 - petal.life / (usualLife * petal.lapse) : 1;
}

// Long steps are taken in parts of a 60th of a second, since each part changes the whirl.
void WhirlPetal(Petal& petal, float time, RandomGenerator& random) {
    constexpr int mostParts = 10;
    const int parts = TruncateToRange(std::ceil(time), 1, mostParts);
    const float part = time / static_cast<float>(parts), life = petal.life;
    for (int i = 0; i < parts; i++) {
        petal.velocity = ProbeTurbulence(random, petal.position);
        Vec3 outwards = petal.position - petal.origin;
        Vec3Normalize(outwards);
        petal.velocity.x += 0.1f * outwards.x;
        petal.velocity.z += 0.1f * outwards.z;
        petal.velocity.y -= 20 * lengthOfTime * ShareOfLife(petal) * petal.lapse;
        petal.position += petal.velocity * (0.5f * part);
        petal.life -= part;
    }
    petal.life = life; // UpdatePetals counts it
}

void FlyPetal(Petal& petal, const PetalSystem& system, float time, RandomGenerator& random) {
    const float phase = ShareOfLife(petal);
    if (petal.kind == PetalKind::FireChaos) {
        WhirlPetal(petal, time, random);
    } else {
        const Vec3 pull = system.force + Vec3{0, RulesOf(petal.kind).fall, 0};
        petal.position += Accelerate(petal.velocity, pull * lengthOfTime, time);
    }
    if (petal.kind == PetalKind::ParticuleRandom) {
        const auto shake = [&] {
            return static_cast<float>(NextRandom(random) % 200 - 100) * petal.rate * 0.01f *
                   std::sqrt(std::abs(time));
        };
        petal.position.x += shake();
        petal.position.z += shake();
    }
    petal.colour = petal.startColour + (petal.endColour - petal.startColour) * phase;
    petal.size = petal.baseSize * 0.25f * (1 - phase);
    petal.phase = phase;
}

void AnimatePetal(Petal& petal, const PetalStep& step) {
    petal.phase = ShareOfLife(petal);
    petal.colour = petal.startColour + (petal.endColour - petal.startColour) * petal.phase;
    petal.size = petal.baseSize * 0.25f * (1 - petal.phase);
    const float size =
        step.animation(petal.position, petal.velocity, petal.colour, petal.startColour,
                       petal.endColour, petal.phase, lengthOfTime * step.time);
    petal.size = size > 0 ? size : petal.size;
}

bool IsOver(const PetalSystem& system, const Petal& petal) {
    return !(petal.life > 0 && petal.position.y >= system.minimumY &&
             petal.position.y <= system.maximumY);
}

void RemovePetal(PetalSystem& system, int index) {
    system.petals[index] = system.petals.back();
    system.petals.pop_back();
}

} // namespace

void ResetPetals(PetalSystem& system) {
    const PetalSystem fresh;
    system.isActive = true;
    system.isCloud = false;
    system.radius = fresh.radius;
    system.localCentre = system.force = {};
    system.minimumY = fresh.minimumY;
    system.petals.clear();
    system.room.isKnown = false;
}

bool HasNoRoom(PetalSystem& system, const NewPetal& added) {
    const KindRules& rules = RulesOf(added.kind);
    if (!IsFull(system) || rules.whenFull == WhenFull::ReplaceAny) {
        return false;
    }
    if (rules.whenFull == WhenFull::Refuse) {
        return true;
    }
    EnsureRoomIsKnown(system, LapseOfReplaced(added));
    const std::vector<int>& heap = system.room.shortest;
    return heap.empty() || system.petals[heap.front()].life >= usualLife * added.lapse;
}

void EmitPetal(PetalSystem& system, const NewPetal& added) {
    const KindRules& rules = RulesOf(added.kind);
    const bool isFull = IsFull(system);
    if (isFull && (rules.whenFull == WhenFull::Refuse || system.petals.empty())) {
        return;
    }
    const auto below = [&](int limit) { return NextRandom(system.random) % limit; };

    Petal petal = {.position = added.position,
                   .velocity = added.velocity,
                   .previous = added.position,
                   .older = added.position,
                   .colour = added.colour,
                   .startColour = added.colour,
                   .endColour = added.colour,
                   .alpha = system.petalAlpha,
                   .alphaStep = system.petalAlphaStep,
                   .lapse = added.lapse,
                   .origin = system.localCentre,
                   .rate = added.jitter,
                   .texture = added.texture,
                   .kind = added.kind,
                   .pulsesDeeply = added.pulsesDeeply,
                   .isUpright = rules.whenFull != WhenFull::Refuse};
    petal.baseSize = rules.radius != 0    ? rules.radius
                     : rules.hasOwnRadius ? added.radius
                                          : system.radius;
    petal.size = 0.4f * petal.baseSize;
    petal.life = rules.anyLife ? static_cast<float>(below(static_cast<int>(usualLife)))
                               : usualLife * added.lapse;
    if (rules.cools) {
        petal.endColour = {0.4f * added.colour.x, 0.1f * added.colour.y, 0.05f * added.colour.z};
    }
    if (added.kind == PetalKind::GrooveGravity) {
        petal.origin = added.velocity;
        petal.rate = Vec3Length(added.velocity);
    }

    if (!isFull) {
        system.petals.push_back(petal);
        system.room.isKnown = false;
    } else if (rules.whenFull == WhenFull::ReplaceAny) {
        system.petals[below(static_cast<int>(system.petals.size()))] = petal;
        system.room.isKnown = false;
    } else {
        ReplaceShortest(system, petal, LapseOfReplaced(added));
    }
}

void UpdatePetals(PetalSystem& system, const PetalStep& step) {
    system.room.isKnown = false;
    // The animation may add petals or take some away.
    for (int i = 0; i < std::ssize(system.petals);) {
        Petal& petal = system.petals[i];
        const bool isFar =
            step.farDistance > 0 && (std::abs(petal.position.x - step.eye.x) > step.farDistance ||
                                     std::abs(petal.position.z - step.eye.z) > step.farDistance);
        if (isFar) {
            i++;
            continue;
        }
        petal.older = petal.previous;
        petal.previous = petal.position;
        const Motion motion = RulesOf(petal.kind).motion;
        if (motion == Motion::Pulse) {
            PulsePetal(petal, i, step.time, system.random);
        }
        if (motion != Motion::Fly) {
            i++;
            continue;
        }
        FadePetal(petal, step.time);
        if (step.animation) {
            Petal animated = petal;
            AnimatePetal(animated, step);
            if (i >= std::ssize(system.petals)) {
                return;
            }
            system.petals[i] = animated;
        } else {
            FlyPetal(petal, system, step.time, system.random);
        }
        Petal& moved = system.petals[i];
        moved.life -= step.time;
        if (IsOver(system, moved)) {
            RemovePetal(system, i);
        } else {
            i++;
        }
    }
}

void RemoveTransparentPetals(PetalSystem& system) {
    constexpr float invisible = 1e-5f;
    system.room.isKnown = false;
    for (int i = 0; i < std::ssize(system.petals);) {
        if (system.petals[i].alpha < invisible) {
            RemovePetal(system, i);
        } else {
            i++;
        }
    }
}

void BuildPetalGrid(PetalSystem& system) {
    PetalGrid& grid = system.grid;
    const std::vector<Petal>& petals = system.petals;
    Vec3 least = {1e6f, 1e6f, 1e6f}, most = -least;
    for (const Petal& petal : petals) {
        least = {std::min(least.x, petal.position.x), std::min(least.y, petal.position.y),
                 std::min(least.z, petal.position.z)};
        most = {std::max(most.x, petal.position.x), std::max(most.y, petal.position.y),
                std::max(most.z, petal.position.z)};
    }
    const Vec3 extent = petals.empty() ? Vec3() : most - least;
    grid.isBuilt = true;
    grid.least = petals.empty() ? Vec3() : least;
    grid.cellSize = extent * (1.0f / petalCells);
    grid.cellRadius = Vec2Length({grid.cellSize.x, grid.cellSize.z});

    const auto cellAlong = [](float offset, float length) {
        const float share = length > 0 ? offset / length : 0;
        return share > 0 ? static_cast<int>(std::min(share, 1.0f) * (petalCells - 1)) : 0;
    };
    const auto cellOf = [&](const Petal& petal) {
        return cellAlong(petal.position.x - least.x, extent.x) * petalCells +
               cellAlong(petal.position.z - least.z, extent.z);
    };
    grid.cellStarts.assign(petalCells * petalCells + 1, 0);
    for (const Petal& petal : petals) {
        grid.cellStarts[cellOf(petal) + 1]++;
    }
    for (size_t i = 1; i < grid.cellStarts.size(); i++) {
        grid.cellStarts[i] += grid.cellStarts[i - 1];
    }
    std::vector<int> next = grid.cellStarts;
    grid.petals.resize(petals.size());
    for (int i = 0; i < std::ssize(petals); i++) {
        grid.petals[next[cellOf(petals[i])]++] = i;
    }
}

void ClearPetalGrid(PetalSystem& system) {
    system.grid = {};
}

float MoveFlame(Vec3& position, const Vec3& velocity, float radius, float phase, float time,
                float shrinking) {
    const float sway = radius / 4;
    position.x += sway * FastSin(4 * pi * position.y) * FastSin(4 * pi * phase) + time * velocity.x;
    position.y = static_cast<float>(
        position.y + (velocity.y + 0.01 * std::abs(FastSin(pi * position.y))) * time);
    position.z += time * velocity.z + sway * FastSin(4 * pi * position.y + pi / 2);
    return static_cast<float>(radius - double{shrinking} * std::abs(FastSin(pi * phase)) * time);
}
