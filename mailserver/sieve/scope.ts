import type { ParsedMessage } from '../store/parsed-message.ts'
import { textsOf, type Value } from './parse.ts'

/** A message as it arrives, with its envelope. */
export interface IncomingMail {
  parsed: ParsedMessage
  size: number
  /** Empty for what answers a failure. */
  from: string
  to: string
}

/** What a script can ask of the account that it filters for. */
export interface Environment {
  now: number
  hasMailbox: (path: string) => boolean
  hasMailboxId: (id: string) => boolean
  hasRole: (role: string) => boolean
  /** Whether this was asked before, not longer ago than so many seconds. */
  isRepeated: (id: string, seconds: number) => boolean
}

/** What a running script knows and remembers. */
export class Scope {
  readonly mail: IncomingMail
  readonly environment: Environment
  /** By name; "" holds the flags that new copies of the message get. */
  readonly flags = new Map<string, readonly string[]>([['', []]])
  readonly variables = new Map<string, string>()
  /** What the wildcards of the last match stood for. */
  matches: readonly string[] = []

  constructor(mail: IncomingMail, environment: Environment) {
    this.mail = mail
    this.environment = environment
  }

  /** The texts of a value with their variables filled in: Stalwart does that in any script. */
  texts(value: Value | true | undefined): string[] {
    return textsOf(value).map((text) => this.#expandVariables(text))
  }

  text(value: Value | true | undefined): string {
    return this.texts(value)[0] ?? ''
  }

  #expandVariables(text: string): string {
    return text.replace(/\$\{(\d+|[a-z_]\w*)\}/gi, (_, name: string) =>
      /^\d/.test(name) ? (this.matches[Number(name)] ?? '') : (this.variables.get(name.toLowerCase()) ?? ''),
    )
  }
}

/** A list of flags is also written as one text with spaces. */
export function splitFlags(texts: readonly string[]): string[] {
  return texts.flatMap((text) => text.split(' ').filter((flag) => flag !== ''))
}
