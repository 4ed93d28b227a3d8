import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SeedAccount } from '../mailserver/seed.ts'
import { freePorts, startDaemon } from './daemon.ts'
import type { ImapMessage } from './imap.ts'
import { fillAccount, messagesIn, ROLE_FOLDERS } from './imap-account.ts'

/** Where tools/install-dovecot.sh installs its programs. */
const PROGRAMS = '/opt/tavro-dovecot'

/** The only password that is rejected. */
export const WRONG_PASSWORD = 'wrong'

export interface Dovecot {
  /** For unencrypted connections and STARTTLS. Any user name has an account with the standard folders. */
  imapPort: number
  /** For TLS connections. */
  imapsPort: number
  /** The server's certificate for "localhost". */
  certificate: string
  addAccount(account: SeedAccount): Promise<void>
  messagesIn(login: string, folder: string): Promise<ImapMessage[]>
  close(): Promise<void>
}

/** Dovecot switches to its own users, which requires root. */
const isInstalled = existsSync(`${PROGRAMS}/imap`) && existsSync('/usr/sbin/dovecot') && process.getuid?.() === 0

/** Whether to run the tests against it. Always true in CI, so that they fail if it is missing. */
export const testsDovecot = isInstalled || process.env.CI !== undefined

interface DovecotOptions {
  /** Doesn't offer any IMAP extensions, like old and simple servers. */
  isPlain?: boolean
  /** Extensions that are offered despite `isPlain`. */
  extensions?: string
  /** New mailboxes have no folders except the Inbox. */
  hasOnlyInbox?: boolean
}

/** Starts a real IMAP server in a directory of its own. Doesn't touch the system's configuration or mail. */
export async function startDovecot({
  isPlain = false,
  extensions = '',
  hasOnlyInbox = false,
}: DovecotOptions = {}): Promise<Dovecot> {
  if (!isInstalled) throw new Error('Dovecot is missing. As root, tools/install-dovecot.sh installs it.')
  const folder = mkdtempSync(join(tmpdir(), 'tavro-dovecot-'))
  const [imapPort, imapsPort] = (await freePorts(2)) as [number, number]
  const certificate = makeCertificate(folder)
  writeFileSync(
    `${folder}/dovecot.conf`,
    configuration(folder, imapPort, imapsPort, hasOnlyInbox ? {} : ROLE_FOLDERS) +
      (isPlain ? plainImapSettings(extensions) : ''),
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

const plainImapSettings = (extensions: string) => `
protocol imap {
  imap_capability = IMAP4rev1 LITERAL+ NAMESPACE ${extensions}
}
`

/** Creates a key and a certificate for "localhost" in a directory. */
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
# Don't delay sign-ins after a wrong password.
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
