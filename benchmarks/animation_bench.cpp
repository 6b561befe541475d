// The poses of 1,000 characters for a frame: each blends two animations and turns the result into a
// matrix palette. The peer is a bare loop over arrays in parent order, written with GLM, with
// nothing that could be edited or scripted behind it.

#include <benchmark/benchmark.h>

#include <vector>

#include "engine/animation/bone_pose.h"
#include "platform/basics/random.h"
#include "platform/jobs/jobs.h"

#ifdef HAVE_GLM
#define GLM_ENABLE_EXPERIMENTAL
#include <glm/glm.hpp>
#include <glm/gtc/matrix_transform.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/gtx/euler_angles.hpp>
#endif

namespace {

constexpr int characterCount = 1000;
constexpr int boneCount = 50;
constexpr int keyCount = 32;

// The range of the benchmarks: what turns the bones.
constexpr int quaternions = 0;
constexpr int eulers = 1;

// A bone turns up to 40 degrees about each axis, as in a walk.
BonePose RandomPose(RandomGenerator& random, int rotation) {
    const auto within = [&](float size) { return size * (2 * NextRandomFraction(random) - 1); };
    BonePose pose;
    const Vec3 angles = {within(40), within(40), within(40)};
    if (rotation == eulers) {
        pose.euler = angles;
    } else {
        QuatFromEulerDegrees(pose.orientation, angles.x, angles.y, angles.z);
    }
    pose.translation = {within(0.1f), within(0.1f), within(0.1f)};
    return pose;
}

Skeleton MakeCharacter(RandomGenerator& random, int rotation) {
    Skeleton skeleton;
    for (int i = 0; i < boneCount; i++) {
        Bone& bone = InitBone(skeleton, i == 0 ? -1 : NextRandom(random) % i, i);
        bone.pivot = {NextRandomFraction(random), NextRandomFraction(random),
                      NextRandomFraction(random)};
        if (bone.parent != -1) {
            AddChildBone(skeleton.bones[bone.parent], i);
        }
    }
    for (int key = 0; key < keyCount; key++) {
        for (int i = 0; i < boneCount; i++) {
            EditKeyPose(skeleton, key, i) = RandomPose(random, rotation);
        }
    }
    skeleton.root = 0;
    return skeleton;
}

std::vector<Skeleton> MakeCharacters(int rotation) {
    RandomGenerator random;
    std::vector<Skeleton> characters;
    for (int i = 0; i < characterCount; i++) {
        characters.push_back(MakeCharacter(random, rotation));
    }
    return characters;
}

// Two animations of 16 keys each; every character is somewhere else in them.
struct Moment {
    int walkKey, runKey;
    float walkFraction, runFraction, blend;
};
Moment MomentOf(int character) {
    const float part = static_cast<float>(character % 97) / 97;
    return {character % 15, 16 + character % 13, part, 1 - part, 0.25f + part / 2};
}

void PoseCharacter(Skeleton& skeleton, int character) {
    const Moment moment = MomentOf(character);
    InterpolateBonesTwoKeys(skeleton, moment.walkKey, moment.walkKey + 1, moment.walkFraction,
                            moment.runKey, moment.runKey + 1, moment.runFraction, moment.blend);
    ComputeRestPose(skeleton);
    benchmark::DoNotOptimize(skeleton.boneMatrices.data());
}

void PoseCharacters(benchmark::State& state) {
    std::vector<Skeleton> characters = MakeCharacters(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        for (int i = 0; i < characterCount; i++) {
            PoseCharacter(characters[i], i);
        }
    }
}
BENCHMARK(PoseCharacters)
    ->Name("PoseCharacters/Brackfen")
    ->Arg(quaternions)
    ->Arg(eulers)
    ->Unit(benchmark::kMillisecond);

// Copies of one model, as a crowd has them.
void PoseClones(benchmark::State& state) {
    RandomGenerator random;
    Skeleton skeleton = MakeCharacter(random, static_cast<int>(state.range(0)));
    for (auto _ : state) {
        for (int i = 0; i < characterCount; i++) {
            PoseCharacter(skeleton, i);
        }
    }
}
BENCHMARK(PoseClones)
    ->Name("PoseClones/Brackfen")
    ->Arg(quaternions)
    ->Arg(eulers)
    ->Unit(benchmark::kMillisecond);

void PoseOnAllCores(benchmark::State& state) {
    std::vector<Skeleton> characters = MakeCharacters(quaternions);
    for (auto _ : state) {
        ParallelFor(characterCount, 25, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                PoseCharacter(characters[i], i);
            }
        });
    }
}
BENCHMARK(PoseOnAllCores)
    ->Name("PoseOnAllCores/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

#ifdef HAVE_GLM

struct GlmPose {
    glm::quat rotation;
    glm::vec3 angles, translation, scale;
};

struct GlmCharacter {
    std::vector<int> parents;
    std::vector<glm::vec3> pivots;
    std::vector<GlmPose> keys; // of all bones, key after key
    std::vector<glm::mat4> matrices;
};

glm::vec3 ToGlm(const Vec3& v) {
    return {v.x, v.y, v.z};
}

GlmCharacter ToGlm(const Skeleton& skeleton) {
    GlmCharacter character;
    for (int key = 0; key < keyCount; key++) {
        for (const BonePose& pose : skeleton.keys[key]) {
            const Quat& q = pose.orientation;
            character.keys.push_back({glm::quat(q.w, q.x, q.y, q.z), ToGlm(pose.euler),
                                      ToGlm(pose.translation), ToGlm(pose.scale)});
        }
    }
    for (const Bone& bone : skeleton.bones) {
        character.parents.push_back(bone.parent);
        character.pivots.push_back(ToGlm(bone.pivot));
    }
    character.matrices.resize(boneCount);
    return character;
}

GlmPose Mix(const GlmPose& a, const GlmPose& b, float t, int rotation) {
    GlmPose pose;
    if (rotation == eulers) {
        pose.angles = glm::mix(a.angles, b.angles, t);
    } else {
        pose.rotation = glm::slerp(a.rotation, b.rotation, t);
    }
    pose.translation = glm::mix(a.translation, b.translation, t);
    pose.scale = glm::mix(a.scale, b.scale, t);
    return pose;
}

void PoseCharactersGlm(benchmark::State& state) {
    const int rotation = static_cast<int>(state.range(0));
    std::vector<GlmCharacter> characters;
    for (const Skeleton& skeleton : MakeCharacters(rotation)) {
        characters.push_back(ToGlm(skeleton));
    }
    for (auto _ : state) {
        for (int i = 0; i < characterCount; i++) {
            GlmCharacter& character = characters[i];
            const Moment moment = MomentOf(i);
            const GlmPose* walk = &character.keys[moment.walkKey * boneCount];
            const GlmPose* run = &character.keys[moment.runKey * boneCount];
            for (int bone = 0; bone < boneCount; bone++) {
                const GlmPose pose =
                    Mix(Mix(walk[bone], walk[bone + boneCount], moment.walkFraction, rotation),
                        Mix(run[bone], run[bone + boneCount], moment.runFraction, rotation),
                        moment.blend, rotation);
                glm::mat4 m =
                    glm::translate(glm::mat4(1), character.pivots[bone] + pose.translation);
                m *= rotation == eulers ? glm::eulerAngleXYZ(glm::radians(pose.angles.x),
                                                             glm::radians(pose.angles.y),
                                                             glm::radians(pose.angles.z))
                                        : glm::mat4_cast(pose.rotation);
                m = glm::translate(glm::scale(m, pose.scale), -character.pivots[bone]);
                const int parent = character.parents[bone];
                character.matrices[bone] = parent == -1 ? m : character.matrices[parent] * m;
            }
            benchmark::DoNotOptimize(character.matrices.data());
        }
    }
}
BENCHMARK(PoseCharactersGlm)
    ->Name("PoseCharacters/GLM loop")
    ->Arg(quaternions)
    ->Arg(eulers)
    ->Unit(benchmark::kMillisecond);

#endif

} // namespace
