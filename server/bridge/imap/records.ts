import type { FetchMessageObject, ImapAttribute, ListResponse, MailboxObject, StatusObject } from 'imapflow'
import type { FetchedMessage, FolderEntry, FolderSelection, FolderStatus } from './mailbox-connection.ts'

export function selection({ uidValidity, uidNext, exists, ...mailbox }: MailboxObject): FolderSelection {
  return {
    uidValidity: Number(uidValidity),
    uidNext,
    exists,
    permanentFlags: mailbox.permanentFlags,
    highestModseq: mailbox.highestModseq?.toString(),
    readOnly: mailbox.readOnly === true,
  }
}

export function folderEntry(folder: ListResponse): FolderEntry {
  const { path, name, delimiter, parentPath, flags, specialUse, specialUseSource, subscribed } = folder
  return {
    path,
    name,
    delimiter: delimiter || '',
    parentPath,
    flags,
    ...(specialUseSource === 'extension' && { specialUse }),
    subscribed: subscribed === true,
  }
}

export function statusOf(status: StatusObject | undefined): FolderStatus | undefined {
  const { messages, unseen, uidNext, uidValidity, highestModseq } = status ?? {}
  if (messages === undefined || unseen === undefined) return undefined
  return {
    messages,
    unseen,
    uidNext,
    uidValidity: uidValidity === undefined ? undefined : Number(uidValidity),
    highestModseq: highestModseq?.toString(),
  }
}

export function fetchedMessage(message: FetchMessageObject): FetchedMessage {
  const { uid, emailId, modseq, flags, internalDate, size, headers, bodyStructure, source, threadId, bodyParts } =
    message
  return {
    uid,
    serverId: emailId,
    modseq: modseq?.toString(),
    flags,
    internalDate: internalDate === undefined ? undefined : new Date(internalDate),
    size,
    headers: headers || undefined,
    bodyStructure,
    source: source || undefined,
    threadId,
    // A server may say of a text that there is none (NIL), also where it could give the whole message.
    parts: bodyParts && new Map([...bodyParts].filter(([, bytes]) => bytes)),
  }
}

/** What a server tells of one message in several answers: its changed flags in one, and what was asked for in another. */
export function joined(known: FetchedMessage, more: FetchedMessage): FetchedMessage {
  const told = Object.entries(more).filter(([, value]) => value !== undefined)
  return { ...known, ...Object.fromEntries(told) }
}

/** Of the message that the server tells something about. */
export function uidOf(items: ImapAttribute | ImapAttribute[] | undefined): number {
  const list = Array.isArray(items) ? items : []
  return Number(list[list.findIndex((item) => item?.value === 'UID') + 1]?.value)
}
