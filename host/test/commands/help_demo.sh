# What all commands have in common: help, options and the version; and `vexa demo`.
expect "no such command" 2 'no command "nonsense"' "$vexa" nonsense
expect "an argument too many" 2 'no arguments' "$vexa" classes extra
expect "no such option" 2 'no option "--jsn"' "$vexa" classes --jsn
expect "a full disk" 1 "can't be written" bash -c '"$0" classes --json > /dev/full' "$vexa"
expect "help on a command" 0 'pixeltype=TYPE' "$vexa" copy --help
expect "help on a command, asked the other way" 0 'pixeltype=TYPE' "$vexa" help copy
options=0
while read -r command option; do  # as the help of each command lists them
  options=$((options + 1))
  answer=$("$vexa" "$command" "$option" nothing 2>&1)
  ! grep 'there is no option' <<<"$answer" || { echo "vexa $command refuses $option"; wrong=1; }
done < <(for command in $("$vexa" --help | sed -n 's/^  \([a-z]*\) .*/\1/p'); do
  "$vexa" "$command" --help | sed -nE "s/^  (--[a-z]+|[A-Za-z]+=).*/$command \1/p"
done)
[ $options -gt 30 ] || { echo "the help lists $options options"; wrong=1; }
expect "the version" 0 '^vexa [0-9]+\.[0-9]+\.[0-9]+$' "$vexa" --version
expect "demo" 0 'A landscape of 640 x 360 cells' "$vexa" demo
