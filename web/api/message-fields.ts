import type { MailFolder } from './source.ts'

/** Returns the fields of a message that depend on its keywords. */
export function keywordFields(keywords: Record<string, boolean>) {
  return {
    keywords,
    unread: !keywords.$seen,
    star: Boolean(keywords.$flagged),
    isDraft: keywords.$draft === true,
  }
}

/** Returns the fields of a message that depend on its folders. */
export function folderFields(mailboxIds: Record<string, boolean>, mailboxes: readonly MailFolder[]) {
  const folders = mailboxes.filter((box) => mailboxIds[box.id])
  return {
    mailboxIds,
    folder: folders.map((box) => box.name).join(', ') || 'Mail',
    labels: folders.filter((box) => !box.role).map((box) => box.name),
  }
}
