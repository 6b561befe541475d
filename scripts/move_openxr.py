"""Turns the head, pulls the left trigger and pushes the right stick of Monado's remote headset.

try_openxr.sh starts it inside a network of its own. A packet has 376 bytes; what stands where:
the head's pose at 104 (quaternion x y z w, position), the left hand at 136 and the right one at
256; in a hand its pose at 0, the trigger at 72, the stick at 84, and whether it is active at 105.
"""

import math
import socket
import struct
import time

PACKET = 376
HEAD, HANDS = 104, (136, 256)
TRIGGER, STICK, ACTIVE = 72, 84, 105


def connect():
    for _ in range(100):
        try:
            return socket.create_connection(("127.0.0.1", 4242), timeout=10)
        except OSError:
            time.sleep(0.1)
    raise SystemExit("The runtime doesn't listen.")


def read(connection):
    packet = b""
    while len(packet) < PACKET:
        part = connection.recv(PACKET - len(packet))
        if not part:
            raise SystemExit("The runtime has closed the connection.")
        packet += part
    return bytearray(packet)


def put_pose(packet, place, yaw, position):
    turned = (0.0, math.sin(yaw / 2), 0.0, math.cos(yaw / 2))
    struct.pack_into("<7f", packet, place, *turned, *position)


connection = connect()
read(connection)
packet = read(connection)
put_pose(packet, HEAD, 0.3, (0.0, 1.6, 0.0))
for hand, side in zip(HANDS, (-1, 1)):
    put_pose(packet, hand, 0.0, (0.25 * side, 1.3, -0.5))
    packet[hand + ACTIVE] = 1
struct.pack_into("<f", packet, HANDS[0] + TRIGGER, 1.0)
struct.pack_into("<2f", packet, HANDS[1] + STICK, 1.0, 0.0)
connection.sendall(packet)
# The headset keeps its last state for as long as somebody is connected.
time.sleep(60)
