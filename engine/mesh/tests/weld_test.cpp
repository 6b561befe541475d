#include "engine/mesh/weld.h"

#include <gtest/gtest.h>
