/*
 * Writes a filled template into the composer's draft, and supplies the built-in field values taken
 * from that draft and its sender. The path depends on both formats: a formatted draft uses the
 * editor, a plain draft with a formatted template is converted, and plain text in a plain draft is
 * typed into the text field. Both checks run before the first change, so a refused insertion
 * leaves the draft alone.
 */
import { flushSync } from 'react-dom'
import { insertText } from '../../ui/insert-text.ts'
import type { Composer } from '../composer.ts'
import { isLocked } from '../composer.ts'
import { textToHtml } from '../composer-html.ts'
import { senderOf, sendingAddress } from '../composer-sender.ts'
import type { FilledTemplate } from './TemplateFill.tsx'
import { builtInTemplateFields, type FieldValues } from './template-fields.ts'

/**
 * An empty sender address falls through to the next source, as an undefined one does. What is
 * still blank at the end is asked for in the fill step.
 */
export function composerFields(composer: Composer): FieldValues {
  const { subject = '', fromEmail } = composer.state.record?.draft ?? {}
  const sender = senderOf(composer)
  return builtInTemplateFields(sender?.name ?? '', fromEmail || sendingAddress(composer) || '', subject)
}

/** Inserts a template at the caret. The existing text is kept. */
export function insertTemplate(
  composer: Composer,
  filled: FilledTemplate,
  useSubject: boolean,
  closeDialog: () => void,
): void {
  const { record } = composer.state
  if (!record || isLocked(composer.state))
    throw new Error('This draft cannot be changed right now. Reopen it before inserting the template.')
  const { draft } = record
  // Even an empty HTML string makes the draft a formatted one; only undefined means plain text.
  const formatted = draft.html !== undefined
  if (formatted && !composer.editor?.ready)
    throw new Error('Wait for the message editor to finish opening, then insert again.')
  if (useSubject) composer.edit({ subject: filled.subject })
  if (formatted) composer.editor?.insertHtml(filled.html ?? textToHtml(filled.body))
  else if (filled.html !== undefined) insertFormatted(composer, draft.body, filled.body, filled.html)
  else typeText(composer.fields.body!, `${filled.body}\n\n`, closeDialog)
  composer.set({ status: 'Template inserted. Review the message before sending.' })
}

/** Inserts a formatted template into plain text, which makes the whole message a formatted one. */
function insertFormatted(composer: Composer, text: string, body: string, html: string): void {
  // Without a text field, the template goes to the end.
  const caret = composer.fields.body?.selectionStart ?? text.length
  const [before, after] = [text.slice(0, caret), text.slice(caret)]
  const formatted = (part: string) => (part ? textToHtml(part) : '')
  // Depends only on the text after the caret, however long the template is. "B\n\nC" counts 2 and
  // gives a caret of -3; no text gives 0 and -1.
  const paragraphsBelow = after ? after.split('\n\n').length : 0
  composer.caret = -1 - paragraphsBelow
  composer.edit({ body: `${before}${body}\n\n${after}`, html: formatted(before) + html + formatted(after) })
}

/** Inserts a text so that Ctrl+Z removes it. That requires the focus, which a field behind a dialog can't have. */
function typeText(field: HTMLTextAreaElement, text: string, closeDialog: () => void): void {
  // Read before the dialog closes, as focus changes follow. flushSync makes React apply the
  // closing at once; otherwise the dialog would still be there when focus is called. Setting both
  // ends to the same position drops any selection, which the inserted text would otherwise
  // replace.
  const caret = field.selectionStart
  flushSync(closeDialog)
  field.focus()
  field.setSelectionRange(caret, caret)
  insertText(text)
}
