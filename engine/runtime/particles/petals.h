#pragma once

// Petals: the small particles of fire, sparks, clouds and grass that scripts draw. A system holds
// them in one array, whose order changes when some of them end.
//
//     PetalSystem fire = {.capacity = 1000};
//     EmitPetal(fire, {.kind = PetalKind::Fire, .position = place, .colour = {1, 0.8f, 0.5f}});
//     UpdatePetals(fire, {.time = 1});
//
// Larger y is lower. Time runs in 60ths of a second.

#include <functional>
#include <optional>
#include <vector>

#include "engine/math/vectors.h"
#include "platform/basics/random.h"

constexpr int maximumPetals = 1 << 22; // of a system

// How they move, and how a system is drawn whose first petal is of this kind.
enum class PetalKind : uint8_t {
    Particule = 0, // thrown, and falls
    Fire = 1,      // rises slowly
    Fixed = 3,
    Impostor = 4, // stands upright on its place, like grass
    Cloud = 5,
    FireLapse = 6, // as Fire, with a life of its own
    FireChaos = 7, // whirls
    FireBlend = 8,
    ParticuleBlend = 9,
    Groove = 10, // pulses, and never ends
    ParticuleRandom = 11,
    FixedBlend = 12,
    GrooveRand = 13,
    GrooveGravity = 14, // is thrown again and again
    GrooveLapse = 15
};

struct Petal {
    Vec3 position, velocity;
    Vec3 previous, older; // where it was after the last two steps
    Vec3 offset;          // from the position, of grooves
    Vec3 colour, startColour, endColour;
    float alpha = 0.3f, alphaStep = 0;
    float size = 0, baseSize = 0;
    float life = 200;
    float lapse = 1; // scales the life
    float phase = 0; // of grooves; else the share of its life that is over
    Vec3 origin;     // the velocity that grooves begin with again, or what whirls run from
    float rate = 0;  // of the grooves that are thrown, or how far others are shaken
    int texture = 0;
    PetalKind kind = PetalKind::Particule;
    bool pulsesDeeply = false;
    bool isUpright = true; // else its picture is turned by half a turn
};

constexpr int petalCells = 160; // along x and along z

// Where the petals were when it was built; some may have gone since.
struct PetalGrid {
    bool isBuilt = false;
    float cellRadius = 0; // from corner to corner
    Vec3 least, cellSize;
    std::vector<int> cellStarts; // in the list below, for cell x * petalCells + z, and its end
    std::vector<int> petals;
};

// Which petal makes room for a new one, while the system is full and nothing else changes.
struct PetalRoom {
    bool isKnown = false;
    std::optional<float> lapse; // of all in the heap
    std::vector<int> shortest;  // the top has the least life
};

struct PetalSystem {
    int capacity = 0;
    std::vector<Petal> petals;
    bool isCloud = false; // light is added to the picture
    bool isActive = true;
    float minimumY = -100, maximumY = 100; // petals end beyond them
    Vec3 localCentre, force;
    float radius = 4; // of petals that bring none
    float alpha = 1;
    float petalAlpha = 0.3f, petalAlphaStep = 0; // of new ones
    Vec3 translation, rotation;                  // Euler degrees
    PetalGrid grid;
    PetalRoom room;
    RandomGenerator random;
};

// Without petals, and with most of the settings of a new one.
void ResetPetals(PetalSystem& system);

struct NewPetal {
    PetalKind kind = PetalKind::Fire;
    Vec3 position, colour, velocity;
    float radius = 0; // of kinds that don't take the system's, or a radius of their own
    float lapse = 1;
    float jitter = 0;
    bool pulsesDeeply = false;
    int texture = 0;
};

// In a full system it takes the place of another one, or there is none, by its kind.
void EmitPetal(PetalSystem& system, const NewPetal& petal);
// Whether it would be refused, or only replace one that lives as long: whoever covers something
// with petals has finished then.
bool HasNoRoom(PetalSystem& system, const NewPetal& petal);

// Moves a petal in place of the forces. Gives its size; 0 or less: the usual one.
using PetalAnimation =
    std::function<float(Vec3& position, Vec3& velocity, Vec3& colour, const Vec3& startColour,
                        const Vec3& endColour, float phase, float distance)>;

struct PetalStep {
    float time = 1;
    Vec3 eye;
    float farDistance = -1; // beyond it along x or z petals rest; not positive: all move
    PetalAnimation animation = nullptr; // may change the system
};

void UpdatePetals(PetalSystem& system, const PetalStep& step);
void RemoveTransparentPetals(PetalSystem& system);

void BuildPetalGrid(PetalSystem& system);
void ClearPetalGrid(PetalSystem& system);

// ---- For scripts that keep their particles themselves

// Moves a flame of this radius, and gives its new radius.
float MoveFlame(Vec3& position, const Vec3& velocity, float radius, float phase, float time,
                float shrinking);
