/*
 * Offers Courier's IMAP server on a local port by accepting connections itself and starting one
 * `imapd` process for each client that signs in. A connection first talks to `waitForSignIn`,
 * which yields the login. That login selects a mail directory, and `startSession` then joins the
 * socket to a process working in it. All mail directories lie in one temporary folder, which
 * `close` removes after ending the processes.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SeedAccount } from '../mailserver/seed.ts'
import { ImapClient, type ImapMessage } from './imap.ts'
import { fillAccount, messagesIn, ROLE_FOLDERS } from './imap-account.ts'

/** Where tools/install-courier.sh installs it. */
const PROGRAMS = '/opt/tavro-courier'
/**
 * Announced before the sign-in and also passed to `imapd`, so both halves of a connection name the
 * same capabilities.
 */
const CAPABILITIES = 'IMAP4rev1 UIDPLUS CHILDREN NAMESPACE THREAD=ORDEREDSUBJECT THREAD=REFERENCES SORT QUOTA IDLE'

export interface Courier {
  /** Accepts any password. */
  imapPort: number
  addAccount(account: SeedAccount): Promise<void>
  messagesIn(login: string, folder: string): Promise<ImapMessage[]>
  close(): Promise<void>
}

const isInstalled = existsSync(`${PROGRAMS}/imapd`)

/** Whether to run the tests against it. Always true in CI, so that they fail if it is missing. */
export const testsCourier = isInstalled || process.env.CI !== undefined

/** Starts a real IMAP server. Only the sign-in is simulated, because Courier's own needs a system service. */
export async function startCourier(): Promise<Courier> {
  if (!isInstalled) throw new Error('Courier is missing. As root, tools/install-courier.sh installs it.')
  const folder = mkdtempSync(join(tmpdir(), 'tavro-courier-'))
  const sessions = new Set<ChildProcess>()
  const server = createServer({ noDelay: true }, async (socket) => {
    // Has to be attached before the first `await`. A socket error without a listener would be
    // thrown as an uncaught exception and end the test process.
    socket.on('error', () => socket.destroy())
    const signIn = await waitForSignIn(socket)
    const session = startSession(socket, createMaildir(folder, signIn.login), signIn)
    sessions.add(session)
    session.once('exit', () => sessions.delete(session))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  return {
    imapPort: port,
    async addAccount(account) {
      // This first sign-in also creates the account's mail directory. The folders have to exist
      // before `fillAccount` connects.
      const owner = await ImapClient.connect(port, account.login, account.password)
      for (const path of Object.keys(ROLE_FOLDERS)) await owner.create(path)
      await owner.close()
      await fillAccount(port, account)
    },
    messagesIn: (login, folder) => messagesIn(port, login, folder),
    async close() {
      server.close()
      // `kill` returns false if no signal could be sent, and such a process isn't waited for. The
      // others have to exit before the folder is deleted, because they may still write to it.
      const exited = Array.from(sessions, (session) => session.kill() && once(session, 'exit'))
      await Promise.all(exited)
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}

interface SignIn {
  tag: string
  login: string
}

/** Behaves like Courier until a user has signed in. */
function waitForSignIn(socket: Socket): Promise<SignIn> {
  const { promise, resolve } = Promise.withResolvers<SignIn>()
  const reply = (line: string) => socket.write(`${line}\r\n`)
  reply(`* OK [CAPABILITY ${CAPABILITIES}] Courier-IMAP ready.`)
  socket.on('data', function handleData(data) {
    const [, tag = '', command = '', login] = /^(\S+) (\w+)(?: "?([^" ]+))?/.exec(String(data)) ?? []
    if (command === 'LOGIN' && login) {
      // Removing the listener doesn't stop a flowing stream, so without the pause, data arriving
      // before `startSession` pipes the socket would be lost.
      socket.pause().off('data', handleData)
      resolve({ tag, login })
    } else if (command === 'CAPABILITY') reply(`* CAPABILITY ${CAPABILITIES}\r\n${tag} OK CAPABILITY completed`)
    else reply(`${tag} NO Error in IMAP command received by server.`)
  })
  return promise
}

function createMaildir(folder: string, login: string): string {
  const mail = `${folder}/${login}`
  // With `recursive`, existing directories are no error, so later connections of the same login
  // open the same mail.
  for (const part of ['cur', 'new', 'tmp']) mkdirSync(`${mail}/${part}`, { recursive: true })
  return mail
}

/** Starts the IMAP process for a connection after the sign-in. */
function startSession(socket: Socket, mail: string, { tag, login }: SignIn): ChildProcess {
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
  // Writing to a process that has already exited raises an error here. The client is then
  // disconnected instead of waiting for an answer.
  session.stdin.on('error', () => socket.destroy())
  // The process greets the client again. Replace that by the response to the sign-in.
  session.stdout.once('data', () => {
    socket.write(`${tag} OK LOGIN Ok.\r\n`)
    // Piping resumes the paused socket. Commands therefore reach the process only after its
    // greeting has been dropped and the client has its sign-in response.
    socket.pipe(session.stdin)
    session.stdout.pipe(socket)
  })
  // Closing its input tells the process that the client is gone, even if the connection broke off
  // without a regular end.
  socket.once('close', () => session.stdin.destroy())
  return session
}
