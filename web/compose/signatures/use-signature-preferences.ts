import { useState } from 'react'
import type { DraftScope } from '../../api/draft-scope.ts'
import {
  readSignaturePreferences,
  type SignaturePreferences,
  writeSignaturePreferences,
} from './signature-preferences.ts'

/** The signature preferences of an account, for a form. A change that the browser can't store has no effect. */
export function useSignaturePreferences(scope: DraftScope) {
  const [lastChange, setLastChange] = useState<{ outcome: 'saved' | 'failed' } | null>(null)
  const change = (changed: Partial<SignaturePreferences>) => {
    const saved = writeSignaturePreferences(scope, { ...readSignaturePreferences(scope), ...changed })
    setLastChange({ outcome: saved ? 'saved' : 'failed' })
  }
  // Read each time, because another form or tab may have changed them.
  return { preferences: readSignaturePreferences(scope), outcome: lastChange?.outcome, change }
}
