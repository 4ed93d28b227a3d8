import { useLayoutEffect } from 'react'
import { watchWhilePainted } from '../lib/crash-detection.ts'

/** Watches for crashes each time the content is rendered. */
export function useCrashDetection(contentId: string | undefined, rendered: unknown, watch = watchWhilePainted): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: each rendering can crash
  useLayoutEffect(() => (contentId ? watch(contentId) : undefined), [contentId, rendered, watch])
}
