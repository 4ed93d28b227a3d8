import { Failure } from '../../lib/failure.ts'
import { DocumentLocks, type FileAddress, keyOf } from './document-locks.ts'
import { OfficeGate } from './office-gate.ts'

const MOST_IN_LINE = 32

type FileAccount = Omit<FileAddress, 'nodeId'>

/**
 * Keeps what editors save and what people change in the files workspace from crossing each other. Whoever has a turn asks
 * for no other, and does nothing in it that waits for a client: that one could hold up all others.
 */
export class FileTurns {
  readonly locks: DocumentLocks
  readonly #gate = new OfficeGate()
  readonly #lines = new Map<string, { last: Promise<void>; length: number }>()

  constructor(now: () => number) {
    this.locks = new DocumentLocks(now)
  }

  /** Runs work on some files, one after the other with all other work on them. */
  async withNodes<T>(account: FileAccount, nodeIds: string[], work: () => Promise<T>): Promise<T> {
    const leaveAccount = await this.#gate.acquire(accountKey(account))
    try {
      const leaveLines = await this.#enter(new Set(nodeIds.map((nodeId) => keyOf({ ...account, nodeId }))))
      try {
        return await work()
      } finally {
        leaveLines()
      }
    } finally {
      leaveAccount()
    }
  }

  /** Runs a change of the account's folders while nothing else happens in them. */
  async withTreeMutation<T>(account: FileAccount, work: () => Promise<T>): Promise<T> {
    const leave = await this.#gate.acquire(accountKey(account), true)
    try {
      return await work()
    } finally {
      leave()
    }
  }

  /** Enters all lines at one moment, so that two who want the same files never wait for each other. */
  async #enter(keys: Set<string>): Promise<() => void> {
    const lines = Array.from(keys, (key) => ({ key, ...(this.#lines.get(key) ?? { last: undefined, length: 0 }) }))
    if (lines.some(({ length }) => length >= MOST_IN_LINE))
      throw new Failure(429, 'OFFICE_FILE_BUSY', 'This document is busy. Try again shortly.')
    const { promise, resolve } = Promise.withResolvers<void>()
    for (const { key, length } of lines) this.#lines.set(key, { last: promise, length: length + 1 })
    await Promise.all(lines.map(({ last }) => last))
    return () => {
      resolve()
      for (const key of keys) {
        const line = this.#lines.get(key)!
        if (--line.length === 0) this.#lines.delete(key)
      }
    }
  }
}

function accountKey({ serverUrl, accountId }: FileAccount): string {
  return JSON.stringify([serverUrl, accountId])
}
