#!/usr/bin/env python3
"""Writes game_api_functions.inc from a listing of the script functions.

    tools/generate_game_api.py LISTING > game_api_functions.inc

The listing holds a line for each function, in the order of its position in the table:

    - 295 `int Pad(int key)`: same handler as `pad` (284)

Behind the signature stand, where they apply, "mode 2" (the handler returns a float) or "mode 3" (it
works on the caller's variables), the function whose handler it shares, or a trivial handler
(`ReturnOneHandler`, `ReturnZeroHandler`). Other lines of the file are passed over.
"""
import re
import sys

FIRST_POSITION = 201
MODES = {'': 'Int', '2': 'Float', '3': 'Program'}


def read_rows(text):
    rows = []
    for position, signature, notes in re.findall(r'(?m)^- (\d+) `([^`]*\))`(.*)$', text):
        if int(position) != FIRST_POSITION + len(rows):
            if rows:
                sys.exit(f'position {position} stands where {FIRST_POSITION + len(rows)} belongs')
            continue
        mode = re.search(r'mode (\d)', notes)
        shared = re.search(r'same handler as `\w+` \((\d+)\)', notes)
        trivial = re.search(r'`Return(One|Zero)Handler`', notes)
        handler = shared[1] if shared else {'One': 'one', 'Zero': 'zero'}[trivial[1]] if trivial else 'own'
        known = re.sub(r'mode \d|same handler as `\w+` \(\d+\)|`Return\w+Handler`|[:;\s]', '', notes)
        if known:
            sys.exit(f'position {position}: unknown note "{notes}"')
        rows.append((signature, MODES[mode[1] if mode else ''], handler))
    return rows


rows = read_rows(open(sys.argv[1], encoding='utf-8').read())
if not rows:
    sys.exit('no functions found')
print('// Made by tools/generate_game_api.py. Signature, calling mode, and the handler: its own, a trivial')
print('// one, or that of the function at a position.')
for signature, mode, handler in rows:
    print(f'{{"{signature}", ScriptCallMode::{mode}, {handler}}},')
