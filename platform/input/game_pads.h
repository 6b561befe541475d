#pragma once

// Game pads and joysticks. Their state is a plain record: code that reacts to pads takes the
// records, and its tests fill them by hand.

#include <string>
#include <vector>

// Right and down are positive, from -1 to 1.
struct PadDirection {
    float x = 0;
    float y = 0;

    bool operator==(const PadDirection&) const = default;
};

struct GamePad {
    int id = 0; // its own as long as it is connected
    std::string name;
    // As the device counts them. Axes run from -1 to 1.
    std::vector<float> axes;
    std::vector<bool> buttons;
    std::vector<PadDirection> hats; // whole steps
    // The thumb sticks of a pad whose layout is known; else its axes 0, 1, 3 and 4.
    PadDirection leftStick;
    PadDirection rightStick;
};

// Reads the pads that are connected. It has no event loop: whoever wants the state asks for it.
class GamePadReader {
public:
    GamePadReader();
    GamePadReader(const GamePadReader&) = delete;
    GamePadReader& operator=(const GamePadReader&) = delete;
    ~GamePadReader();

    // Sets the records to the pads as they are now, in the order they were connected. Quick enough
    // for every frame; from one thread only.
    void Read(std::vector<GamePad>& pads);

private:
    struct OpenPad;
    std::vector<OpenPad> open;
    bool started = false;
};
