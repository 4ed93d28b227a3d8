import type { ImapAttribute, ImapFlow, ImapResponse } from 'imapflow'
import compile from 'imapflow/lib/handler/imap-compiler.js'
import { encodePath } from 'imapflow/lib/tools.js'
import { batches } from '../../jmap/ids.ts'
import { MOST_AT_ONCE, type Wire } from './folder-counters.ts'

/** So many until now: an answer can come late, and must not be taken for that to another search. */
let searches = 0

/**
 * The folders in which something is found, and those that do not answer. Each has to be opened, which takes a wait at a
 * server far away, so all are opened and searched in one go.
 */
export async function foldersHolding(
  client: ImapFlow & Wire,
  paths: readonly string[],
  keys: ImapAttribute[],
): Promise<string[]> {
  const empty = new Set<string | undefined>()
  for (const some of batches([...paths], MOST_AT_ONCE)) {
    const command = (tag: string, name: string, attributes: ImapAttribute[]) =>
      Buffer.concat([compile({ tag, command: name, attributes }), Buffer.from('\r\n')])
    const open = (path: string) => command('S', 'EXAMINE', [{ type: 'STRING', value: encodePath(client, path) }])
    const count: ImapAttribute[] = [{ type: 'ATOM', value: 'RETURN' }, [{ type: 'ATOM', value: 'COUNT' }], ...keys]
    const asked = new Map(some.map((path) => [`F${++searches}`, path]))
    const commands = [...asked].flatMap(([tag, path]) => [open(path), command(tag, 'UID SEARCH', count)])
    const note = async ({ attributes: [correlator, ...values] = [] }: ImapResponse) => {
      const tag = Array.isArray(correlator) ? String(correlator[1]?.value) : ''
      const at = values.findIndex((each) => each?.value === 'COUNT')
      if (at >= 0 && Number(values[at + 1]?.value) === 0) empty.add(asked.get(tag))
    }
    // The library does not see which folder is open now. The Inbox is the one that nobody can delete.
    client.mailbox = false
    client.write(Buffer.concat([...commands, open('INBOX')]).subarray(0, -2))
    const { next } = await client.exec('NOOP', [], { untagged: { ESEARCH: note } })
    next()
  }
  return paths.filter((path) => !empty.has(path))
}
