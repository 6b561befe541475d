#include "editor/state/wallpaper.h"

#include "engine/image/picture_files.h"
#include "engine/render/render_device.h"
#include "platform/files/files.h"

void ReloadBackgroundPicture(Wallpaper& wallpaper, RenderDevice& device) {
    const bool isNew = wallpaper.wallpaperPath != wallpaper.wallpaperLoadedPath;
    const bool isOtherSize = device.screenWidth != wallpaper.screenWidth ||
                             device.screenHeight != wallpaper.screenHeight;
    if (!isNew && (wallpaper.wallpaperLoaded || !isOtherSize)) {
        return;
    }
    wallpaper.wallpaperLoadedPath = wallpaper.wallpaperPath;
    if (!FileExists(wallpaper.wallpaperPath)) {
        return;
    }
    // Also for a damaged picture, which would be read again in every frame.
    wallpaper.screenWidth = device.screenWidth;
    wallpaper.screenHeight = device.screenHeight;
    ImageBuffer picture;
    if (!LoadImageByExtension(wallpaper.wallpaperPath, picture)) {
        return;
    }
    if (picture.grey) {
        ExpandGreyImage(picture);
        FillImageAlpha(picture, 255);
    }
    SetRenderState(device, renderNewTextures, withoutMipmaps);
    FreeTexture(device, wallpaperTexture);
    CreateTexture(device, wallpaperTexture, picture.width, picture.height, picture.pixels,
                  picture.width, picture.height, 0);
    SetRenderState(device, renderNewTextures, withMipmaps);
    wallpaper.wallpaperLoaded = true;
}

void LoadWallpaper(Wallpaper& wallpaper, RenderDevice& device) {
    wallpaper.wallpaperLoadedPath = Wallpaper().wallpaperLoadedPath;
    ReloadBackgroundPicture(wallpaper, device);
}

void FreeWallpaperTexture(Wallpaper& wallpaper, RenderDevice& device) {
    if (wallpaper.wallpaperLoaded) {
        FreeTexture(device, wallpaperTexture);
    }
    wallpaper = {.wallpaperPath = wallpaper.wallpaperPath};
}
