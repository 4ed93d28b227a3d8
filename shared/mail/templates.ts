/** What people keep to use it again in their messages. */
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
  /** New whenever the content is saved. */
  revision: string
  /** In milliseconds, like `lastUsedAt`, which is 0 for one that was never used. */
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
  /** Nothing was written. */
  unchanged?: true
  /** How many templates an import brought, and how many were there already. */
  added?: number
  skipped?: number
}

export const MOST_TEMPLATES = 100

/** Whether nobody could read anything in a template: tags alone are no text. */
export function isBlankTemplate({
  subject,
  body,
  html = '',
}: Pick<TemplateContent, 'subject' | 'body' | 'html'>): boolean {
  return [subject, body, html.replace(/<[^>]*>|&nbsp;/g, ' ')].every((text) => text.trim() === '')
}

/** Most bytes of each text of a template. */
export const TEMPLATE_TEXT = { title: 500, category: 200, subject: 998, body: 64_000, html: 128_000 }
