import { isObject, objectOf } from '../../../shared/lib/json.ts'
import { byteLength, isPlainText, isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import {
  isBlankTemplate,
  MAX_TEMPLATES,
  type MailTemplate,
  TEMPLATE_TEXT_LIMITS,
  type TemplateContent,
} from '../../../shared/mail/templates.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { sanitizeComposerHtml } from '../composer-html.ts'
import { templateFields } from './template-fields.ts'

const FORMAT = 'tavro-mail-templates'
const VERSION = 1
export const MAX_TEMPLATE_FILE_BYTES = 4_194_304
export const TEMPLATE_FILE_TOO_LARGE = 'Choose a template export smaller than 4 MB.'

/** A template in an import file, as it would be imported. */
export interface TemplateImportRow {
  /** The id of the new template. A repeated request uses the same one. */
  id: string
  template: TemplateContent
  /** The account already has it, or the file contains it twice. */
  duplicate: boolean
  sameTitle: boolean
  /** Unsupported HTML was removed. */
  normalized: boolean
}

/** Parses a file written by `serializeTemplates`. If one template is invalid, none is imported. */
export function parseTemplateFile(text: string, current: readonly MailTemplate[]): TemplateImportRow[] {
  if (byteLength(text) > MAX_TEMPLATE_FILE_BYTES) throw new Error(TEMPLATE_FILE_TOO_LARGE)
  const file = parsed(text.replace(/^\uFEFF/, ''))
  if (!isObject(file) || file.format !== FORMAT || file.version !== VERSION || !isShortList(file.items))
    throw new Error('Choose a version 1 Tavro template export with at most 100 templates.')
  const existing = new Set(current.map(templateContentKey))
  const titles = new Set(current.map(({ title }) => title))
  return file.items.map((item, index) => {
    const template = importedTemplate(item, index + 1)
    const key = templateContentKey(template)
    const duplicate = existing.has(key)
    const sameTitle = !duplicate && titles.has(template.title)
    existing.add(key)
    titles.add(template.title)
    const normalized = template.html !== undefined && isObject(item) && template.html !== reserialized(item.html)
    return { id: randomUuid(), template, duplicate, sameTitle, normalized }
  })
}

export function serializeTemplates(templates: readonly MailTemplate[]): string {
  return `${JSON.stringify({ format: FORMAT, version: VERSION, items: templates.map(portableTemplate) }, null, 2)}\n`
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('This file is not valid JSON. Choose a Tavro template export.')
  }
}

function isShortList(items: unknown): items is unknown[] {
  return Array.isArray(items) && items.length <= MAX_TEMPLATES
}

/** Returns HTML as the browser writes it. The server writes `<br />` instead of `<br>`, for example. */
function reserialized(html: unknown): string {
  return new DOMParser().parseFromString(String(html), 'text/html').body.innerHTML
}

function importedTemplate(item: unknown, number: number): TemplateContent {
  const { title, category, subject, body, html, favorite } = objectOf(item)
  // Sanitizing can make the HTML longer, and the server would then reject the whole import without naming the template.
  const sanitized = typeof html === 'string' ? sanitizeComposerHtml(html) : undefined
  if (
    !isPlainTextLine(title, TEMPLATE_TEXT_LIMITS.title) ||
    title.trim() === '' ||
    !isPlainTextLine(category, TEMPLATE_TEXT_LIMITS.category) ||
    !isPlainTextLine(subject, TEMPLATE_TEXT_LIMITS.subject) ||
    !isPlainText(body, TEMPLATE_TEXT_LIMITS.body) ||
    (html !== undefined &&
      !(isPlainText(html, TEMPLATE_TEXT_LIMITS.html) && isPlainText(sanitized, TEMPLATE_TEXT_LIMITS.html))) ||
    typeof favorite !== 'boolean'
  )
    throw new Error(`Template ${number} has missing, invalid, or oversized fields. Nothing was imported.`)
  if (isBlankTemplate({ subject, body, html: sanitized }))
    throw new Error(`Template ${number} is empty. Nothing was imported.`)
  const template = {
    title: title.trim(),
    category: category.trim(),
    subject,
    body: body.replaceAll('\r\n', '\n'),
    ...(sanitized !== undefined && { html: sanitized }),
    favorite,
  }
  templateFields(template)
  return template
}

function portableTemplate({ title, category, subject, body, html, favorite }: TemplateContent): TemplateContent {
  return { title, category, subject, body, ...(html !== undefined && { html }), favorite }
}

/** Templates with the same key look the same to the user. The server stores `b` and `i` as `strong` and `em`. */
function templateContentKey({ title, category, subject, body, html }: TemplateContent): string {
  const text =
    html &&
    sanitizeComposerHtml(html)
      .replace(/<(\/?)b>/g, '<$1strong>')
      .replace(/<(\/?)i>/g, '<$1em>')
  return JSON.stringify([title, category, subject, body, text])
}
