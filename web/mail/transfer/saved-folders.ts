import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import type { BackupMailbox, MailBackup } from '../../../shared/mail/mail-backup.ts'
import type { RestoredMessage } from '../../../shared/mail/mail-transfer.ts'
import type { LiveSource, MailFolder } from '../../api/source.ts'
import type { BackupMessageRef } from './message-files.ts'

export interface SelectedBackup {
  index: MailBackup
  /** The archive's file name. */
  name: string
}

/** Where a folder of a backup goes. */
export type FolderChoice = { kind: 'existing'; id: string } | { kind: 'create'; name: string }
/** By the ids of the saved folders. */
export type FolderChoices = ReadonlyMap<string, FolderChoice>
/** The folders of the account for those of each backup. */
export type Destinations = ReadonlyMap<MailBackup, ReadonlyMap<string, string>>

/** The folders with parents first. */
export function savedFolderOrder({ mailboxes }: MailBackup): BackupMailbox[] {
  const children = Map.groupBy(mailboxes, ({ parentId }) => parentId)
  const order = [...(children.get(null) ?? [])]
  // It grows while it is walked.
  for (const folder of order) order.push(...(children.get(folder.id) ?? []))
  if (order.length !== mailboxes.length) throw new Error('The backup folder hierarchy is incomplete.')
  return order
}

/** Finds for each folder the one of the account that must be meant; the others are to be made. */
export function proposeFolderMapping(backup: MailBackup, folders: readonly MailFolder[]): FolderChoices {
  const readable = folders.filter(isReadable)
  const choices = new Map<string, FolderChoice>()
  for (const { id, name, parentId, role } of savedFolderOrder(backup)) {
    const parent = parentId === null ? undefined : choices.get(parentId)
    const place = parentId === null ? null : parent?.kind === 'existing' ? parent.id : undefined
    const isMeant = (folder: MailFolder) =>
      role ? folder.role === role : folder.name === name && folder.parentId === place
    const [match, ...others] = readable.filter(isMeant)
    choices.set(id, match && others.length === 0 ? { kind: 'existing', id: match.id } : { kind: 'create', name })
  }
  return choices
}

export function isReadable({ myRights }: MailFolder): boolean {
  return myRights.mayReadItems
}

export function isFolderName(name: string): boolean {
  return name.trim() !== '' && name.length <= 255 && !hasControlCharacters(name)
}

/** What the server is to do with a message of a backup. */
export function restoreAction({ index, message }: BackupMessageRef, destinations?: Destinations): RestoredMessage {
  const folders = destinations?.get(index)
  const { keywords, receivedAt, sha256 } = message
  const mailboxIds = new Set(
    message.mailboxIds.map((id) => {
      const destination = folders?.get(id)
      if (!destination) throw new Error('Prepare all backup destinations before reviewing messages.')
      return destination
    }),
  )
  return { mailboxIds: [...mailboxIds].sort(), keywords, receivedAt, sha256 }
}

interface Preparation {
  source: LiveSource
  backups: readonly SelectedBackup[]
  choices: ReadonlyMap<MailBackup, FolderChoices>
  signal: AbortSignal
  /** Told of each folder as soon as it exists, so that a second attempt does not make it again. */
  onFolder: (backup: MailBackup, savedId: string, id: string) => void
  show: (status: string) => void
}

/** Makes the folders that are missing, parents first, and proves that all destinations are there. */
export async function prepareDestinations(
  wanted: Preparation,
): Promise<{ folders: MailFolder[]; ready: Destinations }> {
  const { source, backups, choices, signal, onFolder, show } = wanted
  const folders = await source.mailboxes(signal)
  const readable = new Set(folders.filter(isReadable).map(({ id }) => id))
  const steps = backups.flatMap(({ index }) => savedFolderOrder(index).map((folder) => ({ index, folder })))
  const chosen = steps.map(({ index, folder }) => choices.get(index)?.get(folder.id))
  for (const choice of chosen) {
    if (!choice || (choice.kind === 'create' && !isFolderName(choice.name)))
      throw new Error('Every new folder needs a name of 1 to 255 characters.')
    if (choice.kind === 'existing' && !readable.has(choice.id))
      throw new Error('A selected folder is no longer readable. Refresh the destination list.')
  }

  const ready = new Map(backups.map(({ index }) => [index, new Map<string, string>()]))
  for (const [step, { index, folder }] of steps.entries()) {
    signal.throwIfAborted()
    const made = ready.get(index)!
    const choice = chosen[step]!
    show(`Preparing folder ${step + 1} of ${steps.length}: ${folder.name}`)
    const parentId = folder.parentId === null ? null : made.get(folder.parentId)!
    const id = choice.kind === 'existing' ? choice.id : await create(source, choice.name, parentId, folder.sortOrder)
    if (choice.kind === 'create') onFolder(index, folder.id, id)
    made.set(folder.id, id)
  }
  const now = await source.mailboxes(signal)
  const there = new Set(now.filter(isReadable).map(({ id }) => id))
  if ([...ready.values()].some((made) => [...made.values()].some((id) => !there.has(id))))
    throw new Error('A destination disappeared while preparing folders. Refresh and review again.')
  return { folders: now, ready }
}

async function create(source: LiveSource, name: string, parentId: string | null, sortOrder: number): Promise<string> {
  if (!source.manageMailbox)
    throw new Error('This account does not support creating folders. Choose existing destinations.')
  return (await source.manageMailbox({ kind: 'create', name, parentId, sortOrder })).id
}
