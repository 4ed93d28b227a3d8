/*
 * Holds one unsaved-work entry while `active`, released by the effect's cleanup.
 */
import { useEffect } from 'react'
import { addUnsavedWork } from '../lib/unsaved-work.ts'

export function useUnsavedWork(active: boolean): void {
  useEffect(() => (active ? addUnsavedWork() : undefined), [active])
}
