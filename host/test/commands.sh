#!/usr/bin/env bash
# Calls the host program as people and scripts do. Each check says what was wrong.
set -u
vexa=$1
folder=$(mktemp -d); trap 'rm -rf "$folder"' EXIT
export VEXA_SETTINGS=$folder
wrong=0
expect() { # WHAT STATUS PATTERN COMMAND...: the exit status, and a pattern that standard output or error must match
  local what=$1 status=$2 pattern=$3; shift 3
  local answer; answer=$("$@" 2>&1); local got=$?
  if [ $got != "$status" ] || ! grep -qE -- "$pattern" <<<"$answer"; then
    echo "$what: exit status $got, answer: $answer"; wrong=1
  fi
}
expect "classes for people" 0 'PixelBlock +\{AB1B6868-' "$vexa" classes
expect "classes for scripts" 0 '"name": ?"PixelBlock"' "$vexa" classes --json
"$vexa" classes --json | python3 -m json.tool >/dev/null || { echo "classes --json is no JSON"; wrong=1; }
expect "register" 0 'registered' "$vexa" register
expect "registered classes" 0 'vexaDataSourcesRaster.PixelBlock' cat "$folder/user/settings.json"
expect "unregister" 0 'removed' "$vexa" unregister --json
expect "nothing left" 1 '' grep -q PixelBlock "$folder/user/settings.json"
chmod 500 "$folder/user"
[ "$(id -u)" = 0 ] || expect "register without the right to" 1 "can't be" "$vexa" register
chmod 700 "$folder/user"
expect "no such command" 2 'usage: vexa' "$vexa" nonsense
expect "demo" 0 'pixel' "$vexa" demo
exit $wrong
