#pragma once

// Programs that nobody wrote but that compile: statements of all kinds on variables of all kinds.
// Their LOOP ends soon.

#include <string>

#include "engine/script/tests/random_choices.h"

class RandomProgram : RandomChoices {
public:
    explicit RandomProgram(uint32_t seed) : RandomChoices{{seed}} {}

    std::string Make() {
        // Some have numbers only, as structures change how a function is compiled.
        hasStructures = Random(4) != 0;
        text =
            "int seen, g0 = 3, g1 = -7, t[8] = {5, 0, -2, 9, 1, 2, 3, 4}, t2[3][4];\n"
            "float h0 = 0.5, h1 = 1000.25, u[8] = {1.5, -2, 0, 7, 0.1, 2, 3, 4};\n";
        if (hasStructures) {
            text +=
                "struct Item { int a, c[3]; float b; vector v; char n[6]; }\n"
                "struct Item s, r[4];\nvector w = {1, 2, 3};\nmatrix m;\npixel p = {2, 5};\n"
                "string title = \"title\", name = \"\"; char buffer[12], page[40];\n"
                // They change what they are given.
                "int put(char *text, int at, int c) {\n"
                "int k; for (k = 0; k < 3; k++) { text[at] += c; c += text[k]; } return c; }\n"
                "float shift(vector a, float by) {\n"
                "int k; for (k = 0; k < 3; k++) { a.x += by; w.y -= a.x; } return a.x + w.y; }\n"
                "float add(struct Item items, int at, float by) {\n"
                "int k; for (k = 0; k < 3; k++) { items[at].b += by; items[at].c[k] += at; }\n"
                "items.v = items[at].v * 0.5; return items[at].b + items.a; }\n";
        }
        for (int i = 0; i < smallFunctions; i++) {
            AddSmallFunction(i);
        }
        for (functions = 0; functions < 4; functions++) {
            AddFunction();
        }
        // Only LOOP uses these.
        text += "int e0 = 2, e1; float y0 = 0.25, y1;\n";
        text += hasStructures ? "vector z0 = {4, 5, 6}, z1;\n" : "";
        isEntry = true;
        text += "void OPEN() {}\nvoid CLOSE() {}\nvoid LOOP()\n{\nint a; float b;\n";
        AddBody();
        text += "h0 += f0(3, 2.5) + f1(g0, h0) + f2(-2, 0.25) + f3(5, h1);\n}\n";
        return text;
    }

private:
    // Mostly inside of the array.
    std::string Index(int count) {
        const std::string size = std::to_string(count);
        return Random(30) == 0  ? Int(1)
               : Random(2) == 0 ? std::to_string(Random(count))
               : Random(2) == 0 ? Pick({"k0", "k1", "k2", "i0", "j0", "j1", "k0-1", "k1+j0"})
                                : Pick({"k0%", "k1%", "abs(k0-5)/2%", "(k1*3+1)%"}) + size;
    }

    std::string IntVariable() {
        switch (Random(hasStructures ? 10 : 6)) {
            case 0:
                return Pick({"g0", "g1"});
            case 1:
                return "t[" + Index(8) + "]";
            case 2:
                return "t2[" + Index(3) + "][" + Index(4) + "]";
            case 6:
                return Pick({"s.a", "s.c[1]", "r[2].a"});
            case 7:
                return "r[" + Index(4) + "].c[" + Index(3) + "]";
            case 8:
                return "l[" + Index(5) + "]";
            case 9:
                return Pick({"a", "s.n[2]", "buffer[3]", "title[1]"});
            default:
                return isEntry && Random(2) == 0 ? Pick({"e0", "e1"}) : Pick({"i0", "i1", "i2"});
        }
    }

    std::string FloatVariable() {
        switch (Random(hasStructures ? 8 : 5)) {
            case 0:
                return Pick({"h0", "h1", "b"});
            case 1:
                return "u[" + Index(8) + "]";
            case 5:
            case 6:
                return Pick({"s.b", "w.x", "v0.y", "r[1].v.z", "p.y", "m.a23"});
            case 7:
                return "r[" + Index(4) + "].b";
            default:
                return isEntry && Random(2) == 0 ? Pick({"y0", "y1"}) : Pick({"x0", "x1", "x2"});
        }
    }

