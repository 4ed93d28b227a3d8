#!/bin/sh
# Installs the Courier that e2e/courier.ts runs in a folder of its own. Needs root on Debian; quick when it is already there.
set -eu

programs=/opt/tavro-courier
if [ -x $programs/imapd ]; then
  exit 0
fi

sh "$(dirname "$0")/apt-install.sh" --no-install-recommends gamin libcourier-unicode4 libgdbm6 libidn12

# The package would remove Cyrus, so it is only unpacked, as is the one that brings a library and a service.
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
