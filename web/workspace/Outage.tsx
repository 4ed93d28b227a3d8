import type { ReactNode } from 'react'
import { formatDateTime, formatTime } from '../lib/local-date-time.ts'
import { useStore } from '../lib/use-store.ts'
import { useWorkspace } from './use-workspace.ts'

const HALF_DAY_MS = 12 * 60 * 60 * 1000

/** Shows in the footer of a list since when the mail server has not responded, or the children if it does. */
export function Outage({ children }: { children?: ReactNode }) {
  const since = useStore(useWorkspace().account, ({ disconnectedSince }) => disconnectedSince)
  if (since === null) return children && <span>{children}</span>
  const time = Date.now() - since < HALF_DAY_MS ? formatTime(since) : formatDateTime(since)
  return <p className="outage">No connection since {time}</p>
}
