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

/** Puts a template into the message, at the caret. Nothing that is written there goes. */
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

/** A formatted template makes the whole message a formatted one. */
function insertIntoText(composer: Composer, text: string, { body, html }: FilledTemplate): void {
  const caret = composer.fields.body?.selectionStart ?? text.length
  const [before, after] = [text.slice(0, caret), text.slice(caret)]
  const formatted = (part: string) => (part ? textToHtml(part) : '')
  const upToHere = `${before}${body}\n\n`
  if (html !== undefined) {
    const start = formatted(before)
    // For the editor that is about to open; what stands before the template ends a paragraph there.
    composer.caret = (start && `${before}\n\n`).length + body.length
    composer.edit({ body: upToHere + after, html: start + html + formatted(after) })
    return
  }
  composer.edit({ body: upToHere + after })
  // Once the dialog of the templates has gone and has given the focus back.
  requestAnimationFrame(() => {
    const field = composer.fields.body
    field?.focus()
    field?.setSelectionRange(upToHere.length, upToHere.length)
  })
}
