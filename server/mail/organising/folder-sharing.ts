/*
 * Lets users see and change who a mail folder is shared with. The work is done by AccessLists,
 * which gets a description of what is special about folders: their rights, the right that stands
 * for reading, and the rights that belong together. Each request first passes the account check,
 * then builds a fresh AccessLists.
 */
import type { ShareDetail, SharePeople, ShareResult } from '../../../shared/sharing.ts'
import { AccessLists, type SharedKind } from '../../jmap/access-lists.ts'
import { MAIL, MAIL_SHARE } from '../../jmap/capabilities.ts'
import { Failure } from '../../jmap/failure.ts'
import { MailActions } from './mail-actions.ts'

const mailboxShareRights = [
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
 * Rights in a pair are to be given or taken together; the message tells users so.
 */
const folder: SharedKind = {
  type: 'Mailbox',
  using: [MAIL, MAIL_SHARE],
  properties: ['parentId'],
  rights: mailboxShareRights,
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

/** Shows and edits who else may use a mail folder. */
export class MailboxSharing extends MailActions {
  /**
   * Adds to the inherited check that the account itself has the sharing capability, since not all
   * accounts of a connection need to have it.
   */
  override enabled(accountId: unknown): asserts accountId is string {
    super.enabled(accountId)
    if (!this.mailAccount(accountId).capabilities.includes(MAIL_SHARE))
      throw new Failure(403, 'MAILBOX_SHARING_DISABLED', 'This account does not support folder sharing.')
  }

  async detail(accountId: unknown, id: unknown): Promise<ShareDetail> {
    return this.#lists(accountId).detail(id)
  }

  async search(accountId: unknown, id: unknown, query: unknown): Promise<SharePeople> {
    return this.#lists(accountId).search(id, query)
  }

  async save(accountId: unknown, action: unknown): Promise<ShareResult> {
    return this.#lists(accountId).save(action)
  }

  /**
   * The one way to an AccessLists, so that no method can skip the check. It also narrows accountId
   * to a string.
   */
  #lists(accountId: unknown): AccessLists {
    this.enabled(accountId)
    return new AccessLists(this, accountId, folder)
  }
}
