import type { MailFolder } from './source.ts'

/** What a message's keywords say about it. */
export function keywordFields(keywords: Record<string, boolean>) {
  return {
    keywords,
    unread: !keywords.$seen,
    star: Boolean(keywords.$flagged),
    isDraft: keywords.$draft === true,
  }
}

/** Where a message lies, with the names that are known for it. */
export function folderFields(mailboxIds: Record<string, boolean>, mailboxes: readonly MailFolder[]) {
  const holding = mailboxes.filter((box) => mailboxIds[box.id])
  return {
    mailboxIds,
    folder: holding.map((box) => box.name).join(', ') || 'Mail',
    labels: holding.filter((box) => !box.role).map((box) => box.name),
  }
}
