# `vexa classes`, and `vexa register`, by which other hosts find them.
expect "classes for people" 0 'PixelBlock +\{AB1B6868-' "$vexa" classes
expect "classes for scripts" 0 '"name": ?"PixelBlock"' "$vexa" classes --json
"$vexa" classes --json | python3 -m json.tool >/dev/null || { echo "classes --json is no JSON"; wrong=1; }
expect "another host before" 1 '' "$other"
expect "register" 0 'registered' "$vexa" register
expect "another host finds the library" 0 'block is made' "$other"
expect "unregister" 0 'removed' "$vexa" unregister --json
expect "nothing left" 1 '' grep -q PixelBlock "$folder/user/settings.json"
chmod 500 "$folder/user"
[ "$(id -u)" = 0 ] || expect "register without the right to" 1 "can't be" "$vexa" register
chmod 700 "$folder/user"
