#include "engine/mesh/spatial_sort.h"

#include <gtest/gtest.h>
