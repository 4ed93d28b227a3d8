#!/bin/sh
# Installs the Dovecot that e2e/dovecot.ts runs in a folder of its own. Needs root on Debian; quick when it is already there.
set -eu

programs=/opt/tavro-dovecot
if [ -x $programs/imap ] && [ -x $programs/auth ]; then
  exit 0
fi

sh "$(dirname "$0")/apt-install.sh" --no-install-recommends dovecot-core
update-rc.d dovecot disable

# The package with the IMAP part would remove Cyrus, so it is only unpacked, beside links to the programs of the other.
unpacked=$(mktemp -d)
trap 'rm -rf "$unpacked"' EXIT
chmod 755 "$unpacked"
cd "$unpacked"
apt-get download -qq -o APT::Sandbox::User=root "dovecot-imapd=$(dpkg-query -W -f '${Version}' dovecot-core)"
dpkg-deb -x dovecot-imapd_*.deb .
mkdir -p $programs
ln -sf /usr/lib/dovecot/* $programs
cp usr/lib/dovecot/imap* $programs
