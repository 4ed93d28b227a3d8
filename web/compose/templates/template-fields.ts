import type { TemplateContent } from '../../../shared/mail/templates.ts'
import { composerFragment, htmlOf, sanitizeComposerHtml } from '../composer-html.ts'

type TemplateText = Pick<TemplateContent, 'subject' | 'body' | 'html'>
export type FieldValues = Record<string, string>

/**
 * Names can have several words, such as "{{due date}}", or in Catalan "{{nom de l'alumne}}" and "{{col·legi}}". What
 * else is in braces, as in code, is ordinary text.
 */
const TEMPLATE_FIELD_PATTERN = /\{\{\s*(\p{L}[\p{L}\p{M}\p{N}_'’· \u00a0]{0,39}?)\s*\}\}/gu
const MAX_FIELDS = 30
const MAX_VALUE_LENGTH = 4_000
const MAX_LENGTHS = { subject: 998, body: 64_000, html: 128_000 }

/** The distinct fields of a template, in order of appearance. */
export function templateFields({ subject, body, html }: TemplateText): string[] {
  const names = new Set([...fieldsIn(subject), ...fieldsIn(body), ...(html ? fieldsInHtml(html) : [])])
  if (names.size > MAX_FIELDS) throw new Error('Use at most 30 fields in one template.')
  return [...names]
}

/** The fields that are filled in automatically. */
export function builtInTemplateFields(
  senderName: string,
  senderEmail: string,
  subject: string,
  now = new Date(),
): FieldValues {
  return { date: now.toLocaleDateString(), sender_name: senderName, sender_email: senderEmail, subject }
}

/** Returns the template with its fields filled in. Built-in values take precedence over what the user typed. */
export function fillTemplate(template: TemplateText, builtIn: FieldValues, typed: FieldValues): TemplateText {
  const values = new Map<string, string>()
  for (const name of templateFields(template)) {
    const value = [builtIn, typed].map((source) => fieldValue(source, name)).find((text) => text.trim())
    if (!value) throw new Error(`Fill in ${name.replaceAll('_', ' ')} before inserting.`)
    if (value.length > MAX_VALUE_LENGTH) throw new Error('Keep each field under 4,000 characters.')
    values.set(name, value)
  }
  // A function, because "$&" in a replacement string has a special meaning.
  const fill = (text: string) =>
    text.replaceAll(TEMPLATE_FIELD_PATTERN, (_, typed: string) => values.get(fieldName(typed))!)
  const filled = {
    subject: fill(template.subject).replace(/[\r\n]+/g, ' '),
    body: fill(template.body),
    ...(template.html && { html: filledHtml(template.html, fill) }),
  }
  const { subject, body, html = '' } = filled
  if (subject.length > MAX_LENGTHS.subject || body.length > MAX_LENGTHS.body || html.length > MAX_LENGTHS.html)
    throw new Error('The filled template is too long. Shorten the field values.')
  return filled
}

/** Ignores inherited properties, as a field may be called "constructor". */
function fieldValue(values: FieldValues, name: string): string {
  return Object.hasOwn(values, name) ? (values[name] ?? '') : ''
}

function fieldsIn(text: string): string[] {
  return Array.from(text.matchAll(TEMPLATE_FIELD_PATTERN), ([, typed]) => fieldName(typed!))
}

/** "{{sender name}}" is the same as "{{sender_name}}", which is shown with a space. */
function fieldName(typed: string): string {
  return typed.replace(/\s+/g, '_')
}

function fieldsInHtml(html: string): string[] {
  const fragment = composerFragment(html, [])
  const attributes = Array.from(fragment.querySelectorAll('*')).flatMap((element) => [...element.attributes])
  if (attributes.some(({ value }) => value.includes('{{')))
    throw new Error('Place template fields in text, not link addresses.')
  const fields = fieldsIn(fragment.textContent ?? '')
  if (textNodes(fragment).flatMap((node) => fieldsIn(node.data)).length !== fields.length)
    throw new Error('Remove formatting inside template field names, keeping each {{field}} together.')
  return fields
}

function filledHtml(html: string, fill: (text: string) => string): string {
  const fragment = composerFragment(html, [])
  for (const node of textNodes(fragment)) node.data = fill(node.data)
  return sanitizeComposerHtml(htmlOf(fragment))
}

function textNodes(fragment: DocumentFragment): Text[] {
  const walker = fragment.ownerDocument.createTreeWalker(fragment, NodeFilter.SHOW_TEXT)
  const nodes: Text[] = []
  while (walker.nextNode()) nodes.push(walker.currentNode as Text)
  return nodes
}
