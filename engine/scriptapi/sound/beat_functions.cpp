// Following the beat of the music.

#include "engine/scriptapi/sound/game_sound.h"
#include "engine/session/game_run.h"
#include "engine/sound/beat_follower.h"

namespace {

constexpr float noticeableEnergy = 0.1f;

int32_t GoldSynchroParams(ScriptCall& call) {
    BeatFollower& follower = RunShare<BeatFollower>(call);
    follower.lowGap = call.Int(0);
    follower.highGap = call.Int(1);
    return 0;
}

int32_t GoldSynchro(ScriptCall& call) {
    const MusicLevels& levels = SoundOf(call).mixer->levels;
    StepBeatFollower(RunShare<BeatFollower>(call), levels.musicLevelLeft, levels.musicLevelRight,
                     call.session->game->frameStepFactor);
    return 0;
}

int32_t GoldSynchroBeat(ScriptCall& call) {
    return RunShare<BeatFollower>(call).beatFlag;
}

int32_t GoldSynchroBeatTime(ScriptCall& call) {
    return RunShare<BeatFollower>(call).beatIndex;
}

int32_t GoldSynchroCord1(ScriptCall& call) {
    return RunShare<BeatFollower>(call).chord1.count > 0;
}

int32_t GoldSynchroCord2(ScriptCall& call) {
    return RunShare<BeatFollower>(call).chord2.count > 0;
}

int32_t GoldSynchroCord3(ScriptCall& call) {
    const BeatFollower& follower = RunShare<BeatFollower>(call);
    return follower.gap > follower.highGap;
}

int32_t GoldSynchroCord4(ScriptCall& call) {
    const BeatFollower& follower = RunShare<BeatFollower>(call);
    return follower.gap > follower.lowGap && follower.gap < follower.highGap;
}

int32_t GoldSynchroCord5(ScriptCall& call) {
    return RunShare<BeatFollower>(call).beatEnergy > noticeableEnergy;
}

float GoldSynchroOsc(ScriptCall& call) {
    return RunShare<BeatFollower>(call).oscillator;
}

// Only the share of the beats counts, and small steps get lost in large numbers.
void CountRunTime(Session& session) {
    constexpr float hour = 60 * 60 * 60;
    BeatFollower& follower = RunShare<BeatFollower>(session);
    follower.runTime += session.game->frameStepFactor;
    while (follower.runTime > hour) {
        follower.runTime /= 2;
        follower.beatTime /= 2;
    }
}

constexpr ScriptHandler handlers[] = {
    {"goldSynchroParams", GoldSynchroParams}, {"goldSynchro", GoldSynchro},
    {"goldSynchroBeat", GoldSynchroBeat},     {"goldSynchroBeatTime", GoldSynchroBeatTime},
    {"goldSynchroCord1", GoldSynchroCord1},   {"goldSynchroCord2", GoldSynchroCord2},
    {"goldSynchroCord3", GoldSynchroCord3},   {"goldSynchroCord4", GoldSynchroCord4},
    {"goldSynchroCord5", GoldSynchroCord5},   {"goldSynchroOsc", GoldSynchroOsc},
};

} // namespace

void BindSoundBeatFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::BeforeLoop, CountRunTime);
}
