/*
 * Holds work while `active` is true; what `holdWork` returns ends it.
 */
import { useEffect } from 'react'
import { holdWork } from '../lib/held-work.ts'

export function useHeldWork(active: boolean): void {
  useEffect(() => (active ? holdWork() : undefined), [active])
}
