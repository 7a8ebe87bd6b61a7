#!/usr/bin/env bash
# Of several copies of an inline function or template the linker keeps one. So a file that is
# compiled for newer processors than the rest must not have any: older ones would run it.
#   symbols_test.sh BUILD_DIRECTORY
set -euo pipefail
cd "$1"

checked=0
failed=0
while read -r object; do
  [ -f "$object" ] || continue # only part of the tree is built
  checked=$((checked + 1))
  weak=$(nm -C --defined-only "$object" | grep -E '^[0-9a-f]+ [VWuvw] ' || true)
  [ -z "$weak" ] && continue
  echo "$object shares with others:"
  echo "$weak"
  failed=1
done < <(sed -nE 's/.*"command": .* -m(sse|ssse|avx|fma|bmi|popcnt|lzcnt|arch=).* -o ([^ ]+) .*/\2/p' \
  compile_commands.json | sort -u)
echo "$checked objects checked"
[ "$checked" -gt 0 ] && [ "$failed" = 0 ]
