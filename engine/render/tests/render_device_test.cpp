#include "engine/render/render_device.h"

#include "engine/render/tests/device_test.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"
#include "platform/gpu/recording_gpu.h"
#include "platform/system/machine.h"

namespace {

class Device : public DeviceTest {};

const Pixel white{255, 255, 255, 255};

} // namespace

TEST_F(Device, ScreenFollowsTheWindow) {
    ClearTarget(device, 0.2f, 0.4f, 0.6f, 1);
    ImageBuffer image;
    ASSERT_TRUE(ReadBackBuffer(device, image));
    ASSERT_EQ(image.pixels.size(), 64 * 64 * 4u);
    EXPECT_EQ(At(0, 0), (Pixel{51, 102, 153, 255}));
    EXPECT_EQ(At(63, 63), (Pixel{51, 102, 153, 255}));
    ASSERT_TRUE(CreateOrResizeDevice(device, 100, 30));
    ASSERT_TRUE(ReadBackBuffer(device, image));
    EXPECT_EQ(image.width, 100);
    EXPECT_EQ(device.activeViewport, (GpuViewport{0, 0, 100, 30}));

    // Minimised: frames go on, without a picture.
    ASSERT_TRUE(CreateOrResizeDevice(device, 0, 0));
    ClearTarget(device, 1, 1, 1, 1);
    Draw(device, *MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 0, 0));
    PresentFrame(device);
    EXPECT_FALSE(ReadBackBuffer(device, image));
    ASSERT_TRUE(CreateOrResizeDevice(device, 100, 30));
    EXPECT_TRUE(ReadBackBuffer(device, image));
}

TEST_F(Device, ClearsTouchOnlyTheirPart) {
    const auto nearRectangle = MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 0, 0);
    const auto farRectangle =
        MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 1, -1, 0.5f);
    Draw(device, *nearRectangle);
    ClearStencil(device);
    VertexBufferLock(*farRectangle);
    for (int i = 0; i < 4; i++) {
        VertexBufferSetColor(*farRectangle, i, 1, 0, 0, 1);
    }
    VertexBufferUnlock(*farRectangle);
    Draw(device, *farRectangle);
    EXPECT_EQ(At(8, 8), white);
    ClearDepth(device);
    EXPECT_EQ(At(8, 8), white);
    Draw(device, *farRectangle);
    EXPECT_EQ(At(8, 8), (Pixel{255, 0, 0, 255}));
}

// The driver was reset. Nobody who holds buffers or effects notices.
TEST_F(Device, LostGpuIsReplaced) {
    device.renderTargetsEnabled = true;
    ASSERT_TRUE(CreateRenderTarget(device, 0, 32, 16));
    const auto buffer = MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 0, 0);
    const auto effect = MakeEffect(
        "[VERTEXFORMAT] XYZ DIFFUSE [DEFINES] PSVECTOR Tint; [TECHNIQUE] Model3 [PASS0] "
        "[POSITION] oPos = iPos; [SHADER] Out = Tint; [END]");
    SetEffectVector4Values(effect.get(), "Tint", 0, 1, 0, 1);
    Draw(device, *buffer, effect.get());
    device.status = GpuStatus::DeviceLost;
    ASSERT_TRUE(CreateOrResizeDevice(device, 64, 64));
    EXPECT_EQ(device.status, GpuStatus::Ok);
    ClearTargetBlack(device);
    Draw(device, *buffer, effect.get());
    EXPECT_EQ(At(8, 8), (Pixel{0, 255, 0, 255}));
    Draw(device, *buffer);
    EXPECT_EQ(At(8, 8), white);
    SetRenderState(device, renderTarget, firstRenderTargetId);
    Draw(device, *buffer);
    EXPECT_EQ(At(8, 4), white);
}

TEST_F(Device, CanBeShutDownAndCreatedAgain) {
    const auto buffer = MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 0, 0);
    Draw(device, *buffer);
    ShutdownDevice(device);
    Draw(device, *buffer);
    ASSERT_TRUE(CreateOrResizeDevice(device, 64, 64)) << device.error;
    Draw(device, *buffer);
    EXPECT_EQ(At(8, 8), white);
}

TEST_F(Device, LogsIntoTheGivenFolder) {
    ShutdownDevice(device);
    const TemporaryFolder folder(testing::TempDir());
    device.options.logFolder = folder.Path();
    ASSERT_TRUE(CreateOrResizeDevice(device, 64, 64)) << device.error;
    WriteRenderLog(device, "off");
    device.renderLogEnabled = true;
    WriteRenderLog(device, "on");
    EXPECT_EQ(ReadTextFile(JoinPath(folder.Path(), "vornak_log.txt")), "on\n");
}

// Draws can be looked at without a GPU.
class DeviceWithoutGpu : public testing::Test {
protected:
    void SetUp() override {
        auto recording = std::make_unique<RecordingGpuDevice>();
        calls = &recording->calls;
        device.gpu = std::move(recording);
        device.options.programFolder = "missing";
        ASSERT_TRUE(CreateOrResizeDevice(device, 64, 64));
        buffer = MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 0, 0);
        VertexBufferSetDevice(effect, device);
        ASSERT_FALSE(VertexBufferSetEffect(effect,
                                           "[VERTEXFORMAT] XYZ [TECHNIQUE] Model3 [PASS0] "
                                           "[POSITION] oPos = iPos; "
                                           "[SHADER] Out = vec4(1,1,1,1); [END]"));
    }

    RenderDevice device;
    const std::vector<GpuCall>* calls = nullptr;
    std::shared_ptr<VertexBuffer> buffer;
    VertexBuffer effect;
};

TEST_F(DeviceWithoutGpu, RecordsItsDraws) {
    Draw(device, *buffer, &effect);
    ASSERT_EQ(calls->back().kind, GpuCallKind::Draw);
    EXPECT_EQ(calls->back().draw.count, 6u);
    EXPECT_EQ(RecordedState(calls->back().draw).cull, GpuCull::Back);
    EXPECT_EQ(FrameRate(0.02), 50);
}

// Else an endless script piles up work that the GPU is busy with long after the stop.
TEST_F(DeviceWithoutGpu, GetsLongFramesInParts) {
    int waiting = 0, mostWaiting = 0;
    for (int i = 0; i < 5000; i++) {
        Draw(device, *buffer, &effect);
    }
    for (const GpuCall& call : *calls) {
        waiting = call.kind == GpuCallKind::EndFrame ? 0 : waiting + 1;
        mostWaiting = std::max(mostWaiting, waiting);
    }
    EXPECT_LT(mostWaiting, 1100);
}

// The GPU would stand still between them.
TEST_F(DeviceWithoutGpu, GetsTheFramesOfLargeScenesWhole) {
    for (const int parts : {2, 1}) {
        const size_t first = calls->size();
        for (int i = 0; i < 1100; i++) {
            Draw(device, *buffer, &effect);
        }
        device.lastPresentSeconds = ClockSeconds() + 60; // it was quick, however busy the machine
        PresentFrame(device);
        EXPECT_EQ(
            std::count_if(calls->begin() + first, calls->end(),
                          [](const GpuCall& call) { return call.kind == GpuCallKind::EndFrame; }),
            parts);
    }
}
