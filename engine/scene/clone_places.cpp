#include "engine/scene/clone_places.h"

#include "engine/mesh/prop.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/clone.h"

const Prop* MovingBodyOf(const Clone& clone) {
    const bool isByDistance = clone.forceDraw <= 0;
    return isByDistance ? clone.prop.get() : nullptr;
}

ObjectPlace PlaceOf(const Clone& clone) {
    if (const Prop* body = MovingBodyOf(clone)) {
        return {TranslationOf(body->displayMatrix), AnglesOfPlacement(body->displayMatrix)};
    }
    return {clone.position, clone.rotation};
}
