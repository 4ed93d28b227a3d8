/*
 * Compares a draft request with what the mail server holds. `checkReplaceable` works on the parsed
 * stored draft and throws a `Failure` that tells the user what to do, while the other two checks
 * work on a `DraftRecord` and return a boolean. Both of these reduce record and request to the
 * same shape and compare the results deeply, so a field added to one shape has to be added to the
 * other.
 */
import { isDeepStrictEqual } from 'node:util'
import { DEFAULT_DELIVERY } from '../../../shared/mail/delivery.ts'
import type { DraftRecord } from '../../../shared/mail/drafts.ts'
import { addressListText } from '../../../shared/mail/mail-address.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { Failure } from '../../lib/failure.ts'
import { contentFingerprint, fingerprint, type HashedFile } from './draft-file-list.ts'
import type { DraftContext, DraftInput } from './draft-input.ts'
import { draftChanged, type StoredDraft } from './stored-draft.ts'

/** Throws if the stored revision is no longer the one that was opened in the composer. */
export function checkReplaceable(stored: StoredDraft, draft: DraftInput, { identity, mailboxId }: DraftContext): void {
  if (stored.keywords.includes(SEND_PENDING))
    throw new Failure(
      409,
      'SEND_UNCERTAIN',
      'This draft has a send attempt in progress. Check its status before editing.',
    )
  // A request without delivery options passes only if the stored ones are the default, so that
  // custom ones aren't lost unnoticed.
  if (!draft.hasDeliveryOptions && !isDeepStrictEqual(stored.deliveryOptions, DEFAULT_DELIVERY))
    throw new Failure(
      400,
      'INVALID_DELIVERY_OPTIONS',
      'This saved draft has delivery requirements. Reopen it to preserve or explicitly change those options.',
    )
  if (!draft.replyTo && addressListText(stored.replyTo) !== addressListText(identity.replyTo))
    throw new Failure(
      400,
      'INVALID_REPLY_TO',
      'This saved draft has a different Reply-To address. Reopen it to preserve or explicitly change that address.',
    )
  // The stored draft has to be in exactly the one expected folder: `['a', 'b']` doesn't match
  // `['a']`.
  if (stored.draftId !== draft.draftId || !isDeepStrictEqual(stored.mailboxIds, [mailboxId]))
    throw draftChanged('The saved draft no longer matches this editor. Your current text is still in this tab.')
}

/** Whether the mail server returns a new revision as it was written. */
export function isSavedAsWritten(
  record: DraftRecord,
  draft: DraftInput,
  context: DraftContext,
  files: HashedFile[],
): boolean {
  return (
    isDeepStrictEqual(storedContents(record, context), requestedContents(draft, context)) &&
    record.attachmentFingerprint === fingerprint(draft.files) &&
    record.attachmentContentFingerprint === contentFingerprint(files)
  )
}

/** Whether the revision that was found with an operation id has the contents of this request. */
export function hasSameContents(record: DraftRecord, draft: DraftInput, context: DraftContext): boolean {
  return (
    isDeepStrictEqual(storedContents(record, context), requestedContents(draft, context)) &&
    record.draftId === draft.draftId &&
    record.mailboxId === draft.mailboxId &&
    normalizeHeader(record.subject) === normalizeHeader(draft.subject) &&
    isDeepStrictEqual(record.inReplyTo, draft.inReplyTo) &&
    isDeepStrictEqual(record.references, draft.references) &&
    record.attachmentFingerprint === fingerprint(draft.files)
  )
}

function storedContents(record: DraftRecord, { identity }: DraftContext) {
  // `draftRecord` sets `fromEmail` only for identities that cover a whole domain. For others, the
  // identity's own address is the sender.
  const { identityId, fromEmail = identity.email, body, html, deliveryOptions, to, cc, bcc, replyTo } = record
  return {
    identityId,
    sender: fromEmail,
    body,
    html,
    deliveryOptions,
    addresses: [to, cc, bcc, replyTo].map(normalizeAddresses),
  }
}

function requestedContents(
  { body, html, deliveryOptions, to, cc, bcc }: DraftInput,
  { identity, sender, replyTo }: DraftContext,
) {
  // The lists are compared by position, so their order has to be the same as in `storedContents`.
  // Reply-To comes from the context, not from the draft.
  const addresses = [to, cc, bcc, replyTo].map(addressListText).map(normalizeAddresses)
  return { identityId: identity.id, sender, body, html, deliveryOptions, addresses }
}

/** Removes differences in how mail servers write the same addresses. */
function normalizeAddresses(addresses: string): string {
  // For comparison only: `"Sales"` and `sales` both become `sales`, so a change of case or quotes
  // alone doesn't count as a difference.
  return addresses.replace(/["\\]/g, '').toLowerCase()
}

/** Mail servers return headers in Unicode form NFC and without surrounding white space (RFC 8621, section 4.1.2). */
function normalizeHeader(value: string): string {
  // `toWellFormed` replaces lone surrogates with U+FFFD. Runs of white space become one space, so
  // a line break within a subject equals a space.
  return value.toWellFormed().normalize('NFC').replace(/\s+/g, ' ').trim()
}
