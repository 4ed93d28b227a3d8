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
  const folders = mailboxes.filter((folder) => mailboxIds[folder.id])
  return {
    mailboxIds,
    folder: folders.map((folder) => folder.name).join(', ') || 'Mail',
    labels: folders.filter((folder) => !folder.role).map((folder) => folder.name),
  }
}
