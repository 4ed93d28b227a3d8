#!/bin/sh
# Installs Cyrus for e2e/cyrus.ts, on Debian and as root. Does nothing if it is already installed.
set -eu

# Debian's dovecot-imapd removes only imapd, so the other programs don't prove that Cyrus is complete.
bin=/usr/lib/cyrus/bin
if [ -x $bin/master ] && [ -x $bin/httpd ] && [ -x $bin/imapd ]; then
  exit 0
fi

sh "$(dirname "$0")/apt-install.sh" --no-install-recommends cyrus-imapd cyrus-caldav
# It shouldn't start when the machine boots, either.
update-rc.d cyrus-imapd disable
