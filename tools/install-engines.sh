#!/bin/sh
# Installs Firefox and WebKit, the engine of Safari, in which e2e/engines.spec.ts uses the page. Needs root on Debian.
set -eu
if which firefox-esr WebKitWebDriver Xvfb >/dev/null; then
  exit 0
fi
sh "$(dirname "$0")/apt-install.sh" --no-install-recommends firefox-esr webkit2gtk-driver xvfb
