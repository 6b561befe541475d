#pragma once

// The words of a line or a text, as editors of code find them. What they return points into the
// text; empty: there is no word.

#include <string_view>

bool IsLetter(char character);        // A to Z, a to z
bool IsDigit(char character);         // 0 to 9
bool IsWordCharacter(char character); // both, and '_'

// The longest run of such characters around the index.
std::string_view IdentifierAtIndex(std::string_view text, int index); // of IsWordCharacter
std::string_view LetterWordAt(std::string_view text, int index);
std::string_view AlnumWordAt(std::string_view text, int index); // letters and digits

// A letter word that stands directly behind a point: a member, or a choice of components.
std::string_view MemberWordAt(std::string_view text, int index);

// The word that ends just before the column, with a point at its end: "p." of "x = p." and "x" of
// "p.x". Nothing within a comment.
std::string_view WordBeforeColumn(std::string_view line, int column);

// Where the comment of a line of a script begins, outside texts; the line's length: it has none.
size_t CommentStart(std::string_view line);

// Where the word begins that ends before the last `character`; 0: at the line's start, or there is
// no such character.
size_t FindWordBeforeChar(std::string_view line, char character);

bool ContainsWord(std::string_view word, std::string_view text);
// Also when the text holds only the beginning of the word, at least 5 characters of it.
bool FuzzyContains(std::string_view word, std::string_view text);

bool EqualIgnoringCase(char a, char b);
