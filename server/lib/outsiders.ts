import type { ServerEntry } from '../config-types.ts'

/**
 * Whether somebody is an outsider: signed in to a mail server that they have entered themselves, which isn't in the
 * configuration. Anybody can run such a server and sign in to it under any number of names, so a limit per user doesn't
 * stop them. That is why all outsiders together have a limit too, which leaves room for everybody else.
 */
export function isOutsider({ server }: { server: Pick<ServerEntry, 'custom'> }): boolean {
  return server.custom === true
}
