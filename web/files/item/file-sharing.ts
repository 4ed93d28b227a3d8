/*
 * Supplies the texts, labels and rules with which the general sharing dialog handles files and
 * folders. The folder variant is built from the file variant and changes only what differs.
 */
import type { FileShareDetail } from '../../../shared/files/files.ts'
import type { SharingKind } from '../../ui/sharing/sharing-kind.ts'
import { displayName } from '../file-texts.ts'

const FILE_RIGHT_LABELS: Record<string, string> = {
  mayRead: 'View and download',
  mayAddChildren: 'Add files and folders',
  mayRename: 'Rename and move',
  mayDelete: 'Delete items',
  mayModifyContent: 'Replace file contents',
  mayShare: 'Manage sharing',
  maySetMetadata: 'Edit metadata',
}

export const FILE_SHARING: SharingKind = {
  area: 'YOUR FILES',
  title: 'Manage sharing',
  itemLabel: 'File',
  explanation: 'Access is for accounts on this server.',
  labels: FILE_RIGHT_LABELS,
  linked: [],
  readRight: 'mayRead',
  unshared: 'No direct shares. Only the owner and any inherited access apply.',
  retryNote: 'Retry checks the saved access before attempting the same change. Your reviewed permissions stay fixed.',
  removalNote: 'This removes this direct share. Access through another folder or group may still apply.',
  reviewCodes: [
    'FILES_CHANGED',
    'FILE_PERMISSION',
    'FILE_REJECTED',
    'INVALID_FILE_ACTION',
    'INVALID_FILE_PERSON',
    'FILE_NOT_FOUND',
    'FILE_WRITES_DISABLED',
    'FILE_OPERATION_LIMIT',
    'FILE_DIRECTORY_UNAVAILABLE',
    'FILE_DIRECTORY_DISABLED',
  ],
  // For folders displayed as "Team" and "Plans", the note names "Team, Plans". Without inherited
  // access there is no note.
  notes: ({ inherited }: FileShareDetail) =>
    inherited.length > 0
      ? [
          `Additional access comes from ${inherited.map(displayName).join(', ')}. Removing access here does not remove those folder grants.`,
        ]
      : [],
  // Empty text means that the chosen rights can go together. If the server needs the rename right
  // for replacing contents, choosing mayModifyContent without mayRename gives the message, and
  // adding mayRename or dropping mayModifyContent clears it.
  problem: ({ contentNeedsRename }: FileShareDetail, { mayModifyContent, mayRename }) =>
    contentNeedsRename && mayModifyContent && !mayRename
      ? 'This server also requires Rename and move to replace file contents. Select both permissions, or turn off replacement access.'
      : '',
}

/**
 * Everything not set here, such as the labels, the review codes and `problem`, is taken from
 * FILE_SHARING, so a change there affects folders too.
 */
export const FOLDER_SHARING: SharingKind = {
  ...FILE_SHARING,
  itemLabel: 'Folder and its contents',
  // An empty notice also falls back to the general sentence. The notes about inherited access
  // follow it.
  notes: (detail: FileShareDetail) => [
    detail.inheritanceNotice || 'Folder permissions also apply to its contents.',
    ...FILE_SHARING.notes!(detail),
  ],
}
