import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { isObject } from '../../shared/lib/json.ts'
import { readFileIfExists, writeFileAtomically } from '../files.ts'
import { type CustomServer, connection } from '../policy.ts'

/** The mail server or provider that the user has chosen on the setup page. */
export interface Settings {
  /** The address that was entered last. */
  server?: { sessionUrl: string }
  servers: CustomServer[]
  /** The id of the provider that was chosen last. Providers aren't listed in `servers`. */
  provider?: string
}

const FILE = 'settings.json'

/**
 * Damaged settings are renamed and replaced by empty ones. Saved sign-ins work again once the user enters their server.
 */
export async function readSettings(directory: string): Promise<Settings> {
  const path = join(directory, FILE)
  const text = await readFileIfExists(path)
  if (text === undefined) return { servers: [] }
  try {
    return parseSettings(JSON.parse(text))
  } catch {
    await rename(path, `${path}.damaged`)
    return { servers: [] }
  }
}

/** Uses only the saved addresses. The other properties of a server are derived from its address again. */
function parseSettings(saved: unknown): Settings {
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
  return writeFileAtomically(join(directory, FILE), JSON.stringify(settings))
}
