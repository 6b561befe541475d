// Plays the project that data/player.conf names in a headset:
//
//   OVQPlayerOculus     with the folder "data" of where it is started
//   OVQPlayerPCVR       with the one beside the program

#include <cstdio>

#include "platform/basics/help_option.h"
#include "players/player_program.h"

int main(int argumentCount, char** arguments) {
    if (AsksForHelp(argumentCount, arguments)) {
        std::printf("Usage: %s [-simulated] [-data FOLDER] [-frames N] [-noprintf]\n\n%s",
                    IS_OCULUS ? "OVQPlayerOculus" : "OVQPlayerPCVR", playerOptionsHelp);
        return 0;
    }
    const PlayerProgram program = {IS_OCULUS ? "OVQ PLayer VR (Oculus)" : "OVQ Player VR",
                                   IS_OCULUS != 0};
    return RunPlayer(program, {arguments + 1, arguments + argumentCount});
}
