import { useLayoutEffect } from 'react'
import { watchWhilePainted } from '../lib/crash-detection.ts'

/** Marks a thing whenever it is drawn anew, in case that brings the page down. */
export function useCrashDetection(thing: string | undefined, drawn: unknown, mark = watchWhilePainted): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is drawn anew can fail anew
  useLayoutEffect(() => (thing ? mark(thing) : undefined), [thing, drawn, mark])
}
