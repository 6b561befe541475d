#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/gpu/gpu.h"

TEST(GpuDevice, SaysWhyThereIsNone) {
    setenv("VK_ICD_FILENAMES", "/nowhere.json", 1);
    std::string error;
    EXPECT_EQ(CreateGpuDevice({}, error), nullptr);
    EXPECT_EQ(error, "No Vulkan driver is installed for this computer's GPU.");
    unsetenv("VK_ICD_FILENAMES");
}
