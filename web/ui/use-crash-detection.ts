import { useLayoutEffect } from 'react'
import { watchWhilePainted } from '../lib/crash-detection.ts'

/** Marks a thing whenever it is drawn anew, in case that brings the page down. */
export function useCrashDetection(contentId: string | undefined, rendered: unknown, watch = watchWhilePainted): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is drawn anew can fail anew
  useLayoutEffect(() => (contentId ? watch(contentId) : undefined), [contentId, rendered, watch])
}
