import type { ImapAttribute, ImapFlow, ImapResponse } from 'imapflow'
import { batches } from '../../jmap/ids.ts'
import { folderName, isNameable, MOST_AT_ONCE, sendAhead, type Wire } from './wire.ts'

/** So many until now: an answer can come late, and must not be taken for that to another search. */
let searches = 0

/** The folders in which something is found, and those that do not answer. All are opened and searched in one go. */
export async function foldersHolding(
  client: ImapFlow & Wire,
  paths: readonly string[],
  keys: ImapAttribute[],
): Promise<string[]> {
  const open = (path: string) => ({ tag: 'S', command: 'EXAMINE', attributes: [folderName(client, path)] })
  const attributes: ImapAttribute[] = [{ type: 'ATOM', value: 'RETURN' }, [{ type: 'ATOM', value: 'COUNT' }], ...keys]
  const empty = new Set<string | undefined>()
  for (const some of batches(paths.filter(isNameable), MOST_AT_ONCE)) {
    const asked = new Map(some.map((path) => [`F${++searches}`, path]))
    const commands = [...asked].flatMap(([tag, path]) => [open(path), { tag, command: 'UID SEARCH', attributes }])
    const note = async ({ attributes: [correlator, ...values] = [] }: ImapResponse) => {
      const tag = Array.isArray(correlator) ? String(correlator[1]?.value) : ''
      const at = values.findIndex((each) => each?.value === 'COUNT')
      if (at >= 0 && Number(values[at + 1]?.value) === 0) empty.add(asked.get(tag))
    }
    // The library does not see which folder is open now. The Inbox is the one that nobody can delete.
    client.mailbox = false
    sendAhead(client, [...commands, open('INBOX')])
    const { next } = await client.exec('NOOP', [], { untagged: { ESEARCH: note } })
    next()
  }
  return paths.filter((path) => !empty.has(path))
}
