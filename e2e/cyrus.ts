import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SeedAccount } from '../mailserver/seed.ts'
import { freePorts, startDaemon } from './daemon.ts'
import { ImapClient, type ImapMessage } from './imap.ts'
import { fillAccount, messagesIn, ownFolders, ROLE_FOLDERS } from './imap-account.ts'
import { type ReceivedMessage, startSmtpListener } from './smtp.ts'

const BIN = '/usr/lib/cyrus/bin'

export interface Cyrus {
  /** The address of the JMAP session. Accepts any password. */
  jmapUrl: string
  imapPort: number
  /** The messages that were sent through this server, oldest first. */
  received: ReceivedMessage[]
  addAccount(account: SeedAccount): Promise<void>
  messagesIn(login: string, folder: string): Promise<ImapMessage[]>
  close(): Promise<void>
}

/** Cyrus switches to its own user, which requires root. */
const isInstalled =
  ['master', 'httpd', 'imapd'].every((program) => existsSync(`${BIN}/${program}`)) && process.getuid?.() === 0

/** Whether to run the tests against it. Always true in CI, so that they fail if it is missing. */
export const testsCyrus = isInstalled || process.env.CI !== undefined

/** Starts a real mail server in a directory of its own. Doesn't touch the system's configuration or mail. */
export async function startCyrus(): Promise<Cyrus> {
  if (!isInstalled) throw new Error('Cyrus is missing. As root, tools/install-cyrus.sh installs it.')
  const folder = mkdtempSync(join(tmpdir(), 'tavro-cyrus-'))
  const smtp = await startSmtpListener()
  const [imapPort, httpPort] = (await freePorts(2)) as [number, number]
  writeConfiguration(folder, { imapPort, httpPort, smtpPort: smtp.port })
  const arguments_ = ['-C', `${folder}/imapd.conf`, '-M', `${folder}/cyrus.conf`, '-p', `${folder}/master.pid`, '-D']
  const stop = await startDaemon({
    name: 'Cyrus',
    command: [`${BIN}/master`, ...arguments_],
    folder,
    ports: [imapPort, httpPort],
  }).catch(async (error) => {
    await smtp.close()
    throw error
  })
  // All folders are created by one connection, and so by one process. Processes that start in the same second give the
  // same ids to their first folders, which then share their messages.
  const admin = await ImapClient.connect(imapPort, 'cyrus', 'any')
  return {
    jmapUrl: `http://127.0.0.1:${httpPort}/jmap/`,
    imapPort,
    received: smtp.received,
    addAccount: (account) => addAccount(admin, imapPort, account),
    messagesIn: (login, folder) => messagesIn(imapPort, login, folder),
    async close() {
      await admin.close()
      await stop()
      await smtp.close()
    },
  }
}

interface Ports {
  imapPort: number
  httpPort: number
  smtpPort: number
}

function writeConfiguration(folder: string, { imapPort, httpPort, smtpPort }: Ports): void {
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

async function addAccount(admin: ImapClient, port: number, account: SeedAccount) {
  const [name, domain] = account.login.split('@')
  await admin.create(`user/${account.login}`)
  const create = (path: string, role?: string) => admin.create(`user/${name}/${path}@${domain}`, role)
  for (const [path, role] of Object.entries(ROLE_FOLDERS)) await create(path, role)
  for (const path of ownFolders(account)) await create(path)
  await fillAccount(port, { ...account, mailboxes: [] })
}
