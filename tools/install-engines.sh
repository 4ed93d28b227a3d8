#!/bin/sh
# Installs Firefox and WebKit, Safari's engine, for e2e/engines.spec.ts, on Debian and as root.
set -eu
if which firefox-esr WebKitWebDriver Xvfb >/dev/null; then
  exit 0
fi
sh "$(dirname "$0")/apt-install.sh" --no-install-recommends firefox-esr webkit2gtk-driver xvfb
