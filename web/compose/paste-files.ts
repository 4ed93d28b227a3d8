import { htmlToPlainText } from '../safe-html/message-text.ts'
import type { Composer } from './composer.ts'
import { addFiles, canAttachFiles } from './composer-files.ts'
import { isSaveOpen, setFiles } from './file-work.ts'

/** Files pasted into the message are attached; text pasted along with them arrives as usual. */
export function pasteFiles(composer: Composer, event: ClipboardEvent): void {
  const files = filesOf(event.clipboardData)
  const inBody = event.target instanceof Element && event.target.closest('[aria-label="Message body"]')
  if (!files.length || !inBody) return
  const { queue, work } = composer.state.files
  const blocked = !canAttachFiles(composer)
    ? 'Files cannot be pasted into this message right now.'
    : (isSaveOpen(composer) || work || queue.length > 0) && 'Finish saving or uploading, then paste these files again.'
  const alone = !['text/plain', 'text/html'].some((type) => event.clipboardData?.types.includes(type))
  if (blocked || alone) event.preventDefault()
  if (blocked) {
    setFiles(composer, { error: blocked })
    return
  }
  const formatted = composer.state.record?.draft.html !== undefined
  if (formatted) composer.editor?.captureImagePosition()
  addFiles(composer, files, formatted ? 'paste' : 'attachment')
}

/** Office programs copy words and cells together with a picture of them. */
function filesOf(clipboard: DataTransfer | null): File[] {
  const files = [...(clipboard?.files ?? [])]
  const hasWords = files.length > 0 && htmlToPlainText(clipboard!.getData('text/html')) !== ''
  return hasWords ? files.filter(({ type }) => !type.startsWith('image/')) : files
}
