/*
 * Applies actions to a library of templates, one per scope, in two stages. The slow stage checks
 * the action and sanitizes its content without looking at the stored library, and yields a
 * function. That function then runs in one go on the library as just read, and either throws, so
 * that nothing is written, or returns the new library. Revisions detect edits based on an outdated
 * copy, and fingerprints detect duplicates in an import. What is read from a file is validated
 * again, as a whole.
 */
import { randomUUID } from 'node:crypto'
import { isObject, objectOf } from '../../../shared/lib/json.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import {
  MAX_TEMPLATES,
  type MailTemplate,
  type MailTemplateLibrary,
  type MailTemplateResult,
  type TemplateContent,
} from '../../../shared/mail/templates.ts'
import { Failure } from '../../lib/failure.ts'
import { type Scope, ScopeFiles, type ScopeStore } from '../../vault/scope-files.ts'
import { sanitizeTemplates } from './sanitize-templates.ts'
import { templateContent } from './template-content.ts'

const MAX_TEXT_BYTES = 2_097_152
const MAX_FILE_SIZE = 4_194_304

export interface MailTemplateStore extends ScopeStore {
  list: (scope: Scope) => MailTemplateLibrary
  act: (scope: Scope, action: unknown) => Promise<MailTemplateResult>
}

/** Stores the templates of each account in an encrypted directory. They are never sent to the mail server. */
export function mailTemplateStore(directory: string, key: Buffer, now: () => number): MailTemplateStore {
  const files = new ScopeFiles<MailTemplateLibrary>(directory, key, {
    label: 'templates-v1',
    maxTextBytes: MAX_TEXT_BYTES,
    maxFileBytes: MAX_FILE_SIZE,
    parse: parseLibrary,
    invalidScope: () => new Failure(400, 'INVALID_ACCOUNT', 'Choose a signed-in mail account.'),
    unreadable: () =>
      new Failure(503, 'TEMPLATE_STORAGE', 'Saved templates could not be read or written. Your edits are kept here.'),
    tooLarge: () => limitReached('This account has reached its 2 MB template limit. Remove unused templates first.'),
  })
  const list = (scope: Scope) => files.read(scope) ?? { version: 1, items: [] }
  return {
    list,
    move: (from, to) => files.move(from, to),
    async act(scope, action) {
      const change = await (isObject(action) && action.kind === 'import'
        ? prepareImport(action.items)
        : prepareChange(action))
      // No `await` from here on, so that nobody else can change the file in between.
      const { unchanged, ...result } = change(list(scope), now())
      // A repeated action still answers with the library, but the file is left as it is.
      if (unchanged) return { ...result, unchanged }
      files.write(scope, { version: 1, items: result.items })
      return result
    },
  }
}

/** Applies an action to a library. Throws if that isn't possible. */
type Change = (library: MailTemplateLibrary, now: number) => MailTemplateResult

/** Only adds new templates, so that a repeated import adds nothing twice. */
async function prepareImport(input: unknown): Promise<Change> {
  const entries = Array.isArray(input) ? input.filter(isObject) : []
  const ids = new Set(entries.map(({ id }) => id))
  // Entries that aren't objects were filtered out and equal IDs collapse in the set, so either
  // makes it smaller than the input: three entries of which two share an ID give 2, not 3, and the
  // import is refused.
  const isValid = Array.isArray(input) && input.length > 0 && input.length <= MAX_TEMPLATES && ids.size === input.length
  if (!isValid || ![...ids].every(isUuid)) throw invalid('Choose between 1 and 100 valid templates to import.')
  const contents = await sanitizeTemplates(entries.map(({ template }) => template))
  // The contents come back in the order of the entries, which is why the index finds the ID.
  const newTemplates = contents.map((content, index) => ({ id: entries[index]!.id as string, content }))

  return ({ items }, now) => {
    const allItems = [...items]
    const knownFingerprints = new Set(items.map(fingerprint))
    for (const { id, content } of newTemplates) {
      // An ID that is stored already must have the same text. It is then skipped below by its
      // fingerprint, so no ID can get into the library twice.
      const stored = items.find((item) => item.id === id)
      if (stored && fingerprint(stored) !== fingerprint(content))
        throw templateChanged(
          'An imported template changed after the previous attempt. Reload and review the file again.',
        )
      if (knownFingerprints.has(fingerprint(content))) continue
      // Catches equal texts within the import too: One, Two, One gives two added and one skipped.
      knownFingerprints.add(fingerprint(content))
      allItems.push({ id, revision: randomUUID(), ...content, updatedAt: now, lastUsedAt: 0 })
    }
    // Counted after skipping, so a full library still accepts an import that it already contains.
    if (allItems.length > MAX_TEMPLATES)
      throw limitReached('This import would exceed 100 templates. Select fewer templates or remove unused ones.')
    const added = allItems.length - items.length
    const skipped = newTemplates.length - added
    return { version: 1, items: allItems, added, skipped, ...(added === 0 && { unchanged: true }) }
  }
}

