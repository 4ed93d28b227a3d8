import { htmlToPlainText } from '../../safe-html/message-text.ts'

/** Returns the files on the clipboard. Office programs copy words and cells together with a picture of them. */
export function pastedFiles(clipboard: DataTransfer | null): File[] {
  const files = [...(clipboard?.files ?? [])]
  const hasWords = files.length > 0 && htmlToPlainText(clipboard!.getData('text/html')) !== ''
  return hasWords ? files.filter(({ type }) => !type.startsWith('image/')) : files
}
