#!/usr/bin/env bash
# Fails when libraries define a function or variable twice:  check_names.sh NM LIBRARY...
# Inline functions and templates may be in many, which nm marks as weak. Names with two underscores
# in front are the compiler's own, such as those of the sanitizers.
set -euo pipefail
nm=$1
shift
twice=$("$nm" --print-file-name --defined-only --extern-only --format=posix "$@" |
    awk '$3 ~ /^[TDBRGSC]$/ && $2 !~ /^__/ {
        where = $1
        sub(/^.*\//, "", where)
        sub(/:$/, "", where)
        count[$2]++
        places[$2] = places[$2] " " where
    }
    END {
        for (name in count) {
            if (count[name] > 1) {
                print name " is in" places[name]
            }
        }
    }')
if [ -n "$twice" ]; then
    c++filt <<<"$twice" | sed 's/^/Error: /' >&2
    exit 1
fi
