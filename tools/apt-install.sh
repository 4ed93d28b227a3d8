#!/bin/sh
# Installs packages of Debian, as apt-get takes them: apt-install.sh [OPTIONS] NAME...
set -eu

as_root=$([ "$(id -u)" = 0 ] || echo sudo)

# A mail server's package starts it on the standard ports. Nobody wants that here, and this is Debian's own way to say so.
policy=/usr/sbin/policy-rc.d
if [ ! -e "$policy" ]; then
  trap '$as_root rm -f "$policy"' EXIT
  printf '#!/bin/sh\nexit 101\n' | $as_root tee "$policy" >/dev/null
  $as_root chmod 755 "$policy"
fi

$as_root apt-get update -qq
$as_root env DEBIAN_FRONTEND=noninteractive apt-get install -qq -y "$@" >/dev/null
