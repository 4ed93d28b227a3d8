import { hash } from 'node:crypto'
import sanitizeHtml, { type IOptions } from 'sanitize-html'
import { isObject } from '../../../shared/lib/json.ts'
import { listOf, record } from '../../../shared/lib/record.ts'
import { RICH_ATTRIBUTE_NAMES, RICH_TAGS } from '../../../shared/lib/rich-text.ts'
import { Failure } from '../../lib/failure.ts'
import { type Scope, ScopeFiles } from '../../vault/scope-files.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

/** Ends what the mail server keeps, so that no other signature is ever taken for it. Mail programs do not show it. */
const MARK = '<!--tavro-signature '
/** Most bytes of a signature at servers that keep short ones. */
const SHORT = 2047
const LARGEST_FILE = 4_194_304

/** A formatted signature, and what the mail server keeps in its place. */
interface LongSignature {
  standIn: string
  html: string
}

const isText = (value: unknown): value is string => typeof value === 'string'
const isLibrary = listOf(record<LongSignature>({ standIn: isText, html: isText }))

/**
 * Keeps formatted signatures for which mail servers have no room: an image hardly ever fits. The mail server has their
 * words, for other programs, and decides: once one of those writes another signature there, that is the one.
 */
export class LongSignatures {
  readonly #files: ScopeFiles<{ signatures: LongSignature[] }>

  constructor(directory: string, key: Buffer) {
    const storage = () =>
      new Failure(503, 'SIGNATURE_STORAGE', 'This formatted signature could not be saved. Your text is kept here.')
    this.#files = new ScopeFiles(directory, key, {
      label: 'signatures-v1',
      maxTextBytes: LARGEST_FILE,
      maxFileBytes: LARGEST_FILE,
      parse: (content) =>
        isObject(content) && isLibrary(content.signatures) ? { signatures: content.signatures } : undefined,
      invalidScope: storage,
      unreadable: storage,
      tooLarge: () =>
        new Failure(
          409,
          'SIGNATURE_LIMIT',
          'The formatted signatures of this account are too large together. Use smaller images. Your text is kept here.',
        ),
    })
  }

  /** The whole signature for what the mail server has, if that is but its words. */
  wholeOf(mail: ReadOnlyJmap, stored: string): string | undefined {
    if (!stored.includes(MARK)) return undefined
    try {
      return this.#signatures(mail).find(({ standIn }) => standIn === stored)?.html
    } catch {
      // Letters can be written all the same, with its words.
      return undefined
    }
  }

  /** Gives what the mail server is to keep. `stored` is all that it has now; what goes with none of that is over. */
  keep(mail: ReadOnlyJmap, html: string, stored: string[]): string {
    const standIn = standInFor(html)
    const others = this.#signatures(mail).filter((each) => each.standIn !== standIn && stored.includes(each.standIn))
    this.#files.write(scopeOf(mail), { signatures: [...others, { standIn, html }] })
    return standIn
  }

  #signatures(mail: ReadOnlyJmap): LongSignature[] {
    return this.#files.read(scopeOf(mail))?.signatures ?? []
  }
}

/** The signature without its images, and when that is too long as well, without its looks. */
function standInFor(html: string): string {
  const mark = `${MARK}${hash('sha256', html)}-->`
  const attributes: IOptions['allowedAttributes'][] = [{ '*': RICH_ATTRIBUTE_NAMES }, { a: ['href'] }]
  const forms = attributes.map((allowedAttributes) => {
    const words = sanitizeHtml(html, {
      allowedTags: RICH_TAGS.filter((tag) => tag !== 'img'),
      allowedAttributes,
      parseStyleAttributes: false,
    })
    return words + mark
  })
  return forms.find((form) => Buffer.byteLength(form) <= SHORT) ?? forms.at(-1)!
}

function scopeOf({ connection, account }: ReadOnlyJmap): Scope {
  return [connection.server.sessionUrl, connection.session.username, account.id]
}
