import { hash } from 'node:crypto'
import { mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { text } from '../../shared/lib/json.ts'
import type { Failure } from '../lib/failure.ts'
import { logCause } from '../lib/log.ts'
import { VaultFile } from './vault-file.ts'

/** One user's account at one mail server: its session address, the user name and the account's id. */
export type Scope = readonly [sessionUrl: string, username: string, accountId: string]

const LONGEST_NAME = 4096

interface ScopeFileRules<Content> {
  /** Names the store and the form of its files. */
  label: string
  /** Most bytes of JSON text that are written, and of a file that is read. */
  largestText: number
  largestFile: number
  /** The content of a file in its exact form; nothing for one that this store has not written. */
  accept: (content: unknown) => Content | undefined
  badScope: () => Failure
  unreadable: () => Failure
  /** The same as `unreadable` when left out. */
  tooLarge?: () => Failure
}

/**
 * What a feature keeps for each account, encrypted: one file for each, bound to its account, replaced whole.
 * A file that does not open never looks like an empty one. Everything is synchronous: an action that reads, changes
 * and writes without waiting in between has the file for itself.
 */
export class ScopeFiles<Content> {
  readonly #directory: string
  readonly #key: Buffer
  readonly #rules: ScopeFileRules<Content>

  constructor(directory: string, key: Buffer, rules: ScopeFileRules<Content>) {
    this.#directory = directory
    this.#key = key
    this.#rules = rules
  }

  /** A fresh copy of what the account has; nothing when it has no file. */
  read(scope: Scope): Content | undefined {
    const { path, file } = this.#locate(scope)
    const { accept, largestFile, unreadable } = this.#rules
    let cause = 'it was damaged, or written with another key or by a newer version'
    try {
      const size = statSync(path, { throwIfNoEntry: false })?.size
      if (size === undefined) return undefined
      const content = size > largestFile ? undefined : accept(file.read())
      if (content !== undefined) return content
    } catch (error) {
      const { syscall, code } = error as NodeJS.ErrnoException
      if (syscall && code) cause = code
    }
    logCause(
      path,
      `Tavro cannot read ${path}: ${cause}. What it holds stays away until that file is restored or removed.`,
    )
    throw unreadable()
  }

  write(scope: Scope, content: Content): void {
    const { file } = this.#locate(scope)
    const { largestText, unreadable, tooLarge = unreadable } = this.#rules
    const text = JSON.stringify(content)
    if (Buffer.byteLength(text) > largestText) throw tooLarge()
    try {
      mkdirSync(this.#directory, { recursive: true, mode: 0o700 })
      file.writeText(text)
    } catch {
      throw unreadable()
    }
  }

  delete(scope: Scope): void {
    const { file } = this.#locate(scope)
    try {
      file.delete()
    } catch {
      throw this.#rules.unreadable()
    }
  }

  #locate(scope: Scope): { path: string; file: VaultFile } {
    const valid = Array.isArray(scope) && scope.length === 3 && scope.every((name) => text(name, LONGEST_NAME))
    if (!valid) throw this.#rules.badScope()
    const binding = Buffer.from(`${this.#rules.label}:${JSON.stringify(scope)}`)
    const path = join(this.#directory, hash('sha256', binding))
    return { path, file: new VaultFile(path, this.#key, binding) }
  }
}
