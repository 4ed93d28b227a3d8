import { objectOf } from '../../../shared/lib/json.ts'
import { isPlainText, isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { isBlankTemplate, TEMPLATE_TEXT_LIMITS, type TemplateContent } from '../../../shared/mail/templates.ts'
import { Failure } from '../../lib/failure.ts'
import { draftHtml } from '../drafts/draft-html.ts'

/**
 * Validates the content of a template and returns it in the form in which it is stored. Stored HTML isn't sanitized
 * again: nobody else can write there, and it would take seconds for a full library.
 */
export function templateContent(input: unknown, { stored = false } = {}): TemplateContent {
  const { title, category, subject, body, html, favorite } = objectOf(input)
  if (
    !isPlainTextLine(title, TEMPLATE_TEXT_LIMITS.title) ||
    title.trim() === '' ||
    !isPlainTextLine(category, TEMPLATE_TEXT_LIMITS.category) ||
    !isPlainTextLine(subject, TEMPLATE_TEXT_LIMITS.subject) ||
    !isPlainText(body, TEMPLATE_TEXT_LIMITS.body) ||
    (html !== undefined && !isPlainText(html, TEMPLATE_TEXT_LIMITS.html)) ||
    typeof favorite !== 'boolean'
  )
    throw invalidText()
  const cleanHtml = html === undefined || stored ? html : sanitizeTemplateHtml(html)
  if (isBlankTemplate({ subject, body, html: cleanHtml }))
    throw new Failure(400, 'INVALID_TEMPLATE', 'Add a subject or message content to the template.')
  return {
    title: title.trim(),
    category: category.trim(),
    subject,
    body: body.replaceAll('\r\n', '\n'),
    ...(cleanHtml !== undefined && { html: cleanHtml }),
    favorite,
  }
}

/** Validates and sanitizes several templates from the page. If they are large, this runs in a thread. */
export function sanitizeContents(inputs: unknown[]): TemplateContent[] {
  return inputs.map((each) => templateContent(each))
}

/** Checks the size after sanitizing, which can make the text longer. Otherwise it could not be read again. */
function sanitizeTemplateHtml(html: string): string {
  try {
    const clean = draftHtml(html)
    if (isPlainText(clean, TEMPLATE_TEXT_LIMITS.html)) return clean
  } catch (error) {
    if (!(error instanceof Failure) || error.code !== 'INVALID_DRAFT') throw error
  }
  throw invalidText()
}

export function invalidText(): Failure {
  return new Failure(400, 'INVALID_TEMPLATE', 'Add a title and keep the template within the text limits.')
}
