#pragma once

// Programs that nobody wrote, which work on texts: variables with and without a buffer, members,
// literals and parameters, often the same one twice, with and without an end. Their functions call
// each other and themselves, and change the globals that they were given.

#include <string>

#include "engine/script/tests/random_choices.h"

class RandomTextProgram : RandomChoices {
public:
    explicit RandomTextProgram(uint32_t seed) : RandomChoices{{seed}} {}

    std::string Make() {
        text =
            "struct Item { char tiny[4], name[12]; int count; char part[16], odd[20], line[48]; "
            "vector v; }\nstruct Item s, r[3];\n"
            "string title = \"abc\", other = \"abcdefghijklmnopqrst\", none;\n"
            "char small[5], part[16], page[70]; int sum; vector w;\n";
        for (int i = 0; i < smallFunctions; i++) {
            const std::string number = std::to_string(i);
            text += "int look" + number + "(char *a, char *b) { if (strcmp(a," + Literal() +
                    ") == 0) return 5; " + Pick({"", "title = b; ", "if (a) sum++; "}) +
                    "int n; n = strlen(b); " + Pick({"", "if (sum > 3) n = sum; "}) +
                    "return n * 3 + strcmp(b," + Literal() + "); }\n";
            text += "int change" + number + "(char *a) { if (a[0] == " + Pick({"0", "'a'"}) + ") " +
                    Pick({"a = ", "a[0] = 'x'; else a = "}) + Literal() + "; " +
                    (Random(2) == 0 ? "" : "strcpy(a," + Literal() + "); ") +
                    "return strlen(a); }\n";
        }
        for (functions = 0; functions < 3; functions++) {
            text += "int f" + std::to_string(functions) +
                    "(char *a, char *b, struct Item item, int depth)\n{\n";
            AddBody();
            text += "return strlen(a) + n;\n}\n";
        }
        isEntry = true;
        text += "struct Item item;\nvoid OPEN() {}\nvoid CLOSE() {}\nvoid LOOP()\n{\n";
        text += "string a = \"ab\"; char b[33]; int depth = 2;\n";
        AddBody();
        text += "sum += " + Call(2) + ";\n}\n";
        return text;
    }

private:
    // Around the sizes of the texts and of the pieces that they are read in.
    std::string Length() {
        return Pick({"0",  "1",  "2",  "3",  "4",  "5",  "7",  "8",  "11", "12", "15", "16",
                     "17", "19", "20", "31", "32", "33", "47", "48", "69", "70", "300"});
    }

    std::string Literal() {
        std::string letters;
        for (int length = std::stoi(Length()), i = 0; i < length; i++) {
            letters += Random(60) == 0 ? 'X' : static_cast<char>('a' + i % 26);
        }
        return '"' + letters + '"';
    }

    std::string Item() {
        return Pick({"s", "item", "item", "mine", "r[1]", "r[k%3]", "r[n>k]", "r[k*2]"});
    }

    std::string String() { return Pick({"a", "a", "b", "title", "other", "none", "own"}); }

    std::string Variable() {
        return Random(2) == 0   ? String()
               : Random(3) == 0 ? Pick({"small", "part", "page", "local"})
                                : Item() + Pick({".tiny", ".name", ".part", ".odd", ".line"});
    }

    // A structure is a text as well, one that overlaps its members.
    std::string Text() { return Random(3) == 0 ? Literal() : Random(8) == 0 ? Item() : Variable(); }

    std::string Call(int function) {
        const std::string first = Text();
        const std::string name = "f" + std::to_string(function);
        return (Random(5) == 0 ? "executeFunction(\"" + name + "\"," : name + "(") + first + "," +
               (Random(4) == 0 ? first : Text()) + "," + Item() + ",depth-1)";
    }

    std::string Number() {
        switch (Random(10)) {
            case 8:
                return "look" + std::to_string(Random(smallFunctions)) + "(" + Text() + "," +
                       Text() + ")";
            case 9:
                return "change" + std::to_string(Random(smallFunctions)) + "(" + Text() + ")";
            case 0:
            case 1:
                return "strlen(" + Text() + ")";
            case 2:
                return "(" + Number() + Pick({"+", "*", "-"}) + Number() + ")";
            case 3:
                return Pick({"k", "item.count", "mine.count", "x"});
            default:
                return "strcmp(" + Text() + "," + Text() + ")";
        }
    }

    void AddStatement(bool isInLoop) {
        switch (Random(16)) {
            case 0:
            case 1:
                text += String() + "=" + Text();
                break;
            case 2:
            case 3:
            case 4:
                text += "strcpy(" + Text() + "," + Text() + ")";
                break;
            case 5: { // may leave no end
                const std::string literal = Literal();
                text += "memcpy(" + Variable() + "," + literal + "," +
                        std::to_string(literal.size() - 2) + ")";
                break;
            }
            case 6:
                text += Random(3) == 0   ? "free(" + String() + ")"
                        : Random(2) == 0 ? "alloc(" + String() + "," + Length() + ")"
                                         : String() + "[" + Length() + "]=" + Pick({"0", "'c'"});
                break;
            case 7:
                text += Random(2) == 0
                            ? "sprintf(" + Variable() + ",\"%s%5s\"," + Text() + "," + Text() + ")"
                            : "strncpy(" + Variable() + "," + Text() + "," + Length() + "," +
                                  Text() + "," + Length() + ")";
                break;
            case 8:
                text += "if(" + Variable() + ")n++";
                break;
            case 9:
                text += Pick({"x=", "item.count+=", "mine.count+=", "w=(w+s.v)*",
                              "s.v.x=", "mine.v=(mine.v+w)*"}) +
                        Number();
                break;
            case 10:
            case 11:
                text += "if(depth>0)n+=" + Call(Random(isEntry ? functions : functions + 1));
                break;
            case 12:
                if (!isInLoop) {
                    text += "for(k=0;k<3;k++){\n";
                    for (int i = Random(6); i >= 0; i--) {
                        AddStatement(true);
                    }
                    text += "}\n";
                    return;
                }
                [[fallthrough]];
            default:
                text += "n=(n*3+" + Number() + ")%10007";
        }
        text += ";\n";
    }

    void AddBody() {
        text += "int k, n; float x; string own = \"abcd\"; char local[24]; struct Item mine;\n";
        for (int i = 0; i < 14; i++) {
            AddStatement(false);
        }
        text += "sum = (sum * 7 + n + x) % 100003;\n";
    }

    static constexpr int smallFunctions = 3;
    std::string text;
    bool isEntry = false;
    int functions = 0;
};
