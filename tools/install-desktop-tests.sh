#!/bin/sh
# Installs the virtual screen, key store and window manager for e2e/desktop, on Debian and as root.
set -eu
if which Xvfb xdotool openbox tint2 dbus-daemon gnome-keyring-daemon import dunst >/dev/null; then
  exit 0
fi
sh "$(dirname "$0")/apt-install.sh" --no-install-recommends \
  xvfb xdotool openbox tint2 dbus gnome-keyring imagemagick dunst libsecret-1-0 python3 iproute2 curl openssl procps
