import type { DraftScope } from '../../api/draft-scope.ts'
import { readStoredObject, store } from '../../lib/browser-storage.ts'
import type { ReplyMode } from '../../workspace/hand-overs.ts'

/** When a signature goes into a new message by itself, and on which side of what is quoted. */
export interface SignaturePreferences {
  newMessages: boolean
  replies: boolean
  forwards: boolean
  placement: 'before' | 'after'
}

const SIGNATURE_PREFERENCES_KEY = 'tavro.signature-preferences.v1:'
const DEFAULT: SignaturePreferences = { newMessages: true, replies: true, forwards: true, placement: 'before' }

export function readSignaturePreferences(scope: DraftScope): SignaturePreferences {
  return (scope && soundPreferences(readStoredObject(SIGNATURE_PREFERENCES_KEY + scope))) || DEFAULT
}

/** False when nothing was stored. */
export function writeSignaturePreferences(scope: DraftScope, preferences: SignaturePreferences): boolean {
  const sound = soundPreferences(preferences)
  return scope !== '' && sound !== undefined && store(SIGNATURE_PREFERENCES_KEY + scope, JSON.stringify(sound))
}

/** Whether a message of this kind is signed by itself; a new message has no mode. */
export function signatureWantedFor(
  { newMessages, replies, forwards }: SignaturePreferences,
  mode?: ReplyMode,
): boolean {
  if (!mode) return newMessages
  if (mode === 'copy') return false
  return mode === 'forward' ? forwards : replies
}

function soundPreferences(
  value: Partial<Record<keyof SignaturePreferences, unknown>>,
): SignaturePreferences | undefined {
  const { newMessages, replies, forwards, placement } = value
  if (typeof newMessages !== 'boolean' || typeof replies !== 'boolean' || typeof forwards !== 'boolean')
    return undefined
  return placement === 'before' || placement === 'after' ? { newMessages, replies, forwards, placement } : undefined
}
