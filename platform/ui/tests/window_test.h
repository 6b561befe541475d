#pragma once

#include <gmock/gmock.h>

#include <cstdlib>

#include "platform/ui/application.h"

// For tests with windows, which exist in memory only.
class WindowTest : public testing::Test {
protected:
    WindowTest() : application((setenv("QT_QPA_PLATFORM", "offscreen", 1), "test")) {}
    Application application;
};
