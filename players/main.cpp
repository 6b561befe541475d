// Plays the project that data/player.conf names in a headset:
//
//   OVQPlayerOculus     with the folder "data" of where it is started
//   OVQPlayerPCVR       with the one beside the program
//
// player_program.h lists the options.

#include "players/player_program.h"

int main(int argumentCount, char** arguments) {
    const PlayerProgram program = {IS_OCULUS ? "OVQ PLayer VR (Oculus)" : "OVQ Player VR",
                                   IS_OCULUS != 0};
    return RunPlayer(program, {arguments + 1, arguments + argumentCount});
}
