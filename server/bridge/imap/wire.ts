import type { ImapAttribute, ImapFlow, ImapResponse } from 'imapflow'
import compile from 'imapflow/lib/handler/imap-compiler.js'
import { encodePath } from 'imapflow/lib/tools.js'

/** Commands that are sent before an answer is read; some servers stop listening where it is many more. */
export const MOST_AT_ONCE = 100

/** What the library does below its own commands, of which it sends one after the other. */
export interface Wire {
  write: (bytes: Buffer) => void
  exec: (
    command: string,
    attributes: ImapAttribute[],
    options: { untagged: Record<string, (response: ImapResponse) => Promise<void>> },
  ) => Promise<{ next: () => void }>
}

interface Command {
  tag: string
  command: string
  attributes: ImapAttribute[]
}

/**
 * Sends commands without waiting for their answers, each of which takes long from a server far away. How they end is
 * nobody's business: the library's next command ends after them, and sees what they tell.
 */
export function sendAhead(client: Wire, commands: Command[]): void {
  const lines = commands.flatMap((command) => [Buffer.from('\r\n'), compile(command)])
  if (lines.length > 0) client.write(Buffer.concat(lines.slice(1)))
}

/** A folder as commands name it. */
export function folderName(client: ImapFlow, path: string): ImapAttribute {
  return { type: 'STRING', value: encodePath(client, path) }
}

/** Whether a command can name this folder: a line break would begin another one. */
export function isNameable(path: string): boolean {
  return !/[\r\n\0]/.test(path)
}
