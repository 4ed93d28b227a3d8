#!/bin/sh
# Installs packages of Debian, as apt-get takes them: apt-install.sh [OPTIONS] NAME...
set -eu

as_root=$([ "$(id -u)" = 0 ] || echo sudo)
$as_root apt-get update -qq
$as_root env DEBIAN_FRONTEND=noninteractive apt-get install -qq -y "$@" >/dev/null
