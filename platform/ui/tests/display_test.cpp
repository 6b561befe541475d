// What only a real display shows: keys of a user's layout, the pointer, the window for the GPU.

#include "platform/ui/application.h"
#include "platform/ui/main_window.h"

#include <gmock/gmock.h>

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <csignal>
#include <cstdlib>
#include <thread>

namespace {

// A display in memory; its number is empty when the server isn't installed.
class VirtualDisplay {
public:
    VirtualDisplay() {
        int ends[2];
        if (pipe(ends) != 0) {
            return;
        }
        const std::string writeEnd = std::to_string(ends[1]);
        const char* arguments[] = {"Xvfb",     "-displayfd",  writeEnd.c_str(), "-screen",
                                   "0",        "1000x700x24", "-nolisten",      "tcp",
                                   "-noreset", nullptr};
        const bool started = posix_spawnp(&server, "Xvfb", nullptr, nullptr,
                                          const_cast<char**>(arguments), environ) == 0;
        close(ends[1]);
        char digit = 0;
        while (started && read(ends[0], &digit, 1) == 1 && digit != '\n') {
            number += digit;
        }
        close(ends[0]);
        if (!number.empty()) {
            setenv("DISPLAY", (":" + number).c_str(), 1);
            unsetenv("QT_QPA_PLATFORM");
        }
    }
    ~VirtualDisplay() {
        if (server > 0) {
            kill(server, SIGTERM);
            waitpid(server, nullptr, 0);
        }
    }

    std::string number;

private:
    pid_t server = 0;
};

void Wait(int milliseconds) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
    while (std::chrono::steady_clock::now() < end) {
        HandleWaitingEvents();
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
}

class DisplayTest : public testing::Test {
protected:
    void SetUp() override {
        if (display.number.empty() || std::system("command -v xdotool setxkbmap >/dev/null") != 0) {
            GTEST_SKIP() << "Needs Xvfb, xdotool and setxkbmap";
        }
    }
    // Acts as the user.
    static void Do(const std::string& command) {
        EXPECT_EQ(std::system(command.c_str()), 0) << command;
        Wait(100);
    }

    VirtualDisplay display;
};

TEST_F(DisplayTest, KeysFollowTheUsersLayout) {
    Application application("test");
    MainWindow window({});
    window.SetTitle("keys");
    window.Show();
    Wait(300);
    Do("xdotool search --name '^keys$' windowfocus"); // no window manager does it
    KeyTable& keys = window.Keys();

    // By key code: xdotool presses more keys than one for a name.
    Do("xdotool keydown 62");
    EXPECT_EQ(keys.keyStates[Key::RightShift], 1);
    EXPECT_EQ(keys.keyStates[Key::LeftShift], 0);
    Do("xdotool keydown 50 keyup 62");
    EXPECT_EQ(keys.keyStates[Key::RightShift], 0);
    EXPECT_EQ(keys.keyStates[Key::LeftShift], 1);
    EXPECT_EQ(keys.keyStates[Key::Shift], 1);
    Do("xdotool keyup 50 keydown 105");
    EXPECT_EQ(keys.keyStates[Key::RightCtrl], 1);
    EXPECT_EQ(keys.keyStates[Key::LeftCtrl], 0);
    Do("xdotool keyup 105");

    // French: the key in the place of Q types an a, the dead accent joins the next letter.
    Do("setxkbmap fr");
    Do("xdotool keydown 24");
    EXPECT_EQ(keys.keyStates['A'], 1);
    Do("xdotool keyup 24 key 34 key 26 keydown 25");
    EXPECT_EQ(keys.keyStates['Z'], 1);
    EXPECT_EQ(keys.wasdKeys[0], 1) << "the place of W";
    Do("xdotool keyup 25");
    EXPECT_EQ(keys.typedText, U"aêz");
}

TEST_F(DisplayTest, AHeldKeyRepeatsWithoutReleases) {
    Application application("test");
    std::string steps;
    MainWindow window({.key = [&](const KeyEvent& event) {
        steps += !event.down ? 'u' : event.repeated ? 'r' : 'd';
    }});
    window.SetTitle("keys");
    window.Show();
    Wait(300);
    Do("xdotool search --name '^keys$' windowfocus keydown space");
    window.ShowTip("Lasts until the next click or key.", 0);
    // Looking without a pause is what lets a release come before the press that follows it.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(1500);
    while (std::chrono::steady_clock::now() < end) {
        HandleWaitingEvents();
    }
    EXPECT_TRUE(window.TipShown());
    Do("xdotool keyup space key space");
    EXPECT_FALSE(window.TipShown());
    EXPECT_THAT(steps, testing::MatchesRegex("dr+udu"));
}

// Held on, Esc would also stop the next script, and so on.
TEST_F(DisplayTest, APressStopsOneThing) {
    Application application("test");
    MainWindow window({});
    window.SetTitle("keys");
    window.Show();
    Wait(300);
    const auto countStops = [] {
        int count = 0;
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(1000);
        while (std::chrono::steady_clock::now() < end) {
            count += KeepWindowsAliveUntilStopped() ? 1 : 0;
        }
        return count;
    };
    Do("xdotool search --name '^keys$' windowfocus");
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(std::system("xdotool keydown Escape"), 0);
        EXPECT_EQ(countStops(), 1);
        EXPECT_EQ(std::system("xdotool keyup Escape"), 0);
        EXPECT_EQ(countStops(), 0);
    }
}

