import type { Composer } from '../composer.ts'
import { isLocked } from '../composer.ts'
import { textToHtml } from '../composer-html.ts'
import { senderOf, sendingAddress } from '../composer-sender.ts'
import type { FilledTemplate } from './TemplateFill.tsx'
import { builtInTemplateFields, type FieldValues } from './template-fields.ts'

export function composerFields(composer: Composer): FieldValues {
  const { subject = '', fromEmail } = composer.state.record?.draft ?? {}
  const sender = senderOf(composer)
  return builtInTemplateFields(sender?.name ?? '', fromEmail || sendingAddress(composer) || '', subject)
}

/** Inserts a template at the caret. The existing text is kept. */
export function insertTemplate(composer: Composer, filled: FilledTemplate, useSubject: boolean): void {
  const { record } = composer.state
  if (!record || isLocked(composer.state))
    throw new Error('This draft cannot be changed right now. Reopen it before inserting the template.')
  const { draft } = record
  const formatted = draft.html !== undefined
  if (formatted && !composer.editor?.ready)
    throw new Error('Wait for the message editor to finish opening, then insert again.')
  if (useSubject) composer.edit({ subject: filled.subject })
  if (formatted) composer.editor?.insertHtml(filled.html ?? textToHtml(filled.body))
  else insertIntoText(composer, draft.body, filled)
  composer.set({ status: 'Template inserted. Review the message before sending.' })
}

/** Inserts a template into plain text. If it is formatted, the message becomes a formatted one. */
function insertIntoText(composer: Composer, text: string, { body, html }: FilledTemplate): void {
  const caret = composer.fields.body?.selectionStart ?? text.length
  const [before, after] = [text.slice(0, caret), text.slice(caret)]
  const formatted = (part: string) => (part ? textToHtml(part) : '')
  const textToCaret = `${before}${body}\n\n`
  if (html !== undefined) {
    const paragraphsBelow = after ? after.split('\n\n').length : 0
    composer.caret = -1 - paragraphsBelow
    composer.edit({ body: textToCaret + after, html: formatted(before) + html + formatted(after) })
    return
  }
  composer.edit({ body: textToCaret + after })
  // Wait until the template dialog has closed and returned the focus.
  requestAnimationFrame(() => {
    const field = composer.fields.body
    field?.focus()
    field?.setSelectionRange(textToCaret.length, textToCaret.length)
  })
}
