#pragma once

// Turns the levels of the music into signals that a game moves things by. A gap is how much the
// levels have changed since the last step; a large one is a beat. Times are in 60ths of a second.

// Walks to and fro between 0 and a bound while the music is calm.
struct ChordCounter {
    int count = 0;
    int step = 5;
};

struct BeatFollower {
    int lowGap = 10;
    int highGap = 40;
    float runTime = 0; // of the game, or half of it and so on, as beatTime

    // What a step tells.
    int gap = 0;
    bool beatFlag = false;
    int beatIndex = 0;    // counts the beats, from 0 to 8 and round again
    float beatEnergy = 0; // 0 to 1; grows while nearly all of the game's time has been beats
    float oscillator = 0; // drifts, and turns round at each beat
    ChordCounter chord1;
    ChordCounter chord2;

    // What it keeps for the next.
    int previousLeft = 0;
    int previousRight = 0;
    int smoothedLevel = 10;
    float oscillatorStep = 0.03f;
    float beatTime = 0;    // a 60th of a second for each beat
    float dueSteps = 0.5f; // 60 in a second; frames may be a little shorter
};

// Once in each frame, with the mixer's levels and the frame's length. Makes at most one step, and
// up to 60 in a second.
void StepBeatFollower(BeatFollower& follower, int levelLeft, int levelRight, float frameTime);
