// Searches whose rules are functions of the script: the best move in a game for two, and steps that
// repeat until they are told to stop.

#include <limits>

#include "engine/game/game_playing.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

namespace {

// Of an unknown name it is fn_void, which scripts define for that.
ScriptCallback FunctionOr(const ScriptCall& call, int argument) {
    if (const ScriptFunction* function = NamedFunction(call, argument)) {
        return function;
    }
    for (const auto& function : call.Program().functions) {
        if (function->name == "fn_void") {
            return function.get();
        }
    }
    return {};
}

// ---- Alpha-beta search. Positions are valued for colour 0.

struct AlphaBetaFunctions {
    ScriptCallback evaluate, listMoves, doMove, keepBestMove, valueWithoutMoves;
};

int32_t RegisterAlphaBeta(ScriptCall& call) {
    RunShare<AlphaBetaFunctions>(call) = {FunctionOr(call, 0), FunctionOr(call, 1),
                                          FunctionOr(call, 2), FunctionOr(call, 3),
                                          FunctionOr(call, 4)};
    return 0;
}

class AlphaBetaSearch {
public:
    AlphaBetaSearch(const ScriptCall& call, int maximumDepth)
        : call(call),
          functions(RunShare<AlphaBetaFunctions>(call)),
          maximumDepth(maximumDepth),
          shownColour(NamedInt(call.context.state.names, "ALPHABETA_COLOR")),
          shownDepth(NamedInt(call.context.state.names, "ALPHABETA_DEPTH")),
          shownMove(NamedInt(call.context.state.names, "ALPHABETA_NUMBER")) {}

    // What the position is worth to the colour that moves next.
    int Value(int depth, int colour, int alpha, int beta) {
        shownColour = colour;
        shownDepth = depth;
        if (depth >= maximumDepth) {
            const int value = Run(functions.evaluate);
            return colour == 1 ? -value : value;
        }
        const int moveCount = Run(functions.listMoves);
        if (moveCount <= 0 || alpha >= beta) {
            return Run(functions.valueWithoutMoves);
        }
        for (int move = 0; move < moveCount && alpha < beta && ScriptGoesOn(call.context); move++) {
            RunMove(functions.doMove, depth, colour, move);
            const int value = -Value(depth + 1, 1 - colour, -beta, -alpha);
            if (value > alpha) {
                RunMove(functions.keepBestMove, depth, colour, move);
                alpha = value;
            }
        }
        return alpha;
    }

private:
    int Run(const ScriptCallback& callback) {
        constexpr int most = std::numeric_limits<int>::max(); // the smallest one has no opposite
        const ScriptFunction* function = callback.Function();
        return function != nullptr && !call.context.failed
                   ? std::max(RunScriptFunction(call.context, *function, {}), -most)
                   : 0;
    }
    void RunMove(const ScriptCallback& callback, int depth, int colour, int move) {
        shownColour = colour;
        shownDepth = depth;
        shownMove = move;
        Run(callback);
    }

    const ScriptCall& call;
    const AlphaBetaFunctions functions;
    const int maximumDepth;
    int32_t &shownColour, &shownDepth, &shownMove;
};

int32_t CallAlphaBeta(ScriptCall& call) {
    constexpr int window = 100000;
    constexpr int deepest = 512; // each level takes some of the thread's stack
    const AlphaBetaFunctions& functions = RunShare<AlphaBetaFunctions>(call);
    for (const ScriptCallback* function :
         {&functions.evaluate, &functions.listMoves, &functions.doMove, &functions.keepBestMove,
          &functions.valueWithoutMoves}) {
        if (!*function) {
            return 0;
        }
    }
    const int value = AlphaBetaSearch(call, std::min(call.Int(1), deepest))
                          .Value(0, call.Int(0) == 1 ? 1 : 0, -window, window);
    RestartFrameTimer(*call.session); // thinking is no time of the game
    return value;
}

// ---- Steps

struct RecursionFunctions {
    ScriptCallback isDone, doStep;
};

int32_t RegisterRecursion(ScriptCall& call) {
    ThreadShare<RecursionFunctions>(call) = {FunctionOr(call, 0), FunctionOr(call, 1)};
    return 0;
}

// A step may register other functions for the next one.
int32_t RunRecursion(ScriptCall& call) {
    int32_t& shownDepth = NamedInt(call.context.state.names, "REC_DEPTH");
    for (int depth = 0; ScriptGoesOn(call.context); depth++) {
        const RecursionFunctions functions = ThreadShare<RecursionFunctions>(call);
        const ScriptFunction* isDone = functions.isDone.Function();
        const ScriptFunction* doStep = functions.doStep.Function();
        if (isDone == nullptr || doStep == nullptr) {
            break;
        }
        shownDepth = depth;
        if (RunScriptFunction(call.context, *isDone, {}) != 0 || call.context.failed) {
            break;
        }
        RunScriptFunction(call.context, *doStep, {});
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"registerAlphaBeta", RegisterAlphaBeta},
    {"callAlphaBeta", CallAlphaBeta},
    {"registerRecursive", RegisterRecursion},
    {"callRecursiveFunction", RunRecursion},
};

} // namespace

void BindSearchingGameSearchFunctions(Session& session) {
    BindHandlers(session, handlers);
}