    // Ints of which the compiler knows how large they get: to the ends of an int, and just beyond.
    std::string Bounded(int depth) {
        if (depth == 0) {
            return Random(2) == 0   ? Pick({"j0", "j1", "k0", "k1"})
                   : Random(3) == 0 ? "(" + IntVariable() + Pick({"%5)", "%256)", ">>29)"})
                                    : Pick({"1", "2", "3", "-1", "-4", "65536", "268435456",
                                            "1073741823", "2147483640", "-2147483640"});
        }
        if (Random(3) == 0) {
            return "(" + Bounded(depth - 1) + Pick({"%", "%", "<<", ">>"}) +
                   Pick({"1", "2", "3", "8", "29", "30", "-7", "65537", "j0"}) + ")";
        }
        return "(" + Bounded(depth - 1) + Pick({"+", "-", "*"}) + Bounded(Random(depth)) + ")";
    }

    std::string Int(int depth) {
        return Random(3) == 0 ? Pick({"0", "1", "2", "3", "-1", "7", "100", "2000000000"})
               : depth > 0 && Random(2) == 0 ? Expression(depth - 1)
                                             : IntVariable();
    }

    std::string Number(int depth) {
        if (depth == 0) {
            return Random(4) == 0   ? Pick({"0", "1", "0.5", "2", "-3.25", "0.001", "3000000000.0"})
                   : Random(2) == 0 ? IntVariable()
                                    : FloatVariable();
        }
        return Expression(depth - 1);
    }

    std::string Expression(int depth) {
        switch (Random(hasStructures ? 18 : 13)) {
            case 0:
                return Pick({"abs(", "sqrt(", "sin(", "cos(", "sinq(", "cosp(", "atan("}) +
                       Number(depth) + ")";
            case 1:
                return "(" + Number(depth) + Pick({"%", "<<", ">>"}) +
                       (Random(2) == 0 ? Pick({"1", "2", "8", "10", "-3", "0"}) : Number(depth)) +
                       ")";
            case 2:
                return "(" + Condition(depth) + ")";
            case 3:
                return "(" + Int(depth) + Pick({"+", "-", "*"}) + Int(depth) + ")";
            case 4:
                if (Random(2) == 0) {
                    return "small" + std::to_string(Random(smallFunctions)) + "(" + Number(depth) +
                           "," + Number(depth) + ")";
                }
                if (functions > 0 && loops < 2) {
                    return "f" + std::to_string(Random(functions)) + "(" + Number(depth) + "," +
                           Number(depth) + ")";
                }
                return Number(depth);
            case 13:
                return "(" + VectorVariable() + "|" + VectorVariable() + ")";
            case 15:
                return "put(" + Pick({"title", "buffer"}) + "," + Index(5) + "," + Int(0) + ")";
            case 16:
                return "shift(" + VectorVariable() + "," + Number(0) + ")";
            case 17:
                return "add(" + Pick({"s", "r[0]", "r[2]", "r[i1%4]"}) + "," + Index(2) + "," +
                       Number(0) + ")";
            case 14:
                return Random(2) == 0 ? "strlen(" + Text() + ")"
                                      : "strcmp(" + TextVariable() + "," + Text() + ")";
            default:
                return "(" + Number(depth) + Pick({"+", "-", "*", "/", "+", "-", "*"}) +
                       Number(depth) + ")";
        }
    }

    std::string Condition(int depth) {
        if (depth > 0 && Random(4) == 0) {
            return "(" + Condition(depth - 1) + Pick({"&&", "||"}) + Condition(depth - 1) + ")";
        }
        return Random(6) == 0
                   ? Number(depth)
                   : Number(depth) + Pick({"<", "<=", ">", ">=", "==", "!="}) + Number(depth);
    }

