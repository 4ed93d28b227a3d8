import type { DraftScope } from '../../api/draft-scope.ts'
import { readStoredObject, writeStored } from '../../lib/browser-storage.ts'
import type { ReplyMode } from '../../workspace/workspace-commands.ts'

/** Which new messages get a signature automatically, and whether it is placed before or after the quoted text. */
export interface SignaturePreferences {
  newMessages: boolean
  replies: boolean
  forwards: boolean
  placement: 'before' | 'after'
}

const SIGNATURE_PREFERENCES_KEY = 'tavro.signature-preferences.v1:'
const DEFAULT: SignaturePreferences = { newMessages: true, replies: true, forwards: true, placement: 'before' }

export function readSignaturePreferences(scope: DraftScope): SignaturePreferences {
  return (scope && validPreferences(readStoredObject(SIGNATURE_PREFERENCES_KEY + scope))) || DEFAULT
}

/** Returns false if the browser could not store them. */
export function writeSignaturePreferences(scope: DraftScope, preferences: SignaturePreferences): boolean {
  const valid = validPreferences(preferences)
  return scope !== '' && valid !== undefined && writeStored(SIGNATURE_PREFERENCES_KEY + scope, JSON.stringify(valid))
}

/** Whether a signature is inserted automatically. New messages have no mode. */
export function signatureWantedFor(
  { newMessages, replies, forwards }: SignaturePreferences,
  mode?: ReplyMode,
): boolean {
  if (!mode) return newMessages
  if (mode === 'copy') return false
  return mode === 'forward' ? forwards : replies
}

function validPreferences(
  value: Partial<Record<keyof SignaturePreferences, unknown>>,
): SignaturePreferences | undefined {
  const { newMessages, replies, forwards, placement } = value
  if (typeof newMessages !== 'boolean' || typeof replies !== 'boolean' || typeof forwards !== 'boolean')
    return undefined
  return placement === 'before' || placement === 'after' ? { newMessages, replies, forwards, placement } : undefined
}
