import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { sampleAccounts } from '../mailserver/samples/sample-accounts.ts'
import { startMailServer } from '../mailserver/server.ts'
import { createApplication, createHttpServer } from '../server/app.ts'
import { lockDirectory } from '../server/vault/directory-lock.ts'
import { buildPage } from './build.ts'

const root = join(import.meta.dirname, '..')
const PREFERRED_PORT = 8080
const PREFERRED_MAIL_PORT = 8081

const sessionDirectory = join(root, '.dev/sessions')
lockDirectory(sessionDirectory)
await buildPage()
const accounts = sampleAccounts(new Date())
// Saved sign-ins are still valid after a restart if the port is the same.
const mailServer = await startMailServer({
  port: await freePort(PREFERRED_MAIL_PORT),
  accounts,
  followsStandards: true,
})
const port = await freePort(PREFERRED_PORT)
const publicUrl = `http://127.0.0.1:${port}/`
const application = createApplication(
  {
    publicUrl,
    development: true,
    servers: [
      {
        id: 'sample',
        label: 'Sample mail server',
        sessionUrl: `${mailServer.url}/jmap/session`,
        allowedOrigins: [mailServer.url],
        allowLoopbackHttp: true,
        password: true,
        drafts: true,
        mailActions: true,
        sending: true,
        authenticationServer: 'mx.tavro.test',
      },
    ],
  },
  { staticDir: join(root, 'web/dist'), sessionDirectory, pushRelayUrl: publicUrl },
)
const server = createHttpServer(application.handler)
server.listen(port, '127.0.0.1', () => {
  const { login, password } = accounts[0]!
  console.log(`\n  Tavro is running.\n\n  Open      ${publicUrl}\n  User name ${login}\n  Password  ${password}\n`)
})

for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.on(signal, async () => {
    application.close()
    server.closeAllConnections()
    await mailServer.close()
    process.exit(0)
  })

/** Returns the preferred port, or another one if that is in use. */
async function freePort(preferred: number): Promise<number> {
  const probe = createServer()
  if (!(await tryToListen(probe, preferred))) await tryToListen(probe, 0)
  const { port } = probe.address() as AddressInfo
  await new Promise((resolve) => probe.close(resolve))
  return port
}

function tryToListen(server: Server, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    server.once('error', () => resolve(false)).listen(port, '127.0.0.1', () => resolve(true))
  })
}
