import type { ImapAttribute, ImapFlow, ImapResponse, ListResponse, StatusObject, StatusQuery } from 'imapflow'
import { parseStatusList } from 'imapflow/lib/commands/status-fields.js'
import { buildStatusQueryAttributes, decodePath, encodePath, normalizePath } from 'imapflow/lib/tools.js'

/** Commands that are sent before an answer is read; some servers stop listening where it is many more. */
const MOST_AT_ONCE = 100

/** What the library does below its own commands, of which it sends one after the other. */
interface Wire {
  write: (bytes: Buffer) => void
  exec: (
    command: string,
    attributes: ImapAttribute[],
    options: { untagged: Record<string, (response: ImapResponse) => Promise<void>> },
  ) => Promise<{ next: () => void }>
}

/** All folders with their counters. A server that does not list these is asked for all of them at once. */
export async function listWithCounters(client: ImapFlow & Wire, wanted: StatusQuery): Promise<ListResponse[]> {
  if (client.capabilities.has('LIST-STATUS')) return client.list({ statusQuery: wanted })
  const folders = await client.list()
  const counters = new Map<string, StatusObject>()
  // A line break in a name would begin another command.
  const paths = folders.filter(isSelectable).flatMap(({ path }) => (/[\r\n\0]/.test(path) ? [] : path))
  for (let start = 0; start < paths.length; start += MOST_AT_ONCE)
    await readCounters(client, paths.slice(start, start + MOST_AT_ONCE), wanted, counters)
  return folders.map((folder) => ({ ...folder, status: counters.get(folder.path) }))
}

export function isSelectable({ flags }: Pick<ListResponse, 'flags'>): boolean {
  return !Array.from(flags, (flag) => flag.toLowerCase()).some(
    (flag) => flag === '\\noselect' || flag === '\\nonexistent',
  )
}

/** The last command is one of the library's, which so sees all the answers and ends after them. */
async function readCounters(
  client: ImapFlow & Wire,
  paths: string[],
  wanted: StatusQuery,
  counters: Map<string, StatusObject>,
): Promise<void> {
  const items = buildStatusQueryAttributes(client, wanted).map(({ value }) => value)
  const commands = paths.map((path, index) => {
    const name = encodePath(client, path).replace(/["\\]/g, '\\$&')
    return `S${index} STATUS "${name}" (${items.join(' ')})`
  })
  client.write(Buffer.from(commands.join('\r\n')))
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
