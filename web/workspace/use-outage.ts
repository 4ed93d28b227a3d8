import { formatDateTime, formatTime } from '../lib/local-date-time.ts'
import { useStore } from '../lib/use-store.ts'
import { useWorkspace } from './use-workspace.ts'

const HALF_A_DAY = 12 * 60 * 60 * 1000

/** Says since when the mail server does not answer; empty while it does. */
export function useOutage(): string {
  const since = useStore(useWorkspace().account, ({ disconnectedSince }) => disconnectedSince)
  if (since === null) return ''
  return `No connection since ${Date.now() - since < HALF_A_DAY ? formatTime(since) : formatDateTime(since)}`
}
