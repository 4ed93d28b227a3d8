import { existsSync, readFileSync } from 'node:fs'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import { type Application, createApplication, createHttpServer } from './app.ts'
import { logError } from './http/log-error.ts'
import { lockDirectory } from './vault/directory-lock.ts'

/** How long a request may go on once the server stops, and its work after that. */
const LAST_REQUESTS = 10_000
const LAST_WORK = 2000

// An error that nobody waits for belongs to one request, and must not end the work of everybody.
process.on('unhandledRejection', logError)

const { TAVRO_CONFIG, TAVRO_STATIC, TAVRO_SESSION_DIR, TAVRO_HOST, TAVRO_PUSH_RELAY_URL, PORT } = process.env

try {
  const application = configuredApplication()
  const server = createHttpServer(application.handler)
  server.once('error', refuse)
  // A setting that is there but empty counts as none: an empty address would be every address of this machine.
  server.listen(port(PORT || '8080'), TAVRO_HOST || '127.0.0.1', () => {
    const { address, port } = server.address() as AddressInfo
    console.log(`Tavro server listening on ${address}:${port}`)
  })
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => stop(application, server))
} catch (error) {
  refuse(error)
}

function configuredApplication(): Application {
  if (!TAVRO_CONFIG) throw new Error('Set TAVRO_CONFIG to a private JSON config file.')
  const config = configuration(TAVRO_CONFIG)
  const staticDir = resolve(TAVRO_STATIC || resolve(import.meta.dirname, '../web/dist'))
  if (!existsSync(resolve(staticDir, 'index.html')))
    throw new Error(`${staticDir} has no page in it. Run "npm run build" first.`)
  if (TAVRO_SESSION_DIR) lockDirectory(TAVRO_SESSION_DIR)
  const application = createApplication(config, {
    staticDir,
    sessionDirectory: TAVRO_SESSION_DIR || undefined,
    pushRelayUrl: TAVRO_PUSH_RELAY_URL,
  })
  const { servers, providerPolicy } = application.config
  if (servers.length === 0 && !providerPolicy.other.enabled)
    console.error(`Nobody can sign in: ${TAVRO_CONFIG} has no mail server in "servers" and no mailProviders.`)
  return application
}

function configuration(file: string): unknown {
  const content = readFileSync(file, 'utf8')
  try {
    return JSON.parse(content)
  } catch (error) {
    // The rest of the message quotes the file, in which secrets stand.
    const [, fault = 'it is no JSON'] = /^(.*?)(?:, .* is not valid JSON)?$/s.exec((error as Error).message) ?? []
    throw new Error(`${file} cannot be read: ${fault}`)
  }
}

function port(value: string): number {
  const number = Number(value)
  if (!/^\d+$/.test(value) || number > 65_535) throw new Error('PORT must be a number up to 65535')
  return number
}

/** Whoever starts Tavro needs the reason, not the place in its code. */
function refuse(error: unknown): void {
  console.error(`Tavro cannot start: ${(error as Error).message}`)
  process.exit(1)
}

/**
 * The process ends by itself after the last request: one whose client is gone may still have a renewed token to save.
 * Nobody else waits for a slow download, as the next server starts only then.
 */
function stop(application: Application, server: Server): void {
  application.close()
  server.close()
  setTimeout(() => server.closeAllConnections(), LAST_REQUESTS).unref()
  setTimeout(() => process.exit(), LAST_REQUESTS + LAST_WORK).unref()
}
