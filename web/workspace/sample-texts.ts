/*
 * Holds the sample mailbox's draft and replies in one module-wide object that components subscribe
 * to. It is filled from browser storage on first read, and each write replaces it, tries to store
 * it and then notifies the subscribers.
 */
import { useSyncExternalStore } from 'react'
import { isObject } from '../../shared/lib/json.ts'
import { readSampleMailboxState, writeSampleMailboxState } from './sample-mailbox-state.ts'

export interface SampleDraft {
  to: string
  subject: string
  body: string
}

/** Texts that the user writes in the sample mailbox. They are never sent, and stored only on this device. */
interface SampleTexts {
  compose: SampleDraft
  /** The replies below the messages, by message id. */
  replies: Record<string, string>
  storageFailed: boolean
}

export const emptySampleCompose: SampleDraft = { to: '', subject: '', body: '' }

export function isEmptyDraft({ to, subject, body }: SampleDraft): boolean {
  return !to && !subject && !body
}

let texts: SampleTexts | undefined
let isPersistent = true
const listeners = new Set<() => void>()

export function readSampleTexts(): SampleTexts {
  // React compares snapshots by identity, so the same object has to be returned until something is
  // written.
  texts ??= { ...storedTexts(), storageFailed: false }
  return texts
}

/** Clears the texts and keeps them in memory only. */
export function keepSampleTextsInMemory(): void {
  // The stored record stays untouched. Later writes skip storage and report `storageFailed`.
  isPersistent = false
  texts = { compose: emptySampleCompose, replies: {}, storageFailed: false }
}

export function writeSampleTexts(changes: Partial<Pick<SampleTexts, 'compose' | 'replies'>>): void {
  // `replies` is replaced as a whole, which is why `updateReply` copies the existing ones first.
  const { compose, replies } = { ...readSampleTexts(), ...changes }
  texts = { compose, replies, storageFailed: !isPersistent || !writeSampleMailboxState({ compose, replies }) }
  for (const listener of listeners) listener()
}

export function updateReply(id: string, text: string): void {
  writeSampleTexts({ replies: { ...readSampleTexts().replies, [id]: text } })
}

export function useSampleTexts(): SampleTexts {
  return useSyncExternalStore(subscribe, readSampleTexts)
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function storedTexts(): Omit<SampleTexts, 'storageFailed'> {
  const { compose, replies } = readSampleMailboxState()
  // Invalid replies are dropped one by one, whereas a draft with one invalid field is replaced
  // entirely.
  const entries = isObject(replies) ? Object.entries(replies).filter(([, text]) => typeof text === 'string') : []
  return {
    compose: isDraft(compose) ? compose : emptySampleCompose,
    replies: Object.fromEntries(entries) as SampleTexts['replies'],
  }
}

function isDraft(value: unknown): value is SampleDraft {
  return isObject(value) && [value.to, value.subject, value.body].every((text) => typeof text === 'string')
}
