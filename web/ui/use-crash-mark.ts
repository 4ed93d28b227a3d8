import { useLayoutEffect } from 'react'
import { markWhilePainted } from '../lib/crash-marks.ts'

/** Marks a thing whenever it is drawn anew, in case that brings the page down. */
export function useCrashMark(thing: string | undefined, drawn: unknown, mark = markWhilePainted): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is drawn anew can fail anew
  useLayoutEffect(() => (thing ? mark(thing) : undefined), [thing, drawn, mark])
}
