import type { Writable } from 'node:stream'
import type { ImapAttribute, ImapFlow, ImapResponse } from 'imapflow'
import compile from 'imapflow/lib/handler/imap-compiler.js'
import { encodePath, getStatusCode } from 'imapflow/lib/tools.js'

/** Reads answers, by their kind. */
export type Untagged = Record<string, (response: ImapResponse) => Promise<void>>

/** A command that waits for its turn, or has it. */
export interface Queued {
  tag: string
  command: string
  attributes: ImapAttribute[]
}

/** What the library does below its own commands, of which it sends one after the other. */
export interface Wire {
  write: (bytes: Buffer) => void
  writeSocket: Writable
  send: (command: Queued) => Promise<void>
  requestQueue: Queued[]
  currentRequest: { tag: string; sent?: boolean } | false
  /** What the present command has left to send, as soon as the server asks for it. */
  commandParts: Buffer[]
  capabilities: ReadonlyMap<string, unknown>
  /** What is done with answers that nobody waits for. */
  untaggedHandlers: Untagged
  exec: (
    command: string,
    attributes: ImapAttribute[],
    options?: { untagged: Untagged },
  ) => Promise<{ response: ImapResponse; next: () => void }>
}

/** A command as it is sent; nothing where the server has to ask for the rest of it, or where the library refuses it. */
export function inOnePiece({ capabilities }: Wire, command: Queued): Buffer | undefined {
  try {
    const pieces = compile(command, { asArray: true, literalMinus: capabilities.has('LITERAL+') })
    return pieces.length === 1 ? pieces[0] : undefined
  } catch {
    return undefined
  }
}

/** A folder as commands name it. */
export function folderName(client: ImapFlow, path: string): ImapAttribute {
  return { type: 'STRING', value: encodePath(client, path) }
}

/** Whether a command can name this folder: a line break would begin another one. */
export function isNameable(path: string): boolean {
  return !/[\r\n\0]/.test(path)
}

/** What a response says in brackets: a code and its values. */
export function codeValues(response: ImapResponse, code: string): string[] | undefined {
  if (getStatusCode(response) !== code) return undefined
  return response.attributes?.[0]?.section?.slice(1).map((value) => String(value?.value))
}
