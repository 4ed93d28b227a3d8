import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { isObject } from '../../shared/lib/json.ts'
import { readIfThere, writeWhole } from '../files.ts'
import { connection, type OwnServer } from '../policy.ts'

/** What the user has chosen on the first screen. */
export interface Settings {
  /** The address that was named last. */
  server?: { sessionUrl: string }
  servers: OwnServer[]
  /** A provider was chosen, which has its own entry. */
  provider?: string
}

const FILE = 'settings.json'

/** Those that cannot be read are put aside: sign-ins wait until their server is named again. */
export async function readSettings(directory: string): Promise<Settings> {
  const path = join(directory, FILE)
  const text = await readIfThere(path)
  if (text === undefined) return { servers: [] }
  try {
    return settingsIn(JSON.parse(text))
  } catch {
    await rename(path, `${path}.damaged`)
    return { servers: [] }
  }
}

/** Never what the user did not type: each entry is made anew from its address. */
function settingsIn(saved: unknown): Settings {
  if (!isObject(saved) || !Array.isArray(saved.servers)) throw new Error('The saved settings cannot be read.')
  const servers = saved.servers.map((server) => connection(isObject(server) ? server.sessionUrl : server))
  const { server, provider } = saved
  return {
    servers,
    ...(isObject(server) && typeof server.sessionUrl === 'string' && { server: { sessionUrl: server.sessionUrl } }),
    ...(typeof provider === 'string' && { provider }),
  }
}

export function writeSettings(directory: string, settings: Settings): Promise<void> {
  return writeWhole(join(directory, FILE), JSON.stringify(settings))
}
