import type { JmapConnection } from '../../jmap/connection.ts'
import { Failure } from '../../lib/failure.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

/**
 * Returns the mail of an account for a service that changes it. Throws if that isn't allowed. `ReadOnlyJmap` itself
 * only reads; the service writes with `updateObject` and similar functions.
 */
export function editableMail(connection: JmapConnection, accountId: unknown): ReadOnlyJmap {
  const mail = new ReadOnlyJmap(connection, accountId)
  if (mail.account.readOnly || connection.server.mailActions !== true)
    throw new Failure(403, 'ACTIONS_DISABLED', 'Mail organization is not enabled for this connection.')
  return mail
}
