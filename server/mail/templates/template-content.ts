import { asObject } from '../../../shared/lib/json.ts'
import { isPlainText, isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { isBlankTemplate, TEMPLATE_TEXT_LIMITS, type TemplateContent } from '../../../shared/mail/templates.ts'
import { Failure } from '../../lib/failure.ts'
import { draftHtml } from '../drafts/draft-html.ts'

/**
 * The content of a template as it is kept: with harmless HTML, and its members always in the same order. What was stored
 * is clean already: nobody else can write there, and cleaning a full library takes seconds.
 */
export function templateContent(given: unknown, { stored = false } = {}): TemplateContent {
  const { title, category, subject, body, html, favorite } = asObject(given)
  if (
    !isPlainTextLine(title, TEMPLATE_TEXT_LIMITS.title) ||
    title.trim() === '' ||
    !isPlainTextLine(category, TEMPLATE_TEXT_LIMITS.category) ||
    !isPlainTextLine(subject, TEMPLATE_TEXT_LIMITS.subject) ||
    !isPlainText(body, TEMPLATE_TEXT_LIMITS.body) ||
    (html !== undefined && !isPlainText(html, TEMPLATE_TEXT_LIMITS.html)) ||
    typeof favorite !== 'boolean'
  )
    throw tooLong()
  const clean = html === undefined || stored ? html : harmless(html)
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

/** Several as they came from the page. */
export function cleanedContents(given: unknown[]): TemplateContent[] {
  return given.map((each) => templateContent(each))
}

/** Cleaning can make it longer, and what is kept has to pass again whenever it is read. */
function harmless(html: string): string {
  try {
    const clean = draftHtml(html)
    if (isPlainText(clean, TEMPLATE_TEXT_LIMITS.html)) return clean
  } catch (error) {
    if (!(error instanceof Failure) || error.code !== 'INVALID_DRAFT') throw error
  }
  throw tooLong()
}

export function tooLong(): Failure {
  return new Failure(400, 'INVALID_TEMPLATE', 'Add a title and keep the template within the text limits.')
}
