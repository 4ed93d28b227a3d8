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

/** The destination of a folder in a backup. */
export type FolderChoice = { kind: 'existing'; id: string } | { kind: 'create'; name: string }
/** By the id of the folder in the backup. */
export type FolderChoices = ReadonlyMap<string, FolderChoice>
/** For each backup, the destination folder's id by the id of the folder in the backup. */
export type Destinations = ReadonlyMap<MailBackup, ReadonlyMap<string, string>>

/** The folders of a backup, parents before their children. */
export function savedFolderOrder({ mailboxes }: MailBackup): BackupMailbox[] {
  const children = Map.groupBy(mailboxes, ({ parentId }) => parentId)
  const order = [...(children.get(null) ?? [])]
  // The list grows during the loop.
  for (const folder of order) order.push(...(children.get(folder.id) ?? []))
  if (order.length !== mailboxes.length) throw new Error('The backup folder hierarchy is incomplete.')
  return order
}

/**
 * Proposes a destination for each folder in the backup: the only folder of the account that matches, otherwise a new
 * one.
 */
export function proposeFolderMapping(backup: MailBackup, folders: readonly MailFolder[]): FolderChoices {
  const readable = folders.filter(isReadable)
  const choices = new Map<string, FolderChoice>()
  for (const { id, name, parentId, role } of savedFolderOrder(backup)) {
    const parent = parentId === null ? undefined : choices.get(parentId)
    const destinationParentId = parentId === null ? null : parent?.kind === 'existing' ? parent.id : undefined
    const matches = (folder: MailFolder) =>
      role ? folder.role === role : folder.name === name && folder.parentId === destinationParentId
    const [firstMatch, ...otherMatches] = readable.filter(matches)
    choices.set(
      id,
      firstMatch && otherMatches.length === 0 ? { kind: 'existing', id: firstMatch.id } : { kind: 'create', name },
    )
  }
  return choices
}

export function isReadable({ myRights }: MailFolder): boolean {
  return myRights.mayReadItems
}

export function isFolderName(name: string): boolean {
  return name.trim() !== '' && name.length <= 255 && !hasControlCharacters(name)
}

/** How the server should import a message from a backup. */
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
  return { mailboxIds: [...mailboxIds], keywords, receivedAt, sha256 }
}

interface PrepareOptions {
  source: LiveSource
  backups: readonly SelectedBackup[]
  choices: ReadonlyMap<MailBackup, FolderChoices>
  signal: AbortSignal
  /** Called as soon as a folder has been created, so that a retry doesn't create it again. */
  onCreate: (backup: MailBackup, savedId: string, id: string) => void
  setStatus: (status: string) => void
}

/** Creates missing folders, parents first, and checks that all destinations exist. */
export async function prepareDestinations(
  options: PrepareOptions,
): Promise<{ folders: MailFolder[]; destinations: Destinations }> {
  const { source, backups, choices, signal, onCreate, setStatus } = options
  const folders = await source.mailboxes(signal)
  const readable = new Set(folders.filter(isReadable).map(({ id }) => id))
  const steps = backups.flatMap(({ index }) => savedFolderOrder(index).map((folder) => ({ index, folder })))
  const stepChoices = steps.map(({ index, folder }) => choices.get(index)?.get(folder.id))
  for (const choice of stepChoices) {
    if (!choice || (choice.kind === 'create' && !isFolderName(choice.name)))
      throw new Error('Every new folder needs a name of 1 to 255 characters.')
    if (choice.kind === 'existing' && !readable.has(choice.id))
      throw new Error('A selected folder is no longer readable. Refresh the destination list.')
  }

  const destinations = new Map(backups.map(({ index }) => [index, new Map<string, string>()]))
  for (const [step, { index, folder }] of steps.entries()) {
    signal.throwIfAborted()
    const folderIds = destinations.get(index)!
    const choice = stepChoices[step]!
    setStatus(`Preparing folder ${step + 1} of ${steps.length}: ${folder.name}`)
    const parentId = folder.parentId === null ? null : folderIds.get(folder.parentId)!
    const id =
      choice.kind === 'existing' ? choice.id : await createFolder(source, choice.name, parentId, folder.sortOrder)
    if (choice.kind === 'create') onCreate(index, folder.id, id)
    folderIds.set(folder.id, id)
  }
  const updatedFolders = await source.mailboxes(signal)
  const readableIds = new Set(updatedFolders.filter(isReadable).map(({ id }) => id))
  if ([...destinations.values()].some((folderIds) => [...folderIds.values()].some((id) => !readableIds.has(id))))
    throw new Error('A destination disappeared while preparing folders. Refresh and review again.')
  return { folders: updatedFolders, destinations }
}

async function createFolder(
  source: LiveSource,
  name: string,
  parentId: string | null,
  sortOrder: number,
): Promise<string> {
  if (!source.manageMailbox)
    throw new Error('This account does not support creating folders. Choose existing destinations.')
  return (await source.manageMailbox({ kind: 'create', name, parentId, sortOrder })).id
}
