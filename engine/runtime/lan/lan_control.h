#pragma once

// What the thread of a session does with messages, and when connections come and go. All of it runs
// with the session's lock.

#include "engine/runtime/lan/lan_session.h"

constexpr double lanPatience = 10; // seconds for all that others have to do

void LanQueueMessage(LanSession& session, LanConnection& connection, LanType type,
                     std::span<const uint8_t> data = {}, std::string_view name = {});
void LanQueueToAll(LanSession& session, LanType type, std::span<const uint8_t> data = {},
                   std::string_view name = {}, const LanConnection* except = nullptr);

// Null: there is none, or it has not joined.
LanConnection* ConnectionOfPlayer(LanSession& session, int player);

// These may end connections, also the one that they are given.
void HandleLanMessage(LanSession& session, LanConnection& connection, const LanMessage& message);
void LoseLanConnection(LanSession& session, LanConnection& connection);

// For a connection that this node has just made, or could not make in time.
void GreetLanPeer(LanSession& session, LanConnection& connection, const LanDial& dial);
void GiveUpLanDial(LanSession& session, const LanDial& dial);

// The server of a mesh keeps players who died, and a new server those who have yet to follow it.
void RemoveAbsentPlayers(LanSession& session);

// What is due by the clock.
void KeepLanHouse(LanSession& session, double now);
