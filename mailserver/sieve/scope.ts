import type { ParsedMessage } from '../store/parsed-message.ts'
import { textsOf, type Value } from './parse-script.ts'

/** An incoming message with its envelope. */
export interface IncomingMail {
  parsed: ParsedMessage
  size: number
  /** Empty for delivery reports. */
  from: string
  to: string
}

/** What a script can find out about its account. */
export interface Environment {
  now: number
  hasMailbox: (path: string) => boolean
  hasMailboxId: (id: string) => boolean
  hasRole: (role: string) => boolean
  /** Whether this id was already checked within the last seconds. */
  isRepeated: (id: string, seconds: number) => boolean
}

/** The state of a running script. */
export class Scope {
  readonly mail: IncomingMail
  readonly environment: Environment
  /** By variable. "" has the flags that new copies of the message get. */
  readonly flags = new Map<string, readonly string[]>([['', []]])
  readonly variables = new Map<string, string>()
  /** The texts that the wildcards of the last test have matched. */
  matches: readonly string[] = []

  constructor(mail: IncomingMail, environment: Environment) {
    this.mail = mail
    this.environment = environment
  }

  /** Returns the texts of a value with their variables replaced. Stalwart does this in all scripts. */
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

/** Several flags may be in one text, separated by spaces. */
export function splitFlags(texts: readonly string[]): string[] {
  return texts.flatMap((text) => text.split(' ').filter((flag) => flag !== ''))
}
