#!/bin/sh
# Installs Debian packages. Takes the arguments of "apt-get install": apt-install.sh [OPTIONS] NAME...
set -eu

as_root=$([ "$(id -u)" = 0 ] || echo sudo)

# Packages of mail servers would start them on the standard ports. This file is Debian's way to prevent that.
policy=/usr/sbin/policy-rc.d
if [ ! -e "$policy" ]; then
  trap '$as_root rm -f "$policy"' EXIT
  printf '#!/bin/sh\nexit 101\n' | $as_root tee "$policy" >/dev/null
  $as_root chmod 755 "$policy"
fi

$as_root apt-get update -qq
$as_root env DEBIAN_FRONTEND=noninteractive apt-get install -qq -y "$@" >/dev/null
