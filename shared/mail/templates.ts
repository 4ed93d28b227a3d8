/** A text that people use in several messages. */
export interface TemplateContent {
  title: string
  category: string
  subject: string
  body: string
  html?: string
  favorite: boolean
}

export interface MailTemplate extends TemplateContent {
  id: string
  /** Changes each time the template is saved. */
  revision: string
  /** In milliseconds, like `lastUsedAt`, which is 0 if the template was never used. */
  updatedAt: number
  lastUsedAt: number
}

export interface MailTemplateLibrary {
  version: 1
  items: MailTemplate[]
}

export type MailTemplateAction =
  | { kind: 'save'; id: string; expectedRevision: string | null; template: TemplateContent }
  | { kind: 'delete'; id: string; expectedRevision: string }
  | { kind: 'use'; id: string }
  | { kind: 'import'; items: { id: string; template: TemplateContent }[] }

export interface MailTemplateResult extends MailTemplateLibrary {
  /** Nothing had to be changed. */
  unchanged?: true
  /** How many templates an import has added, and how many already existed. */
  added?: number
  skipped?: number
}

export const MAX_TEMPLATES = 100

/** Whether a template has no visible text. HTML tags don't count. */
export function isBlankTemplate({
  subject,
  body,
  html = '',
}: Pick<TemplateContent, 'subject' | 'body' | 'html'>): boolean {
  return [subject, body, html.replace(/<[^>]*>|&nbsp;/g, ' ')].every((text) => text.trim() === '')
}

/** The maximum length of each text in a template, in bytes. */
export const TEMPLATE_TEXT_LIMITS = { title: 500, category: 200, subject: 998, body: 64_000, html: 128_000 }
