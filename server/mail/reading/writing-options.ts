/*
 * Turns configuration, session, identities and folders of an account into the switches and limits
 * for writing mail. `writingOptions` combines what the configuration turns on, what the account
 * permits and which folders grant the needed rights; the helpers put the identities in order and
 * replace missing values with defaults. It is synchronous and works on facts that the caller has
 * loaded before, so its result is only as current as they are.
 */
import type { MailAccount } from '../../../shared/accounts/session.ts'
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import type { Mailbox, MailboxRights, SenderIdentity, WritingOptions } from '../../../shared/mail/mail.ts'
import type { ServerEntry } from '../../config-types.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { accountLimit } from '../../jmap/limits.ts'
import { delayedSendLimit, deliveryCapabilities } from '../../jmap/submission-limits.ts'

/** The properties of an identity. */
export const IDENTITY_PROPERTIES = ['id', 'name', 'email', 'replyTo', 'bcc', 'textSignature', 'htmlSignature']

/**
 * Caps what the server allows: a server limit of 500 gives 100, while one of 50 stays 50.
 */
const MAX_RECIPIENTS = 100

/**
 * Everything that has to be loaded before the options can be derived. Identities are still raw
 * objects here, and `senderIdentity` fills in what they lack.
 */
interface AccountFacts {
  server: ServerEntry
  session: JmapDiscovery
  account: MailAccount
  /** Whether both the server and the account support sending. */
  supportsSubmission: boolean
  /** Undefined if the account doesn't allow reading its identities, as some shared accounts. */
  identities: JsonObject[] | undefined
  mailboxes: Mailbox[]
}

/** Derives what the user can write, send and change from the configuration, the account and its folders. */
export function writingOptions(facts: AccountFacts): WritingOptions {
  const { server, session, account, supportsSubmission, mailboxes } = facts
  const { id: accountId, readOnly } = account
  // On Stalwart, the name of a group's account is its main address.
  const mainAddresses = [session.username, account.name]
  // Hidden identities count as an empty list here, which turns off drafts and sending. The checks
  // below use `facts.identities` itself, because they have to tell hidden identities from an
  // account that has none.
  const identities = mainAddressFirst((facts.identities ?? []).map(senderIdentity), mainAddresses)
  // Compared with `true`, so a switch that is missing in the configuration counts as off.
  const drafts = server.drafts === true && !readOnly
  // An empty list of identities is enough, so the first one can still be created.
  const canEditIdentities = drafts && supportsSubmission && facts.identities !== undefined
  const sending = server.sending === true && !readOnly && supportsSubmission
  // Finds the first folder that has the role and grants every one of the rights. A folder without
  // known rights is passed over, so another one with the same role can still be chosen.
  const findFolder = (role: string, ...rights: (keyof MailboxRights)[]) =>
    mailboxes.find((mailbox) => mailbox.role === role && rights.every((right) => mailbox.myRights?.[right] === true))
  const sentMailbox = findFolder('sent', 'mayReadItems', 'mayAddItems', 'maySetKeywords') ?? null
  // Sending and saving drafts need different rights. A drafts folder without `maySetKeywords`
  // still allows drafts, but not sending.
  const sendableDrafts = findFolder('drafts', 'mayReadItems', 'mayRemoveItems', 'maySetKeywords')
  const draftFolder = findFolder('drafts', 'mayReadItems', 'mayAddItems', 'mayRemoveItems')

  // Sending also requires `drafts`, so turning off drafts in the configuration turns off sending
  // too.
  return {
    uploadsEnabled: drafts && session.uploadUrl !== null,
    deliveryCapabilities: sending ? deliveryCapabilities(session, accountId) : { dsn: false, requireTls: false },
    maxDelayedSend: sending && drafts ? delayedSendLimit(session, accountId) : 0,
    sendingEnabled: sending && drafts && identities.length > 0 && sentMailbox !== null && sendableDrafts !== undefined,
    sentMailbox,
    maxRecipients: Math.min(accountLimit(session, accountId, SUBMISSION, 'maxRecipientsPerEmail'), MAX_RECIPIENTS),
    submissionAvailable: supportsSubmission,
    accountReadOnly: readOnly,
    mailActionsEnabled: server.mailActions === true && !readOnly,
    // Some servers report this right for every account. But if the identities are hidden, the account is a shared one.
    topFoldersEnabled:
      mayCreateTopFolders(session, accountId) && !(supportsSubmission && facts.identities === undefined),
    labelsEnabled: accountLimit(session, accountId, MAIL, 'maxMailboxesPerEmail') > 1,
    identityEditingEnabled: canEditIdentities,
    identityCreationEnabled: canEditIdentities && server.kind !== 'imap',
    draftsEnabled: drafts && identities.length > 0 && draftFolder !== undefined,
    identities,
    draftMailboxes: mailboxes
      .filter(({ role }) => role === 'drafts')
      .map(({ id, name, myRights }) => ({ id, name, rights: myRights })),
    limits: uploadLimits(session, accountId),
  }
}

/**
 * One file can never be allowed more than all attachments of a message together. If the server
 * accepts 50 MB per upload but 20 MB of attachments per message, and `ATTACHMENT_LIMIT` is higher
 * than both, both results are 20 MB. A missing or invalid number of objects becomes null, which
 * means that no limit is known.
 */
function uploadLimits(session: JmapDiscovery, accountId: string): WritingOptions['limits'] {
  const { maxSizeUpload, maxObjectsInSet } = session.coreLimits
  const attachmentsBytes = Math.min(
    ATTACHMENT_LIMIT,
    accountLimit(session, accountId, MAIL, 'maxSizeAttachmentsPerEmail'),
  )
  return {
    uploadBytes: Math.min(attachmentsBytes, isWholeNumber(maxSizeUpload, 1) ? maxSizeUpload : ATTACHMENT_LIMIT),
    attachmentsBytes,
    objectsPerSet: isWholeNumber(maxObjectsInSet, 1) ? maxObjectsInSet : null,
  }
}

/**
 * Only an explicit `false` denies the right. An account that lists no mail capability, or one
 * without this property, counts as permitted.
 */
function mayCreateTopFolders({ accountCapabilities }: JmapDiscovery, accountId: string): boolean {
  const capability = accountCapabilities[accountId]?.[MAIL]
  return !isObject(capability) || capability.mayCreateTopLevelMailbox !== false
}

/** New messages are sent from the first identity, but mail servers return them in any order. */
function mainAddressFirst(identities: SenderIdentity[], mainAddresses: string[]): SenderIdentity[] {
  const isMain = ({ email }: SenderIdentity) =>
    mainAddresses.some((address) => address.toLowerCase() === email.toLowerCase())
  // Puts the main identities first. Sorting is stable, so both groups otherwise keep the order of
  // the server: b, a, c with a as the main one becomes a, b, c. `toSorted` leaves the given array
  // unchanged.
  return identities.toSorted((one, other) => Number(isMain(other)) - Number(isMain(one)))
}

/**
 * Replaces missing and null properties with empty values, so that `mainAddressFirst` can compare
 * the address of an identity that came without one.
 */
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
