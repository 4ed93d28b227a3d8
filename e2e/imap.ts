/*
 * Speaks IMAP over an unencrypted socket to a server on this machine. Public methods build
 * commands, and #command sends one and collects the responses until the one with its tag arrives.
 * Below it, #response joins lines and literals, which #line and #takeBytes cut from the bytes that
 * #read has gathered in #unread. That buffer and the selected mailbox belong to the connection as
 * a whole, so wait for one call to finish before starting the next.
 */
import { once } from 'node:events'
import { connect, type Socket } from 'node:net'

export interface ImapMessage {
  uid: number
  flags: string[]
  source: Buffer
}

interface ImapAppend {
  source: Buffer
  flags?: string[]
  receivedAt?: Date
}

/** A response of the server. `text` doesn't include the literals. */
interface Response {
  text: string
  literals: Buffer[]
}

/** A minimal IMAP client that stores and reads messages. Mailbox names must be ASCII. */
export class ImapClient {
  #socket: Socket
  #unread = Buffer.alloc(0)
  #commands = 0
  #capabilities: string[] = []
  /** Courier stores all folders below the Inbox and separates their names with dots. */
  #isInboxRoot = false

  private constructor(socket: Socket) {
    this.#socket = socket
  }

  static async connect(port: number, login: string, password: string): Promise<ImapClient> {
    const socket = connect({ port, host: '127.0.0.1', noDelay: true })
    await once(socket, 'connect')
    const client = new ImapClient(socket)
    // The server speaks first. Its greeting has no tag and must be consumed before the first
    // command.
    await client.#response()
    await client.#command(`LOGIN ${quote(login)} ${quote(password)}`)
    // Asked after the login, because servers may offer more capabilities then.
    client.#capabilities = await client.capabilities()
    const [namespace] = await client.#command('NAMESPACE')
    client.#isInboxRoot = namespace!.text.includes('"INBOX."')
    return client
  }

  async capabilities(): Promise<string[]> {
    const responses = await this.#command('CAPABILITY')
    // Drops the first two words: '* CAPABILITY IMAP4rev1 MOVE' becomes IMAP4rev1 and MOVE.
    return responses.flatMap(({ text }) => text.split(' ').slice(2))
  }

  /** `role` is a special-use attribute such as "\Drafts". */
  async create(mailbox: string, role?: string): Promise<void> {
    await this.#command(`CREATE ${this.#mailboxName(mailbox)}${role ? ` (USE (${role}))` : ''}`)
  }

  async delete(mailbox: string): Promise<void> {
    await this.#command(`DELETE ${this.#mailboxName(mailbox)}`)
  }

  /** Uses a single command if the server supports it. Then a thousand messages take one second instead of ten. */
  async append(mailbox: string, messages: ImapAppend[]): Promise<void> {
    // The brace stays open because the two ways of sending end it differently: '{120+}' announces
    // 120 bytes that follow at once, '{120}' makes the client wait for the server's consent.
    const header = ({ source, flags = [], receivedAt = new Date() }: ImapAppend) =>
      ` (${flags.join(' ')}) "${internalDate(receivedAt)}" {${source.length}`
    if (this.#hasCapability('LITERAL+')) {
      const parts = messages.flatMap((message) => [Buffer.from(`${header(message)}+}\r\n`), message.source])
      await this.#command(Buffer.concat([Buffer.from(`APPEND ${this.#mailboxName(mailbox)}`), ...parts]))
    } else
      for (const message of messages)
        await this.#command(`APPEND ${this.#mailboxName(mailbox)}${header(message)}}`, message.source)
  }

  /** Permanently deletes the messages with this subject. */
  async remove(mailbox: string, subject: string): Promise<void> {
    await this.addFlag(mailbox, subject, '\\Deleted')
    // EXPUNGE takes no message numbers. It applies to the mailbox that addFlag has selected and
    // also removes messages that were flagged as deleted before.
    await this.#command('EXPUNGE')
  }

  async addFlag(mailbox: string, subject: string, flag: string): Promise<void> {
    // The search runs while the command is being built, so the mailbox is already selected when
    // STORE is sent.
    await this.#command(`STORE ${await this.#findMessages(mailbox, subject)} +FLAGS.SILENT (${flag})`)
  }

