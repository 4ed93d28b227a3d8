#!/bin/sh
# Installs the Cyrus that e2e/cyrus.ts runs in a folder of its own. Needs root on Debian; quick when it is already there.
set -eu

# Debian's dovecot-imapd takes the place of imapd alone and leaves the rest.
bin=/usr/lib/cyrus/bin
if [ -x $bin/master ] && [ -x $bin/httpd ] && [ -x $bin/imapd ]; then
  exit 0
fi

sh "$(dirname "$0")/apt-install.sh" --no-install-recommends cyrus-imapd cyrus-caldav
# Nor shall it start with the machine.
update-rc.d cyrus-imapd disable
