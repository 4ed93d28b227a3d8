/*
 * Turns the objects that ImapFlow reports into the bridge's own records, and joins records of the
 * same message. Modseqs become strings because they can exceed the precision of a number, while a
 * UIDVALIDITY has 32 bits and fits. Data that is absent stays undefined, and merging relies on
 * that to tell it from new data.
 */
import type { FetchMessageObject, ImapAttribute, ListResponse, MailboxObject, StatusObject } from 'imapflow'
import type { FetchedMessage, FolderEntry, FolderSelection, FolderStatus } from './mailbox-connection.ts'

export function toFolderSelection({ uidValidity, uidNext, exists, ...mailbox }: MailboxObject): FolderSelection {
  return {
    uidValidity: Number(uidValidity),
    uidNext,
    exists,
    permanentFlags: mailbox.permanentFlags,
    highestModseq: mailbox.highestModseq?.toString(),
    readOnly: mailbox.readOnly === true,
  }
}

export function toFolderEntry(folder: ListResponse): FolderEntry {
  const { path, name, delimiter, parentPath, flags, specialUse, specialUseSource, subscribed } = folder
  // ImapFlow may also guess the special use from a folder's name. The key is then left out.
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

export function toFolderStatus(status: StatusObject | undefined): FolderStatus | undefined {
  const { messages, unseen, uidNext, uidValidity, highestModseq } = status ?? {}
  // Compares with undefined, so an empty folder with 0 messages keeps its status.
  if (messages === undefined || unseen === undefined) return undefined
  return {
    messages,
    unseen,
    uidNext,
    uidValidity: uidValidity === undefined ? undefined : Number(uidValidity),
    highestModseq: highestModseq?.toString(),
  }
}

export function toFetchedMessage(message: FetchMessageObject): FetchedMessage {
  const { uid, emailId, modseq, flags, internalDate, size, headers, bodyStructure, source } = message
  const { threadId, labels, bodyParts } = message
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
    labels,
    // Some servers return NIL for a part, although they can return the whole message.
    parts: bodyParts && new Map([...bodyParts].filter(([, bytes]) => bytes)),
  }
}

/** Merges several responses about one message: its changed flags may come separately from the requested data. */
export function mergeRows(earlier: FetchedMessage, later: FetchedMessage): FetchedMessage {
  // Without this filter, a later response that has only flags would erase a source received
  // earlier.
  const received = Object.entries(later).filter(([, value]) => value !== undefined)
  return { ...earlier, ...Object.fromEntries(received) }
}

/** Returns the UID in a FETCH response. */
export function uidIn(items: ImapAttribute | ImapAttribute[] | undefined): number {
  const list = Array.isArray(items) ? items : []
  // The value follows its name: UID, 7 gives 7. Without a UID, findIndex returns -1, so the first
  // item is read, and a name such as FLAGS gives NaN.
  return Number(list[list.findIndex((item) => item?.value === 'UID') + 1]?.value)
}
