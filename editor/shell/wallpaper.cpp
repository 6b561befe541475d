#include "editor/shell/wallpaper.h"

#include "engine/image/picture_files.h"
#include "engine/render/render_device.h"
#include "platform/files/files.h"

void ReloadBackgroundPicture(Wallpaper& wallpaper, RenderDevice& device) {
    constexpr int withoutMipmaps = 16, withMipmaps = 15;
    const bool isNew = wallpaper.wallpaperPath != wallpaper.wallpaperLoadedPath;
    const bool isOtherSize = device.screenWidth != wallpaper.screenWidth ||
                             device.screenHeight != wallpaper.screenHeight;
    if (!isNew && (wallpaper.wallpaperLoaded || !isOtherSize)) {
        return;
    }
    wallpaper.wallpaperLoadedPath = wallpaper.wallpaperPath;
    ImageBuffer picture;
    if (!FileExists(wallpaper.wallpaperPath) ||
        !LoadImageAnyFormat(wallpaper.wallpaperPath, picture)) {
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
    wallpaper.screenWidth = device.screenWidth;
    wallpaper.screenHeight = device.screenHeight;
}

void FreeWallpaperTexture(Wallpaper& wallpaper, RenderDevice& device) {
    if (wallpaper.wallpaperLoaded) {
        FreeTexture(device, wallpaperTexture);
    }
    wallpaper = {.wallpaperPath = wallpaper.wallpaperPath};
}
