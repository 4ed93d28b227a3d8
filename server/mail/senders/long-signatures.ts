import { hash } from 'node:crypto'
import sanitizeHtml, { type IOptions } from 'sanitize-html'
import { isObject } from '../../../shared/lib/json.ts'
import { listOf, record } from '../../../shared/lib/record.ts'
import { RICH_ATTRIBUTE_NAMES, RICH_TAGS } from '../../../shared/lib/rich-text.ts'
import { Failure } from '../../lib/failure.ts'
import { type Scope, ScopeFiles, type ScopeStore } from '../../vault/scope-files.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

/**
 * Marks shortened signatures on the mail server, so that others can't be confused with them. Mail programs don't show
 * comments.
 */
const MARKER = '<!--tavro-signature '
/** The limit in bytes of mail servers that only support short signatures. */
const SHORT_SIGNATURE_BYTES = 2047
const MAX_FILE_SIZE = 4_194_304

/** A formatted signature, and its shortened form on the mail server. */
interface LongSignature {
  standIn: string
  html: string
}

const isText = (value: unknown): value is string => typeof value === 'string'
const isSignatureList = listOf(record<LongSignature>({ standIn: isText, html: isText }))

/**
 * Stores formatted signatures that are too long for the mail server, mostly because of an image. The mail server has a
 * shortened form for other programs. If one of these saves another signature there, that one is used.
 */
export class LongSignatures implements ScopeStore {
  readonly #files: ScopeFiles<{ signatures: LongSignature[] }>

  constructor(directory: string, key: Buffer) {
    const storageFailure = () =>
      new Failure(503, 'SIGNATURE_STORAGE', 'This formatted signature could not be saved. Your text is kept here.')
    this.#files = new ScopeFiles(directory, key, {
      label: 'signatures-v1',
      maxTextBytes: MAX_FILE_SIZE,
      maxFileBytes: MAX_FILE_SIZE,
      parse: (content) =>
        isObject(content) && isSignatureList(content.signatures) ? { signatures: content.signatures } : undefined,
      invalidScope: storageFailure,
      unreadable: storageFailure,
      tooLarge: () =>
        new Failure(
          409,
          'SIGNATURE_LIMIT',
          'The formatted signatures of this account are too large in total. Use smaller images. Your text is kept here.',
        ),
    })
  }

  /** Returns the full signature for a shortened one from the mail server, or undefined if it isn't shortened. */
  findFullSignature(mail: ReadOnlyJmap, shortened: string): string | undefined {
    if (!shortened.includes(MARKER)) return undefined
    const scope = scopeOf(mail)
    const findIn = (each: Scope) => this.#signatures(each).find(({ standIn }) => standIn === shortened)?.html
    try {
      const signature = findIn(scope)
      if (signature !== undefined) return signature
      // Earlier versions stored the signatures of a group for each member.
      const earlierScope: Scope = [scope[0], mail.connection.session.username, scope[2]]
      this.#files.move(earlierScope, scope)
      return findIn(scope) ?? findIn(earlierScope)
    } catch {
      // Messages can still be written, with the shortened signature.
      return undefined
    }
  }

  /**
   * Saves a signature and returns its shortened form for the mail server. `storedSignatures` are those that the mail
   * server has now. Signatures that belong to none of them are deleted.
   */
  save(mail: ReadOnlyJmap, html: string, storedSignatures: string[]): string {
    const standIn = shorten(html)
    const scope = scopeOf(mail)
    const others = this.#signatures(scope).filter(
      (each) => each.standIn !== standIn && storedSignatures.includes(each.standIn),
    )
    this.#files.write(scope, { signatures: [...others, { standIn, html }] })
    return standIn
  }

  move(from: Scope, to: Scope): void {
    this.#files.move(from, to)
  }

  #signatures(scope: Scope): LongSignature[] {
    return this.#files.read(scope)?.signatures ?? []
  }
}

/** Removes images from a signature, and also its styles if it is still too long. */
function shorten(html: string): string {
  const marker = `${MARKER}${hash('sha256', html)}-->`
  const attributes: IOptions['allowedAttributes'][] = [{ '*': RICH_ATTRIBUTE_NAMES }, { a: ['href'] }]
  const candidates = attributes.map((allowedAttributes) => {
    const text = sanitizeHtml(html, {
      allowedTags: RICH_TAGS.filter((tag) => tag !== 'img'),
      allowedAttributes,
      parseStyleAttributes: false,
    })
    return text + marker
  })
  return candidates.find((candidate) => Buffer.byteLength(candidate) <= SHORT_SIGNATURE_BYTES) ?? candidates.at(-1)!
}

/** The members of a group share its signatures. */
function scopeOf({ connection, account }: ReadOnlyJmap): Scope {
  const { server, session } = connection
  const owner = account.id === session.primaryAccountId ? session.username : account.id
  return [server.sessionUrl, owner, account.id]
}
