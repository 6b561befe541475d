#include "engine/script/text_evaluation.h"

#include <cmath>
#include <optional>

#include "engine/script/arithmetic.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr int maximumDepth = 200;

// Reads the text from the left. Once something doesn't fit, it has failed and stays so.
struct Evaluation {
    std::string_view text;
    bool isWhole = false;
    float angleFactor = 1;
    int depth = 0;
    bool failed = false;
};

bool Accept(Evaluation& e, std::string_view sign) {
    if (!e.text.starts_with(sign)) {
        return false;
    }
    e.text.remove_prefix(sign.size());
    return true;
}

double EvaluateSum(Evaluation& e);

double Fail(Evaluation& e) {
    e.failed = true;
    return 0;
}

double Round(const Evaluation& e, double value) {
    return e.isWhole ? static_cast<double>(TruncateToInt(value))
                     : static_cast<double>(static_cast<float>(value));
}

double EvaluateInParentheses(Evaluation& e) {
    const double value = EvaluateSum(e);
    return Accept(e, ")") ? value : Fail(e);
}

double EvaluateOperand(Evaluation& e) {
    while (Accept(e, "+")) { // it says nothing
    }
    if (Accept(e, "-")) {
        if (++e.depth > maximumDepth) {
            return Fail(e);
        }
        const double value = EvaluateOperand(e);
        e.depth--;
        return -value;
    }
    if (Accept(e, "(")) {
        return EvaluateInParentheses(e);
    }
    if (!e.isWhole) {
        if (Accept(e, "cos(")) {
            return std::cos(EvaluateInParentheses(e) * e.angleFactor);
        }
        if (Accept(e, "sin(")) {
            return std::sin(EvaluateInParentheses(e) * e.angleFactor);
        }
        if (Accept(e, "tan(")) {
            return std::tan(EvaluateInParentheses(e) * e.angleFactor);
        }
        if (Accept(e, "atn(")) {
            return std::atan(EvaluateInParentheses(e)) / e.angleFactor;
        }
        if (Accept(e, "abs(")) {
            return std::fabs(EvaluateInParentheses(e));
        }
    }
    const size_t length =
        std::min(e.text.find_first_not_of(e.isWhole ? "0123456789" : "0123456789."), e.text.size());
    if (length == 0) {
        return Fail(e);
    }
    const double value = ParseDouble(e.text.substr(0, length));
    e.text.remove_prefix(length);
    return Round(e, value);
}

double EvaluateProduct(Evaluation& e) {
    if (++e.depth > maximumDepth) {
        return Fail(e);
    }
    const double left = EvaluateOperand(e);
    double result = left;
    if (Accept(e, "*")) {
        const double right = EvaluateProduct(e);
        result = e.isWhole ? CalculateWrapped(IntArithmetic::Multiply, TruncateToInt(left),
                                              TruncateToInt(right))
                           : left * right;
    } else if (Accept(e, "/")) {
        const double right = EvaluateProduct(e);
        result = right != 0 ? left / right : e.isWhole ? 99999999 : 100000000;
    }
    e.depth--;
    return Round(e, result);
}

double EvaluateSum(Evaluation& e) {
    if (++e.depth > maximumDepth) {
        return Fail(e);
    }
    double result = EvaluateProduct(e);
    while (!e.failed) {
        if (Accept(e, "+")) {
            result += EvaluateProduct(e);
        } else if (Accept(e, "-")) {
            result -= EvaluateProduct(e);
        } else {
            break;
        }
        result = Round(e, result);
    }
    e.depth--;
    return result;
}

struct ConditionSigns {
    std::string_view both, either, equal;
};

bool EvaluateComparison(Evaluation& e, const ConditionSigns& signs);

bool EvaluateCondition(Evaluation& e, const ConditionSigns& signs) {
    if (++e.depth > maximumDepth) {
        return Fail(e) != 0;
    }
    bool result = EvaluateComparison(e, signs);
    if (Accept(e, signs.both)) {
        const bool right = EvaluateCondition(e, signs);
        result = result && right;
    } else if (Accept(e, signs.either)) {
        const bool right = EvaluateCondition(e, signs);
        result = result || right;
    }
    e.depth--;
    return result;
}

bool EvaluateComparison(Evaluation& e, const ConditionSigns& signs) {
    // A parenthesis may hold a condition or a part of a sum: try the first.
    if (e.text.starts_with("(")) {
        Evaluation inside = e;
        inside.text.remove_prefix(1);
        const bool value = EvaluateCondition(inside, signs);
        const bool isAll =
            Accept(inside, ")") && !inside.failed &&
            (inside.text.empty() || inside.text.starts_with(")") ||
             inside.text.starts_with(signs.both) || inside.text.starts_with(signs.either));
        if (isAll) {
            inside.depth = e.depth;
            e = inside;
            return value;
        }
    }
    struct Sign {
        std::string_view text;
        Comparison comparison;
    };
    const double left = EvaluateSum(e);
    for (const Sign& sign :
         {Sign{">=", Comparison::GreaterEqual}, Sign{">", Comparison::Greater},
          Sign{"<=", Comparison::LessEqual}, Sign{"<", Comparison::Less},
          Sign{signs.equal, Comparison::Equal}, Sign{"!=", Comparison::NotEqual}}) {
        if (Accept(e, sign.text)) {
            return Compare(sign.comparison, left, EvaluateSum(e));
        }
    }
    return true;
}

double EvaluateNumber(Evaluation e) {
    const double value = EvaluateSum(e);
    return e.failed || !e.text.empty() ? 0 : value;
}

bool EvaluateAsCondition(std::string_view text, const ConditionSigns& signs) {
    Evaluation e = {text};
    const bool value = EvaluateCondition(e, signs);
    return value && !e.failed && e.text.empty();
}

} // namespace

int32_t EvaluateIntText(std::string_view text) {
    return TruncateToInt(EvaluateNumber({text, true}));
}

float EvaluateFloatText(std::string_view text, float angleFactor) {
    return static_cast<float>(EvaluateNumber({text, false, angleFactor}));
}

bool EvaluateConditionText(std::string_view text) {
    return EvaluateAsCondition(text, {"&&", "||", "=="});
}

bool EvaluateConditionTextBasic(std::string_view text) {
    return EvaluateAsCondition(text, {"&", "|", "="});
}
