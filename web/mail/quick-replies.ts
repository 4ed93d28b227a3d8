import { type DraftScope, identityOf } from '../api/draft-scope.ts'

/** Tells the open reply fields that their text was taken or dropped. */
const CHANGED = 'tavro-quick-reply-changed'

interface Draft {
  scope: DraftScope
  body: string
}

/** Replies begun under a message, for as long as the page lives; never written to the browser's storage. */
const drafts = new Map<string, Draft>()

export function quickReplyKey(scope: DraftScope, messageId: string): string {
  return JSON.stringify([scope, messageId])
}

export function readQuickReply(key: string): string {
  return drafts.get(key)?.body ?? ''
}

export function writeQuickReply(key: string, scope: DraftScope, body: string): void {
  if (body) drafts.set(key, { scope, body })
  else drafts.delete(key)
}

/** The composer has taken the text. */
export function clearQuickReply(key: string): void {
  drafts.delete(key)
  window.dispatchEvent(new CustomEvent(CHANGED, { detail: key }))
}

/** `identity` as `connectionKey` gives it. */
export function forgetQuickReplies(identity: string): void {
  for (const [key, { scope }] of drafts) if (identityOf(scope) === identity) drafts.delete(key)
  window.dispatchEvent(new CustomEvent(CHANGED))
}

export function onQuickReplyChange(listener: () => void): () => void {
  window.addEventListener(CHANGED, listener)
  return () => window.removeEventListener(CHANGED, listener)
}
