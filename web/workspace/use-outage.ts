import { formatDateTime, formatTime } from '../lib/local-date-time.ts'
import { useStore } from '../lib/use-store.ts'
import { useWorkspace } from './use-workspace.ts'

const HALF_DAY_MS = 12 * 60 * 60 * 1000

/** Returns a text with the time since the mail server has stopped responding, or an empty text. */
export function useOutage(): string {
  const since = useStore(useWorkspace().account, ({ disconnectedSince }) => disconnectedSince)
  if (since === null) return ''
  return `No connection since ${Date.now() - since < HALF_DAY_MS ? formatTime(since) : formatDateTime(since)}`
}
