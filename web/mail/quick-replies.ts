import { type DraftScope, identityOf } from '../api/draft-scope.ts'

/** Tells the open reply fields that their text was taken or dropped. */
const CHANGED = 'tavro-quick-reply-changed'

interface Draft {
  scope: DraftScope
  body: string
}

/** Replies begun under a message, for as long as the page lives; never written to the browser's storage. */
const quickReplyDrafts = new Map<string, Draft>()

export function quickReplyKey(scope: DraftScope, messageId: string): string {
  return JSON.stringify([scope, messageId])
}

export function readQuickReplyDraft(key: string): string {
  return quickReplyDrafts.get(key)?.body ?? ''
}

export function writeQuickReplyDraft(key: string, scope: DraftScope, body: string): void {
  window.addEventListener('beforeunload', warnOfQuickReplies)
  if (body) quickReplyDrafts.set(key, { scope, body })
  else quickReplyDrafts.delete(key)
}

function warnOfQuickReplies(event: BeforeUnloadEvent): void {
  if ([...quickReplyDrafts.values()].some(({ body }) => body.trim())) event.preventDefault()
}

/** The composer has taken the text. */
export function clearQuickReplyDraft(key: string): void {
  quickReplyDrafts.delete(key)
  window.dispatchEvent(new CustomEvent(CHANGED, { detail: key }))
}

/** `identity` as `connectionKey` gives it. */
export function forgetQuickReplyDrafts(identity: string): void {
  for (const [key, { scope }] of quickReplyDrafts) if (identityOf(scope) === identity) quickReplyDrafts.delete(key)
  window.dispatchEvent(new CustomEvent(CHANGED))
}

export function onQuickReplyChange(listener: () => void): () => void {
  window.addEventListener(CHANGED, listener)
  return () => window.removeEventListener(CHANGED, listener)
}
