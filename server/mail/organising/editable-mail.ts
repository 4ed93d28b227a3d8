import type { JmapConnection } from '../../jmap/connection.ts'
import { Failure } from '../../lib/failure.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

/** Returns the mail of an account. Throws if it can't be changed. */
export function editableMail(connection: JmapConnection, accountId: unknown): ReadOnlyJmap {
  const mail = new ReadOnlyJmap(connection, accountId)
  if (mail.account.readOnly || connection.server.mailActions !== true)
    throw new Failure(403, 'ACTIONS_DISABLED', 'Mail organization is not enabled for this connection.')
  return mail
}
