// Random numbers. All but getRealRandom come from one fixed table, so a game can be played again
// with the same ones.

#include <chrono>

#include "engine/game/run_settings.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "platform/basics/random_table.h"

namespace {

// A range that is negative counts as a very large one.
int32_t DrawBelow(const ScriptCall& call, int32_t range) {
    if (range == 0) {
        return 0;
    }
    RandomCursor& cursor = RunShare<RandomCursor>(call);
    auto value = static_cast<uint32_t>(NextTableRandom(cursor));
    if (range > randomMaximum) {
        value += (randomMaximum + 1) * static_cast<uint32_t>(NextTableRandom(cursor));
    }
    return static_cast<int32_t>(value % static_cast<uint32_t>(range));
}

int32_t Random(ScriptCall& call) {
    return DrawBelow(call, call.Int(0));
}

int32_t RandomWithSign(ScriptCall& call) {
    const int64_t range = call.Int(0);
    return static_cast<int32_t>(DrawBelow(call, static_cast<int32_t>(2 * range)) - range);
}

float RandomFraction(ScriptCall& call) {
    return static_cast<float>(NextTableRandom(RunShare<RandomCursor>(call))) *
           (1.0f / randomMaximum);
}

float RandomValue(ScriptCall& call) {
    return RandomFraction(call) * call.Float(0);
}

float RandomValueWithSign(ScriptCall& call) {
    return RandomValue(call) * 2 - call.Float(0);
}

int32_t Rewind(ScriptCall& call) {
    ResetTableRandom(RunShare<RandomCursor>(call));
    return 0;
}

int32_t GetCursor(ScriptCall& call) {
    return RunShare<RandomCursor>(call).position;
}

// Players of one game often start it in the same second.
struct RealRandom {
    RandomGenerator generator = {
        static_cast<uint32_t>(std::chrono::system_clock::now().time_since_epoch().count())};
};

int32_t GetRealRandom(ScriptCall& call) {
    return call.Int(0) == 0 ? 0
                            : NextRandom(SessionShare<RealRandom>(call).generator) % call.Int(0);
}

// Games rely on the order that this shuffle gives, though it draws a number for each pair of
// points.
int32_t ShuffledGridPoints(ScriptCall& call) {
    constexpr size_t mostPoints = 1 << 14; // they take a second
    if (NamedVariable(call, 0).kind == ScriptKind::None) {
        return -1;
    }
    const int sizeX = call.Int(2), sizeY = call.Int(3), sizeZ = call.Int(4);
    const size_t count = ByteCount(int64_t{sizeX} + 1, int64_t{sizeY} + 1, int64_t{sizeZ} + 1);
    if (count > mostPoints) {
        return call.Fail(invalidParameter);
    }
    std::vector<Vec3> points;
    for (size_t i = 0; i < count; i++) {
        const size_t row = i / (sizeZ + 1);
        points.push_back(
            Vec3{static_cast<float>(row / (sizeY + 1)), static_cast<float>(row % (sizeY + 1)),
                 static_cast<float>(i % (sizeZ + 1))} -
            Vec3{static_cast<float>(sizeX), static_cast<float>(sizeY), static_cast<float>(sizeZ)} *
                0.5f);
    }
    RandomCursor& cursor = RunShare<RandomCursor>(call);
    const auto table = RandomTable();
    for (size_t p = 0; p < count && ScriptGoesOn(call.context); p++) {
        for (size_t q = 0; q < count; q++) {
            if (table[cursor.position++] % 100 > 50) {
                std::swap(points[p], points[q]);
            }
        }
    }
    const std::span<float> floats = NamedFloats(call, 0);
    for (size_t i = 0; i < std::min({ByteCount(call.Int(1)), count, floats.size() / 3}); i++) {
        floats[3 * i] = points[i].x;
        floats[3 * i + 1] = points[i].y;
        floats[3 * i + 2] = points[i].z;
    }
    return 0;
}

int32_t ShakeTexture(ScriptCall& call) {
    ShakeNoisePicture(RunShare<RandomTexture>(call).randomTexturePixels, call.Int(0));
    return 0;
}

int32_t ResetTexture(ScriptCall& call) {
    RunShare<RandomTexture>(call) = {};
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"rand", Random},
    {"randsign", RandomWithSign},
    {"floatrand", RandomFraction},
    {"floatrandvalue", RandomValue},
    {"floatrandvaluesign", RandomValueWithSign},
    {"randomRAZ", Rewind},
    {"randomOffset", GetCursor},
    {"getRealRandom", GetRealRandom},
    {"hasardPositions", ShuffledGridPoints},
    {"randomShake", ShakeTexture},
    {"randomReset", ResetTexture},
};

} // namespace

void BindNumbersRandomFunctions(Session& session) {
    BindHandlers(session, handlers);
}
