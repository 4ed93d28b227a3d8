import { isObject } from '../../../shared/lib/json.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { type Scope, ScopeFiles, type ScopeStore } from '../../vault/scope-files.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

const MAX_FILE_SIZE = 16_384

/** The rule set that was active before automatic replies replaced it. */
interface PausedRuleSet {
  id: string
  /** The time in milliseconds. */
  since: number
}

/** Stores which rules were paused by automatic replies, since no mail server does. */
export class PausedRules implements ScopeStore {
  readonly #files: ScopeFiles<PausedRuleSet>
  readonly #now: () => number

  constructor(directory: string, key: Buffer, now: () => number) {
    const storageFailure = () =>
      new Failure(503, 'RULE_STORAGE', 'The information about paused mail rules could not be read or saved.')
    this.#now = now
    this.#files = new ScopeFiles(directory, key, {
      label: 'paused-rules-v1',
      maxTextBytes: MAX_FILE_SIZE,
      maxFileBytes: MAX_FILE_SIZE,
      parse: (content) =>
        isObject(content) && isId(content.id) && Number.isSafeInteger(content.since)
          ? { id: content.id, since: Number(content.since) }
          : undefined,
      invalidScope: storageFailure,
      unreadable: storageFailure,
    })
  }

  move(from: Scope, to: Scope): void {
    this.#files.move(from, to)
  }

  get(mail: ReadOnlyJmap): PausedRuleSet | undefined {
    try {
      return this.#files.read(scopeOf(mail))
    } catch {
      return undefined
    }
  }

  /** Doesn't throw, since automatic replies have to work even if this can't be saved. */
  remember(mail: ReadOnlyJmap, id: string): void {
    try {
      this.#files.write(scopeOf(mail), { id, since: this.#now() })
    } catch {
      // The user then has to choose which rules to activate again.
    }
  }

  /** Called when the user has activated or deactivated a rule set. */
  forget(mail: ReadOnlyJmap): void {
    try {
      this.#files.delete(scopeOf(mail))
    } catch {
      // The rules themselves have been changed, so this doesn't matter.
    }
  }
}

function scopeOf({ connection, account }: ReadOnlyJmap): Scope {
  return [connection.server.sessionUrl, connection.session.username, account.id]
}
