#!/bin/sh
# Installs Dovecot for e2e/dovecot.ts, on Debian and as root. Does nothing if it is already installed.
set -eu

programs=/opt/tavro-dovecot
if [ -x $programs/imap ] && [ -x $programs/auth ]; then
  exit 0
fi

sh "$(dirname "$0")/apt-install.sh" --no-install-recommends dovecot-core
update-rc.d dovecot disable

# Installing dovecot-imapd would remove Cyrus, so this only unpacks it. The links to dovecot-core complete it.
unpacked=$(mktemp -d)
trap 'rm -rf "$unpacked"' EXIT
chmod 755 "$unpacked"
cd "$unpacked"
apt-get download -qq -o APT::Sandbox::User=root "dovecot-imapd=$(dpkg-query -W -f '${Version}' dovecot-core)"
dpkg-deb -x dovecot-imapd_*.deb .
mkdir -p $programs
ln -sf /usr/lib/dovecot/* $programs
cp usr/lib/dovecot/imap* $programs
