#include "engine/game/saved_views.h"

#include "engine/image/png.h"
#include "engine/render/render_device.h"
#include "engine/scene/packed_files.h"
#include "engine/session/game_host.h"
#include "engine/session/session.h"
#include "platform/files/path_names.h"

namespace {

constexpr int filter = 2; // the pixel above

void Report(Session& session, const std::string& path, bool isSaved) {
    if (isSaved) {
        MarkAsWrittenByGame(path);
    } else {
        ReportMessage(*session.host->device, "\"" + path + "\" can't be written.");
    }
}

void SaveOpaque(Session& session, std::string_view folder, std::string_view name,
                const ImageBuffer& picture) {
    const std::string path = JoinPath(folder, name);
    Report(session, path, SavePngRgb(path, picture, filter));
}

} // namespace

int SaveDirectionShot(Session& session, const ObjectShot& shot, std::string_view folder) {
    ImageBuffer picture;
    if (!RenderObjectShot(session, shot, picture)) {
        return -1;
    }
    const std::string path = JoinPath(folder, ShotName(shot.eye, shot.target) + ".png");
    Report(session, path, SavePngRgba(path, picture, filter));
    return AddTexturePicture(session, picture);
}

int SaveProbe(Session& session, const Vec3& point, std::string_view folder) {
    constexpr int side = 2048;
    ImageBuffer map, cross;
    if (!RenderProbeTexture(session, {.position = point}, side, map, cross)) {
        return -1;
    }
    SaveOpaque(session, folder, "probe_polaris.png", map);
    SaveOpaque(session, folder, "probe_crux.png", cross);
    return AddTexturePicture(session, map);
}

int SaveReflection(Session& session, const Vec3& point, const Vec3& direction,
                   std::string_view folder) {
    ImageBuffer picture;
    if (!RenderReflectionTexture(session, {.position = point}, direction, picture)) {
        return -1;
    }
    SaveOpaque(session, folder, "probe_relfection.png", picture);
    return AddTexturePicture(session, picture);
}
