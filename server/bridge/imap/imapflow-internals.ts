import type { Writable } from 'node:stream'
import type { ImapAttribute, ImapFlow, ImapResponse } from 'imapflow'
import compile from 'imapflow/lib/handler/imap-compiler.js'
import { encodePath, getStatusCode, packMessageRange } from 'imapflow/lib/tools.js'

/** Called for untagged responses, by their type. */
export type UntaggedHandlers = Record<string, (response: ImapResponse) => Promise<void>>

/** A command in ImapFlow's queue. */
export interface QueuedCommand {
  tag: string
  command: string
  attributes: ImapAttribute[]
}

/** The parts of ImapFlow below its public methods. ImapFlow sends one command at a time. */
export interface ImapFlowInternals {
  write: (bytes: Buffer) => void
  writeSocket: Writable
  send: (command: QueuedCommand) => Promise<void>
  requestQueue: QueuedCommand[]
  currentRequest: { tag: string; sent?: boolean } | false
  /** The literals of the current command that are sent once the server asks for them. */
  commandParts: Buffer[]
  capabilities: ReadonlyMap<string, unknown>
  /** Called for untagged responses that no command is waiting for. */
  untaggedHandlers: UntaggedHandlers
  exec: (
    command: string,
    attributes: ImapAttribute[],
    options?: { untagged: UntaggedHandlers },
  ) => Promise<{ response: ImapResponse; next: () => void }>
}

/**
 * Returns the bytes of a command. Undefined if the server has to ask for a literal first, or if ImapFlow rejects the
 * command.
 */
export function encodeCommand({ capabilities }: ImapFlowInternals, command: QueuedCommand): Buffer | undefined {
  try {
    const pieces = compile(command, { asArray: true, literalMinus: capabilities.has('LITERAL+') })
    return pieces.length === 1 ? pieces[0] : undefined
  } catch {
    return undefined
  }
}

export function atom(value: string): ImapAttribute {
  return { type: 'ATOM', value }
}

export function uidsArgument(uids: readonly number[]): ImapAttribute {
  return { type: 'SEQUENCE', value: packMessageRange([...uids]) }
}

/** A folder's name as an argument of a command. */
export function folderArgument(client: ImapFlow, path: string): ImapAttribute {
  return { type: 'STRING', value: encodePath(client, path) }
}

/** Whether a folder name can be sent in a command. A line break would start another command. */
export function isValidFolderName(path: string): boolean {
  return !/[\r\n\0]/.test(path)
}

/** Returns the arguments of a response code, such as those of "[COPYUID 7 1 2]". */
export function responseCodeValues(response: ImapResponse, code: string): string[] | undefined {
  if (getStatusCode(response) !== code) return undefined
  return response.attributes?.[0]?.section?.slice(1).map((value) => String(value?.value))
}
