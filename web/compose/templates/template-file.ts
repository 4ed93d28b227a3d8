import { object } from '../../../shared/lib/json.ts'
import { byteLength, plainLine, plainText } from '../../../shared/lib/plain-text.ts'
import {
  isBlankTemplate,
  type MailTemplate,
  MOST_TEMPLATES,
  TEMPLATE_TEXT,
  type TemplateContent,
} from '../../../shared/mail/templates.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { sanitizeComposerHtml } from '../composer-html.ts'
import { templateFields } from './template-fields.ts'

const FORMAT = 'tavro-mail-templates'
const VERSION = 1
export const LARGEST_TEMPLATE_FILE = 4_194_304
export const TEMPLATE_FILE_TOO_LARGE = 'Choose a template export smaller than 4 MB.'

/** A template of a file, as it would be imported. */
export interface TemplateImportRow {
  /** The new template's id: a repeated import says it again. */
  id: string
  template: TemplateContent
  /** The account has it already, or the file says it twice. */
  duplicate: boolean
  sameTitle: boolean
  /** Something of its HTML was left out. */
  normalized: boolean
}

/** Reads a file that `serializeTemplates` has written. One bad template refuses all of it. */
export function parseTemplateFile(text: string, current: readonly MailTemplate[]): TemplateImportRow[] {
  if (byteLength(text) > LARGEST_TEMPLATE_FILE) throw new Error(TEMPLATE_FILE_TOO_LARGE)
  const file = parsed(text.replace(/^\uFEFF/, ''))
  if (!object(file) || file.format !== FORMAT || file.version !== VERSION || !isShortList(file.items))
    throw new Error('Choose a version 1 Tavro template export with at most 100 templates.')
  const known = new Set(current.map(templateContentKey))
  const titles = new Set(current.map(({ title }) => title))
  return file.items.map((item, index) => {
    const template = importedTemplate(item, index + 1)
    const key = templateContentKey(template)
    const duplicate = known.has(key)
    const sameTitle = !duplicate && titles.has(template.title)
    known.add(key)
    titles.add(template.title)
    const normalized = template.html !== undefined && object(item) && template.html !== item.html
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
  return Array.isArray(items) && items.length <= MOST_TEMPLATES
}

function importedTemplate(item: unknown, number: number): TemplateContent {
  const { title, category, subject, body, html, favorite } = object(item) ? item : {}
  // Making it safe can make it longer, and the server would refuse the whole import without naming the template.
  const safe = typeof html === 'string' ? sanitizeComposerHtml(html) : undefined
  if (
    !plainLine(title, TEMPLATE_TEXT.title) ||
    title.trim() === '' ||
    !plainLine(category, TEMPLATE_TEXT.category) ||
    !plainLine(subject, TEMPLATE_TEXT.subject) ||
    !plainText(body, TEMPLATE_TEXT.body) ||
    (html !== undefined && !(plainText(html, TEMPLATE_TEXT.html) && plainText(safe, TEMPLATE_TEXT.html))) ||
    typeof favorite !== 'boolean'
  )
    throw new Error(`Template ${number} has missing, invalid, or oversized fields. Nothing was imported.`)
  if (isBlankTemplate({ subject, body, html: safe }))
    throw new Error(`Template ${number} is empty. Nothing was imported.`)
  const template = {
    title: title.trim(),
    category: category.trim(),
    subject,
    body: body.replaceAll('\r\n', '\n'),
    ...(safe !== undefined && { html: safe }),
    favorite,
  }
  templateFields(template)
  return template
}

function portableTemplate({ title, category, subject, body, html, favorite }: TemplateContent): TemplateContent {
  return { title, category, subject, body, ...(html !== undefined && { html }), favorite }
}

/** Two templates with the same key are the same to the user; the server writes bold and italics in its own way. */
function templateContentKey({ title, category, subject, body, html }: TemplateContent): string {
  const text =
    html &&
    sanitizeComposerHtml(html)
      .replace(/<(\/?)b>/g, '<$1strong>')
      .replace(/<(\/?)i>/g, '<$1em>')
  return JSON.stringify([title, category, subject, body, text])
}
