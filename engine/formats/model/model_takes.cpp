#include "engine/formats/model/model_takes.h"

#include <algorithm>

#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/model_text.h"

bool StoreTakes(Skeleton& skeleton, std::span<const ModelTake> takes, const TakePoser& pose,
                ModelBudget& budget, ModelResult& result) {
    std::vector<Mat4> matrices;
    int key = 0;
    for (const ModelTake& take : takes) {
        if (key + take.keyCount > boneKeyCount) {
            AddRemark(result, "Only the first " + std::to_string(skeleton.takes.size()) +
                                  " animations are read: bones have 1,024 keys.");
            break;
        }
        if (!budget.Spend(take.keyCount * take.poseEffort)) {
            result.reason = "The animations have more than 50 million keys of bones.";
            return false;
        }
        skeleton.takes.push_back({ModelName(take.name), key, take.keyCount, take.span});
        for (int step = 0; step < take.keyCount; step++) {
            const float share =
                static_cast<float>(step) / static_cast<float>(std::max(take.keyCount - 1, 1));
            pose(take, take.start + share * take.span, matrices);
            StoreSkinMatrices(skeleton, key++, matrices);
        }
        if (take.keyCount < take.longestCurve) {
            AddRemark(result, keysThinned);
        }
    }
    RemarkOnTakes(skeleton.takes, result);
    return true;
}
