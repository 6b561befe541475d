#include "engine/animation/bone_pose.h"

#include <gtest/gtest.h>
