import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SeedAccount } from '../mailserver/seed.ts'
import { freePorts, startDaemon } from './daemon.ts'
import type { ImapMessage } from './imap.ts'
import { fillAccount, messagesIn, ROLE_FOLDERS } from './imap-account.ts'

/** Where tools/install-dovecot.sh brings its programs together. */
const PROGRAMS = '/opt/tavro-dovecot'

/** The one password that is refused. */
export const WRONG_PASSWORD = 'wrong'

export interface Dovecot {
  /** Plain, and with STARTTLS. Any login has an account, with the role folders in it. */
  imapPort: number
  /** With TLS from the start. */
  imapsPort: number
  /** What proves the server, for "localhost". */
  certificate: string
  addAccount(account: SeedAccount): Promise<void>
  messagesIn(login: string, folder: string): Promise<ImapMessage[]>
  close(): Promise<void>
}

/** Dovecot changes to users of its own, which only root may do. */
const installed = existsSync(`${PROGRAMS}/imap`) && existsSync('/usr/sbin/dovecot') && process.getuid?.() === 0

/** Whether the tests run against it too. In CI they always do, so that a missing one is a failure. */
export const testsDovecot = installed || process.env.CI !== undefined

interface DovecotOptions {
  /** Tells of no extension, as old and simple servers do. */
  isPlain?: boolean
  /** Which ones such a server has all the same. */
  extensions?: string
  /** Begins each mailbox with the Inbox alone. */
  isBare?: boolean
}

/** Starts a real IMAP server, which leaves the machine's own configuration and mail alone. */
export async function startDovecot({
  isPlain = false,
  extensions = '',
  isBare = false,
}: DovecotOptions = {}): Promise<Dovecot> {
  if (!installed) throw new Error('Dovecot is missing. As root, tools/install-dovecot.sh installs it.')
  const folder = mkdtempSync(join(tmpdir(), 'tavro-dovecot-'))
  const [imapPort, imapsPort] = (await freePorts(2)) as [number, number]
  const certificate = makeCertificate(folder)
  writeFileSync(
    `${folder}/dovecot.conf`,
    configuration(folder, imapPort, imapsPort, isBare ? {} : ROLE_FOLDERS) + (isPlain ? plain(extensions) : ''),
  )
  mkdirSync(`${folder}/mail`)
  execFileSync('chown', ['mail:mail', `${folder}/mail`])
  execFileSync('chmod', ['755', folder])
  const close = await startDaemon({
    name: 'Dovecot',
    command: ['/usr/sbin/dovecot', '-F', '-c', `${folder}/dovecot.conf`],
    folder,
    ports: [imapPort, imapsPort],
  })
  return {
    imapPort,
    imapsPort,
    certificate,
    addAccount: (account) => fillAccount(imapPort, account),
    messagesIn: (login, folder) => messagesIn(imapPort, login, folder),
    close,
  }
}

const plain = (extensions: string) => `
protocol imap {
  imap_capability = IMAP4rev1 LITERAL+ NAMESPACE ${extensions}
}
`

/** Puts a key and a certificate for "localhost" into a folder. */
export function makeCertificate(folder: string): string {
  const key = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-nodes', '-keyout', `${folder}/key.pem`]
  const name = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost']
  execFileSync('openssl', ['req', '-x509', ...key, ...name, '-out', `${folder}/certificate.pem`], { stdio: 'ignore' })
  return readFileSync(`${folder}/certificate.pem`, 'utf8')
}

function configuration(folder: string, imapPort: number, imapsPort: number, roles: Record<string, string>): string {
  const roleFolders = Object.entries(roles).map(
    ([name, role]) => `
  mailbox "${name}" {
    special_use = ${role}
    auto = create
  }`,
  )
  return `
base_dir = ${folder}/run
state_dir = ${folder}/run
libexec_dir = ${PROGRAMS}
log_path = /dev/stderr
protocols = imap
listen = 127.0.0.1
service imap-login {
  inet_listener imap {
    port = ${imapPort}
  }
  inet_listener imaps {
    port = ${imapsPort}
  }
}
ssl = yes
ssl_cert = <${folder}/certificate.pem
ssl_key = <${folder}/key.pem

disable_plaintext_auth = no
auth_failure_delay = 0
# Nor does a wrong password slow down those that follow.
service anvil {
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
passdb {
  driver = static
  args = password=${WRONG_PASSWORD}
  result_success = return-fail
  result_failure = continue
}
passdb {
  driver = static
  args = nopassword=y
}
userdb {
  driver = static
  args = home=${folder}/mail/%u allow_all_users=yes
}

first_valid_uid = 1
mail_uid = mail
mail_gid = mail
mail_location = mdbox:~
mail_max_userip_connections = 100
namespace inbox {
  inbox = yes
  separator = /${roleFolders.join('')}
}
`
}
