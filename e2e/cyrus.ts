import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { SeedAccount } from '../mailserver/seed.ts'
import { ImapClient, type ImapMessage } from './imap.ts'
import { type ReceivedMessage, startSmtpListener } from './smtp.ts'

const BIN = '/usr/lib/cyrus/bin'

/** The folders that the development mail server gives everybody, with the special use that tells their role. */
const ROLE_FOLDERS = {
  'Deleted Items': '\\Trash',
  'Junk Mail': '\\Junk',
  Drafts: '\\Drafts',
  'Sent Items': '\\Sent',
  Archive: '\\Archive',
}

const FLAGS: Record<string, string> = {
  $seen: '\\Seen',
  $flagged: '\\Flagged',
  $answered: '\\Answered',
  $draft: '\\Draft',
}

export interface Cyrus {
  /** The session resource. Any password signs in. */
  jmapUrl: string
  imapPort: number
  /** What was sent through this server, oldest first. */
  received: ReceivedMessage[]
  addAccount(account: SeedAccount): Promise<void>
  messagesIn(login: string, folder: string): Promise<ImapMessage[]>
  close(): Promise<void>
}

/** Cyrus changes to a user of its own, which only root may do. */
const installed = existsSync(`${BIN}/master`) && existsSync(`${BIN}/httpd`) && process.getuid?.() === 0

/** Whether the tests run against it too. In CI they always do, so that a missing one is a failure. */
export const testsCyrus = installed || process.env.CI !== undefined

/** Starts a real mail server, which leaves the machine's own configuration and mail alone. */
export async function startCyrus(): Promise<Cyrus> {
  if (!installed) throw new Error('Cyrus is missing. As root, tools/install-cyrus.sh installs it.')
  const folder = mkdtempSync(join(tmpdir(), 'tavro-cyrus-'))
  const smtp = await startSmtpListener()
  const [imapPort, httpPort] = await freePorts()
  configure(folder, { imapPort, httpPort, smtpPort: smtp.port })

  // On its way out the master ends its whole process group, so it needs one of its own.
  const arguments_ = ['-C', `${folder}/imapd.conf`, '-M', `${folder}/cyrus.conf`, '-p', `${folder}/master.pid`, '-D']
  const master = spawn(`${BIN}/master`, arguments_, { detached: true, stdio: 'ignore' })
  const end = () => master.kill()
  process.once('exit', end)

  async function close(): Promise<void> {
    process.off('exit', end)
    if (master.exitCode === null && master.signalCode === null) {
      master.kill()
      await once(master, 'exit')
    }
    await smtp.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }

  try {
    await Promise.all([listening(imapPort), listening(httpPort)])
  } catch (error) {
    await close()
    throw error
  }
  return {
    jmapUrl: `http://127.0.0.1:${httpPort}/jmap/`,
    imapPort,
    received: smtp.received,
    addAccount: (account) => addAccount(imapPort, account),
    messagesIn: (login, folder) => messagesIn(imapPort, login, folder),
    close,
  }
}

interface Ports {
  imapPort: number
  httpPort: number
  smtpPort: number
}

