import type { ImapFlow, ImapResponse, ListResponse, StatusObject, StatusQuery } from 'imapflow'
import { parseStatusList } from 'imapflow/lib/commands/status-fields.js'
import { buildStatusQueryAttributes, decodePath, normalizePath } from 'imapflow/lib/tools.js'
import { batches } from '../../jmap/ids.ts'
import { folderName, isNameable, MOST_AT_ONCE, sendAhead, type Wire } from './wire.ts'

/** Where the library keeps what was listed, by path, and what was opened without that. */
interface Listed {
  folders: Map<string, { flags?: Set<string> }>
}

/**
 * All folders with their counters. Who waits for one answer after the other waits long for a server far away, so what is
 * known to be asked goes out before the list, and the library reads its answers along with that.
 */
export async function listWithCounters(client: ImapFlow & Wire & Listed, wanted: StatusQuery): Promise<ListResponse[]> {
  const isTold = client.capabilities.has('LIST-STATUS')
  const known = isTold ? [] : knownPaths(client).slice(0, MOST_AT_ONCE)
  askCounters(client, known, wanted)
  const folders = await client.list(isTold || known.length > 0 ? { statusQuery: wanted } : {})
  if (isTold) return folders

  const open = folders.filter((folder) => isSelectable(folder) && !folder.status && !known.includes(folder.path))
  const counters = new Map<string, StatusObject>()
  for (const some of batches(open, MOST_AT_ONCE)) {
    askCounters(
      client,
      some.map(({ path }) => path),
      wanted,
    )
    await readCounters(client, counters)
  }
  return folders.map((folder) => ({ ...folder, status: folder.status ?? counters.get(folder.path) }))
}

/** What was listed last, with the Inbox, which there always is: with no answer at all the library would ask by itself. */
function knownPaths({ folders }: Listed): string[] {
  const open = [...folders].filter(([, { flags }]) => !flags || isSelectable({ flags }))
  return open.length > 0 ? [...new Set(['INBOX', ...open.map(([path]) => path)])] : []
}

export function isSelectable({ flags }: Pick<ListResponse, 'flags'>): boolean {
  return !Array.from(flags, (flag) => flag.toLowerCase()).some(
    (flag) => flag === '\\noselect' || flag === '\\nonexistent',
  )
}

function askCounters(client: ImapFlow & Wire, paths: string[], wanted: StatusQuery): void {
  const items = buildStatusQueryAttributes(client, wanted)
  sendAhead(
    client,
    paths
      .filter(isNameable)
      .map((path) => ({ tag: 'S', command: 'STATUS', attributes: [folderName(client, path), items] })),
  )
}

async function readCounters(client: ImapFlow & Wire, counters: Map<string, StatusObject>): Promise<void> {
  const note = async ({ attributes: [name, list] = [] }: ImapResponse) => {
    // The library reads a folder of that name as nothing.
    const path = normalizePath(client, decodePath(client, String(name?.value ?? 'NIL')))
    const status: Record<string, unknown> = { path }
    if (Array.isArray(list)) parseStatusList(list, (key, value) => (status[key] = value))
    counters.set(path, status as unknown as StatusObject)
  }
  const { next } = await client.exec('NOOP', [], { untagged: { STATUS: note } })
  next()
}
