import type { JsonObject } from '../../../shared/lib/json.ts'
import { isProgramKeyword, validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import { deliveryHeaders } from './delivery-options.ts'
import {
  contentFingerprint,
  contentManifest,
  type DraftFile,
  fingerprint,
  type HashedFile,
  manifest,
} from './draft-file-list.ts'
import { richFormat } from './draft-html.ts'
import type { DraftContext, DraftInput } from './draft-input.ts'
import { draftIdHeader, identityHeader, operationHeader, replacedHeader } from './stored-draft.ts'

const PLAIN = { partId: 'body', type: 'text/plain' }
/** An empty group, which mail programs show as no recipients (RFC 5322, section 3.4). */
const NO_VISIBLE_RECIPIENTS = ' undisclosed-recipients:;'
const RICH = { partId: 'rich', type: 'text/html' }

/**
 * The Email object that stores a draft on the mail server. It keeps the star and the tags among `oldKeywords`, those of
 * the previous revision.
 */
export function draftMessage(
  draft: DraftInput,
  context: DraftContext,
  files: HashedFile[],
  replacedIds: string[] = [],
  oldKeywords: string[] = [],
): JsonObject {
  const { html, inReplyTo, references } = draft
  const { identity, sender, replyTo, mailboxId } = context
  // Others must not be kept: with "$deleted", a phone would permanently delete the new revision as well.
  const isTag = (keyword: string) => validTagKeyword(keyword) && !isProgramKeyword(keyword)
  const keptKeywords = oldKeywords.filter((keyword) => keyword === '$flagged' || isTag(keyword))
  return {
    mailboxIds: { [mailboxId]: true },
    keywords: Object.fromEntries(['$draft', '$seen', ...keptKeywords].map((keyword) => [keyword, true])),
    from: [{ name: identity.name, email: sender }],
    subject: draft.subject,
    // Scheduled messages have the time of delivery in the Sent folder, too.
    ...(draft.sentAt && { sentAt: draft.sentAt, receivedAt: draft.sentAt }),
    // Without this, spam filters count the missing recipients against the message.
    ...(draft.bcc.length > 0 &&
      draft.to.length + draft.cc.length === 0 && { 'header:To:asRaw': NO_VISIBLE_RECIPIENTS }),
    ...withoutEmptyLists({ to: draft.to, cc: draft.cc, bcc: draft.bcc, replyTo, inReplyTo, references }),
    ...bodyProperties(draft.files, html !== undefined),
    bodyValues: { body: { value: draft.body }, ...(html !== undefined && { rich: { value: html } }) },
    [draftIdHeader]: draft.draftId,
    [operationHeader]: draft.operationId,
    ...(replacedIds.length > 0 && { [replacedHeader]: replacedIds.join(' ') }),
    [identityHeader]: identity.id,
    [manifest]: fingerprint(draft.files),
    [contentManifest]: contentFingerprint(files),
    ...(html !== undefined && { [richFormat]: draft.files.some(({ cid }) => cid) ? 'html-v2' : 'html-v1' }),
    ...deliveryHeaders(draft.deliveryOptions, sender),
  }
}

/**
 * Empty address headers are not allowed (RFC 5322, section 3.6.3), and an empty list of attachments would make the
 * message multipart.
 */
function withoutEmptyLists(lists: Record<string, unknown[]>): JsonObject {
  return Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length > 0))
}

/**
 * Messages with inline images need an explicit structure. Otherwise mail servers might add the images to the
 * attachments.
 */
function bodyProperties(files: DraftFile[], isFormatted: boolean): JsonObject {
  const images = files.filter(({ cid }) => cid).map((file) => ({ ...file, disposition: 'inline' }))
  const attachments = files.filter(({ cid }) => !cid).map((file) => ({ ...file, disposition: 'attachment' }))
  if (images.length === 0)
    return { textBody: [PLAIN], ...withoutEmptyLists({ htmlBody: isFormatted ? [RICH] : [], attachments }) }
  const related = { type: 'multipart/related', subParts: [RICH, ...images] }
  const text = { type: 'multipart/alternative', subParts: [PLAIN, related] }
  return {
    bodyStructure: attachments.length > 0 ? { type: 'multipart/mixed', subParts: [text, ...attachments] } : text,
  }
}