function configure(folder: string, { imapPort, httpPort, smtpPort }: Ports): void {
  for (const name of ['db', 'proc', 'log', 'msg', 'user', 'quota', 'socket']) {
    mkdirSync(`${folder}/conf/${name}`, { recursive: true })
  }
  for (const name of ['spool', 'run', 'sieve', 'search']) mkdirSync(`${folder}/${name}`)

  const options = {
    configdirectory: `${folder}/conf`,
    'partition-default': `${folder}/spool`,
    sievedir: `${folder}/sieve`,
    proc_path: `${folder}/run/proc`,
    mboxname_lockpath: `${folder}/run/lock`,
    lmtpsocket: `${folder}/run/lmtp`,
    idlesocket: `${folder}/run/idle`,
    notifysocket: `${folder}/run/notify`,
    altnamespace: 'yes',
    unixhierarchysep: 'yes',
    virtdomains: 'userid',
    defaultdomain: 'internal',
    admins: 'cyrus',
    sasl_pwcheck_method: 'alwaystrue',
    sasl_mech_list: 'PLAIN',
    allowplaintext: 'yes',
    httpmodules: 'jmap caldav carddav',
    conversations: '1',
    conversations_db: 'twoskip',
    specialuse_extra: '\\Important',
    search_engine: 'xapian',
    defaultsearchtier: 'main',
    'mainsearchpartition-default': `${folder}/search`,
    search_batchsize: '8192',
    sync_log: 'yes',
    sync_log_channels: 'squatter',
    smtp_backend: 'host',
    smtp_host: `127.0.0.1:${smtpPort}`,
  }
  const lines = Object.entries(options).map(([name, value]) => `${name}: ${value}\n`)
  writeFileSync(`${folder}/imapd.conf`, lines.join(''))

  const service = (name: string, port: number) =>
    `  ${name} cmd="${name} -C ${folder}/imapd.conf" listen="127.0.0.1:${port}" prefork=0\n`
  writeFileSync(
    `${folder}/cyrus.conf`,
    `START {\n  recover cmd="ctl_cyrusdb -C ${folder}/imapd.conf -r"\n}\n` +
      `SERVICES {\n${service('imapd', imapPort)}${service('httpd', httpPort)}}\n` +
      `DAEMON {\n  index cmd="squatter -C ${folder}/imapd.conf -R"\n}\n`,
  )
  execFileSync('chown', ['-R', 'cyrus:mail', folder])
}

async function addAccount(port: number, { login, password, mailboxes = [], messages = [] }: SeedAccount) {
  const [name, domain] = login.split('@')
  const admin = await ImapClient.connect(port, 'cyrus', 'any')
  await admin.create(`user/${login}`)
  for (const [folder, role] of Object.entries(ROLE_FOLDERS)) {
    await admin.create(`user/${name}/${folder}@${domain}`, role)
  }
  await admin.close()

  const owner = await ImapClient.connect(port, login, password)
  const ownFolders = mailboxes.map((mailbox) => mailbox.path).filter((path) => !(path in ROLE_FOLDERS))
  for (const path of withParents(ownFolders)) await owner.create(path)
  const copies = [...messages].flatMap(({ mailboxes, keywords = [], source, receivedAt }) => {
    const flags = keywords.map((keyword) => FLAGS[keyword] ?? keyword)
    return mailboxes.map((mailbox) => ({ mailbox, source, flags, receivedAt }))
  })
  for (const [mailbox, mail] of Map.groupBy(copies, (copy) => copy.mailbox)) await owner.append(mailbox, mail)
  await owner.close()
}

async function messagesIn(port: number, login: string, folder: string): Promise<ImapMessage[]> {
  const owner = await ImapClient.connect(port, login, 'any')
  const messages = await owner.fetch(folder)
  await owner.close()
  return messages
}

function withParents(paths: string[]): Set<string> {
  const all = paths.flatMap((path) => path.split('/').map((_, index, names) => names.slice(0, index + 1).join('/')))
  return new Set(all)
}

async function freePorts(): Promise<[number, number]> {
  const servers = [createServer(), createServer()]
  const ports = servers.map(async (server) => {
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    return (server.address() as AddressInfo).port
  })
  const [first, second] = await Promise.all(ports)
  for (const server of servers) server.close()
  return [first!, second!]
}

async function listening(port: number): Promise<void> {
  for (let attempt = 0; attempt < 100; attempt++) {
    const socket = connect(port, '127.0.0.1')
    const answers = await once(socket, 'connect').then(
      () => true,
      () => false,
    )
    socket.destroy()
    if (answers) return
    await wait(100)
  }
  throw new Error('Cyrus does not start. It says why only to syslog.')
}
