#include "engine/formats/model/model_files.h"

#include <algorithm>
#include <cassert>

namespace {

constexpr size_t maximumRemarks = 20;

} // namespace

std::optional<std::vector<uint8_t>> ReadSideFile(const ModelSource& source, std::string_view name) {
    return source.readSideFile ? source.readSideFile(name) : std::nullopt;
}

ModelResult RefuseModel(std::string reason) {
    assert(!reason.empty());
    ModelResult result;
    result.reason = std::move(reason);
    return result;
}

void AddRemark(ModelResult& result, std::string remark) {
    std::vector<std::string>& remarks = result.remarks;
    if (remarks.size() > maximumRemarks ||
        std::find(remarks.begin(), remarks.end(), remark) != remarks.end()) {
        return;
    }
    remarks.push_back(remarks.size() < maximumRemarks ? std::move(remark)
                                                      : "Further remarks are not listed.");
}
