#pragma once

// A picture in the middle of the screen while the program starts. It shows for as long as it lives.

#include "platform/ui/rgba_picture.h"

#include <memory>
#include <string_view>

class QLabel;

class Splash {
public:
    // The picture has two pixels to a point. The texts stand in its lower left corner.
    Splash(const RgbaPicture& picture, std::string_view title, std::string_view note);
    ~Splash();

private:
    std::unique_ptr<QLabel> window;
};
