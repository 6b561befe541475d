#pragma once

// Hints for a game's author, in the log: a function can't do what it was asked for, and the game
// goes on.

#include <string>

struct Session;

// Each line once in a game: many scripts ask in every frame.
void ReportOnce(Session& session, const std::string& line);
