// Tile maps that games keep as a text: each character is a cell, row after row.

#include "engine/scriptapi/arguments/handlers.h"

namespace {

// Marks with `filling`, among spaces, the cells that hang together with the first and are like it.
std::string CharacterGridFill(std::span<const char> grid, int width, int first, char filling,
                              bool diagonal) {
    const int height = static_cast<int>(grid.size()) / width;
    std::string mask(grid.size(), ' ');
    std::vector<bool> visited(grid.size());
    std::vector<int> waiting = {first};
    visited[first] = true;
    while (!waiting.empty()) {
        const int cell = waiting.back(), x = cell % width, y = cell / width;
        waiting.pop_back();
        mask[cell] = filling;
        for (int row = std::max(y - 1, 0); row <= std::min(y + 1, height - 1); row++) {
            for (int column = std::max(x - 1, 0); column <= std::min(x + 1, width - 1); column++) {
                const int next = row * width + column;
                if ((diagonal || row == y || column == x) && !visited[next] &&
                    grid[next] == grid[first]) {
                    visited[next] = true;
                    waiting.push_back(next);
                }
            }
        }
    }
    return mask;
}

enum class GridResult { Filled, Mask };

template <GridResult result, bool diagonal>
int32_t Fill(ScriptCall& call) {
    const ScriptText bytes = call.Bytes(0);
    const int x = call.Int(1), y = call.Int(2), width = call.Int(3), height = call.Int(4);
    if (x < 0 || x >= width || y < 0 || y >= height || !bytes.writable ||
        ByteCount(width, height) > static_cast<size_t>(bytes.size)) {
        return 0;
    }
    const std::span grid(bytes.data, ByteCount(width, height));
    const char filling = static_cast<char>(call.Int(5));
    const char mark = filling == ' ' ? '#' : filling;
    const std::string mask = CharacterGridFill(grid, width, y * width + x, mark, diagonal);
    for (size_t i = 0; i < grid.size(); i++) {
        grid[i] = mask[i] == mark ? filling : result == GridResult::Mask ? ' ' : grid[i];
    }
    // The spaces of the mask count too when the filling is a space.
    return static_cast<int32_t>(filling == ' ' ? std::ssize(mask) : std::ranges::count(mask, mark));
}

constexpr ScriptHandler handlers[] = {
    {"strFill", Fill<GridResult::Filled, false>},
    {"strFillDiag", Fill<GridResult::Filled, true>},
    {"strMask", Fill<GridResult::Mask, false>},
    {"strMaskDiag", Fill<GridResult::Mask, true>},
};

} // namespace

void BindTextsTextGridFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Free);
}
