import { hash } from 'node:crypto'
import { setImmediate as othersTurn } from 'node:timers/promises'
import { object } from '../../../shared/json.ts'
import { plainLine, plainText } from '../../../shared/plain-text.ts'
import { isBlankTemplate, MOST_TEMPLATES, TEMPLATE_TEXT, type TemplateContent } from '../../../shared/templates.ts'
import { Failure } from '../../jmap/failure.ts'
import { ShortMemory } from '../../jmap/sign-in-memory.ts'
import { draftHtml } from '../drafts/draft-html.ts'

const MOST_KEPT = 16 * 1024 * 1024

/** Clean texts by the hash of what they were made from. Cleaning a large one takes a while, and each is read often. */
const known = new ShortMemory<string>({ most: MOST_KEPT, weigh: ({ length }) => length })

/** Cleans the texts of an import one by one: there may be a hundred, and others are served in between. */
export async function cleanInTurn(items: unknown): Promise<void> {
  for (const item of Array.isArray(items) ? items.slice(0, MOST_TEMPLATES) : []) {
    await othersTurn()
    try {
      templateContent(object(item) ? item.template : undefined)
    } catch {
      // Whoever takes the import says what is wrong with it.
      return
    }
  }
}

/** The content of a template as it is kept: with harmless HTML, and its members always in the same order. */
export function templateContent(given: unknown): TemplateContent {
  const { title, category, subject, body, html, favorite } = object(given) ? given : {}
  if (
    !plainLine(title, TEMPLATE_TEXT.title) ||
    title.trim() === '' ||
    !plainLine(category, TEMPLATE_TEXT.category) ||
    !plainLine(subject, TEMPLATE_TEXT.subject) ||
    !plainText(body, TEMPLATE_TEXT.body) ||
    (html !== undefined && !plainText(html, TEMPLATE_TEXT.html)) ||
    typeof favorite !== 'boolean'
  )
    throw tooLong()
  const clean = html === undefined ? undefined : harmless(html)
  if (isBlankTemplate({ subject, body, html: clean }))
    throw new Failure(400, 'INVALID_TEMPLATE', 'Add a subject or message content to the template.')
  return {
    title: title.trim(),
    category: category.trim(),
    subject,
    body: body.replaceAll('\r\n', '\n'),
    ...(clean !== undefined && { html: clean }),
    favorite,
  }
}

/** Cleaning can make it longer, and what is kept has to pass again whenever it is read. */
function harmless(html: string): string {
  const key = hash('sha256', html)
  const before = known.get(key)
  if (before !== undefined) return before
  try {
    const clean = draftHtml(html)
    if (plainText(clean, TEMPLATE_TEXT.html)) {
      for (const name of [key, hash('sha256', clean)]) known.set(name, clean)
      return clean
    }
  } catch (error) {
    if (!(error instanceof Failure) || error.code !== 'INVALID_DRAFT') throw error
  }
  throw tooLong()
}

function tooLong(): Failure {
  return new Failure(400, 'INVALID_TEMPLATE', 'Add a title and keep the template within the text limits.')
}
