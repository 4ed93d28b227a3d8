import { useState } from 'react'
import type { DraftScope } from '../../api/draft-scope.ts'
import {
  readSignaturePreferences,
  type SignaturePreferences,
  writeSignaturePreferences,
} from './signature-preferences.ts'

/** The preferences of an account for a form that changes them. What the browser refuses to store is not taken over. */
export function useSignaturePreferences(scope: DraftScope) {
  const [preferences, setPreferences] = useState(() => readSignaturePreferences(scope))
  const [outcome, setOutcome] = useState<'saved' | 'refused' | null>(null)
  const change = (changed: Partial<SignaturePreferences>) => {
    const wanted = { ...preferences, ...changed }
    const saved = writeSignaturePreferences(scope, wanted)
    if (saved) setPreferences(wanted)
    setOutcome(saved ? 'saved' : 'refused')
  }
  return { preferences, outcome, change }
}
