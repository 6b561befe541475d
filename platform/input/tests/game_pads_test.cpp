#include "platform/input/game_pads.h"

#include <SDL.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace {

int Attach(SDL_JoystickType type, const char* name, int axes, int buttons, int hats) {
    SDL_VirtualJoystickDesc device{};
    device.version = SDL_VIRTUAL_JOYSTICK_DESC_VERSION;
    device.type = static_cast<Uint16>(type);
    device.name = name;
    device.naxes = static_cast<Uint16>(axes);
    device.nbuttons = static_cast<Uint16>(buttons);
    device.nhats = static_cast<Uint16>(hats);
    return SDL_JoystickAttachVirtualEx(&device);
}

const GamePad* Find(const std::vector<GamePad>& pads, const std::string& name) {
    const auto found = std::find_if(pads.begin(), pads.end(),
                                    [&](const GamePad& pad) { return pad.name == name; });
    return found == pads.end() ? nullptr : &*found;
}

} // namespace

// Devices that the library imitates stand in for real ones, which this machine may have as well.
TEST(GamePads, ComeMoveAndGo) {
    GamePadReader reader;
    std::vector<GamePad> pads;
    reader.Read(pads);
    const size_t before = pads.size();
    const int plain = Attach(SDL_JOYSTICK_TYPE_FLIGHT_STICK, "Plain stick", 5, 12, 1);
    ASSERT_GE(plain, 0) << SDL_GetError();
    const SDL_JoystickID id = SDL_JoystickGetDeviceInstanceID(plain);
    ASSERT_GE(Attach(SDL_JOYSTICK_TYPE_GAMECONTROLLER, "Known pad", 6, 15, 0), 0);
    reader.Read(pads);
    ASSERT_EQ(pads.size(), before + 2);

    SDL_Joystick* stick = SDL_JoystickFromInstanceID(id);
    SDL_JoystickSetVirtualAxis(stick, 0, SDL_JOYSTICK_AXIS_MIN);
    SDL_JoystickSetVirtualAxis(stick, 4, SDL_JOYSTICK_AXIS_MAX);
    SDL_JoystickSetVirtualButton(stick, 7, 1);
    SDL_JoystickSetVirtualHat(stick, 0, SDL_HAT_LEFTDOWN);
    SDL_Joystick* known = SDL_JoystickFromInstanceID(Find(pads, "Known pad")->id);
    SDL_JoystickSetVirtualAxis(known, 2, SDL_JOYSTICK_AXIS_MAX);
    SDL_JoystickSetVirtualButton(known, SDL_CONTROLLER_BUTTON_DPAD_UP, 1);
    reader.Read(pads);
    const GamePad* pad = Find(pads, "Plain stick");
    ASSERT_TRUE(pad);
    EXPECT_EQ(pad->id, id);
    EXPECT_EQ(pad->axes, (std::vector<float>{-1, 0, 0, 0, 1}));
    EXPECT_EQ(std::count(pad->buttons.begin(), pad->buttons.end(), true), 1);
    EXPECT_TRUE(pad->buttons.at(7));
    EXPECT_EQ(pad->hats, (std::vector<PadDirection>{{-1, 1}}));
    EXPECT_EQ(pad->leftStick, (PadDirection{-1, 0}));
    EXPECT_EQ(pad->rightStick, (PadDirection{0, 1}));
    EXPECT_EQ(Find(pads, "Known pad")->rightStick, (PadDirection{1, 0}));
    EXPECT_EQ(Find(pads, "Known pad")->hats, (std::vector<PadDirection>{{0, -1}}));

    SDL_JoystickDetachVirtual(plain);
    reader.Read(pads);
    EXPECT_EQ(pads.size(), before + 1);
    EXPECT_FALSE(Find(pads, "Plain stick"));
}
