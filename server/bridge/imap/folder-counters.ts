import type { ImapAttribute, ImapFlow, ImapResponse, ListResponse, StatusObject, StatusQuery } from 'imapflow'
import { parseStatusList } from 'imapflow/lib/commands/status-fields.js'
import { buildStatusQueryAttributes, decodePath, encodePath, normalizePath } from 'imapflow/lib/tools.js'
import { batches } from '../../jmap/ids.ts'

/** Commands that are sent before an answer is read; some servers stop listening where it is many more. */
export const MOST_AT_ONCE = 100

/** What the library does below its own commands, of which it sends one after the other. */
export interface Wire {
  write: (bytes: Buffer) => void
  exec: (
    command: string,
    attributes: ImapAttribute[],
    options: { untagged: Record<string, (response: ImapResponse) => Promise<void>> },
  ) => Promise<{ next: () => void }>
  /** What was listed, by path, and what was opened without that. */
  folders: Map<string, { flags?: Set<string> }>
}

/**
 * All folders with their counters. Who waits for one answer after the other waits long for a server far away, so what is
 * known to be asked goes out before the list, and the library reads its answers along with that.
 */
export async function listWithCounters(client: ImapFlow & Wire, wanted: StatusQuery): Promise<ListResponse[]> {
  const isTold = client.capabilities.has('LIST-STATUS')
  const known = isTold ? [] : knownPaths(client).slice(0, MOST_AT_ONCE)
  send(client, statusCommands(client, known, wanted))
  const folders = await client.list(isTold || known.length > 0 ? { statusQuery: wanted } : {})
  if (isTold) return folders

  const open = folders.filter((folder) => isSelectable(folder) && !folder.status && !known.includes(folder.path))
  const counters = new Map<string, StatusObject>()
  for (const some of batches(open, MOST_AT_ONCE)) {
    const paths = some.map(({ path }) => path)
    send(client, statusCommands(client, paths, wanted))
    await readCounters(client, counters)
  }
  return folders.map((folder) => ({ ...folder, status: folder.status ?? counters.get(folder.path) }))
}

/** What was listed last, with the Inbox, which there always is: with no answer at all the library would ask by itself. */
function knownPaths({ folders }: Wire): string[] {
  const open = [...folders].filter(([, { flags }]) => !flags || isSelectable({ flags }))
  return open.length > 0 ? [...new Set(['INBOX', ...open.map(([path]) => path)])] : []
}

export function isSelectable({ flags }: Pick<ListResponse, 'flags'>): boolean {
  return !Array.from(flags, (flag) => flag.toLowerCase()).some(
    (flag) => flag === '\\noselect' || flag === '\\nonexistent',
  )
}

function statusCommands(client: ImapFlow, paths: string[], wanted: StatusQuery): string[] {
  const items = buildStatusQueryAttributes(client, wanted).map(({ value }) => value)
  // A line break in a name would begin another command.
  return paths
    .filter((path) => !/[\r\n\0]/.test(path))
    .map((path) => `STATUS "${encodePath(client, path).replace(/["\\]/g, '\\$&')}" (${items.join(' ')})`)
}

/** Their own endings are nobody's business: the next command of the library ends after them. */
function send(client: Wire, commands: string[]): void {
  const lines = commands.map((command, index) => `S${index} ${command}`)
  if (lines.length > 0) client.write(Buffer.from(lines.join('\r\n')))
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
