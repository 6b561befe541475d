#pragma once

// Pictures and films in files, made of the scene or of other pictures.

#include "engine/edit/core/edit.h"
#include "engine/scene/tracing/traced_pictures.h"

struct TracedPictureOptions {
    std::string path; // of the PNG file
    TracedPicture kind = TracedPicture::RayCast;
    int width = 320, height = 200;
    TraceCamera camera;                        // of the view, whose middle is shown
    CopyOnWrite<ImageBuffer> environment = {}; // behind the scene; empty: black
};
// The scene stays as it is.
Outcome SaveTracedPicture(Edit& edit, const TracedPictureOptions& options);

// A film of pictures that all have the same size:
//
//     "MOVIE" | i32 number of frames | for each: i32 length, a JPEG 2000 picture
Outcome SaveMovie(Edit& edit, const std::string& path, const std::vector<std::string>& pictures);
