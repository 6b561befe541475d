#include "engine/animation/object_links.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/animation/links_above.h"

using testing::ElementsAre;

TEST(ObjectLinks, Depths) {
    // 0 has 1 and 2; 3 follows 2, and also 1 by a longer way; 4 is alone. 3 closes a ring.
    const std::vector<ObjectLink> links = {{0, 1, {}}, {0, 2, {}}, {1, 2, {}}, {2, 3, {}},
                                           {3, 0, {}}, {9, 1, {}}, {0, -4, {}}};
    EXPECT_THAT(AssignLinkDepths(links, 5, 0), ElementsAre(0, 1, 2, 3, 0));
    EXPECT_THAT(AssignLinkDepths(links, 5, 4), ElementsAre(0, 0, 0, 0, 0));
    EXPECT_THAT(AssignLinkDepths(links, 5, -1), ElementsAre(0, 0, 0, 0, 0));
}

TEST(ObjectLinks, OneOfSeveralParents) {
    const std::vector<ObjectLink> links = {{0, 1, {}}, {2, 3, {}}, {0, 3, {}}, {9, 3, {}}};
    EXPECT_THAT(FindLinksAbove(links, 4), ElementsAre(nullptr, &links[0], nullptr, &links[1]));
}
