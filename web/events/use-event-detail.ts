import { useEffect, useEffectEvent, useState } from 'react'
import type { EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { ApiError } from '../api/request.ts'
import { pollWhileVisible } from '../lib/poll-while-visible.ts'
import { reuseIfEqual } from '../lib/reuse-if-equal.ts'
import { useLatestRequest } from '../ui/use-latest-request.ts'
import { useWorkspace } from '../workspace/use-workspace.ts'
import type { AttachableEvent } from './attachments/EventAttachmentsSection.tsx'
import { notifyCalendarChanged } from './calendar-changed.ts'

const CHECK_INTERVAL_MS = 60_000

/** Loads the details of an event, and loads them again when they change, unless the user is changing them. */
export function useEventDetail(source: CalendarSource, account: string, event: EventSummary, busy: boolean) {
  const { id, uid, recurrenceId } = event
  const { environment } = useWorkspace()
  const { data: detail, error, run, retry } = useLatestRequest<AttachableEvent>('Event details could not load.')
  /** Incremented after each change, so that the other parts reload. */
  const [version, setVersion] = useState(0)
  const reloadAll = () => setVersion((before) => before + 1)
  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads after each change
  useEffect(() => {
    run((signal) => source.event(account, { id, uid, recurrenceId }, signal))
  }, [source, account, id, uid, recurrenceId, run, version])

  const reloadUnlessBusy = useEffectEvent(() => {
    if (busy) return
    notifyCalendarChanged()
    reloadAll()
  })
  const checkForChanges = useEffectEvent(async () => {
    if (!detail) return
    const hasChanged = await source.event(account, { id, uid, recurrenceId }).then(
      (current) => reuseIfEqual(detail, current) !== detail,
      // After the whole series was moved, the occurrence no longer exists.
      (error) => error instanceof ApiError && (error.status === 404 || error.code === 'CALENDAR_CHANGED'),
    )
    if (hasChanged) reloadUnlessBusy()
  })
  // On phones, the details often stay open for hours, and the organizer may move the event meanwhile.
  useEffect(() => pollWhileVisible(environment, CHECK_INTERVAL_MS, checkForChanges), [environment])
  return { detail, error, retry, version, reloadAll }
}
