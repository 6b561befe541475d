#include "engine/scriptapi/arguments/reports.h"

#include <set>

#include "engine/game/run_shares.h"
#include "engine/script/context.h"

namespace {

// A run share.
struct GivenReports {
    std::set<std::string> lines;
};

} // namespace

void ReportOnce(Session& session, const std::string& line) {
    if (RunShare<GivenReports>(session).lines.insert(line).second) {
        PrintScriptDebug(*session.script, line);
    }
}
