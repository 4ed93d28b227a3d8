import { Failure } from '../../lib/failure.ts'
import { DocumentLocks, type FileAddress, keyOf } from './document-locks.ts'
import { ReadWriteLocks } from './read-write-locks.ts'

const MAX_QUEUE_LENGTH = 32

type FileAccount = Omit<FileAddress, 'nodeId'>

/**
 * Runs one after another what document editors save and what users change in the files section, so that they don't
 * overwrite each other's work. A task must not start another one here, nor wait for a client, since that could delay
 * everybody else.
 */
export class FileCoordinator {
  readonly locks: DocumentLocks
  readonly #accountLocks = new ReadWriteLocks()
  readonly #queues = new Map<string, { last: Promise<void>; length: number }>()

  constructor(now: () => number) {
    this.locks = new DocumentLocks(now)
  }

  /** Runs a task once no other one is using the same files. */
  async withNodes<T>(account: FileAccount, nodeIds: string[], task: () => Promise<T>): Promise<T> {
    const leaveAccount = await this.#accountLocks.acquire(accountKey(account))
    try {
      const leaveQueues = await this.#joinQueues(new Set(nodeIds.map((nodeId) => keyOf({ ...account, nodeId }))))
      try {
        return await task()
      } finally {
        leaveQueues()
      }
    } finally {
      leaveAccount()
    }
  }

  /** Runs a change to the account's folders while no other task is running in the account. */
  async withTreeMutation<T>(account: FileAccount, task: () => Promise<T>): Promise<T> {
    const leave = await this.#accountLocks.acquire(accountKey(account), true)
    try {
      return await task()
    } finally {
      leave()
    }
  }

  /** Joins all queues at the same time. Otherwise two tasks that need the same files could wait for each other. */
  async #joinQueues(keys: Set<string>): Promise<() => void> {
    const queues = Array.from(keys, (key) => ({ key, ...(this.#queues.get(key) ?? { last: undefined, length: 0 }) }))
    if (queues.some(({ length }) => length >= MAX_QUEUE_LENGTH))
      throw new Failure(429, 'OFFICE_FILE_BUSY', 'This document is busy. Try again shortly.')
    const { promise, resolve } = Promise.withResolvers<void>()
    for (const { key, length } of queues) this.#queues.set(key, { last: promise, length: length + 1 })
    await Promise.all(queues.map(({ last }) => last))
    return () => {
      resolve()
      for (const key of keys) {
        const queue = this.#queues.get(key)!
        if (--queue.length === 0) this.#queues.delete(key)
      }
    }
  }
}

function accountKey({ serverUrl, accountId }: FileAccount): string {
  return JSON.stringify([serverUrl, accountId])
}
