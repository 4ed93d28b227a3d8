#!/bin/sh
# Installs the Cyrus that e2e/cyrus.ts runs in a folder of its own. Needs root on Debian; quick when it is already there.
set -eu

if [ -x /usr/lib/cyrus/bin/master ] && [ -x /usr/lib/cyrus/bin/httpd ]; then
  exit 0
fi

# The packages start a mail server and a mail transport on the standard ports. Nobody wants those here,
# and this is Debian's own way to say so.
policy=/usr/sbin/policy-rc.d
if [ ! -e "$policy" ]; then
  trap 'rm -f "$policy"' EXIT
  printf '#!/bin/sh\nexit 101\n' >"$policy"
  chmod 755 "$policy"
fi

sh "$(dirname "$0")/apt-install.sh" --no-install-recommends cyrus-imapd cyrus-caldav
# Nor at the next start of the machine.
update-rc.d cyrus-imapd disable
