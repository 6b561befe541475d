#pragma once

// Films of the 3D view: the game plays in steps of a thirtieth of a second, and each of its frames
// is kept in the size of the settings' captureWidth and captureHeight, until it stops. A keyframe
// animation ends the film with its last key or, if it loops, where it begins anew.
//
//     "MOVIE" | i32 number of frames | for each: i32 length, a JPEG 2000 picture

#include <string>

#include "engine/image/image_buffer.h"

struct EditorProgram;

// The 3D view of the last frame in this size, without tabs and panels. What doesn't fit is cut off
// at both sides. Empty: there is no picture.
ImageBuffer GrabViewPixels(EditorProgram& program, int width, int height);

struct MovieOptions {
    std::string path;   // of the film; of single pictures what stands before "0.png", "1.png" ...
    bool asPng = false; // single pictures
    bool isSuperSampled = false; // each pixel is the mean of four, which smooths edges
};

// Starts the game. Does nothing while one runs.
void StartMovieCapture(EditorProgram& program, const MovieOptions& options);
bool IsCapturingMovie(EditorProgram& program);
// For a tab that is closed: its film keeps the frames that it has. False: it could not be saved,
// which the user is told.
bool EndMovieCapture(EditorProgram& program);
// After each frame was presented. Ends the film when the game is over, and tells the user if it
// could not be written.
void CaptureMovieFrame(EditorProgram& program);
