#include "engine/render/tests/device_test.h"

#include "platform/files/program_folders.h"

DeviceTest::DeviceTest() {
    // Effects are compiled once for all tests of a run.
    static const ProgramFolders folders = FindProgramFolders();
    static const TemporaryFolder cache(testing::TempDir());
    device.options.programFolder = folders.program;
    device.options.cacheFolder = cache.Path();
    device.options.gpu.validation = true;
    device.options.gpu.softwareDriver = true;
    device.options.onMessage = [this](std::string_view text) { messages += text; };
}

void DeviceTest::SetUp() {
    ASSERT_TRUE(CreateOrResizeDevice(device, 64, 64)) << device.error;
    BeginFrame(device);
    ClearTargetBlack(device);
}

void DeviceTest::TearDown() {
    EXPECT_EQ(device.status, GpuStatus::Ok);
    EXPECT_EQ(messages, "");
}

Pixel DeviceTest::At(int x, int y) {
    ImageBuffer image;
    EXPECT_TRUE(ReadTarget(device, CurrentTarget(device), image));
    const uint8_t* pixel = image.pixels.data() + 4 * (y * image.width + x);
    return {pixel[0], pixel[1], pixel[2], pixel[3]};
}

std::shared_ptr<VertexBuffer> DeviceTest::MakeEffect(std::string_view source) {
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    const std::optional<EffectFailure> failure = VertexBufferSetEffect(*buffer, source);
    EXPECT_EQ(failure ? failure->text : "", "");
    return buffer;
}

void DeviceTest::MakeTexture(int index, const std::array<uint8_t, 4>& color) {
    CreateTextureSquare(device, index, 1, color, 1, 0);
}

std::shared_ptr<VertexBuffer> MakeRectangle(RenderDevice& device, int flags, float x0, float y0,
                                            float x1, float y1, float z) {
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    buffer->flags = flags;
    EXPECT_TRUE(VertexBufferAllocate(*buffer, 4, 6));
    VertexBufferLock(*buffer);
    for (int i = 0; i < 4; i++) {
        const bool right = i == 1 || i == 2;
        const bool bottom = i >= 2;
        VertexBufferSetPosition(*buffer, i, {right ? x1 : x0, bottom ? y1 : y0, z});
        VertexBufferSetNormal(*buffer, i, {0, 0, -1});
        VertexBufferSetUV(*buffer, i, right, bottom);
    }
    VertexBufferUnlock(*buffer);
    VertexBufferCreateIndexResource(*buffer);
    VertexBufferSetTriangle(*buffer, 0, 0, 1, 2);
    VertexBufferSetTriangle(*buffer, 1, 0, 2, 3);
    VertexBufferUnlockIndices(*buffer);
    return buffer;
}

void Draw(RenderDevice& device, VertexBuffer& buffer, VertexBuffer* effect) {
    SetCurrentEffectBuffer(device, effect);
    SetCurrentVertexBuffer(device, &buffer);
    DrawVertexBuffer(device);
    SetCurrentEffectBuffer(device, nullptr);
}
