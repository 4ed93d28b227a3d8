#!/bin/sh
# Installs Courier for e2e/courier.ts, on Debian and as root. Does nothing if it is already installed.
set -eu

programs=/opt/tavro-courier
if [ -x $programs/imapd ]; then
  exit 0
fi

sh "$(dirname "$0")/apt-install.sh" --no-install-recommends gamin libcourier-unicode4 libgdbm6 libidn12

# Installing courier-imap would remove Cyrus, so this only unpacks it and courier-authlib, which it needs.
unpacked=$(mktemp -d)
trap 'rm -rf "$unpacked"' EXIT
chmod 755 "$unpacked"
cd "$unpacked"
apt-get download -qq -o APT::Sandbox::User=root courier-imap courier-authlib
for package in *.deb; do
  dpkg-deb -x "$package" .
done
mkdir -p $programs
cp -P usr/lib/libcourierauth.so* $programs
cp usr/bin/imapd $programs
