/*
 * Keeps an append-only log of changes and answers what happened to one type since a given state.
 * Apart from "n", a state is a letter plus an encoded count of log entries, which is also the
 * index to read on from. Recording updates the log and the type's last position before listeners
 * run, so they see the new state.
 */
import { decodeId, encodeId } from './ids.ts'

type ChangeKind = 'created' | 'updated' | 'destroyed'

interface Change {
  type: string
  id: string
  kind: ChangeKind
  /** Whether only the message counts of a mailbox have changed. */
  countsOnly: boolean
}

export interface Changes {
  oldState: string
  newState: string
  hasMoreChanges: boolean
  created: string[]
  updated: string[]
  destroyed: string[]
  countsOnly: boolean
}

export const STATE_PATTERN = /^(n|[sr][a-z792013]+)$/

/** All changes of an account, in order. States are positions in it. */
export class Journal {
  /** Called after each change. */
  readonly listeners = new Set<() => void>()
  readonly #changes: Change[] = []
  readonly #lastChanges = new Map<string, number>()

  get length(): number {
    return this.#changes.length
  }

  record(type: string, id: string, kind: ChangeKind, countsOnly = false): void {
    this.#changes.push({ type, id, kind, countsOnly })
    this.#lastChanges.set(type, this.#changes.length)
    for (const listener of this.listeners) listener()
  }

  state(type: string): string {
    const last = this.#lastChanges.get(type)
    return last === undefined ? 'n' : `s${encodeId(last)}`
  }

  /** Returns the changes of a type since a state, or undefined if the account never had that state. */
  changesSince(type: string, state: string, limit: number): Changes | undefined {
    const start = state === 'n' ? 0 : decodeId(state.slice(1))
    if (start === undefined || start > this.length) return undefined
    const kinds = new Map<string, ChangeKind | 'gone'>()
    let countsOnly = true
    let position = start
    for (; position < this.length; position++) {
      const change = this.#changes[position]!
      if (change.type !== type) continue
      // A full page still merges changes of ids it holds and stops at the first new one. With
      // limit 1 and the log A created, A updated, B created, position stays 2, newState is "rc",
      // and the next call starts at B.
      if (!kinds.has(change.id) && kinds.size >= limit) break
      kinds.set(change.id, combineKinds(kinds.get(change.id), change.kind))
      countsOnly &&= change.countsOnly
    }
    const hasMoreChanges = position < this.length
    const idsWith = (kind: ChangeKind) => [...kinds].filter(([, changeKind]) => changeKind === kind).map(([id]) => id)
    return {
      oldState: state,
      newState: hasMoreChanges ? `r${encodeId(position)}` : this.state(type),
      hasMoreChanges,
      created: idsWith('created'),
      updated: idsWith('updated'),
      destroyed: idsWith('destroyed'),
      countsOnly: countsOnly && kinds.size > 0,
    }
  }
}

/**
 * Folds successive changes of an id into a net one. Created then destroyed gives 'gone', which no
 * list reports but which counts toward the limit.
 */
function combineKinds(before: ChangeKind | 'gone' | undefined, next: ChangeKind): ChangeKind | 'gone' {
  if (before === 'created') return next === 'destroyed' ? 'gone' : 'created'
  if (before === 'destroyed' && next === 'created') return 'updated'
  return next
}
