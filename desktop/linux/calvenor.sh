#!/bin/sh
exec /usr/bin/node /usr/lib/calvenor/desktop/main.mjs "$@"