  async #findMessages(mailbox: string, subject: string): Promise<string> {
    await this.#command(`SELECT ${this.#mailboxName(mailbox)}`)
    // IMAP looks for the text anywhere in the subject, so 'one' would also find 'None'.
    const responses = await this.#command(`SEARCH SUBJECT ${quote(subject)}`)
    // '* SEARCH 2 5' gives '2,5', which fits into a command as it is. Without a match there are no
    // digits, and the method throws.
    const numbers = responses.find(({ text }) => text.startsWith('* SEARCH'))?.text.match(/\d+/g)
    if (!numbers) throw new Error(`IMAP: ${mailbox} has no message "${subject}"`)
    return numbers.join()
  }

  async fetch(mailbox: string): Promise<ImapMessage[]> {
    // EXAMINE opens the mailbox read-only, and BODY.PEEK doesn't mark messages as seen, so reading
    // changes nothing that a test may check later.
    await this.#command(`EXAMINE ${this.#mailboxName(mailbox)}`)
    const responses = await this.#command('UID FETCH 1:* (UID FLAGS BODY.PEEK[])')
    // Responses without a literal carry no message, such as those that only report a change.
    return responses
      .filter(({ literals }) => literals.length > 0)
      .map(({ text, literals }) => ({
        uid: Number(/UID (\d+)/.exec(text)?.[1]),
        flags: /FLAGS \(([^)]*)\)/.exec(text)?.[1]?.split(' ').filter(Boolean) ?? [],
        source: literals[0]!,
      }))
  }

  /** Moves the messages with this subject. */
  async move(mailbox: string, subject: string, target: string): Promise<void> {
    const numbers = await this.#findMessages(mailbox, subject)
    if (this.#hasCapability('MOVE')) return void (await this.#command(`MOVE ${numbers} ${this.#mailboxName(target)}`))
    await this.#command(`COPY ${numbers} ${this.#mailboxName(target)}`)
    await this.#command(`STORE ${numbers} +FLAGS.SILENT (\\Deleted)`)
    // UID EXPUNGE needs UIDs instead of message numbers. It spares other messages that are flagged
    // as deleted, unlike a plain EXPUNGE.
    const uids = (await this.#command(`FETCH ${numbers} UID`)).flatMap(({ text }) => /UID (\d+)/.exec(text)?.[1] ?? [])
    await this.#command(`UID EXPUNGE ${uids}`)
  }

  async folders(): Promise<string[]> {
    const responses = await this.#command('LIST "" "*"')
    // Takes the name at the end of the line, with or without quotes: '* LIST () "/" "Sent Items"'
    // gives 'Sent Items'.
    return responses.map(({ text }) => / "?([^"]+)"?$/.exec(text)![1]!)
  }

  #hasCapability(capability: string): boolean {
    return this.#capabilities.includes(capability)
  }

  #mailboxName(mailbox: string): string {
    // At such a server, 'Projects/2026' becomes 'INBOX.Projects.2026'. The Inbox itself keeps its
    // name, however it is capitalized.
    const isNested = this.#isInboxRoot && !/^inbox$/i.test(mailbox)
    return quote(isNested ? `INBOX.${mailbox.replaceAll('/', '.')}` : mailbox)
  }

  async close(): Promise<void> {
    await this.#command('LOGOUT')
    this.#socket.destroy()
  }

  /** `literal` is sent once the server asks for it. */
  async #command(command: string | Buffer, literal?: Buffer): Promise<Response[]> {
    const tag = `a${++this.#commands}`
    this.#socket.write(Buffer.concat([Buffer.from(`${tag} `), Buffer.from(command), Buffer.from('\r\n')]))
    const untagged: Response[] = []
    for (;;) {
      const response = await this.#response()
      // A line with '+' is the server's request for the literal. Other lines without the tag are
      // collected, and a tagged answer other than OK becomes an error.
      if (literal && response.text.startsWith('+')) this.#socket.write(Buffer.concat([literal, Buffer.from('\r\n')]))
      else if (!response.text.startsWith(`${tag} `)) untagged.push(response)
      else if (response.text.startsWith(`${tag} OK`)) return untagged
      else throw new Error(`IMAP: ${String(command).slice(0, 80)}: ${response.text}`)
    }
  }

  async #response(): Promise<Response> {
    const response: Response = { text: '', literals: [] }
    for (;;) {
      const line = await this.#line()
      response.text += line
      // A line that ends in '{120}' is followed by 120 raw bytes, which may contain line breaks
      // themselves. They are therefore taken by their number, and the response then continues with
      // the next line.
      const length = /\{(\d+)\}$/.exec(line)?.[1]
      if (length === undefined) return response
      response.literals.push(await this.#takeBytes(Number(length)))
    }
  }

  async #line(): Promise<string> {
    while (!this.#unread.includes('\r\n')) await this.#read()
    // The line break is taken from the buffer as well, but left out of the text.
    const line = await this.#takeBytes(this.#unread.indexOf('\r\n') + 2)
    return line.toString('utf8', 0, line.length - 2)
  }

  async #takeBytes(length: number): Promise<Buffer> {
    while (this.#unread.length < length) await this.#read()
    const bytes = this.#unread.subarray(0, length)
    this.#unread = this.#unread.subarray(length)
    return bytes
  }

  async #read(): Promise<void> {
    // Waits only if the socket holds no data yet, as there might be no further event for data that
    // has already arrived.
    if (this.#socket.readableLength === 0) await once(this.#socket, 'readable')
    const chunk: Buffer | null = this.#socket.read()
    if (!chunk && this.#socket.readableEnded) throw new Error('IMAP: the server closed the connection')
    if (chunk) this.#unread = Buffer.concat([this.#unread, chunk])
  }
}

function quote(text: string): string {
  // Puts a backslash before quotes and backslashes: a"b becomes "a\"b".
  return `"${text.replace(/["\\]/g, '\\$&')}"`
}

/** Returns a date such as "05-Mar-2026 09:12:00 +0000". */
function internalDate(date: Date): string {
  // The input looks like 'Thu, 05 Mar 2026 09:12:00 GMT'. The weekday is skipped, and the zone is
  // always +0000 because the string is in UTC.
  const [, day, month, year, time] = date.toUTCString().split(' ')
  return `${day}-${month}-${year} ${time} +0000`
}
