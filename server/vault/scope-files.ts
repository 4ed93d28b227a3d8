import { hash } from 'node:crypto'
import { existsSync, mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isNonEmptyString } from '../../shared/lib/json.ts'
import type { Failure } from '../lib/failure.ts'
import { logOncePerMinute } from '../lib/log.ts'
import { VaultFile } from './vault-file.ts'

/** Identifies a user's account at a mail server. */
export type Scope = readonly [sessionUrl: string, username: string, accountId: string]

/** A store with separate files for each scope. */
export interface ScopeStore {
  /** Called when a user has got another name. */
  move: (from: Scope, to: Scope) => void
}

const MAX_NAME_LENGTH = 4096

interface ScopeFileRules<Content> {
  /** Identifies the store and the version of its format. */
  label: string
  /** The largest content that is written, as JSON. */
  maxTextBytes: number
  /** The largest file that is read. */
  maxFileBytes: number
  /** Returns the content of a file, or undefined if it has an unknown format. */
  parse: (content: unknown) => Content | undefined
  invalidScope: () => Failure
  unreadable: () => Failure
  /** By default the same as `unreadable`. */
  tooLarge?: () => Failure
}

/**
 * Stores the data of a feature in an encrypted file for each account. If a file can't be decrypted, that is an error:
 * it must not look like a missing one. All methods are synchronous, so a function that reads, changes and writes a file
 * without `await` can't conflict with others.
 */
export class ScopeFiles<Content> implements ScopeStore {
  readonly #directory: string
  readonly #key: Buffer
  readonly #rules: ScopeFileRules<Content>

  constructor(directory: string, key: Buffer, rules: ScopeFileRules<Content>) {
    this.#directory = directory
    this.#key = key
    this.#rules = rules
  }

  /** Returns a new copy of the account's data, or undefined if there is none. */
  read(scope: Scope): Content | undefined {
    const { path, file } = this.#locate(scope)
    const { parse, maxFileBytes, unreadable } = this.#rules
    let cause = 'it is damaged, or was written with another key or by a newer version'
    try {
      const size = statSync(path, { throwIfNoEntry: false })?.size
      if (size === undefined) return undefined
      const content = size > maxFileBytes ? undefined : parse(file.read())
      if (content !== undefined) return content
    } catch (error) {
      const { syscall, code } = error as NodeJS.ErrnoException
      if (syscall && code) cause = code
    }
    logOncePerMinute(
      path,
      `Tavro cannot read ${path}: ${cause}. Restore that file, or delete it to start without its content.`,
    )
    throw unreadable()
  }

  write(scope: Scope, content: Content): void {
    const { file } = this.#locate(scope)
    const { maxTextBytes, unreadable, tooLarge = unreadable } = this.#rules
    const text = JSON.stringify(content)
    if (Buffer.byteLength(text) > maxTextBytes) throw tooLarge()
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

  /** Moves the content to another scope, unless that has some. If it can't be moved, it stays where it is. */
  move(from: Scope, to: Scope): void {
    try {
      const content = this.read(to) === undefined ? this.read(from) : undefined
      if (content === undefined) return
      this.write(to, content)
      this.delete(from)
    } catch {
      // The operator can read the reason in the log.
    }
  }

  #locate(scope: Scope): { path: string; file: VaultFile } {
    const isValid =
      Array.isArray(scope) && scope.length === 3 && scope.every((name) => isNonEmptyString(name, MAX_NAME_LENGTH))
    if (!isValid) throw this.#rules.invalidScope()
    // IMAP providers don't report the user name, so it has the case in which it was typed. Files used to be named after
    // that.
    const typed = this.#fileOf(scope)
    if (existsSync(typed.path)) return typed
    const [sessionUrl, username, accountId] = scope
    return this.#fileOf([sessionUrl, username.toLowerCase(), accountId])
  }

  #fileOf(scope: Scope): { path: string; file: VaultFile } {
    const binding = Buffer.from(`${this.#rules.label}:${JSON.stringify(scope)}`)
    const path = join(this.#directory, hash('sha256', binding))
    return { path, file: new VaultFile(path, this.#key, binding) }
  }
}
