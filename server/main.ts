import { readFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import { createApplication, createHttpServer } from './app.ts'
import { holdDirectory } from './vault/directory-lock.ts'

const { TAVRO_CONFIG, TAVRO_STATIC, TAVRO_SESSION_DIR, TAVRO_HOST, TAVRO_PUSH_RELAY_URL, PORT } = process.env
if (!TAVRO_CONFIG) throw new Error('Set TAVRO_CONFIG to a private JSON config file.')

if (TAVRO_SESSION_DIR) holdDirectory(TAVRO_SESSION_DIR)
const application = createApplication(JSON.parse(readFileSync(TAVRO_CONFIG, 'utf8')), {
  staticDir: TAVRO_STATIC ? resolve(TAVRO_STATIC) : resolve(import.meta.dirname, '../web/dist'),
  sessionDirectory: TAVRO_SESSION_DIR || undefined,
  pushRelayUrl: TAVRO_PUSH_RELAY_URL,
})
const server = createHttpServer(application.handler)
// A setting that is there but empty counts as none: an empty address would be every address of this machine.
server.listen(Number(PORT || 8080), TAVRO_HOST || '127.0.0.1', () => {
  const { address, port } = server.address() as AddressInfo
  console.log(`Tavro server listening on ${address}:${port}`)
})

/** The process ends by itself after the last request: one whose client is gone may still have a renewed token to save. */
function stop() {
  application.close()
  server.close()
}
process.on('SIGINT', stop)
process.on('SIGTERM', stop)
