import { isObject } from '../../../shared/lib/json.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { type Scope, ScopeFiles } from '../../vault/scope-files.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

const LARGEST_FILE = 16_384

/** The rule set that filtered mail until automatic replies took its place. */
interface PausedRuleSet {
  id: string
  /** In milliseconds. */
  since: number
}

/** Remembers which rules automatic replies have paused, since no mail server does. */
export class PausedRules {
  readonly #files: ScopeFiles<PausedRuleSet>
  readonly #now: () => number

  constructor(directory: string, key: Buffer, now: () => number) {
    const storage = () => new Failure(503, 'RULE_STORAGE', 'It could not be read or saved which mail rules are paused.')
    this.#now = now
    this.#files = new ScopeFiles(directory, key, {
      label: 'paused-rules-v1',
      maxTextBytes: LARGEST_FILE,
      maxFileBytes: LARGEST_FILE,
      parse: (content) =>
        isObject(content) && isId(content.id) && Number.isSafeInteger(content.since)
          ? { id: content.id, since: Number(content.since) }
          : undefined,
      invalidScope: storage,
      unreadable: storage,
    })
  }

  of(mail: ReadOnlyJmap): PausedRuleSet | undefined {
    try {
      return this.#files.read(scopeOf(mail))
    } catch {
      return undefined
    }
  }

  /** Nobody has to stay at home because this cannot be written down. */
  note(mail: ReadOnlyJmap, id: string): void {
    try {
      this.#files.write(scopeOf(mail), { id, since: this.#now() })
    } catch {
      // Then the user is asked which rules to activate.
    }
  }

  /** The user has decided anew which rules filter mail. */
  forget(mail: ReadOnlyJmap): void {
    try {
      this.#files.delete(scopeOf(mail))
    } catch {
      // What was decided counts all the same.
    }
  }
}

function scopeOf({ connection, account }: ReadOnlyJmap): Scope {
  return [connection.server.sessionUrl, connection.session.username, account.id]
}
