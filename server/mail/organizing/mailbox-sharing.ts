/*
 * Describes mail folders to AccessLists, which reads, searches and saves who may use them. Before
 * handing over, mailboxSharing resolves the requested account and refuses one without the sharing
 * capability.
 */
import { AccessLists, type Shareable } from '../../jmap/access-lists.ts'
import { MAIL, MAIL_SHARE } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { Failure } from '../../lib/failure.ts'
import { editableMail } from './editable-mail.ts'

const MAILBOX_SHARE_RIGHTS = [
  'mayReadItems',
  'mayAddItems',
  'mayRemoveItems',
  'maySetSeen',
  'maySetKeywords',
  'mayCreateChild',
  'mayRename',
  'mayDelete',
  'maySubmit',
  'maySetMetadata',
  'mayShare',
]

/**
 * Linked rights are granted or withheld together: maySetSeen without maySetKeywords is rejected as
 * invalid. The code is part of error codes such as MAILBOX_SHARING_CHANGED, which callers compare.
 */
const folder: Shareable = {
  type: 'Mailbox',
  using: [MAIL, MAIL_SHARE],
  properties: ['parentId'],
  rights: MAILBOX_SHARE_RIGHTS,
  readRight: 'mayReadItems',
  linked: {
    pairs: [
      ['maySetSeen', 'maySetKeywords'],
      ['mayRename', 'mayDelete'],
    ],
    message: 'Review linked permissions together: read and star flags, and folder rename and delete.',
  },
  code: 'MAILBOX',
  name: 'folder',
  title: 'Folder',
}

/** Returns the access lists of an account's folders. */
export function mailboxSharing(connection: JmapConnection, accountId: unknown): AccessLists {
  const { account } = editableMail(connection, accountId)
  // Checked here so that reading and searching are refused as well, not only saving.
  if (!account.capabilities.includes(MAIL_SHARE))
    throw new Failure(403, 'MAILBOX_SHARING_DISABLED', 'This account does not support folder sharing.')
  return new AccessLists(connection, account.id, folder)
}