TEST_F(DisplayTest, LargerScalesKeepThePointersPixelAndTheWindowOnTheScreen) {
    for (const char* scale : {"1.5", "2"}) {
        SCOPED_TRACE(scale);
        setenv("QT_SCALE_FACTOR", scale, 1);
        Application application("test");
        unsetenv("QT_SCALE_FACTOR");
        MouseEvent last;
        MainWindow window({.mouse = [&](const MouseEvent& event) { last = event; }});
        window.SetMinimumSize(800, 600);
        window.SetSize(1240, 950);
        window.Show();
        Wait(300);
        EXPECT_LE(window.Viewport().width, 1000);
        EXPECT_LE(window.Viewport().height, 700);
        for (int place = 100; place < 104; place++) {
            window.MovePointer(place, place + 1);
            int x = 0;
            int y = 0;
            window.PointerPosition(x, y);
            Wait(100);
            EXPECT_THAT((std::array{x, y, last.x, last.y}),
                        testing::ElementsAre(place, place + 1, place, place + 1));
        }
    }
}

TEST_F(DisplayTest, AMissingOrWrongDisplayIsNamed) {
    EXPECT_EQ(DisplayProblem(), "");
    setenv("DISPLAY", "unix:9876", 1);
    EXPECT_THAT(DisplayProblem(), testing::HasSubstr("unix:9876"));
    unsetenv("DISPLAY");
    EXPECT_THAT(DisplayProblem(), testing::HasSubstr("not set"));
    setenv("QT_QPA_PLATFORM", "wayland", 1);
    EXPECT_THAT(DisplayProblem(), testing::HasSubstr("not set"));
}

// Some desktops move a window while they restore it; a game in it must not turn by that.
TEST_F(DisplayTest, OnlyTheUserSteersByThePointer) {
    Application application("test");
    MainWindow window({});
    window.SetTitle("steered");
    window.SetSize(600, 400);
    window.Show();
    Wait(300);
    window.MovePointer(300, 200);
    Do("xdotool search --name '^steered$' windowmove 20 30");
    Do("xdotool mousemove_relative 7 0");
    int x = 0, y = 0;
    window.SteeringPointerPosition(x, y);
    EXPECT_THAT((std::array{x, y}), testing::ElementsAre(307, 200));
}

// A game that took what XWayland tells while the pointer is outside would turn when it comes back.
TEST_F(DisplayTest, WaylandGivesThePointerInsideOfWindowsAlone) {
    Application application("test");
    MainWindow window({});
    window.SetSize(600, 400);
    window.Show();
    Wait(300);
    Do("xdotool mousemove 990 690");
    EXPECT_TRUE(window.ReachesPointer());
    setenv("WAYLAND_DISPLAY", "wayland-0", 1);
    EXPECT_FALSE(window.ReachesPointer());
    Do("xdotool mousemove 300 200");
    EXPECT_TRUE(window.ReachesPointer());
    unsetenv("WAYLAND_DISPLAY");
}

TEST_F(DisplayTest, PointerAndWindowForTheGpu) {
    setenv("QT_QPA_PLATFORM", "wayland", 1); // X11 serves also users who chose this
    Application application("test");
    std::vector<MouseEvent> events;
    MainWindow window({.mouse = [&](const MouseEvent& event) { events.push_back(event); }});
    window.SetSize(600, 400);
    window.Show();
    Wait(300);
    const NativeWindow native = window.Viewport();
    EXPECT_NE(native.window, 0U);
    EXPECT_NE(native.connection, nullptr);
    EXPECT_EQ(native.width, 600);

    window.MovePointer(123, 45);
    Wait(100);
    int x = 0;
    int y = 0;
    window.PointerPosition(x, y);
    EXPECT_EQ(x, 123);
    EXPECT_EQ(y, 45);

    events.clear();
    Do("xdotool click 4 click --repeat 2 --delay 50 1");
    ASSERT_GE(events.size(), 5U);
    EXPECT_EQ(events[0].action, MouseAction::Wheel);
    EXPECT_EQ(events[0].wheel, 1);
    EXPECT_EQ(events[1].action, MouseAction::Press);
    EXPECT_FALSE(events[1].doubleClick);
    EXPECT_EQ(events[3].action, MouseAction::Press);
    EXPECT_TRUE(events[3].doubleClick);

    // A drag goes on outside of the window.
    events.clear();
    Do("xdotool mousedown 3 mousemove_relative 500 20 mouseup 3");
    ASSERT_FALSE(events.empty());
    EXPECT_EQ(events.back().x, 623);
    EXPECT_EQ(events[0].button, MouseButton::Right);

    // The same window serves after resizing.
    window.SetSize(640, 480);
    Wait(100);
    EXPECT_EQ(window.Viewport().window, native.window);
    EXPECT_EQ(window.Viewport().height, 480);
    EXPECT_EQ(window.Photograph().width, 640);
}

} // namespace
