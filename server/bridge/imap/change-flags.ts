import type { ImapResponse } from 'imapflow'
import { isRefusal } from './classify.ts'
import { expandLimited } from './expand-range.ts'
import { atom, responseCodeValues, uidsArgument } from './imapflow-internals.ts'
import { uidIn } from './imapflow-records.ts'
import type { FlagChange } from './mailbox-connection.ts'
import type { SelectedFolder } from './selected-folder.ts'

/**
 * Adds or removes flags of messages in the selected folder. Returns the messages that the server skipped, as somebody
 * else has changed them.
 */
export async function changeFlags(
  folder: SelectedFolder,
  sign: '+' | '-',
  uids: readonly number[],
  flags: string[],
  { unchangedSince, isFirst = false }: Pick<FlagChange, 'unchangedSince' | 'isFirst'> = {},
): Promise<number[]> {
  const condition = unchangedSince === undefined ? [] : [[atom('UNCHANGEDSINCE'), atom(unchangedSince)]]
  const name = atom(`${sign}FLAGS${isFirst ? '' : '.SILENT'}`)
  const changedUids = new Set<number>()
  const noteChange = async ({ attributes }: ImapResponse) => void changedUids.add(uidIn(attributes?.[1]))
  const store = () =>
    folder.command(
      'UID STORE',
      [uidsArgument(uids), ...condition, name, flags.map(atom)],
      isFirst ? { FETCH: noteChange } : {},
    )
  // Some servers respond NO when somebody else changes the message at the same moment.
  const response = await store().catch((error: unknown) => (isRefusal(error) ? store() : Promise.reject(error)))
  const [modified = ''] = responseCodeValues(response, 'MODIFIED') ?? []
  const skipped = expandLimited(modified, uids.length)
  return isFirst ? uids.filter((uid) => skipped.includes(uid) || !changedUids.has(uid)) : skipped
}