    std::string VectorVariable() {
        if (isEntry && Random(2) == 0) {
            return Pick({"z0", "z1"});
        }
        return Random(4) == 0 ? "r[" + Index(4) + "].v" : Pick({"v0", "v1", "w", "s.v"});
    }

    std::string Vector(int depth) {
        if (depth == 0) {
            return VectorVariable();
        }
        switch (Random(6)) {
            case 0:
                return "(" + Vector(depth - 1) + "*" + Number(0) + ")";
            case 1:
                return "(" + Vector(depth - 1) + "*m)";
            case 2:
                return "(" + Vector(depth - 1) + "^" + Vector(depth - 1) + ")";
            case 3:
                return "-" + VectorVariable();
            default:
                return "(" + Vector(depth - 1) + Pick({"+", "-", "*", "/"}) + Vector(depth - 1) +
                       ")";
        }
    }

    std::string TextVariable() {
        return Pick({"title", "name", "page", "buffer", "s.n", "r[1].n"});
    }

    std::string Text() {
        return Random(2) == 0 ? TextVariable()
                              : Pick({"\"\"", "\"title\"", "\"tip\"", "\"fifteen letters\"",
                                      "\"sixteen letters.\"", "\"a title that is longer\"",
                                      "\"a title that is much too long for a page here\""});
    }

    // What native code computes in ways of its own. The result is added to a global one.
    void AddShortCut() {
        const std::string divisor = Pick({"", "", "/2", "/3", "/8", "/1000", "/2147483647"});
        std::string variable = Pick({"j0", "j1"});
        switch (Random(4)) {
            case 0:
                variable = Random(2) == 0 ? IntVariable() : "t[(k0+8)%8]";
                text += variable + "=" + (Random(2) == 0 ? Bounded(2) : Int(2)) + divisor;
                break;
            case 1: {
                // 1073741952 + 1.00000012 * 63.9999924 is nearly halfway between two floats.
                variable = Pick({"x0", "x1", "b"});
                const std::string product = Pick({"x3*63.9999924", "x3*x4", "x1*x2", "h0*u[1]"});
                const std::string other = Random(2) == 0 ? "0.25" : FloatVariable();
                const std::string sign = Pick({"+", "-"});
                text += Random(2) == 0 ? variable + Pick({"=1073741952;", "=-1073741952;"}) : "";
                text += variable + (Random(3) == 0   ? sign + "=" + product
                                    : Random(2) == 0 ? "=" + product + sign + variable
                                                     : "=" + variable + "*" + other + sign + "x4");
                break;
            }
            default:
                text += variable + "=" + Bounded(Random(3)) + divisor;
        }
        text += ";\nseen=(seen%65521)*3+" + variable + "%30011;\n";
    }

    void AddAssignment() {
        if (Random(4) == 0) {
            AddShortCut();
            return;
        }
        const std::string operation = Pick({"=", "=", "=", "+=", "-=", "*=", "/="});
        switch (Random(hasStructures ? 9 : 6)) {
            case 0:
                text += IntVariable() + Pick({"++", "--"});
                break;
            case 1:
            case 2:
            case 3:
                text += IntVariable() + operation + Number(2);
                break;
            case 6:
                text += VectorVariable() + "=" + Vector(2);
                break;
            case 7:
                text += Pick({"m=m*n", "n=m", "p=p*0.5", "p=p+p", "n.Rotation(x0,1,0)",
                              "v0.Init(x0,i0,2)", "sprintf(buffer,\"%d %f\",i0,x0)", "title=buffer",
                              "strcpy(s.n,title)", "q=q*q"});
                break;
            case 8:
                text += Random(2) == 0 ? Pick({"title", "name"}) + "=" + Text()
                                       : "strcpy(" + TextVariable() + "," + Text() + ")";
                break;
            default:
                text += FloatVariable() + operation + Number(2);
        }
        text += ";\n";
    }

