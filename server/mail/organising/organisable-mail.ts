import type { JmapConnection } from '../../jmap/connection.ts'
import { Failure } from '../../lib/failure.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

/** Reads the mail of an account, and refuses one whose mail may not be organised. */
export function organisableMail(connection: JmapConnection, accountId: unknown): ReadOnlyJmap {
  const mail = new ReadOnlyJmap(connection, accountId)
  if (mail.account.readOnly || connection.server.mailActions !== true)
    throw new Failure(403, 'ACTIONS_DISABLED', 'Mail organization is not enabled for this connection.')
  return mail
}
