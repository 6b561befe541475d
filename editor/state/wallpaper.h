#pragma once

// The picture behind the 3D view.

#include <string>

struct RenderDevice;

constexpr int wallpaperTexture = 900;

struct Wallpaper {
    std::string wallpaperPath;                  // that the user chose
    std::string wallpaperLoadedPath = "<none>"; // that was tried last
    bool wallpaperLoaded = false;               // the texture shows it
    int screenWidth = 0, screenHeight = 0;      // when a picture was read last
};

// Whenever the user chose another picture or the view's size changed. A picture that is missing or
// can't be read leaves the one before.
void ReloadBackgroundPicture(Wallpaper& wallpaper, RenderDevice& device);
// After the user chose a picture: reads it even if it is the one that is shown.
void LoadWallpaper(Wallpaper& wallpaper, RenderDevice& device);
void FreeWallpaperTexture(Wallpaper& wallpaper, RenderDevice& device);