    void AddLoop(int depth) {
        const std::string counter = "k" + std::to_string(loops++);
        const std::string limit = Pick({"3", "4", "5", "8", "9", "l0", "g2", "12.5"});
        switch (Random(4)) {
            case 0:
                text += counter + "=0; while(" + counter + "<7";
                text += Random(2) == 0 ? "&&" + Condition(1) + ")" : ")";
                text += "{" + counter + "++;\n";
                break;
            case 1:
                text +=
                    "for(" + counter + "=10;" + counter + ">" + limit + ";" + counter + "-=3){\n";
                break;
            default:
                text += "for(" + counter + "=" + Pick({"0", "i0%3", "-2"}) + ";" + counter + "<" +
                        limit + ";" + counter + Pick({"++", "+=2", "++"}) + "){\n";
        }
        AddStatements(depth - 1);
        if (Random(4) == 0) {
            text += "if(" + Condition(1) + ")break;\n";
        }
        text += "}\n";
        loops--;
    }

    void AddStatement(int depth) {
        const int kind = depth == 0 ? 9 : Random(10);
        if (kind < 2 && loops < 3) {
            AddLoop(depth);
        } else if (kind == 2 || kind == 3) {
            text += "if(" + Condition(2) + "){\n";
            AddStatements(depth - 1);
            if (Random(2) == 0) {
                text += "}else{\n";
                AddStatements(depth - 1);
            }
            text += "}\n";
        } else if (kind == 4) {
            text += "switch(" + Number(1) + "){\n";
            for (int i = Random(6); i >= 0; i--) {
                text += "case " + Pick({"0", "1", "-2", "3", "7", "g0", "100"}) + ":\n";
                AddAssignment();
                text += Random(2) == 0 ? "break;\n" : "";
            }
            text += "}\n";
        } else if (kind == 5 && Random(8) == 0) {
            text += isEntry ? "return 0;\n" : "return " + Number(2) + ";\n";
        } else {
            AddAssignment();
        }
    }

    void AddStatements(int depth) {
        for (int i = Random(4); i >= 0; i--) {
            AddStatement(depth);
        }
    }

    void AddBody() {
        text += "int i0,i1,i2=4,k0,k1,k2,l0=6,g2=3; float x0,x1=1.5,x2;\n";
        text += "int j0,j1=2; float x3=1.00000012,x4=63.9999924;\n";
        text +=
            hasStructures ? "int l[5]; vector v0,v1={1,0.5,-2}; matrix n; pixel q={1,2};\n" : "";
        text += isEntry && hasStructures ? "m.Transform(0.5,1,2,3,4,5);\n" : "";
        for (int i = 0; i < 4; i++) {
            AddStatement(3);
        }
    }

    std::string SmallExpression() {
        const std::string first = Pick({"a", "b", "c", "g1", "h0", "3", "0.5", "-2", "70000"});
        return Random(3) == 0 ? first
                              : "(" + first + Pick({"+", "-", "*", "/", "%", "<"}) +
                                    Pick({"a", "b", "c", "g0", "h1", "7", "0.25"}) + ")";
    }

    // Most of these take the place of their calls.
    void AddSmallFunction(int number) {
        text += Pick({"int small", "float small"}) + std::to_string(number) +
                "(int a, float b) { " + Pick({"int c = 3;", "float c;"});
        for (int i = Random(3); i > 0; i--) {
            const std::string change =
                Pick({"c=", "c=", "a=", "b=", "g0=", "h0="}) + SmallExpression() + ";";
            text += Random(2) == 0
                        ? change
                        : "if(" + SmallExpression() + ") " +
                              (Random(2) == 0 ? change : "return " + SmallExpression() + ";");
        }
        text += "return " + SmallExpression() + "; }\n";
    }

    void AddFunction() {
        text += Pick({"int f", "float f"}) + std::to_string(functions) + "(int a, float b)\n{\n";
        AddBody();
        text += "return i0+i1*x1;\n}\n";
    }

    static constexpr int smallFunctions = 4;
    std::string text;
    bool hasStructures = true, isEntry = false;
    int functions = 0, loops = 0;
};
