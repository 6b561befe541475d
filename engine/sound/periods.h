#pragma once

// Trackers state pitch as a period: the time between two values of a sample, so an octave higher is
// half of it. XM periods are twice those of S3M and four times those of MOD.

#include <cstdint>

constexpr int tableNoteCount = 108; // the notes of MOD and S3M songs

// The XM period. The finetune is in 128ths of a semitone, from -128 to 127.
int PeriodFromNote(int note, int finetune);

// Their finetune goes from -8 to 7. 0: there is no such note.
int ModPeriod(int note, int finetune);
int S3mPeriod(int note, int finetune);

// Where slides end.
struct PeriodLimits {
    int lowest;
    int highest;
};
constexpr PeriodLimits modPeriodLimits = {58, 14919};
constexpr PeriodLimits s3mPeriodLimits = {58, 29838};
constexpr PeriodLimits xmPeriodLimits = {239, 57976};

// The note that a MOD file means with a period of its own, which is half of ours; -1: none is near.
int NoteFromModPeriod(int filePeriod);

struct S3mTuning {
    int finetune = 0;
    int noteOffset = 0;
};
// How to tune a sample that gives the middle C at so many values a second.
S3mTuning TuningFromC2Spd(uint32_t c2Spd);

// Four bits as a number from -8 to 7.
constexpr int SignedNibble(int nibble) {
    return nibble < 8 ? nibble : nibble - 16;
}