async function prepareChange(action: unknown): Promise<Change> {
  const { kind, id, expectedRevision = null, template } = objectOf(action)
  const isKnown = kind === 'use' || kind === 'save' || kind === 'delete'
  // A missing revision counts as null, which stands for a new template in `save` and is refused by
  // `delete`. `use` ignores it.
  if (!isKnown || !isUuid(id) || !(kind === 'use' || expectedRevision === null || isUuid(expectedRevision)))
    throw invalid('Reload templates before making this change.')
  const [content] = kind === 'save' ? await sanitizeTemplates([template]) : []

  return (library, now) => {
    const { items } = library
    const stored = items.find((item) => item.id === id)
    // Keeps the order of the others. Without an argument the template is dropped, since `flatMap`
    // adds nothing for an empty array.
    const replaceStored = (newTemplate?: MailTemplate): MailTemplateResult => ({
      version: 1,
      items: items.flatMap((item) => (item === stored ? (newTemplate ?? []) : item)),
    })
    if (kind === 'use') {
      if (!stored) throw templateChanged('This template was removed. Reload the template list.')
      // The revision stays, so using a template doesn't make an edit that is open elsewhere
      // outdated.
      return replaceStored({ ...stored, lastUsedAt: now })
    }
    // Only `save` has content, so this is `delete`.
    if (!content) {
      if (expectedRevision === null) throw invalid('Review the template before removing it.')
      if (!stored) return { ...library, unchanged: true }
      if (stored.revision !== expectedRevision)
        throw templateChanged('This template changed elsewhere. Reload before removing it.')
      return replaceStored()
    }
    // Has to precede the revision check: a save that is sent again still carries the old revision,
    // and would otherwise be refused although its content is stored.
    if (stored && isSame(stored, content)) return { ...library, unchanged: true }
    // Null on both sides means a new template. A revision for a template that is gone fails, as
    // does null for one that exists.
    if ((stored?.revision ?? null) !== expectedRevision)
      throw templateChanged(
        'This template changed elsewhere. Your edits are kept; reload to review the current version.',
      )
    const saved = { id, revision: randomUUID(), ...content, updatedAt: now, lastUsedAt: stored?.lastUsedAt ?? 0 }
    if (stored) return replaceStored(saved)
    if (items.length >= MAX_TEMPLATES)
      throw limitReached('Keep at most 100 templates per account. Remove an unused template first.')
    return { version: 1, items: [...items, saved] }
  }
}

/** Validates the content of a file. Returns undefined or throws if it is invalid. */
function parseLibrary(content: unknown): MailTemplateLibrary | undefined {
  if (!isObject(content) || content.version !== 1 || !Array.isArray(content.items)) return undefined
  const items = content.items.flatMap((item) => parseTemplate(item) ?? [])
  // Compared with the length in the file, so one dropped item rejects the library: 2 valid of 3
  // give 2, not 3. Otherwise the next write would lose that item for good.
  const areIdsUnique = new Set(items.map(({ id }) => id)).size === content.items.length
  return areIdsUnique && items.length <= MAX_TEMPLATES ? { version: 1, items } : undefined
}

function parseTemplate(item: unknown): MailTemplate | undefined {
  if (!isObject(item)) return undefined
  const { id, revision, updatedAt, lastUsedAt } = item
  const isValid = isUuid(id) && isUuid(revision) && isTimestamp(updatedAt) && isTimestamp(lastUsedAt)
  return isValid ? { id, revision, ...templateContent(item, { stored: true }), updatedAt, lastUsedAt } : undefined
}

/** Can be negative, since a clock may be set to before 1970. */
function isTimestamp(value: unknown): value is number {
  return Number.isSafeInteger(value)
}

/**
 * Leaves out `favorite`, so an import treats templates that differ only in that as equal. The
 * array keeps fields apart: `ab`, `c` isn't `a`, `bc`.
 */
function fingerprint({ title, category, subject, body, html }: TemplateContent): string {
  return JSON.stringify([title, category, subject, body, html])
}

function isSame(a: TemplateContent, b: TemplateContent): boolean {
  return a.favorite === b.favorite && fingerprint(a) === fingerprint(b)
}

function invalid(message: string): Failure {
  return new Failure(400, 'INVALID_TEMPLATE', message)
}

function templateChanged(message: string): Failure {
  return new Failure(409, 'TEMPLATE_CHANGED', message)
}

function limitReached(message: string): Failure {
  return new Failure(400, 'TEMPLATE_LIMIT', message)
}
