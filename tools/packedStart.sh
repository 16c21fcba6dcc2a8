# What a packed Tessel does first: it unpacks what follows this script in the same file, and starts it. `package.mjs`
# writes the lines before this one, which say what is packed and what it needs.
APPIMAGE=$(readlink -f "$0") && export APPIMAGE
export NODE_ENV=production
arguments=$#
fail() {
  echo "$1" >&2
  # A file manager passes none, and has no terminal.
  [ $arguments -gt 0 ] || [ -t 2 ] || show "$1"
  exit 1
}
command -v node >/dev/null || fail "$needs: install it, then start again."
node --version | awk -F '[v.]' "{ exit !($wanted) }" ||
  fail "$needs, and this is $(node --version): install a newer one."

# Unpacked anew when anything of it is missing or cut short, whole or not at all.
is_whole() {
  (cd "$program" && [ -s .files ] &&
    cut -d ' ' -f 2- .files | tr '\n' '\0' | xargs -0 stat -c '%s %n' | cmp -s - .files) 2>/dev/null
}
if ! is_whole; then
  mkdir -p "$cache" && part=$(mktemp -d "$cache/part.XXXXXX") &&
    tail -n "+$archive" "$APPIMAGE" | tar -xmz -C "$part" 2>/dev/null && { is_whole || { rm -rf "$program"; mv -T "$part" "$program"; }; }
  rm -rf "$part"
fi
is_whole || fail "Tessel could not be unpacked into $cache: make room there, or download it again."

if [ "$1" = "$trial" ]; then
  # An update tries out whether this version starts: it shows no window, and takes nothing away.
  unset DISPLAY WAYLAND_DISPLAY
else
  # Of other versions the one that was started last stays, and so does what runs, or is being unpacked by another start.
  touch "$program"
  (cd "$cache" && ls -t | grep -v ^part | tail -n +3 | while read -r old; do
    # Its name comes as a file: as an argument, it would find itself.
    echo "$old" | grep -qsFf - /proc/[0-9]*/cmdline || rm -rf "$old"
  done)
  find "$cache" -maxdepth 1 -name 'part.*' -mmin +60 -exec rm -rf {} +
fi
exec node "$program/desktop/main.js" "$@"
