import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { type JsonObject, isObject, isWholeNumber } from '../../../shared/lib/json.ts'
import type { Mailbox, MailboxRights, SenderIdentity, WritingOptions } from '../../../shared/mail/mail.ts'
import type { ServerEntry } from '../../config-types.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { delayedSendLimit, deliveryCapabilities } from '../../jmap/submission-limits.ts'

/** What is read of a sender. */
export const IDENTITY_PROPERTIES = ['id', 'name', 'email', 'replyTo', 'bcc', 'textSignature', 'htmlSignature']

const MOST_RECIPIENTS = 100

interface WritingFacts {
  server: ServerEntry
  session: JmapDiscovery
  accountId: string
  readOnly: boolean
  /** The server and the account both offer to send. */
  submission: boolean
  /** None when the account does not show its senders, as shared mail may do. */
  identities: JsonObject[] | undefined
  mailboxes: Mailbox[]
}

/** What the composer may offer, from what the configuration, the account and its folders allow. */
export function writingOptions(facts: WritingFacts): WritingOptions {
  const { server, session, accountId, readOnly, submission, mailboxes } = facts
  const identities = (facts.identities ?? []).map(senderIdentity)
  const drafts = server.drafts === true && !readOnly
  const editsIdentities = drafts && submission && facts.identities !== undefined
  const sending = server.sending === true && !readOnly && submission
  const withRole = (role: string, ...rights: (keyof MailboxRights)[]) =>
    mailboxes.find((mailbox) => mailbox.role === role && rights.every((right) => mailbox.myRights?.[right] === true))
  const sentMailbox = withRole('sent', 'mayReadItems', 'mayAddItems', 'maySetKeywords') ?? null
  const sendableDrafts = withRole('drafts', 'mayReadItems', 'mayRemoveItems', 'maySetKeywords')
  const draftFolder = withRole('drafts', 'mayReadItems', 'mayAddItems', 'mayRemoveItems')

  return {
    uploadsEnabled: drafts && session.uploadUrl !== null,
    deliveryCapabilities: sending ? deliveryCapabilities(session, accountId) : { dsn: false, requireTls: false },
    maxDelayedSend: sending && drafts ? delayedSendLimit(session, accountId) : 0,
    sendingEnabled: sending && drafts && identities.length > 0 && sentMailbox !== null && sendableDrafts !== undefined,
    sentMailbox,
    maxRecipients: Math.min(limit(session, accountId, SUBMISSION, 'maxRecipientsPerEmail'), MOST_RECIPIENTS),
    submissionAvailable: submission,
    accountReadOnly: readOnly,
    mailActionsEnabled: server.mailActions === true && !readOnly,
    // Some servers promise it to everybody; where senders are hidden, somebody else's account is shared.
    topFoldersEnabled: mayCreateTopFolders(session, accountId) && !(submission && facts.identities === undefined),
    labelsEnabled: limit(session, accountId, MAIL, 'maxMailboxesPerEmail') > 1,
    identityEditingEnabled: editsIdentities,
    identityCreationEnabled: editsIdentities && server.kind !== 'imap',
    draftsEnabled: drafts && identities.length > 0 && draftFolder !== undefined,
    identities,
    draftMailboxes: mailboxes
      .filter(({ role }) => role === 'drafts')
      .map(({ id, name, myRights }) => ({ id, name, rights: myRights })),
    limits: uploadLimits(session, accountId),
  }
}

function uploadLimits(session: JmapDiscovery, accountId: string): WritingOptions['limits'] {
  const { maxSizeUpload, maxObjectsInSet } = session.coreLimits
  const attachmentsBytes = Math.min(ATTACHMENT_LIMIT, limit(session, accountId, MAIL, 'maxSizeAttachmentsPerEmail'))
  return {
    uploadBytes: Math.min(attachmentsBytes, isWholeNumber(maxSizeUpload, 1) ? maxSizeUpload : ATTACHMENT_LIMIT),
    attachmentsBytes,
    objectsPerSet: isWholeNumber(maxObjectsInSet, 1) ? maxObjectsInSet : null,
  }
}

function mayCreateTopFolders({ accountCapabilities }: JmapDiscovery, accountId: string): boolean {
  const stated = accountCapabilities[accountId]?.[MAIL]
  return !isObject(stated) || stated.mayCreateTopLevelMailbox !== false
}

/** A limit that the account states, or none. */
function limit(session: JmapDiscovery, accountId: string, capability: string, name: string): number {
  const stated = session.accountCapabilities[accountId]?.[capability]
  const value = isObject(stated) ? stated[name] : undefined
  return isWholeNumber(value, 1) ? value : Number.POSITIVE_INFINITY
}

function senderIdentity(identity: JsonObject): SenderIdentity {
  const { id, name, email, replyTo, bcc, textSignature, htmlSignature } = identity as Partial<SenderIdentity>
  return {
    id: id ?? '',
    name: name ?? '',
    email: email ?? '',
    replyTo: replyTo ?? [],
    bcc: bcc ?? [],
    textSignature: textSignature ?? '',
    htmlSignature: htmlSignature ?? '',
  }
}
