import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { sampleAccounts } from '../mailserver/samples/index.ts'
import { startMailServer } from '../mailserver/server.ts'
import { createApplication, createHttpServer } from '../server/app.ts'
import { lockDirectory } from '../server/vault/directory-lock.ts'
import { buildPage } from './build.ts'

const root = join(import.meta.dirname, '..')
const PORT = 8080
const MAIL_PORT = 8081

const sessionDirectory = join(root, '.dev/sessions')
lockDirectory(sessionDirectory)
await buildPage()
const accounts = sampleAccounts(new Date())
// A steady port keeps remembered sign-ins valid from one start to the next.
const mailServer = await startMailServer({ port: await freePort(MAIL_PORT), accounts, metadata: true })
const port = await freePort(PORT)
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

/** The wanted port, or any other when somebody has it. */
async function freePort(wanted: number): Promise<number> {
  const probe = createServer()
  if (!(await listens(probe, wanted))) await listens(probe, 0)
  const { port } = probe.address() as AddressInfo
  await new Promise((resolve) => probe.close(resolve))
  return port
}

function listens(server: Server, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    server.once('error', () => resolve(false)).listen(port, '127.0.0.1', () => resolve(true))
  })
}
