import { connectionKeyOf, type DraftScope } from '../api/draft-scope.ts'
import type { MailMessage } from '../api/message.ts'

/** Dispatched when the text of an open reply field was moved to the composer or discarded. */
const CHANGED = 'tavro-quick-reply-changed'

interface Draft {
  scope: DraftScope
  /** The scope of the view that it was written in. In the combined inbox, messages have other ids. */
  viewScope: DraftScope
  message: MailMessage
  body: string
}

/**
 * Quick replies that are being written. They are kept until the page is closed, and never written to the browser's
 * storage.
 */
const quickReplyDrafts = new Map<string, Draft>()

export function quickReplyKey(scope: DraftScope, message: MailMessage): string {
  return JSON.stringify([scope, permanentId(message)])
}

/** At IMAP providers, a message gets another id when another program moves it. */
function permanentId({ id, messageIds }: MailMessage): string {
  return messageIds[0] ?? id
}

export function readQuickReplyDraft(key: string): string {
  return quickReplyDrafts.get(key)?.body ?? ''
}

export function writeQuickReplyDraft(key: string, draft: Draft): void {
  window.addEventListener('beforeunload', warnOfQuickReplies)
  quickReplyDrafts.delete(key)
  if (draft.body) quickReplyDrafts.set(key, draft)
}

/** Returns the quick reply that was changed last in this view, or the one to this message. */
export function latestQuickReplyDraft(
  viewScope: DraftScope,
  message?: MailMessage,
): (Draft & { key: string }) | undefined {
  const drafts = [...quickReplyDrafts].filter(([, draft]) => draft.viewScope === viewScope && hasText(draft))
  const latest = drafts.findLast(([, draft]) => !message || permanentId(draft.message) === permanentId(message))
  return latest && { key: latest[0], ...latest[1] }
}

function warnOfQuickReplies(event: BeforeUnloadEvent): void {
  if ([...quickReplyDrafts.values()].some(hasText)) event.preventDefault()
}

/** Whether signing out would discard a quick reply. `identity` is a `connectionKey`. */
export function hasQuickReplyDrafts(identity: string): boolean {
  return [...quickReplyDrafts.values()].some((draft) => hasText(draft) && connectionKeyOf(draft.scope) === identity)
}

function hasText({ body }: Draft): boolean {
  return body.trim() !== ''
}

/** Called when the composer has taken over the text. */
export function clearQuickReplyDraft(key: string): void {
  quickReplyDrafts.delete(key)
  window.dispatchEvent(new CustomEvent(CHANGED, { detail: key }))
}

/** Called when signing out. `identity` is a `connectionKey`. */
export function forgetQuickReplyDrafts(identity: string): void {
  for (const [key, { scope }] of quickReplyDrafts) if (connectionKeyOf(scope) === identity) quickReplyDrafts.delete(key)
  window.dispatchEvent(new CustomEvent(CHANGED))
}

export function onQuickReplyChange(listener: () => void): () => void {
  window.addEventListener(CHANGED, listener)
  return () => window.removeEventListener(CHANGED, listener)
}
