#include "engine/scene/drawing/point_clouds.h"

bool DrawPointCloudObject(ScenePass&, SceneRecord&, int) {
    return {};
}
