import type { ImapFlow, ImapResponse, ListResponse, StatusObject, StatusQuery } from 'imapflow'
import { parseStatusList } from 'imapflow/lib/commands/status-fields.js'
import { buildStatusQueryAttributes, decodePath, normalizePath } from 'imapflow/lib/tools.js'
import { folderArgument, type ImapFlowInternals, isValidFolderName } from './imapflow-internals.ts'
import type { Pipeline } from './pipeline.ts'
import type { ReadRights } from './read-rights.ts'

interface FolderCache {
  /** The folders listed so far, by path. Without flags, a folder was only opened. */
  folders: Map<string, { flags?: Set<string> }>
  /** Keeps ImapFlow from sending LSUB after each LIST. */
  skipLsub?: boolean
}

type Client = ImapFlow & ImapFlowInternals & FolderCache

export interface ListedFolder extends ListResponse {
  canBeOpened: boolean
}

/**
 * Lists all folders with their STATUS. Unless the server can return both in one response (RFC 5819), the STATUS of the
 * folders already known is requested along with the list, to save a round trip.
 */
export async function listWithStatus(
  client: Client,
  pipeline: Pipeline,
  query: StatusQuery,
  readRights: ReadRights,
): Promise<ListedFolder[]> {
  const hasListStatus = client.capabilities.has('LIST-STATUS')
  const hasListExtended = client.capabilities.has('LIST-EXTENDED')
  const statuses = new Map<string, StatusObject>()
  const readStatuses = (paths: string[]) =>
    Promise.all(paths.filter(isValidFolderName).map((path) => readStatus(client, path, query, statuses)))
  const knownPaths = hasListStatus ? [] : cachedPaths(client)
  // Without any subscription, ImapFlow would send LSUB each time, and report all folders as subscribed.
  const hadNoSubscriptions = client.skipLsub === true
  client.skipLsub ||= !hasListExtended
  const [listed, subscribed] = await Promise.all(
    pipeline.sendTogether(
      () =>
        [
          client.list(hasListStatus ? { statusQuery: query } : {}),
          hasListExtended ? undefined : readSubscriptions(client, pipeline),
          readStatuses(knownPaths),
          readRights.recheck(client),
        ] as const,
    ),
  )
  // Every mailbox has an Inbox. Some servers announce the obsolete XLIST, which ImapFlow prefers, but respond to it
  // with LIST.
  if (listed.length === 0 && client.capabilities.delete('XLIST'))
    return listWithStatus(client, pipeline, query, readRights)
  const selectablePaths = listed.filter(isSelectable).map(({ path }) => path)
  await Promise.all(
    pipeline.sendTogether(() => [
      hasListStatus ? undefined : readStatuses(selectablePaths.filter((path) => !knownPaths.includes(path))),
      readRights.checkNew(client, selectablePaths),
    ]),
  )
  const otherFolders = listed.filter(({ specialUse }) => specialUse !== '\\Inbox')
  const hasNoSubscriptions = otherFolders.every((folder) => (folder.subscribed ?? false) === hadNoSubscriptions)
  client.skipLsub = hasListExtended && hasNoSubscriptions
  for (const folder of otherFolders)
    folder.subscribed = subscribed ? subscribed.has(folder.path) : !hasNoSubscriptions && folder.subscribed
  return listed.map((folder) => ({
    ...folder,
    status: folder.status ?? statuses.get(folder.path),
    canBeOpened: isSelectable(folder) && readRights.mayRead(folder.path),
  }))
}

function cachedPaths({ folders }: FolderCache): string[] {
  return [...folders].filter(([, { flags }]) => flags && isSelectable({ flags })).map(([path]) => path)
}

function isSelectable({ flags }: Pick<ListResponse, 'flags'>): boolean {
  return !Array.from(flags, (flag) => flag.toLowerCase()).some(
    (flag) => flag === '\\noselect' || flag === '\\nonexistent',
  )
}

/**
 * Reads the STATUS of a folder. There is none if the server refuses: another program may have deleted the folder, or
 * the user may not open it.
 */
async function readStatus(
  client: Client,
  path: string,
  query: StatusQuery,
  statuses: Map<string, StatusObject>,
): Promise<void> {
  const note = async ({ attributes: [, list] = [] }: ImapResponse) => {
    const status: Record<string, unknown> = { path }
    if (Array.isArray(list)) parseStatusList(list, (key, value) => (status[key] = value))
    statuses.set(path, status as unknown as StatusObject)
  }
  const items = buildStatusQueryAttributes(client, query)
  await ignoreRefusal(client.exec('STATUS', [folderArgument(client, path), items], { untagged: { STATUS: note } }))
}

async function readSubscriptions(client: Client, { isEnabled }: Pipeline): Promise<Set<string>> {
  const paths = new Set<string>()
  const note = async ({ attributes = [] }: ImapResponse) => {
    paths.add(normalizePath(client, decodePath(client, String(attributes[2]?.value ?? ''))))
  }
  const all = { type: 'STRING', value: '*' }
  const command = client.exec('LSUB', [{ type: 'STRING', value: '' }, all], { untagged: { LSUB: note } })
  // Every server knows LSUB. BAD means that this one can't handle pipelined commands.
  await ignoreRefusal(command, isEnabled ? ['NO'] : undefined)
  return paths
}

async function ignoreRefusal(command: Promise<{ next: () => void }>, ignored = ['NO', 'BAD']): Promise<void> {
  try {
    const { next } = await command
    next()
  } catch (error) {
    if (!ignored.includes((error as { responseStatus?: string }).responseStatus ?? '')) throw error
  }
}
