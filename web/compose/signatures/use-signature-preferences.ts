import { useState } from 'react'
import type { DraftScope } from '../../api/draft-scope.ts'
import {
  readSignaturePreferences,
  type SignaturePreferences,
  writeSignaturePreferences,
} from './signature-preferences.ts'

/** The preferences of an account for a form that changes them. What the browser refuses to store is not taken over. */
export function useSignaturePreferences(scope: DraftScope) {
  const [last, setLast] = useState<{ outcome: 'saved' | 'refused' } | null>(null)
  const change = (changed: Partial<SignaturePreferences>) => {
    const saved = writeSignaturePreferences(scope, { ...readSignaturePreferences(scope), ...changed })
    setLast({ outcome: saved ? 'saved' : 'refused' })
  }
  // Not kept: another form for them can be open above this one, or in another tab.
  return { preferences: readSignaturePreferences(scope), outcome: last?.outcome, change }
}
