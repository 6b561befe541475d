#include "engine/mesh/face_tags.h"

#include <gtest/gtest.h>
