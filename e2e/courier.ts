import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SeedAccount } from '../mailserver/seed.ts'
import { ImapClient, type ImapMessage } from './imap.ts'
import { fillAccount, messagesIn, ROLE_FOLDERS } from './imap-account.ts'

/** Where tools/install-courier.sh puts its program. */
const PROGRAMS = '/opt/tavro-courier'
const CAPABILITIES = 'IMAP4rev1 UIDPLUS CHILDREN NAMESPACE THREAD=ORDEREDSUBJECT THREAD=REFERENCES SORT QUOTA IDLE'

export interface Courier {
  /** Any password signs in. */
  imapPort: number
  addAccount(account: SeedAccount): Promise<void>
  messagesIn(login: string, folder: string): Promise<ImapMessage[]>
  close(): Promise<void>
}

const installed = existsSync(`${PROGRAMS}/imapd`)

/** Whether the tests run against it too. In CI they always do, so that a missing one is a failure. */
export const testsCourier = installed || process.env.CI !== undefined

/** Starts a real IMAP server. Only the sign-in is played here, since Courier's own needs a service of the machine. */
export async function startCourier(): Promise<Courier> {
  if (!installed) throw new Error('Courier is missing. As root, tools/install-courier.sh installs it.')
  const folder = mkdtempSync(join(tmpdir(), 'tavro-courier-'))
  const sessions = new Set<ChildProcess>()
  const server = createServer({ noDelay: true }, async (socket) => {
    socket.on('error', () => socket.destroy())
    const signIn = await signedIn(socket)
    const session = serve(socket, mailOf(folder, signIn.login), signIn)
    sessions.add(session)
    session.once('exit', () => sessions.delete(session))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  return {
    imapPort: port,
    async addAccount(account) {
      const owner = await ImapClient.connect(port, account.login, account.password)
      for (const path of Object.keys(ROLE_FOLDERS)) await owner.create(path)
      await owner.close()
      await fillAccount(port, account)
    },
    messagesIn: (login, folder) => messagesIn(port, login, folder),
    async close() {
      server.close()
      const ended = Array.from(sessions, (session) => session.kill() && once(session, 'exit'))
      await Promise.all(ended)
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}

interface SignIn {
  tag: string
  login: string
}

/** Talks as Courier does until somebody has signed in. */
function signedIn(socket: Socket): Promise<SignIn> {
  const { promise, resolve } = Promise.withResolvers<SignIn>()
  const say = (line: string) => socket.write(`${line}\r\n`)
  say(`* OK [CAPABILITY ${CAPABILITIES}] Courier-IMAP ready.`)
  socket.on('data', function take(data) {
    const [, tag = '', command = '', login] = /^(\S+) (\w+)(?: "?([^" ]+))?/.exec(String(data)) ?? []
    if (command === 'LOGIN' && login) {
      socket.pause().off('data', take)
      resolve({ tag, login })
    } else if (command === 'CAPABILITY') say(`* CAPABILITY ${CAPABILITIES}\r\n${tag} OK CAPABILITY completed`)
    else say(`${tag} NO Error in IMAP command received by server.`)
  })
  return promise
}

function mailOf(folder: string, login: string): string {
  const mail = `${folder}/${login}`
  for (const part of ['cur', 'new', 'tmp']) mkdirSync(`${mail}/${part}`, { recursive: true })
  return mail
}

/** Hands a connection over to the program that serves it from then on. */
function serve(socket: Socket, mail: string, { tag, login }: SignIn): ChildProcess {
  const session = spawn(`${PROGRAMS}/imapd`, ['.'], {
    cwd: mail,
    env: {
      LD_LIBRARY_PATH: PROGRAMS,
      HOME: mail,
      AUTHENTICATED: login,
      IMAP_CAPABILITY: CAPABILITIES,
      IMAP_KEYWORDS: '1',
      IMAP_USELOCKS: '1',
      IMAP_ACL: '1',
    },
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  session.stdin.on('error', () => socket.destroy())
  // It greets as if nobody had to sign in.
  session.stdout.once('data', () => {
    socket.write(`${tag} OK LOGIN Ok.\r\n`)
    socket.pipe(session.stdin)
    session.stdout.pipe(socket)
  })
  socket.once('close', () => session.stdin.destroy())
  return session
}
