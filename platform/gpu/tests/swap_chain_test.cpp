#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <chrono>
#include <cstdlib>
#include <thread>

#include "platform/gpu/tests/gpu_test.h"

namespace {

// An X server without a screen, and a window on it.
class SwapChain : public GpuTest {
protected:
    void SetUp() override {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        server = fork();
        if (server == 0) {
            const std::string displayEnd = std::to_string(ends[1]);
            execlp("Xvfb", "Xvfb", "-displayfd", displayEnd.c_str(), "-screen", "0", "320x240x24",
                   "-nolisten", "tcp", nullptr);
            _exit(1);
        }
        close(ends[1]);
        std::string display = ":";
        char letter = 0;
        while (read(ends[0], &letter, 1) == 1 && letter != '\n') {
            display += letter;
        }
        close(ends[0]);
        setenv("DISPLAY", display.c_str(), 1); // where OpenGL looks for windows
        GpuTest::SetUp();
        connection = xcb_connect(display.c_str(), nullptr);
        ASSERT_EQ(xcb_connection_has_error(connection), 0) << "Xvfb doesn't start";
        window = xcb_generate_id(connection);
        const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(connection)).data;
        xcb_create_window(connection, XCB_COPY_FROM_PARENT, window, screen->root, 0, 0, 60, 40, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual, 0, nullptr);
        xcb_map_window(connection, window);
        xcb_flush(connection);
    }

    void TearDown() override {
        GpuTest::TearDown();
        xcb_disconnect(connection);
        if (server > 0) {
            kill(server, SIGTERM);
            waitpid(server, nullptr, 0);
        }
    }

    void Resize(uint32_t width, uint32_t height) {
        const uint32_t sizes[] = {width, height};
        xcb_configure_window(connection, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT,
                             sizes);
        xcb_flush(connection);
    }

    // The colour 0xRRGGBB at the place, once it is the expected one or time is up.
    uint32_t WaitForColor(int16_t x, int16_t y, uint32_t expected) {
        uint32_t color = 0;
        for (int tries = 0; tries < 200; tries++) {
            xcb_get_image_reply_t* image = xcb_get_image_reply(
                connection,
                xcb_get_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, window, x, y, 1, 1, ~0u),
                nullptr);
            if (image != nullptr) {
                const uint8_t* bytes = xcb_get_image_data(image); // B, G, R
                color = bytes[0] | bytes[1] << 8 | bytes[2] << 16;
                std::free(image);
            }
            if (color == expected) {
                break;
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return color;
    }

    pid_t server = -1;
    xcb_connection_t* connection = nullptr;
    xcb_window_t window = 0;
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Gpu, SwapChain, ::testing::Bool(), BackEndName);

TEST_P(SwapChain, FollowsItsWindow) {
    auto swapChain = gpu->CreateSwapChain({connection, window});
    ASSERT_NE(swapChain, nullptr);
    const auto target = gpu->CreateTarget(60, 40);
    const auto present = [&](std::array<uint8_t, 4> leftHalf) {
        gpu->Clear(*target, {.color = {{0, 0, 1, 1}}});
        gpu->Draw(PlainDraw(*target, PlainState(), Rectangle(-1, 1, 0, -1, 0, leftHalf)));
        return gpu->Present(*swapChain, *target->color);
    };
    for (int frame = 0; frame < 5; frame++) {
        EXPECT_EQ(present({255, 128, 0, 255}), GpuStatus::Ok);
    }
    EXPECT_EQ(WaitForColor(0, 0, 0xFF8000), 0xFF8000u);
    EXPECT_EQ(WaitForColor(29, 39, 0xFF8000), 0xFF8000u);
    EXPECT_EQ(WaitForColor(30, 39, 0x0000FF), 0x0000FFu);
    EXPECT_EQ(At(*target->color, 0, 0), (Pixel{255, 128, 0, 255})); // kept after it was shown

    // The picture is stretched until its owner follows, too.
    Resize(200, 100);
    EXPECT_EQ(present({0, 255, 0, 255}), GpuStatus::Ok);
    EXPECT_EQ(WaitForColor(90, 99, 0x00FF00), 0x00FF00u);
    EXPECT_EQ(WaitForColor(199, 99, 0x0000FF), 0x0000FFu);

    // Minimised and back.
    xcb_unmap_window(connection, window);
    xcb_flush(connection);
    for (int frame = 0; frame < 5; frame++) {
        EXPECT_EQ(present({255, 0, 0, 255}), GpuStatus::Ok);
    }
    xcb_map_window(connection, window);
    xcb_flush(connection);
    EXPECT_EQ(present({255, 255, 0, 255}), GpuStatus::Ok);
    EXPECT_EQ(WaitForColor(0, 0, 0xFFFF00), 0xFFFF00u);

    // The window goes before the swap chain.
    xcb_destroy_window(connection, window);
    xcb_flush(connection);
    for (int frame = 0; frame < 3; frame++) {
        EXPECT_EQ(present({255, 0, 0, 255}), GpuStatus::Ok);
    }
    EXPECT_EQ(At(*target->color, 0, 0), (Pixel{255, 0, 0, 255}));
    swapChain.reset();
}
