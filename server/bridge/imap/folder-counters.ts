import type { ImapFlow, ImapResponse, ListResponse, StatusObject, StatusQuery } from 'imapflow'
import { parseStatusList } from 'imapflow/lib/commands/status-fields.js'
import { buildStatusQueryAttributes, decodePath, normalizePath } from 'imapflow/lib/tools.js'
import type { Flights } from './flights.ts'
import { folderName, isNameable, type Wire } from './wire.ts'

interface Listed {
  /** What was listed, by path, and what was opened without that. */
  folders: Map<string, { flags?: Set<string> }>
  /** Keeps the library from asking by itself who is subscribed, after the list. */
  skipLsub?: boolean
}

type Client = ImapFlow & Wire & Listed

/**
 * All folders with their counters. Who waits for one answer after the other waits long for a server far away, so what is
 * known to be asked goes out with the list.
 */
export async function listWithCounters(client: Client, flights: Flights, wanted: StatusQuery): Promise<ListResponse[]> {
  const isCounted = client.capabilities.has('LIST-STATUS')
  const isTold = client.capabilities.has('LIST-EXTENDED')
  const counters = new Map<string, StatusObject>()
  const countersOf = (paths: string[]) =>
    Promise.all(paths.filter(isNameable).map((path) => readCounters(client, path, wanted, counters)))
  const known = isCounted ? [] : knownPaths(client)
  // Where nobody has subscribed to anything, the library would ask again each time, and take all for subscribed.
  const wasNone = client.skipLsub === true
  client.skipLsub ||= !isTold
  const [listed, subscribed] = await Promise.all(
    flights.together(
      () =>
        [
          client.list(isCounted ? { statusQuery: wanted } : {}),
          isTold ? undefined : subscribedPaths(client, flights),
          countersOf(known),
        ] as const,
    ),
  )
  // Each mailbox has an Inbox. Some servers announce the old XLIST, which the library prefers, and answer it as LIST.
  if (listed.length === 0 && client.capabilities.delete('XLIST')) return listWithCounters(client, flights, wanted)
  const open = isCounted ? [] : listed.filter(isSelectable).map(({ path }) => path)
  await flights.together(() => countersOf(open.filter((path) => !known.includes(path))))
  const others = listed.filter(({ specialUse }) => specialUse !== '\\Inbox')
  const isNone = others.every((folder) => (folder.subscribed ?? false) === wasNone)
  client.skipLsub = isTold && isNone
  for (const folder of others)
    folder.subscribed = subscribed ? subscribed.has(folder.path) : !isNone && folder.subscribed
  return listed.map((folder) => ({ ...folder, status: folder.status ?? counters.get(folder.path) }))
}

function knownPaths({ folders }: Listed): string[] {
  return [...folders].filter(([, { flags }]) => flags && isSelectable({ flags })).map(([path]) => path)
}

export function isSelectable({ flags }: Pick<ListResponse, 'flags'>): boolean {
  return !Array.from(flags, (flag) => flag.toLowerCase()).some(
    (flag) => flag === '\\noselect' || flag === '\\nonexistent',
  )
}

/** One that is refused has none: another program may have deleted the folder, or nobody may look into it. */
async function readCounters(
  client: Client,
  path: string,
  wanted: StatusQuery,
  counters: Map<string, StatusObject>,
): Promise<void> {
  const note = async ({ attributes: [, list] = [] }: ImapResponse) => {
    const status: Record<string, unknown> = { path }
    if (Array.isArray(list)) parseStatusList(list, (key, value) => (status[key] = value))
    counters.set(path, status as unknown as StatusObject)
  }
  const items = buildStatusQueryAttributes(client, wanted)
  await ended(client.exec('STATUS', [folderName(client, path), items], { untagged: { STATUS: note } }))
}

async function subscribedPaths(client: Client, { isHurried }: Flights): Promise<Set<string>> {
  const paths = new Set<string>()
  const note = async ({ attributes = [] }: ImapResponse) => {
    paths.add(normalizePath(client, decodePath(client, String(attributes[2]?.value ?? ''))))
  }
  const all = { type: 'STRING', value: '*' }
  const command = client.exec('LSUB', [{ type: 'STRING', value: '' }, all], { untagged: { LSUB: note } })
  // Every server knows this one, unless it is confused by all that came with it.
  await ended(command, isHurried ? ['NO'] : undefined)
  return paths
}

async function ended(command: Promise<{ next: () => void }>, passedOver = ['NO', 'BAD']): Promise<void> {
  try {
    const { next } = await command
    next()
  } catch (error) {
    if (!passedOver.includes((error as { responseStatus?: string }).responseStatus ?? '')) throw error
  }
}
