import { existsSync, readFileSync } from 'node:fs'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import { type Application, createApplication, createHttpServer } from './app.ts'
import { logError } from './http/log-error.ts'
import { lockDirectory } from './vault/directory-lock.ts'

/** How long requests may continue once the server is stopping, and how long their cleanup may take afterwards. */
const MAX_REQUEST_MS = 10_000
const MAX_CLEANUP_MS = 2000

// By default, an unhandled rejection would end the process for all users.
process.on('unhandledRejection', logError)

const { TAVRO_CONFIG, TAVRO_STATIC, TAVRO_SESSION_DIR, TAVRO_HOST, TAVRO_PUSH_RELAY_URL, PORT } = process.env

try {
  const application = configuredApplication()
  const server = createHttpServer(application.handler)
  server.once('error', fail)
  // Empty variables count as missing. With an empty host, the server would listen on all network interfaces.
  server.listen(parsePort(PORT || '8080'), TAVRO_HOST || '127.0.0.1', () => {
    const { address, port } = server.address() as AddressInfo
    console.log(`Tavro server listening on ${address}:${port}`)
  })
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => stop(application, server))
} catch (error) {
  fail(error)
}

function configuredApplication(): Application {
  if (!TAVRO_CONFIG) throw new Error('Set TAVRO_CONFIG to a private JSON config file.')
  const config = readConfiguration(TAVRO_CONFIG)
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

function readConfiguration(file: string): unknown {
  const content = readFileSync(file, 'utf8')
  try {
    return JSON.parse(content)
  } catch (error) {
    // The rest of the message quotes the file, which contains secrets.
    const [, problem = 'it is not valid JSON'] =
      /^(.*?)(?:, .* is not valid JSON)?$/s.exec((error as Error).message) ?? []
    throw new Error(`${file} cannot be read: ${problem}`)
  }
}

function parsePort(value: string): number {
  const number = Number(value)
  if (!/^\d+$/.test(value) || number > 65_535) throw new Error('PORT must be a number up to 65535')
  return number
}

/** Prints only the messages, since a stack trace doesn't help the operator. The cause says which file is unreadable. */
function fail(error: unknown): void {
  const { message, cause } = error as Error
  console.error(`Tavro cannot start: ${message}${cause instanceof Error ? ` (${cause.message})` : ''}`)
  process.exit(1)
}

/**
 * Normally the process ends by itself after the last request, which may still have to save a refreshed token. But the
 * new server only starts after that, so slow downloads are aborted.
 */
function stop(application: Application, server: Server): void {
  application.close()
  server.close()
  setTimeout(() => server.closeAllConnections(), MAX_REQUEST_MS).unref()
  setTimeout(() => process.exit(), MAX_REQUEST_MS + MAX_CLEANUP_MS).unref()
}
