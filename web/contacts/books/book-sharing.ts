/*
 * Supplies the wording, rights and presets for sharing an address book as one constant, with no
 * logic of its own. Both presets leave out `mayShare` and `mayDelete`, so choosing one never
 * includes managing access or deleting.
 */
import type { SharingKind } from '../../ui/sharing/sharing-kind.ts'

/**
 * The rights in `readRight` and `presets` are all keys of `labels`, so a right added to a preset
 * needs its wording there too.
 */
export const BOOK_SHARING: SharingKind = {
  area: 'ADDRESS BOOKS',
  title: 'Address-book sharing',
  itemLabel: 'Address book',
  explanation:
    'Share these contacts with people or groups on this server. Choose their permissions below. Group membership may provide additional access.',
  labels: {
    mayRead: 'Read contacts',
    mayWrite: 'Add and edit contacts',
    mayShare: "Manage other people's access",
    mayDelete: 'Delete contacts and the address book',
  },
  linked: [],
  readRight: 'mayRead',
  presets: [
    { label: 'Read only', rights: ['mayRead'] },
    { label: 'Read and edit', rights: ['mayRead', 'mayWrite'] },
  ],
  presetNote:
    "Deleting contacts and managing other people's access require separate permissions. People who may delete contacts can also delete the whole address book.",
  removalNote: 'This removes this direct share. Access through a group or another shared address book may still apply.',
  reviewCodes: [
    'BOOK_SHARING_CHANGED',
    'BOOK_SHARING_REJECTED',
    'BOOK_SHARING_PERMISSION',
    'INVALID_BOOK_SHARING',
    'CONTACTS_UNAVAILABLE',
    'CONTACTS_READ_ONLY',
    'BOOK_DIRECTORY_UNAVAILABLE',
    'BOOK_DIRECTORY_DISABLED',
  ],
}
