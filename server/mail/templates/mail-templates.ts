import { randomUUID } from 'node:crypto'
import { asObject, isObject } from '../../../shared/lib/json.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import {
  MAX_TEMPLATES,
  type MailTemplate,
  type MailTemplateLibrary,
  type MailTemplateResult,
  type TemplateContent,
} from '../../../shared/mail/templates.ts'
import { Failure } from '../../lib/failure.ts'
import { type Scope, ScopeFiles } from '../../vault/scope-files.ts'
import { templateContent } from './template-content.ts'
import { templateContents } from './template-contents.ts'

const LARGEST_TEXT = 2_097_152
const LARGEST_FILE = 4_194_304

export interface MailTemplateStore {
  list: (scope: Scope) => MailTemplateLibrary
  act: (scope: Scope, action: unknown) => Promise<MailTemplateResult>
}

/** The templates of each account, in an encrypted directory; the mail server never has them. */
export function mailTemplateStore(directory: string, key: Buffer, now: () => number): MailTemplateStore {
  const files = new ScopeFiles<MailTemplateLibrary>(directory, key, {
    label: 'templates-v1',
    maxTextBytes: LARGEST_TEXT,
    maxFileBytes: LARGEST_FILE,
    parse: library,
    invalidScope: () => new Failure(400, 'INVALID_ACCOUNT', 'Choose a signed-in mail account.'),
    unreadable: () =>
      new Failure(503, 'TEMPLATE_STORAGE', 'Saved templates could not be read or written. Your edits are kept here.'),
    tooLarge: () => full('This account has reached its 2 MB template limit. Remove unused templates first.'),
  })
  const list = (scope: Scope) => files.read(scope) ?? { version: 1, items: [] }
  return {
    list,
    async act(scope, action) {
      const change = await (isObject(action) && action.kind === 'import' ? imported(action.items) : changed(action))
      // From here on nothing waits: the account's file is read, changed and written at once.
      const { unchanged, ...result } = change(list(scope), now())
      if (unchanged) return { ...result, unchanged }
      files.write(scope, { version: 1, items: result.items })
      return result
    },
  }
}

/** What an action makes of a library; it throws when it cannot be done. */
type Change = (library: MailTemplateLibrary, now: number) => MailTemplateResult

/** Adds what is not there yet, so that an import that is repeated adds nothing twice. */
async function imported(given: unknown): Promise<Change> {
  const entries = Array.isArray(given) ? given.filter(isObject) : []
  const ids = new Set(entries.map(({ id }) => id))
  const valid = Array.isArray(given) && given.length > 0 && given.length <= MAX_TEMPLATES && ids.size === given.length
  if (!valid || ![...ids].every(isUuid)) throw invalid('Choose between 1 and 100 valid templates to import.')
  const contents = await templateContents(entries.map(({ template }) => template))
  const wanted = contents.map((content, index) => ({ id: entries[index]!.id as string, content }))

  return ({ items }, now) => {
    const all = [...items]
    const known = new Set(items.map(fingerprint))
    for (const { id, content } of wanted) {
      const stored = items.find((item) => item.id === id)
      if (stored && fingerprint(stored) !== fingerprint(content))
        throw overtaken('An imported template changed after the previous attempt. Reload and review the file again.')
      if (known.has(fingerprint(content))) continue
      known.add(fingerprint(content))
      all.push({ id, revision: randomUUID(), ...content, updatedAt: now, lastUsedAt: 0 })
    }
    if (all.length > MAX_TEMPLATES)
      throw full('This import would exceed 100 templates. Select fewer templates or remove unused ones.')
    const added = all.length - items.length
    const skipped = wanted.length - added
    return { version: 1, items: all, added, skipped, ...(added === 0 && { unchanged: true }) }
  }
}

async function changed(action: unknown): Promise<Change> {
  const { kind, id, expectedRevision = null, template } = asObject(action)
  const isKnown = kind === 'use' || kind === 'save' || kind === 'delete'
  if (!isKnown || !isUuid(id) || !(kind === 'use' || expectedRevision === null || isUuid(expectedRevision)))
    throw invalid('Reload templates before making this change.')
  const [content] = kind === 'save' ? await templateContents([template]) : []

  return (found, now) => {
    const { items } = found
    const stored = items.find((item) => item.id === id)
    const replaced = (next?: MailTemplate): MailTemplateResult => ({
      version: 1,
      items: items.flatMap((item) => (item === stored ? (next ?? []) : item)),
    })
    if (kind === 'use') {
      if (!stored) throw overtaken('This template was removed. Reload the template list.')
      return replaced({ ...stored, lastUsedAt: now })
    }
    if (!content) {
      if (expectedRevision === null) throw invalid('Review the template before removing it.')
      if (!stored) return { ...found, unchanged: true }
      if (stored.revision !== expectedRevision)
        throw overtaken('This template changed elsewhere. Reload before removing it.')
      return replaced()
    }
    if (stored && isSame(stored, content)) return { ...found, unchanged: true }
    if ((stored?.revision ?? null) !== expectedRevision)
      throw overtaken('This template changed elsewhere. Your edits are kept; reload to review the current version.')
    const saved = { id, revision: randomUUID(), ...content, updatedAt: now, lastUsedAt: stored?.lastUsedAt ?? 0 }
    if (stored) return replaced(saved)
    if (items.length >= MAX_TEMPLATES)
      throw full('Keep at most 100 templates per account. Remove an unused template first.')
    return { version: 1, items: [...items, saved] }
  }
}

/** A file's content, checked like what comes from the page; nothing, or an error, for anything else. */
function library(content: unknown): MailTemplateLibrary | undefined {
  if (!isObject(content) || content.version !== 1 || !Array.isArray(content.items)) return undefined
  const items = content.items.flatMap((item) => storedTemplate(item) ?? [])
  const distinct = new Set(items.map(({ id }) => id)).size === content.items.length
  return distinct && items.length <= MAX_TEMPLATES ? { version: 1, items } : undefined
}

function storedTemplate(item: unknown): MailTemplate | undefined {
  if (!isObject(item)) return undefined
  const { id, revision, updatedAt, lastUsedAt } = item
  const valid = isUuid(id) && isUuid(revision) && isMoment(updatedAt) && isMoment(lastUsedAt)
  return valid ? { id, revision, ...templateContent(item, { stored: true }), updatedAt, lastUsedAt } : undefined
}

/** Clocks can stand before 1970. */
function isMoment(value: unknown): value is number {
  return Number.isSafeInteger(value)
}

function fingerprint({ title, category, subject, body, html }: TemplateContent): string {
  return JSON.stringify([title, category, subject, body, html])
}

function isSame(a: TemplateContent, b: TemplateContent): boolean {
  return a.favorite === b.favorite && fingerprint(a) === fingerprint(b)
}

function invalid(message: string): Failure {
  return new Failure(400, 'INVALID_TEMPLATE', message)
}

function overtaken(message: string): Failure {
  return new Failure(409, 'TEMPLATE_CHANGED', message)
}

function full(message: string): Failure {
  return new Failure(400, 'TEMPLATE_LIMIT', message)
}
