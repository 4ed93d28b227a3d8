/*
 * Holds what the general sharing dialog needs to know about mail folders: the wording, the rights
 * and how they are grouped. The rights named in `linked`, `readRight` and `presets` all have a
 * text in `labels`, so a renamed right has to be changed in each place. `presetNote` describes the
 * second preset and has to follow its rights.
 */
import type { SharingKind } from '../../ui/sharing/sharing-kind.ts'

export const FOLDER_SHARING: SharingKind = {
  area: 'FOLDERS & LABELS',
  title: 'Folder sharing',
  itemLabel: 'Folder',
  explanation: 'Share this folder with people or groups on this server. Choose their permissions below.',
  labels: {
    mayReadItems: 'Read messages and attachments',
    mayAddItems: 'Add messages',
    mayRemoveItems: 'Remove messages',
    maySetSeen: 'Change read status',
    maySetKeywords: 'Change stars and flags',
    mayCreateChild: 'Create nested folders',
    mayRename: 'Rename folder',
    mayDelete: 'Delete folder',
    maySubmit: 'Submit messages to this folder',
    maySetMetadata: 'Edit shared metadata',
    mayShare: 'Manage other people’s access',
  },
  linked: [
    { rights: ['maySetSeen', 'maySetKeywords'], label: 'Change read status, stars and flags' },
    { rights: ['mayRename', 'mayDelete'], label: 'Rename and delete folder' },
  ],
  readRight: 'mayReadItems',
  // Returns a list, so that a server without `addersReadAll` simply yields no note. With it, the
  // warning matters even for the preset Read and organize, which includes `mayAddItems`.
  notes: ({ addersReadAll }) =>
    addersReadAll
      ? [
          'On this mail server, people who may add messages to one folder can also read your other folders. Only allow this for people who may read all your mail.',
        ]
      : [],
  presets: [
    { label: 'Read only', rights: ['mayReadItems'] },
    {
      label: 'Read and organize',
      rights: ['mayReadItems', 'mayAddItems', 'mayRemoveItems', 'maySetSeen', 'maySetKeywords'],
    },
  ],
  presetNote:
    "Read and organize includes removing messages. Managing other people's access and deleting the folder require separate permissions.",
  removalNote: 'This removes this direct share. Access through another folder or group may still apply.',
  reviewCodes: [
    'MAILBOX_SHARING_CHANGED',
    'MAILBOX_SHARING_REJECTED',
    'MAILBOX_SHARING_PERMISSION',
    'INVALID_MAILBOX_SHARING',
    'MAILBOX_SHARING_DISABLED',
    'ACTIONS_DISABLED',
    'MAILBOX_DIRECTORY_UNAVAILABLE',
    'MAILBOX_DIRECTORY_DISABLED',
  ],
}
